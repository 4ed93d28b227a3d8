import { SetError } from '../../jmap-host/errors.ts'
import type { FailureKind } from '../bridge-error.ts'

/** The words for what a provider will not do with messages. */
export function refused(kind: FailureKind): SetError {
  if (kind === 'missing') return new SetError('notFound', 'The folder is gone.')
  return kind === 'limit'
    ? new SetError('overQuota', 'The mailbox is full.')
    : new SetError('forbidden', 'The provider refused this.')
}
