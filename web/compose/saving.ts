import type { SavedDraft } from '../../shared/mail/drafts.ts'
import { validAddress } from '../../shared/mail/mail-address.ts'
import { OpenWrite } from '../api/open-write.ts'
import { ApiError, isSignInOver } from '../api/request.ts'
import { pause } from '../lib/clock.ts'
import { messageOf } from '../lib/message-of.ts'
import { mergeSavedAttachments } from './attachments.ts'
import type { Composer } from './composer.ts'
import { type DraftRequest, draftFingerprint } from './composer-draft.ts'
import { senderOf, sendingAddress } from './composer-sender.ts'
import { IN_TAB_DRAFTS, isSaved } from './in-tab-drafts.ts'
import { typedAddresses } from './sender.ts'
import { forgetUploads } from './signatures/signature-uploads.ts'

const QUIET_TIME = 1000
/** How often a save waits for another tab that is saving. */
const QUIET_REPEATS = 2
const REPEAT_AFTER = 3000
/** After a failure that time can heal, such as a lost connection, saving goes on by itself. */
const RECOVERY_TIME = 15_000

/** Failures after which the draft may have been saved all the same, or just has to wait. */
const OPEN = ['SAVE_UNCERTAIN', 'CONNECTION_FAILED', 'DRAFT_BUSY', 'REQUEST_FAILED', 'NOT_CONFIGURED']
/** The saved draft can no longer be replaced; the text can only go on as another one. */
export const OVERTAKEN = ['DRAFT_CHANGED', 'UNSUPPORTED_DRAFT']
/** The server did not get as far as to look for an earlier try. */
const TURNED_AWAY = ['INVALID_CSRF', 'INVALID_ORIGIN', 'CONNECTION_CHANGED', 'DRAFT_CHANGED']

const KEPT = 'Your edits are kept in this tab.'
const SEND_OPEN = 'Check send status before editing or sending again.'
const SENT_ELSEWHERE = 'This message was sent from another window or device. Your text is still in this tab.'

export function newSave(): OpenWrite<DraftRequest, SavedDraft> {
  return new OpenWrite(({ status, code }, again) => {
    if (OPEN.includes(code)) return false
    return !again || !(TURNED_AWAY.includes(code) || status === 401 || status === 429 || status >= 500)
  })
}

/** Saves after each change, once the user pauses. */
export function keepSaved(composer: Composer): () => void {
  let cancel = () => {}
  let seen: unknown[] = []
  const stop = composer.subscribe(() => {
    const { record, busy, sending, error, files, saveFailed, addressing } = composer.state
    const recovers = error !== '' && saveFailed === 'passing'
    // Whoever goes on typing must not put off the next try.
    const now = recovers ? [recovers] : [record?.draft, record?.saved, busy, sending, error, files.work, addressing]
    if (now.every((value, index) => value === seen[index])) return
    seen = now
    cancel()
    cancel = composer.clock.after(recovers ? RECOVERY_TIME : QUIET_TIME, () => {
      if (recovers) composer.set({ error: '', saveFailed: null })
      else if (mustSave(composer)) save(composer)
    })
  })
  return () => {
    cancel()
    stop()
  }
}

function mustSave(composer: Composer): boolean {
  const { record, busy, sending, error, files } = composer.state
  if (!record || busy || sending || error || files.work || record.draft.submissionPending) return false
  if (draftFingerprint(record.draft) === record.saved) return false
  return record.save.request !== undefined || !isAddressOpen(composer)
}

/** While an address is still being typed, there is nothing to complain of. */
function isAddressOpen(composer: Composer): boolean {
  const { record, addressing } = composer.state
  if (senderOf(composer) && sendingAddress(composer) === undefined) return true
  const { to, cc, bcc, replyTo } = record!.draft
  return addressing && ![to, cc, bcc, replyTo].flatMap(typedAddresses).every(validAddress)
}

/** Saves what is written now. A save whose outcome was open is settled first, with the text that it had. */
export async function saveAll(composer: Composer): Promise<void> {
  const isOpen = composer.state.record?.save.request !== undefined
  await save(composer)
  if (isOpen && !composer.state.error) await save(composer)
}

export async function save(composer: Composer): Promise<void> {
  const { record, busy, files } = composer.state
  const saveDraft = composer.source?.saveDraft
  if (!record || !saveDraft || busy || files.work || record.draft.submissionPending) return
  const { draft, save: write } = record
  if (draft.id && !draft.requiresNewRevision && isSaved(record)) return closeIfWanted(composer)
  if (!write.request && !sendingAddress(composer)) {
    const error = 'Finish the sender address for the selected domain.'
    composer.set({ error, saveFailed: 'refused', closing: false })
    return
  }
  composer.set({ busy: true, error: '', saveFailed: null, canCopy: false, status: 'Saving to Drafts…' })
  const request = write.request ?? { ...draft, operationId: crypto.randomUUID() }
  try {
    const answer = await repeatedly(composer, () => write.send(request, (sent) => composer.outcome(saveDraft(sent))))
    takeSaved(composer, request, answer)
  } catch (error) {
    showFailure(composer, await explained(composer, error))
  }
}

