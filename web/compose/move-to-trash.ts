import type { MailFolder } from '../api/source.ts'
import { errorMessage } from '../lib/error-message.ts'
import { withoutUnfinishedAddresses } from './autosave.ts'
import type { Composer } from './composer.ts'
import { isSaved } from './in-tab-drafts.ts'
import { discard, saveAll } from './save-draft.ts'

export function canMoveToTrash({ source, options }: Composer): boolean {
  return source?.membership !== undefined && options?.mailActionsEnabled === true
}

/** Moves the draft to the trash. It is saved first, so that nothing is lost, except unfinished addresses. */
export async function moveToTrash(composer: Composer): Promise<void> {
  const { record, sending, files } = composer.state
  if (!record || sending || files.work || record.draft.submissionPending) return
  const draft = withoutUnfinishedAddresses(record.draft)
  composer.changeDraft(draft)
  if (!draft.id && isSaved({ ...record, draft })) return discard(composer)
  await composer.waitForSave()
  await saveAll(composer)
  const saved = composer.state.record
  if (!saved?.draft.id || !isSaved(saved)) return
  const { id, mailboxId } = saved.draft

  composer.set({ busy: true, error: '' })
  try {
    const trash = (await composer.whileOpen(composer.source!.mailboxes())).find(isTrash)
    if (!trash) throw new Error('This mailbox has no Trash folder.')
    const move = mover(composer, id)
    await composer.whileOpen(move(mailboxId, trash.id))
    const { account, notices } = composer.writing.workspace
    discard(composer)
    // Otherwise, the error of an earlier action would hide this notice and look like the result.
    notices.clearError()
    notices.offerUndo({
      text: 'Moved to Trash.',
      run: () =>
        composer.writing.workspace
          .change('mail', () => move(trash.id, mailboxId))
          .then(() => notices.notify('Undone.'))
          .catch(() => {})
          .finally(() => account.reload()),
    })
  } catch (error) {
    composer.set({
      busy: false,
      saveFailure: null,
      error: errorMessage(error, 'The draft could not be moved to Trash. Try again.'),
    })
  }
}

function mover({ source }: Composer, id: string) {
  return async (from: string, to: string) => {
    const [outcome] = await source!.membership!([
      { id, kind: 'move', sourceId: from, targetId: to, expectedMailboxIds: [from] },
    ])
    if (!outcome || 'status' in outcome) throw new Error(outcome?.message)
  }
}

function isTrash({ role, virtual, myRights }: MailFolder): boolean {
  return role === 'trash' && !virtual && myRights.mayAddItems
}
