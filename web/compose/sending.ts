/*
 * Takes a draft from the press on Send to a known outcome. `send` checks the preconditions, asks
 * about a missing subject or attachment, saves, waits out the undo time and calls `submit`, which
 * marks the draft as possibly sent before the request leaves. `settle` handles the server's
 * answer; a failure either makes the draft editable again or leaves it pending, and a pending
 * draft gets status checks instead of another submission. The steps share `composer.state`, whose
 * `sending` flag blocks a second start, and `composer.thinking`, whose abort reason tells undoing
 * from leaving at once.
 */
import type { SendRequest, SendStatus } from '../../shared/mail/drafts.ts'
import { refusedRecipientsText } from '../../shared/mail/refused-recipients.ts'
import { OpenWrite, settledBy } from '../api/open-write.ts'
import { ApiError } from '../api/request.ts'
import { pause } from '../lib/clock.ts'
import { momentText, utcReplyDate } from '../lib/local-date-time.ts'
import { messageOf } from '../lib/message-of.ts'
import { loadTemporal } from '../lib/temporal.ts'
import type { Composer, Lack } from './composer.ts'
import { type ComposerDraft, draftFingerprint } from './composer-draft.ts'
import { senderOf } from './composer-sender.ts'
import { type InTabDraft, isSaved } from './in-tab-drafts.ts'
import { mentionsMissingAttachment } from './missing-attachment.ts'
import { discard, OVERTAKEN, saveAll } from './saving.ts'
import { readUndoSendSeconds } from './undo-send.ts'

