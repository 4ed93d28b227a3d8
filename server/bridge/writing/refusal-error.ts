import { SetError } from '../../jmap-host/errors.ts'
import type { FailureKind } from '../bridge-error.ts'

/** Returns the error for a refused change to messages. */
export function toRefusalError(kind: FailureKind): SetError {
  if (kind === 'missing') return new SetError('notFound', 'The folder no longer exists.')
  return kind === 'limit'
    ? new SetError('overQuota', 'The mailbox is full.')
    : new SetError('forbidden', 'The provider rejected this change.')
}
