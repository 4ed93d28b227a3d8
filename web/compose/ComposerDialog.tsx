import { type ClipboardEvent, type FormEvent, type MouseEvent, useId } from 'react'
import { isTouchScreen } from '../lib/touch-screen.ts'
import { Alert } from '../ui/Alert.tsx'
import { IconButton } from '../ui/IconButton.tsx'
import { keepFocusInText } from '../ui/keep-focus-in-text.ts'
import { Modal } from '../ui/Modal.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { showInView } from '../ui/show-in-view.ts'
import { useUnsavedWork } from '../ui/use-unsaved-work.ts'
import { ComposerAttachments } from './ComposerAttachments.tsx'
import { ComposerBody } from './ComposerBody.tsx'
import { ComposerError } from './ComposerError.tsx'
import { ComposerFields } from './ComposerFields.tsx'
import { ComposerFooter } from './ComposerFooter.tsx'
import { ComposerPrompt } from './ComposerPrompt.tsx'
import type { ComposerState } from './composer.ts'
import { DeliveryOptionsPanel } from './DeliveryOptionsPanel.tsx'
import { isSaved } from './in-tab-drafts.ts'
import { canMoveToTrash, moveToTrash } from './move-to-trash.ts'
import { load } from './open-draft.ts'
import { pasteFiles } from './paste-files.ts'
import { SenderSuggestion } from './SenderSuggestion.tsx'
import { close, save } from './save-draft.ts'
import { useComposer, useComposerState } from './use-composer.ts'

export function ComposerDialog() {
  const composer = useComposer()
  const titleId = useId()
  const title = useComposerState((state) => state.title)
  const notice = useComposerState((state) => state.notice)
  const draftId = useComposerState((state) => state.record?.draft.draftId)
  const busy = useComposerState(cannotClose)
  const isSubmitting = useComposerState(({ sending, record }) => sending && record?.draft.submissionPending === true)
  useUnsavedWork(useComposerState(hasUnsavedWork))

  const submit = (event: FormEvent) => {
    event.preventDefault()
    // React also passes on the submit events of dialogs that were opened from this one.
    if (event.target === event.currentTarget) save(composer)
  }
  const paste = (event: ClipboardEvent) => pasteFiles(composer, event.nativeEvent)
  const press = (event: MouseEvent) => {
    const isWriting = document.activeElement?.matches('textarea, [contenteditable="true"]')
    // On a touch screen, a tap beside the text closes the keyboard.
    if (isWriting && !isTouchScreen() && event.currentTarget.contains(event.target as Node)) keepFocusInText(event)
  }

  return (
    <Modal className="dialog composer" labelledBy={titleId} busy={busy} onClose={() => close(composer)}>
      <form noValidate onSubmit={submit} onPasteCapture={paste} onMouseDown={press}>
        <div className="dialog-head">
          <h2 id={titleId}>{title}</h2>
          {draftId && <TrashButton />}
          <IconButton
            name="x"
            label="Close composer"
            className="dialog-close"
            disabled={busy}
            onClick={() => close(composer)}
          />
        </div>
        {/* Otherwise, Orca reads out each field that is enabled again, but not the error. */}
        <div className="dialog-body scroller" inert={isSubmitting}>
          <SignatureNotice />
          {notice && (
            // Below a long text, "Insert signature" would otherwise seem to do nothing if the signature is there already.
            <p key={notice} ref={showInView} className="composer-notice">
              {notice}
            </p>
          )}
          {draftId ? (
            <>
              <SenderSuggestion />
              <ComposerFields key={draftId} />
              <ComposerBody key={`${composer.scope}:${draftId}`} />
              <ComposerAttachments />
              <DeliveryOptionsPanel />
            </>
          ) : (
            <OpeningDraft />
          )}
        </div>
        {draftId && (
          <div className="composer-obstacles">
            <ComposerError />
            <ComposerPrompt />
          </div>
        )}
        <ComposerFooter />
      </form>
    </Modal>
  )
}

function TrashButton() {
  const composer = useComposer()
  const disabled = useComposerState(
    ({ sending, files, record }) => sending || files.work !== null || record?.draft.submissionPending === true,
  )
  if (!canMoveToTrash(composer)) return null
  return (
    <IconButton name="trash-2" label="Move draft to Trash" disabled={disabled} onClick={() => moveToTrash(composer)} />
  )
}

function OpeningDraft() {
  const error = useComposerState((state) => state.error)
  return error ? <Alert>{error}</Alert> : <StatusLine busy>Opening draft…</StatusLine>
}

/** The images of the signature are loaded before the message can be edited, which can take time or fail. */
function SignatureNotice() {
  const composer = useComposer()
  const signature = useComposerState((state) => state.signature)
  const busy = useComposerState((state) => state.busy)
  if (signature === 'loading') {
    return (
      <p role="status" className="composer-notice">
        Loading signature images...{' '}
        <button type="button" className="link" onClick={() => load(composer, { unsigned: true })}>
          Skip signature
        </button>
      </p>
    )
  }
  if (signature !== 'failed') return null
  return (
    <div className="composer-notice">
      <p>The signature could not load. Retry, or open this draft without a signature.</p>
      <button type="button" disabled={busy} onClick={() => load(composer)}>
        Retry signature
      </button>
      <button type="button" disabled={busy} onClick={() => load(composer, { unsigned: true })}>
        Open without signature
      </button>
    </div>
  )
}

/** Whether the composer can't be closed now. It can while a save is running, and closes after that. */
function cannotClose({ record, busy, sending, files }: ComposerState): boolean {
  return sending || files.work !== null || (busy && !record)
}

/**
 * Whether leaving the page would lose something. While a message is being sent, the user may still want to undo that.
 */
function hasUnsavedWork({ record, sending }: ComposerState): boolean {
  return sending || (record !== null && (record.pendingFileNames.length > 0 || !isSaved(record)))
}
