import type { DraftScope } from './draft-scope.ts'
import { ApiError } from './request.ts'
import type { MailSource } from './source.ts'

/** A message that came, but that the page cannot show. */
export class MessageDisplayError extends Error {}

/** To ask for it again changes nothing. */
export function isDisplayError(error: unknown): boolean {
  return error instanceof MessageDisplayError || (error instanceof ApiError && error.code === 'RESPONSE_TOO_LARGE')
}

/** Names a message, or one of its files, where it is marked for a crash. */
export function messageCrashId(scope: DraftScope, id: string, partId = ''): string {
  return JSON.stringify([scope, id, partId])
}

/** The same for one that may be listed beside those of other accounts. */
export function listedMessageCrashId(source: MailSource, id: string, partId?: string): string {
  if (source.mode !== 'live') return messageCrashId('', id, partId)
  const owner = source.unified?.owner(id) ?? { source, id }
  return messageCrashId(owner.source.draftScope, owner.id, partId)
}
