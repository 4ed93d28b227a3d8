import type { SendRequest, SendStatus } from '../../shared/mail/drafts.ts'
import { typedAddresses } from '../../shared/mail/mail-address.ts'
import { describeRefusedRecipients } from '../../shared/mail/refused-recipients.ts'
import { ApiError } from '../api/request.ts'
import { hasErrorCode, UnconfirmedWrite } from '../api/unconfirmed-write.ts'
import { pause } from '../lib/clock.ts'
import { errorMessage } from '../lib/error-message.ts'
import { formatDateTime, utcReplyDate } from '../lib/local-date-time.ts'
import { loadTemporal } from '../lib/temporal.ts'
import type { Composer, MissingPart } from './composer.ts'
import { type ComposerDraft, draftFingerprint } from './composer-draft.ts'
import { senderOf } from './composer-sender.ts'
import { type InTabDraft, isSaved } from './in-tab-drafts.ts'
import { mentionsMissingAttachment } from './missing-attachment.ts'
import { CONFLICT_CODES, discard, hasSender, saveAll } from './save-draft.ts'
import { readUndoSendSeconds } from './undo-send.ts'

/** Rejections after which the message was certainly not sent. */
const REJECTION_CODES = [
  'INVALID_DELIVERY_OPTIONS',
  'DELIVERY_OPTION_UNAVAILABLE',
  'SCHEDULING_UNAVAILABLE',
  'INVALID_SEND_TIME',
  'SEND_REJECTED',
  'INVALID_RECIPIENTS',
  'RECIPIENT_RESTRICTED',
  'SEND_PERMISSION',
  'SENDING_DISABLED',
  'DRAFT_CHANGED',
  'INVALID_CSRF',
  'INVALID_DRAFT',
  'UNSUPPORTED_DRAFT',
]

const SEND_NOW = 'send now'
const MIN_DELAY_MS = 60_000
const MAX_DRAFT_AGE_MS = 5 * 60_000
const STATUS_CHECK_INTERVAL_MS = 15_000
const TIME_INCOMPLETE = 'The delivery time is incomplete. Enter all its parts, such as AM or PM.'
const TIME_OUT_OF_RANGE = 'Choose a time at least one minute ahead and within the server scheduling limit.'
export const UNCONFIRMED =
  'Sending could not be confirmed. Check send status before continuing. This client will not send another copy.'

/**
 * Sends the message without the part that the user was asked about. A missing attachment is asked about after a missing
 * subject.
 */
export function sendWithout(composer: Composer, part: MissingPart): Promise<void> {
  const { record } = composer.state
  if (record) composer.set({ confirmedMissing: { part, fingerprint: textFingerprint(record.draft) } })
  return send(composer)
}

/** Saves the message, gives the user time to undo, and then sends exactly what was saved, once. */
export async function send(composer: Composer): Promise<void> {
  const { record, sending, files } = composer.state
  const { sendDraft, sendStatus } = composer.source ?? {}
  if (!record || sending || files.work || !sendStatus) return
  if (record.draft.submissionPending) return checkStatus(composer, sendStatus)
  if (!composer.options?.sendingEnabled || !sendDraft) return
  if (record.pendingFileNames.length) return showError(composer, 'Finish or remove pending uploads before sending.')
  if (!record.save.request && !hasSender(composer)) return
  const prompt = missingPart(composer)
  composer.set({ prompt })
  if (prompt) return

  composer.set({ sending: true, closing: false, error: '', saveFailure: null })
  const sendAt = await scheduledTime(composer)
  await composer.waitForSave()
  if (sendAt === false || !(await saveForSending(composer, sendAt))) {
    composer.setHidden(false)
    composer.set({ sending: false, countdown: null })
    return
  }
  await submit(composer, sendDraft, sendAt)
}

/** Saves the message and waits until sending can no longer be undone. Returns false if it can't be sent. */
async function saveForSending(composer: Composer, sendAt: string | undefined): Promise<boolean> {
  const id = await saveWithDate(composer, sendAt)
  if (!id || !(await waitForUndo(composer, sendAt)) || savedRevision(composer) !== id) return false
  // The computer may have slept during the countdown.
  return !hasOldDate(composer.state.record!) || (await saveWithDate(composer, sendAt)) !== undefined
}