/** Refusals that came before anything could have been sent. */
const REFUSALS = [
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

/**
 * The abort reason that ends the wait by sending. An abort with another reason takes the message
 * back.
 */
const AT_ONCE = 'at once'
const LEAST_LEAD = 60_000
/**
 * In milliseconds, so a revision counts as old after one hour.
 */
const LONGEST_SAVED = 3_600_000
const CHECK_AGAIN = 15_000
const OUT_OF_REACH = 'Choose a time at least one minute ahead and within the server scheduling limit.'
const UNCONFIRMED =
  'Sending could not be confirmed. Check send status before continuing. This client will not send another copy.'

/** Sends without what the user was asked about; the question about an attachment comes after the one about a subject. */
export function sendWithout(composer: Composer, lack: Lack): Promise<void> {
  const { record } = composer.state
  // The answer is tied to the text it was given for. If the draft is edited afterwards, the
  // fingerprints differ and the question comes again.
  if (record) composer.set({ accepted: { lack, fingerprint: writtenText(record.draft) } })
  return send(composer)
}

/** Saves, waits for the user to think again, and has exactly what was saved sent, once. */
export async function send(composer: Composer): Promise<void> {
  const { record, sending, files } = composer.state
  const { sendDraft, sendStatus } = composer.source ?? {}
  if (!record || sending || files.work || !sendStatus) return
  // A draft that may already have been sent is only asked about here, since submitting it again
  // could deliver it twice.
  if (record.draft.submissionPending) return checkStatus(composer, sendStatus)
  if (!composer.options?.sendingEnabled || !sendDraft) return
  if (record.pendingFileNames.length) return refuse(composer, 'Finish or remove pending uploads before sending.')
  const prompt = missing(composer)
  // Set even when it is null, which clears the question from an earlier attempt.
  composer.set({ prompt })
  if (prompt) return

  composer.set({ sending: true, closing: false, error: '', saveFailed: null })
  const sendAt = await chosenTime(composer)
  await composer.endOfSave()
  // The message carries the date on which it leaves.
  if (sendAt !== false)
    composer.changeDraft({ sentAt: sendAt, ...(isOld(composer.state.record!) && { requiresNewRevision: true }) })
  if (sendAt !== false) await saveAll(composer)
  // Taken before the wait and compared again after it. An edit made in between leaves the draft
  // unsaved or under another id, and then nothing is submitted, because the user hasn't confirmed
  // that version.
  const id = savedRevision(composer)
  if (sendAt === false || !id || !(await untilLeaving(composer, sendAt)) || savedRevision(composer) !== id) {
    composer.set({ sending: false, countdown: null })
    return
  }
  await submit(composer, sendDraft, sendAt)
}

/** Saved elsewhere or long ago: it would carry that date. */
function isOld({ draft, savedAt = 0 }: InTabDraft): boolean {
  // A draft with an id but no known save time counts as saved at 0 and so as old. One without an
  // id has no stored revision that could carry a wrong date.
  return draft.id !== undefined && Date.now() - savedAt > LONGEST_SAVED
}

/** Takes the message back while its time runs. */
export function undoSend(composer: Composer): void {
  // Without a reason of its own, the abort differs from `AT_ONCE`, which is how `untilLeaving`
  // recognizes undoing.
  composer.thinking.abort()
}

/** Has it leave without waiting any longer, and tells whether it did. */
export async function sendNow(composer: Composer): Promise<boolean> {
  composer.thinking.abort(AT_ONCE)
  // Sending has ended by now in one way or another; an editor that is still open shows that the
  // message did not go through.
  await composer.until(({ sending }) => !sending)
  return !composer.state.open
}

/** What the user was asked about. When it leaves has no part in that. */
function writtenText(draft: ComposerDraft): string {
  // `send` itself changes `sentAt` after the questions. If the date counted, an accepted answer
  // would be void at the next attempt.
  return draftFingerprint({ ...draft, sentAt: undefined })
}

function missing(composer: Composer): Lack | null {
  const { record, accepted } = composer.state
  const { draft } = record!
  const answered = accepted?.fingerprint === writtenText(draft) ? accepted.lack : null
  // Either answer skips this question, because the one about an attachment is only reached once
  // the subject is settled. With both lacking, the prompts run 'subject', then 'attachment', then
  // none.
  if (!answered && !draft.subject.trim()) return 'subject'
  if (answered !== 'attachment' && mentionsMissingAttachment(draft, senderOf(composer)?.textSignature))
    return 'attachment'
  return null
}

/** When to send: nothing for at once, false for a time that will not do. */
async function chosenTime(composer: Composer): Promise<string | undefined | false> {
  const { sendLater, sendAt, timeZone } = composer.state
  if (!sendLater) return undefined
  try {
    await composer.outcome(loadTemporal())
    const time = utcReplyDate(sendAt, timeZone, null)
    // Without a usable time the lead is 0, and without a server limit `most` is 0, so both are
    // refused below. With a limit of 86,400 seconds, a time 90 seconds ahead passes (90,000 is
    // between 60,000 and 86,400,000), while one 30 seconds ahead does not.
    const lead = time ? Date.parse(time) - Date.now() : 0
    const most = (composer.options?.maxDelayedSend ?? 0) * 1000
    if (time && lead >= LEAST_LEAD && lead <= most) return time
    refuse(composer, OUT_OF_REACH)
  } catch (error) {
    refuse(composer, messageOf(error, 'Choose a valid delivery time.'))
  }
  return false
}

/** The id of the revision that holds the message as it stands, or nothing. */
function savedRevision({ state: { record } }: Composer): string | undefined {
  // Unsaved edits or a required new revision make the stored id useless for sending, as it would
  // stand for other content.
  return record && isSaved(record) && !record.draft.requiresNewRevision ? record.draft.id : undefined
}

/** False when the user took the message back. */
async function untilLeaving(composer: Composer, sendAt: string | undefined): Promise<boolean> {
  // A scheduled message has no undo time, and a setting of 0 lets the message leave without a
  // countdown.
  const seconds = sendAt ? 0 : readUndoSendSeconds(composer.scope)
  if (!seconds) return true
  // An aborted controller stays aborted, so each wait needs a new one.
  composer.thinking = new AbortController()
  const { signal } = composer.thinking
  composer.setAside(true)
  for (let countdown = seconds; countdown > 0; countdown--) {
    composer.set({ countdown, status: '' })
    // The catch lets an interrupted pause end normally, and the signal then tells what happened.
    // With 10 seconds the countdown shows 10 down to 1, with one pause after each number.
    await composer.outcome(pause(composer.clock, 1000, signal).catch(() => {}))
    if (!signal.aborted) continue
    // Leaves only the loop, so the countdown is cleared and the message goes out.
    if (signal.reason === AT_ONCE) break
    composer.setAside(false)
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
  // Before the request leaves: whatever happens to this page, the draft then knows that it may have been sent.
  composer.changeDraft({ submissionPending: true }, { status: 'Submitting to your mail server...' })
  const write = new OpenWrite<SendRequest, SendStatus>(settledBy(REFUSALS))
  let outcome: SendStatus
  try {
    outcome = await composer.outcome(write.send(request, sendDraft))
    composer.setAside(false)
  } catch (error) {
    composer.setAside(false)
    // No open request means that the failure counts as a definite refusal, so the draft is freed.
    // Otherwise the message may have left, and the draft stays pending.
    if (!write.request) return refused(composer, error)
    unconfirmed(composer)
    // Not awaited, so that `submit` ends while the checks go on in the background.
    void checkWhenBack(composer)
    return
  }
  settle(composer, outcome)
}

/** Once the line is there again, nobody has to ask what became of the message. */
async function checkWhenBack(composer: Composer): Promise<void> {
  const { sendStatus } = composer.source ?? {}
  // The exact error text keeps this loop running. Once a check brings any answer, `settle` closes
  // the editor or sets another error, and the loop ends. While `sending` is set, it waits without
  // asking.
  while (sendStatus && (composer.state.sending || composer.state.error === UNCONFIRMED)) {
    await composer.outcome(pause(composer.clock, CHECK_AGAIN, composer.opening))
    if (composer.state.error === UNCONFIRMED) await checkStatus(composer, sendStatus)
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
    settle(composer, await composer.outcome(sendStatus({ id, draftId })))
  } catch (error) {
    // Only this code proves that the message was rejected. Any other failure concerns the check
    // itself, so the draft stays pending.
    if (error instanceof ApiError && error.code === 'SEND_REJECTED') refused(composer, error)
    else unconfirmed(composer)
  }
}

/**
 * Turns an answer from the server into the state of the composer. Only 'not-started' clears
 * `submissionPending` here, so after 'unknown' the next press on Send checks the status again.
 */
function settle(composer: Composer, outcome: SendStatus): void {
  const { record } = composer.state
  if (outcome.status === 'not-started') {
    const error = 'The server has no send attempt for this draft. Review it, then press Send when ready.'
    composer.changeDraft({ submissionPending: false }, { sending: false, status: 'No send attempt found.', error })
  } else if (outcome.status === 'unknown') {
    const error = outcome.isOver
      ? 'Sending was never confirmed, and this message is not among your sent mail. To send it, go on with a new draft.'
      : 'Sending is still unconfirmed. Check status again later. This client will not send another copy.'
    const canCopy = outcome.isOver === true
    composer.set({ sending: false, status: 'Send status is still unconfirmed.', canCopy, error })
  } else if (record && !isSaved(record)) {
    // Edits newer than the submitted revision exist only in this editor, so the draft is not
    // discarded.
    const error =
      'The previously saved version was submitted. Your unsaved edits are still here. Copy them before closing this editor.'
    composer.set({ sending: false, status: 'Saved version submitted; unsaved edits were not sent.', error })
  } else {
    discard(composer)
    if (outcome.status === 'scheduled') composer.writing.workspace.navigation.set({ scheduledIn: composer.scope })
    // A warning from the server replaces the usual confirmation. Refused recipients turn the text
    // into a failure notice, even though the others may get the message.
    const text = outcome.warning ?? confirmation(outcome)
    if (outcome.refused?.length)
      composer.tellFailure(`${text} It does not reach ${refusedRecipientsText(outcome.refused)}.`)
    else composer.notify(text)
  }
}

/** Nothing was sent, and the message can be edited again. */
function refused(composer: Composer, error: unknown): void {
  const canCopy = error instanceof ApiError && OVERTAKEN.includes(error.code)
  const changes = { sending: false, status: '', canCopy, error: messageOf(error, UNCONFIRMED) }
  // Clearing the flag lets the next press on Send submit again instead of checking the status.
  composer.changeDraft({ submissionPending: false }, changes)
}

function confirmation({ status, sendAt }: SendStatus): string {
  if (status === 'accepted') return 'Submitted to your mail server.'
  if (status === 'canceled') return 'Submission canceled by the server.'
  // `settle` has already dealt with 'not-started' and 'unknown', so what arrives here besides the
  // two cases above is treated as scheduled.
  return `Scheduled for ${momentText(sendAt ?? '')}. Manage it under Scheduled.`
}

function refuse(composer: Composer, error: string): void {
  composer.set({ error, saveFailed: null })
}

function unconfirmed(composer: Composer): void {
  // `submissionPending` stays set on purpose: it is what keeps a second copy from being submitted.
  composer.set({ sending: false, status: '', error: UNCONFIRMED })
}