/** Says it when another window or device has sent the message: whoever does not know would send it again. */
async function explained(composer: Composer, failure: unknown): Promise<unknown> {
  const { id, draftId } = composer.state.record!.draft
  const sendStatus = composer.source?.sendStatus
  if (!(failure instanceof ApiError) || failure.code !== 'DRAFT_CHANGED' || !id || !sendStatus) return failure
  const { status } = await composer.outcome(sendStatus({ id, draftId })).catch(() => ({ status: 'unknown' }))
  if (status !== 'accepted' && status !== 'scheduled') return failure
  return new ApiError(failure.status, failure.code, SENT_ELSEWHERE)
}

async function repeatedly<T>(composer: Composer, send: () => Promise<T>): Promise<T> {
  for (let left = QUIET_REPEATS; ; left--) {
    try {
      return await send()
    } catch (error) {
      if (left === 0 || !(error instanceof ApiError) || error.code !== 'DRAFT_BUSY') throw error
    }
    await composer.outcome(pause(composer.clock, REPEAT_AFTER, composer.opening))
  }
}

/** What the user typed meanwhile stays, and is saved next. */
function takeSaved(composer: Composer, request: DraftRequest, answer: SavedDraft): void {
  const record = composer.state.record!
  const { id, requiresNewRevision, submissionPending, warning } = answer
  const files = mergeSavedAttachments(request.attachments, answer.attachments, record.draft.attachments)
  const draft = { ...record.draft, id, requiresNewRevision, submissionPending, attachments: files.current }
  const saved = draftFingerprint({ ...request, attachments: files.saved })
  const status = draftFingerprint(draft) === saved ? 'Saved to Drafts' : 'Unsaved changes'
  composer.keep({ ...record, draft, saved, savedAt: Date.now() }, { busy: false, status: warning ?? status })
  closeIfWanted(composer)
}

function showFailure(composer: Composer, error: unknown): void {
  const { status, code } = error instanceof ApiError ? error : { status: 0, code: '' }
  const passes = !code || OPEN.includes(code) || status === 429 || status >= 500
  if (composer.state.closing && isSignInOver(error)) {
    leave(composer)
    return
  }
  if (code === 'SEND_UNCERTAIN') composer.changeDraft({ submissionPending: true })
  if (code === 'ATTACHMENT_CHANGED') forgetUploads(composer.source?.uploadDraftFile)
  composer.set({
    busy: false,
    closing: false,
    canCopy: OVERTAKEN.includes(code),
    status: KEPT,
    error: messageOf(error, 'The draft could not save. Your text is kept in this tab.'),
    saveFailed: passes ? 'passing' : status === 400 || status === 413 ? 'unfit' : 'refused',
  })
}

/** Goes on with the text as a draft of its own, after somebody else changed this one. */
export async function saveAsCopy(composer: Composer): Promise<void> {
  const { record, canCopy, busy, sending, files } = composer.state
  if (!record || !canCopy || busy || sending || files.work || record.pendingFileNames.length) return
  const { id: _, requiresNewRevision: _new, submissionPending: _pending, ...text } = record.draft
  const draft = { ...text, draftId: crypto.randomUUID() }
  composer.keep(
    { ...record, draft, saved: '', save: newSave() },
    {
      title: 'New draft copy',
      notice:
        'This is a separate draft with your edits. The other draft is unchanged. Any unavailable files must be attached again.',
      canCopy: false,
      closing: false,
      error: '',
      saveFailed: null,
    },
  )
  await save(composer)
}

/** Closes once everything is saved. */
export async function close(composer: Composer): Promise<void> {
  const { record, busy, sending, files } = composer.state
  if (sending || files.work) return
  if (busy) {
    if (record) composer.set({ closing: true })
    return
  }
  if (record?.pendingFileNames.length) {
    const error = 'Some files have not uploaded. Retry or remove the pending files before closing.'
    composer.set({ closing: false, files: { ...files, error } })
    return
  }
  if (!record || isSaved(record)) return discard(composer)
  if (record.draft.submissionPending) {
    // Only the button beside the reason gives up edits that cannot be saved.
    composer.set({ error: composer.state.error || SEND_OPEN })
    return
  }
  composer.set({ closing: true })
  await save(composer)
}

/** Closes without saving; what the server has stays there. */
export function discard(composer: Composer): void {
  IN_TAB_DRAFTS.delete(composer.scope)
  composer.end()
  composer.writing.close()
}

/** Gives way to a new sign-in, for which the text waits. */
function leave(composer: Composer): void {
  composer.end()
  composer.writing.close()
  composer.notify(KEPT)
}

function closeIfWanted(composer: Composer): void {
  const { record, closing } = composer.state
  if (closing && record && isSaved(record)) close(composer)
}