/** Saves the message with the date of sending. Returns the id of the saved draft, or undefined if that failed. */
async function saveWithDate(composer: Composer, sendAt: string | undefined): Promise<string | undefined> {
  composer.changeDraft({ sentAt: sendAt, ...(hasOldDate(composer.state.record!) && { requiresNewRevision: true }) })
  await saveAll(composer)
  return savedRevision(composer)
}

/** Whether the draft was saved elsewhere or long ago, and would be sent with that date. */
function hasOldDate({ draft, savedAt = 0 }: InTabDraft): boolean {
  return draft.id !== undefined && Date.now() - savedAt > MAX_DRAFT_AGE_MS
}

/** Undoes sending during the countdown. */
export function undoSend(composer: Composer): void {
  composer.writing.undoPeriod.abort()
}

/** Sends the message without waiting for the countdown. Returns whether it was sent. */
export async function sendNow(composer: Composer): Promise<boolean> {
  composer.writing.undoPeriod.abort(SEND_NOW)
  await composer.until(({ sending }) => !sending)
  return !composer.state.open
}

/** Identifies the text that the user was asked about, whenever it is sent. */
function textFingerprint(draft: ComposerDraft): string {
  return draftFingerprint({ ...draft, sentAt: undefined })
}

function missingPart(composer: Composer): MissingPart | null {
  const { record, confirmedMissing } = composer.state
  const { draft } = record!
  const confirmed = confirmedMissing?.fingerprint === textFingerprint(draft) ? confirmedMissing.part : null
  if (!confirmed && !draft.subject.trim()) return 'subject'
  if (confirmed !== 'attachment' && mentionsMissingAttachment(draft, senderOf(composer))) return 'attachment'
  return null
}

/** The time to send at: undefined to send now, false if the chosen time is invalid. */
async function scheduledTime(composer: Composer): Promise<string | undefined | false> {
  const { sendLater, sendAt, timeZone } = composer.state
  if (!sendLater) return undefined
  // Safari shows "AM" in gray until somebody chooses it, so the time looks complete.
  const isIncomplete = composer.fields.sendAt?.validity.badInput
  try {
    await composer.whileOpen(loadTemporal())
    const time = utcReplyDate(sendAt, timeZone, null)
    const delay = time ? Date.parse(time) - Date.now() : 0
    const maxDelay = (composer.options?.maxDelayedSend ?? 0) * 1000
    if (time && delay >= MIN_DELAY_MS && delay <= maxDelay) return time
    showError(composer, isIncomplete ? TIME_INCOMPLETE : TIME_OUT_OF_RANGE)
  } catch (error) {
    showError(composer, errorMessage(error, 'Choose a valid delivery time.'))
  }
  return false
}

/** Returns the id of the saved draft, or undefined if it differs from the current message. */
function savedRevision({ state: { record } }: Composer): string | undefined {
  return record && isSaved(record) && !record.draft.requiresNewRevision ? record.draft.id : undefined
}

/** Waits until sending can no longer be undone. Returns false if the user has undone it. */
async function waitForUndo(composer: Composer, sendAt: string | undefined): Promise<boolean> {
  const { isSuspended } = composer.writing.workspace.environment
  const { to, cc, bcc } = composer.state.record!.draft
  // The mail server rejects a message without recipients. People should know that before they go on.
  const hasRecipient = typedAddresses([to, cc, bcc].join()).length > 0
  const seconds = sendAt || isSuspended() || !hasRecipient ? 0 : readUndoSendSeconds(composer.scope)
  if (!seconds) return true
  composer.writing.undoPeriod = new AbortController()
  const { signal } = composer.writing.undoPeriod
  const caret = composer.currentCaret
  composer.setHidden(true)
  // In a background tab, browsers may call the timers of single seconds many seconds late, Safari even minutes.
  const end = performance.now() + seconds * 1000
  for (let countdown: number = seconds; countdown > 0; countdown = Math.round((end - performance.now()) / 1000)) {
    composer.set({ countdown, status: '' })
    await composer.whileOpen(pause(composer.clock, 1000, signal).catch(() => {}))
    if (!signal.aborted) continue
    if (signal.reason === SEND_NOW) break
    composer.caret = caret
    composer.setHidden(false)
    composer.set({ status: 'Sending undone. Your message is still a saved draft.' })
    return false
  }
  composer.set({ countdown: null })
  return true
}

