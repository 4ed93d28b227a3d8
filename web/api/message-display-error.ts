import type { DraftScope } from './draft-scope.ts'
import { ApiError } from './request.ts'
import type { MailSource } from './source.ts'

/** The error for a message that was loaded, but can't be displayed. */
export class MessageDisplayError extends Error {}

/** Whether the message can't be displayed at all, so that loading it again is pointless. */
export function isDisplayError(error: unknown): boolean {
  return error instanceof MessageDisplayError || (error instanceof ApiError && error.code === 'RESPONSE_TOO_LARGE')
}

/** Identifies a message, or one of its files, for the crash detection. */
export function messageCrashId(scope: DraftScope, id: string, partId = ''): string {
  return JSON.stringify([scope, id, partId])
}

/** Does the same for messages in the combined inbox, whose ids include the account. */
export function listedMessageCrashId(source: MailSource, id: string, partId?: string): string {
  if (source.mode !== 'live') return messageCrashId('', id, partId)
  const owner = source.unified?.owner(id) ?? { source, id }
  return messageCrashId(owner.source.draftScope, owner.id, partId)
}
