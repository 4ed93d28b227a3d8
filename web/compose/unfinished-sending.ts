import { isObject } from '../../shared/lib/json.ts'
import type { SendRequest } from '../../shared/mail/drafts.ts'
import type { DraftScope } from '../api/draft-scope.ts'
import { ApiError } from '../api/request.ts'
import type { LiveSource } from '../api/source.ts'
import { retryUntilAborted } from '../lib/clock.ts'
import { isPageOpen, pageId } from '../lib/crash-detection.ts'
import { accountPreference } from '../ui/account-preference.ts'
import type { Warning } from '../workspace/notices.ts'
import type { Workspace } from '../workspace/workspace.ts'
import { type Composer, isLocked } from './composer.ts'

/** The message that a page is sending. It has no `id` before it is saved for the first time. */
interface UnfinishedMessage extends Partial<SendRequest> {
  pageId: string
  /** The page has asked the mail server to send the message. */
  submissionPending?: boolean
}

/** One message per account. */
export const unfinishedMessage = accountPreference('tavro.sending.v1', (stored) =>
  isObject(stored) ? (stored as unknown as UnfinishedMessage) : null,
)

/** The warnings about messages that are still drafts, by `draftId`. */
const unsentWarnings = new Map<string, Warning>()

/** These checks take a minute and a half. By then, the mail server has completed an attempt to send or has failed. */
const MAX_CHECKS = 8

/** A page that is being reloaded runs on for a while, but its requests fail. It must not take that for the outcome. */
const FORGET_DELAY_MS = 10_000

/**
 * Phones close pages in the background without asking, and any page can crash. So the browser remembers a message until
 * the user has seen whether it was sent.
 */
export function rememberWhileSending(composer: Composer): void {
  composer.effect(
    () => {
      const { id, draftId, submissionPending = false } = composer.state.record?.draft ?? {}
      return [isLocked(composer.state), id, draftId, submissionPending]
    },
    (isSending, id, draftId, submissionPending) => {
      if (!isSending) return
      const { scope } = composer
      const message = { pageId, id, draftId, submissionPending }
      unfinishedMessage.write(scope, message)
      // Otherwise, people would think that this attempt has failed, too.
      const warning = unsentWarnings.get(draftId ?? '')
      if (warning) composer.writing.workspace.notices.dismiss(warning)
      return () => {
        const forgetUnlessSending = () => {
          if (composer.scope !== scope || !isLocked(composer.state)) forget(scope, message)
        }
        // The composer closes once the message was sent.
        if (composer.state.open) composer.clock.after(FORGET_DELAY_MS, forgetUnlessSending)
        else forgetUnlessSending()
      }
    },
  )
}

/** Keeps the next message, which may already be on its way, also from the same page. */
function forget(scope: DraftScope, message: UnfinishedMessage): void {
  if (JSON.stringify(unfinishedMessage.read(scope)) === JSON.stringify(message)) unfinishedMessage.write(scope, null)
}

/** Tells the user if the message that an earlier page was sending is still a draft. */
export async function reportUnsent(
  { notices, environment }: Workspace,
  source: LiveSource,
  signal: AbortSignal,
): Promise<void> {
  const { draftScope, accountName } = source
  const message = unfinishedMessage.read(draftScope)
  if (!message || !source.sendStatus || (await isPageOpen(message.pageId))) return
  let checks = 0
  const readOutcome = async () => {
    const outcome = await outcomeOf(message, source)
    if (outcome !== 'unknown' || ++checks === MAX_CHECKS) return outcome
    throw new Error('The message is still being sent.')
  }
  const outcome = await retryUntilAborted(readOutcome, signal, environment.clock)
  // The user may have dismissed this in another tab, or may be sending the next message there.
  if (signal.aborted || unfinishedMessage.read(draftScope)?.pageId !== message.pageId) return
  const texts = {
    sent: '',
    unsent: message.id
      ? `Tavro was closed before your last message from ${accountName} was sent. Look for it in Drafts.`
      : `Tavro was closed before your last message from ${accountName} was saved or sent. If it is not in Drafts, write it again.`,
    unknown: `Tavro was closed while your last message from ${accountName} was being sent. Open it in Drafts to check its status.`,
  }
  const text = texts[outcome]
  if (!text) forget(draftScope, message)
  // Reported again at each start until the user dismisses it.
  else if (!notices.state.warnings.some((warning) => warning.text === text)) {
    const warning = { text, ignore: () => forget(draftScope, message) }
    if (message.draftId) unsentWarnings.set(message.draftId, warning)
    notices.warn(warning)
  }
}

async function outcomeOf(
  { id, draftId = '', submissionPending }: UnfinishedMessage,
  { sendStatus }: LiveSource,
): Promise<'sent' | 'unsent' | 'unknown'> {
  if (!id) return 'unsent'
  try {
    const { status } = await sendStatus!({ id, draftId })
    if (status === 'unknown') return status
    return status === 'not-started' ? 'unsent' : 'sent'
  } catch (error) {
    const code = error instanceof ApiError ? error.code : ''
    if (code === 'SEND_REJECTED') return 'unsent'
    // The message is no longer in Drafts. Some providers file sent messages in a way that can't be recognized.
    if (code === 'DRAFT_CHANGED') return submissionPending ? 'sent' : 'unsent'
    throw error
  }
}
