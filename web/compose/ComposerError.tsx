/*
 * Displays the error of the composer together with the ways out of it: saving the edits as a new
 * draft, or closing. Which buttons appear follows from the state of the draft, and nothing is
 * rendered without an error.
 */
import { useCallback } from 'react'
import { isTextField } from '../ui/context-menu.ts'
import { showInView } from '../ui/show-in-view.ts'
import { isSaved } from './in-tab-drafts.ts'
import { saveAsCopy } from './save-as-copy.ts'
import { discard } from './save-draft.ts'
import { useComposer, useComposerState } from './use-composer.ts'

/** Shows what failed, and how to continue. */
export function ComposerError() {
  const composer = useComposer()
  const error = useComposerState((state) => state.error)
  const busy = useComposerState((state) => state.busy || state.sending)
  const pending = useComposerState((state) => state.record?.draft.submissionPending === true)
  // Requires a record, as there is nothing to lose before a draft is open.
  const unsaved = useComposerState(({ error, record }) => error !== '' && record !== null && !isSaved(record))
  const canCopy = useComposerState((state) => state.canCopy)
  // A copy has to wait until running file work is done and no pending file names are left.
  const hasPendingFiles = useComposerState(
    ({ files, record }) => files.work !== null || !!record?.pendingFileNames.length,
  )

  /** On small phones the error is below the text. If an automatic save fails, the text has to stay where it is. */
  const showUnlessTyping = useCallback(
    (element: HTMLElement | null) => {
      const { activeElement } = document
      const isTyping =
        activeElement instanceof HTMLElement && (isTextField(activeElement) || activeElement.isContentEditable)
      // The error is left where it is only if the user is typing and the failed save was
      // automatic. After a save that the user asked for, it is scrolled into view even if the
      // focus is still in the text.
      if (!isTyping || !composer.state.isAutosaved) showInView(element)
    },
    [composer],
  )

  if (!error) return null
  return (
    <div role="alert" className="alert composer-error" ref={showUnlessTyping}>
      <p>{error}</p>
      {canCopy && (
        <p>
          <button type="button" disabled={busy || hasPendingFiles} onClick={() => saveAsCopy(composer)}>
            Save my edits as a new draft
          </button>{' '}
          Keeps this text and formatting in a separate draft. Unavailable files must be attached again.
        </p>
      )}
      {(pending || unsaved) && (
        <button type="button" disabled={busy} onClick={() => discard(composer)}>
          {pending ? 'Close and check later' : 'Close without saving changes'}
        </button>
      )}
    </div>
  )
}