async function submit(
  composer: Composer,
  sendDraft: (request: SendRequest) => Promise<SendStatus>,
  sendAt: string | undefined,
): Promise<void> {
  const { id, draftId } = composer.state.record!.draft
  const request = { id: id!, draftId, ...(sendAt && { sendAt }) }
  // Set before the request is sent, so that the draft knows that it may have been sent, whatever happens to this page.
  composer.changeDraft({ submissionPending: true }, { status: 'Submitting to your mail server...' })
  const attempt = new UnconfirmedWrite<SendRequest, SendStatus>(hasErrorCode(REJECTION_CODES))
  const { isHidden } = composer.writing.state
  let outcome: SendStatus
  try {
    outcome = await composer.whileOpen(attempt.send(request, sendDraft))
    composer.setHidden(false)
  } catch (error) {
    composer.setHidden(false)
    if (!attempt.request) return showRejection(composer, error)
    showUnconfirmed(composer)
    void checkUntilConfirmed(composer)
    return
  }
  showOutcome(composer, outcome, isHidden)
}

/** After the error `UNCONFIRMED`, checks the status when the connection is back, so that the user doesn't have to. */
export async function checkUntilConfirmed(composer: Composer): Promise<void> {
  while (composer.state.sending || composer.state.error === UNCONFIRMED) {
    await composer.whileOpen(pause(composer.clock, STATUS_CHECK_INTERVAL_MS, composer.signal))
    // A new one after signing in again.
    const { sendStatus } = composer.source ?? {}
    if (sendStatus && composer.state.error === UNCONFIRMED) await checkStatus(composer, sendStatus)
  }
}

async function checkStatus(
  composer: Composer,
  sendStatus: (request: SendRequest) => Promise<SendStatus>,
): Promise<void> {
  const { id, draftId } = composer.state.record!.draft
  if (!id) return
  composer.set({ sending: true, error: '', status: 'Checking send status...' })
  try {
    showOutcome(composer, await composer.whileOpen(sendStatus({ id, draftId })))
  } catch (error) {
    if (error instanceof ApiError && error.code === 'SEND_REJECTED') showRejection(composer, error)
    else showUnconfirmed(composer)
  }
}

function showOutcome(composer: Composer, outcome: SendStatus, wasHidden = false): void {
  const { record } = composer.state
  if (outcome.status === 'not-started') {
    const error = 'The server has no send attempt for this draft. Review it, then press Send when ready.'
    composer.changeDraft({ submissionPending: false }, { sending: false, status: 'No send attempt found.', error })
  } else if (outcome.status === 'unknown') {
    const error = outcome.isOver
      ? 'Sending was never confirmed, and the message is not in your Sent folder. To send it, save your edits as a new draft.'
      : 'Sending is still unconfirmed. Check status again later. This client will not send another copy.'
    const canCopy = outcome.isOver === true
    composer.set({ sending: false, status: 'Send status is still unconfirmed.', canCopy, error })
  } else if (record && !isSaved(record)) {
    const error =
      'The previously saved version was submitted. Your unsaved edits are still here. Copy them before closing this editor.'
    composer.set({ sending: false, status: 'Saved version submitted; unsaved edits were not sent.', error })
  } else {
    discard(composer)
    if (outcome.status === 'scheduled')
      composer.writing.workspace.navigation.set({ lastScheduledAccount: composer.scope })
    const { warning, refused = [] } = outcome
    const text = warning ?? confirmation(outcome)
    if (refused.length) composer.warn(`${text} It does not reach ${describeRefusedRecipients(refused)}.`)
    else if (warning) composer.warn(warning)
    // During the countdown, people may have archived a message by mistake.
    else if (!wasHidden || !composer.writing.workspace.notices.state.undo) composer.notify(text)
  }
}

/** The message was not sent, and can be edited again. */
function showRejection(composer: Composer, error: unknown): void {
  const canCopy = error instanceof ApiError && CONFLICT_CODES.includes(error.code)
  const changes = { sending: false, status: '', canCopy, error: errorMessage(error, UNCONFIRMED) }
  composer.changeDraft({ submissionPending: false }, changes)
}

function confirmation({ status, sendAt }: SendStatus): string {
  if (status === 'accepted') return 'Submitted to your mail server.'
  if (status === 'canceled') return 'Submission canceled by the server.'
  return `Scheduled for ${formatDateTime(sendAt ?? '')}. Manage it under Scheduled.`
}

function showError(composer: Composer, error: string): void {
  composer.set({ error, saveFailure: null })
}

function showUnconfirmed(composer: Composer): void {
  composer.set({ sending: false, status: '', error: UNCONFIRMED })
}
