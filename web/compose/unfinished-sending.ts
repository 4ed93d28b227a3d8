import { isObject } from '../../shared/lib/json.ts'
import type { SendRequest } from '../../shared/mail/drafts.ts'
import { ApiError } from '../api/request.ts'
import type { LiveSource } from '../api/source.ts'
import { retryUntilAborted } from '../lib/clock.ts'
import { isPageOpen, pageId } from '../lib/crash-detection.ts'
import { accountPreference } from '../ui/account-preference.ts'
import type { Workspace } from '../workspace/workspace.ts'
import type { Composer } from './composer.ts'

/** The message that a page is sending. It has no `id` before it is saved for the first time. */
interface UnfinishedMessage extends Partial<SendRequest> {
  pageId: string
}

/** One message per account. */
export const unfinishedMessage = accountPreference('tavro.sending.v1', (stored) =>
  isObject(stored) ? (stored as unknown as UnfinishedMessage) : null,
)

/** After these errors, the message is certainly not sent. */
const UNSENT_CODES = ['DRAFT_CHANGED', 'SEND_REJECTED']
/** These checks take a minute and a half. By then, the mail server has completed an attempt to send or has failed. */
const MAX_UNKNOWN = 8

/**
 * Phones close pages in the background without asking, and any page can crash. So the browser remembers a message until
 * the user has seen whether it was sent.
 */
export function rememberWhileSending(composer: Composer): void {
  composer.effect(
    () => {
      const { record, sending } = composer.state
      const { id, draftId, submissionPending } = record?.draft ?? {}
      return [sending || submissionPending === true, id, draftId]
    },
    (isSending, id, draftId) => {
      if (!isSending) return
      const { scope } = composer
      unfinishedMessage.write(scope, { pageId, id, draftId })
      return () => void unfinishedMessage.write(scope, null)
    },
  )
}

/** Tells the user if the message that an earlier page was sending is still a draft. */
export async function reportUnsent(
  { notices, environment }: Workspace,
  { draftScope, username, sendStatus }: LiveSource,
  signal: AbortSignal,
): Promise<void> {
  const message = unfinishedMessage.read(draftScope)
  if (!message || !sendStatus || (await isPageOpen(message.pageId))) return
  const { id, draftId = '' } = message
  let unknownCount = 0
  const isSent = async () => {
    if (!id) return false
    try {
      const { status } = await sendStatus({ id, draftId })
      if (status !== 'unknown') return status !== 'not-started'
    } catch (error) {
      if (error instanceof ApiError && UNSENT_CODES.includes(error.code)) return false
      throw error
    }
    if (++unknownCount === MAX_UNKNOWN) return false
    throw new Error('The message is still being sent.')
  }
  const wasSent = await retryUntilAborted(isSent, signal, environment.clock)
  // Another tab may have reported it, or may be sending the next message.
  if (signal.aborted || unfinishedMessage.read(draftScope)?.pageId !== message.pageId) return
  unfinishedMessage.write(draftScope, null)
  if (wasSent) return
  notices.warn({ text: `Tavro was closed before your last message from ${username} was sent. Look for it in Drafts.` })
}
