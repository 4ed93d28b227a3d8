/*
 * Provides the unfinished sample message and renders it as a row that looks like part of the
 * message list. The hook decides whether there is a draft to show, and the row reopens it through
 * the `compose` command of the workspace.
 */
import { useStore } from '../../lib/use-store.ts'
import { Icon } from '../../ui/Icon.tsx'
import { isEmptyDraft, type SampleDraft, useSampleTexts } from '../../workspace/sample-texts.ts'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { useMail } from '../use-mail.ts'

/** The unfinished message of the sample mailbox, if its Drafts folder is shown. */
export function useSampleDraft(): SampleDraft | undefined {
  const { compose } = useSampleTexts()
  // A search hides the draft even if it was started from Drafts.
  const isVisible = useMail((mail) => !mail.live && mail.folder === 'Drafts' && !mail.searching)
  return isVisible && !isEmptyDraft(compose) ? compose : undefined
}

export function SampleDraftRow({ subject }: SampleDraft) {
  // The store may hold no such command, in which case a click does nothing.
  const compose = useStore(useWorkspace().commands, (state) => state.compose)
  return (
    <div role="listitem">
      <button type="button" className="draft-row" onClick={() => compose?.()}>
        <Icon name="file-pen-line" />
        <strong>{subject || 'New message'}</strong>
        <small>Continue saved draft</small>
      </button>
    </div>
  )
}
