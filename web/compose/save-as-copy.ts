import type { DraftRecord } from '../../shared/mail/drafts.ts'
import { ApiError } from '../api/request.ts'
import { composerImageKey, mergeSavedAttachments } from './attachments.ts'
import type { Composer } from './composer.ts'
import { type ComposerAttachment, type ComposerDraft, withoutDeleted } from './composer-draft.ts'
import { setFiles } from './file-work.ts'
import { newSave, save } from './save-draft.ts'

type OtherDraft = Pick<DraftRecord, 'id' | 'attachments'>

/** Saves the text as a new draft, after this one was changed elsewhere. */
export async function saveAsCopy(composer: Composer): Promise<void> {
  const { canCopy, busy, sending } = composer.state
  const { draft: original, pendingFileNames } = composer.state.record ?? {}
  if (!original || !canCopy || busy || sending || composer.state.files.work || pendingFileNames?.length) return
  composer.set({ busy: true, status: 'Saving to Drafts…' })
  const other = await composer.whileOpen(loadOther(composer, original))
  const record = composer.state.record!
  const { id: _, requiresNewRevision: _new, submissionPending: _pending, ...text } = record.draft
  const attachments = other ? copyFiles(composer, text.attachments, other) : text.attachments
  const draft = { ...text, attachments, draftId: crypto.randomUUID() }
  // The body is mounted again for another draft.
  composer.caret = composer.currentCaret
  composer.setRecord(
    { ...record, draft, saved: '', save: newSave() },
    {
      busy: false,
      title: 'New draft copy',
      notice:
        'This is a separate draft with your edits. The other draft is unchanged. Any unavailable files must be attached again.',
      canCopy: false,
      error: '',
      saveFailure: null,
    },
  )
  await save(composer)
}

/** Returns undefined if the draft can't be loaded now, and a draft without files if it no longer exists. */
async function loadOther({ source }: Composer, { id, draftId }: ComposerDraft): Promise<OtherDraft | undefined> {
  try {
    // A draft that was moved to Trash is only found by its id.
    return await source!.loadCurrentDraft!(draftId).catch(() => source!.loadDraft!(id!))
  } catch (error) {
    return error instanceof ApiError && error.code === 'DRAFT_CHANGED' ? { id: '', attachments: [] } : undefined
  }
}

/**
 * The saved files were in the revision that was replaced, so those of the new one are used. Files that were removed from
 * it are uploaded again or, if this page doesn't have them, omitted: they would prevent saving the text.
 */
function copyFiles(composer: Composer, files: ComposerAttachment[], other: OtherDraft): ComposerAttachment[] {
  const { saved } = mergeSavedAttachments(files, other.attachments, [])
  // The other draft may have an earlier version of a file that was just attached.
  const copies = files.map((file, index) => (file.uploadId ? file : saved[index]!))
  const isAvailable = (file: ComposerAttachment) =>
    file.sourceId === other.id ||
    Boolean(file.uploadId || file.firstUploadId || composer.localImages.has(composerImageKey(file) ?? ''))
  const missingNames = withoutDeleted(copies.filter((file) => !isAvailable(file))).map(({ name }) => name)
  if (missingNames.length > 0)
    setFiles(composer, { error: `These files are no longer available. Choose them again: ${missingNames.join(', ')}` })
  return copies.filter(isAvailable)
}
