import { type ClipboardEvent, type FormEvent, useId } from 'react'
import { Alert } from '../ui/Alert.tsx'
import { IconButton } from '../ui/IconButton.tsx'
import { Modal } from '../ui/Modal.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { useHeldWork } from '../ui/use-held-work.ts'
import { ComposerAttachments } from './ComposerAttachments.tsx'
import { ComposerBody } from './ComposerBody.tsx'
import { ComposerError } from './ComposerError.tsx'
import { ComposerFields } from './ComposerFields.tsx'
import { ComposerFooter } from './ComposerFooter.tsx'
import { ComposerPrompt } from './ComposerPrompt.tsx'
import type { ComposerState } from './composer.ts'
import { DeliveryOptionsPanel } from './DeliveryOptionsPanel.tsx'
import { isSaved } from './in-tab-drafts.ts'
import { load } from './opening.ts'
import { pasteFiles } from './paste-files.ts'
import { SenderSuggestion } from './SenderSuggestion.tsx'
import { close, save } from './saving.ts'
import { canThrowAway, throwAway } from './throwing-away.ts'
import { useComposer, useComposerState } from './use-composer.ts'

export function ComposerDialog() {
  const composer = useComposer()
  const titleId = useId()
  const title = useComposerState((state) => state.title)
  const notice = useComposerState((state) => state.notice)
  const draftId = useComposerState((state) => state.record?.draft.draftId)
  const heldOpen = useComposerState(isHeldOpen)
  useHeldWork(useComposerState(holdsWork))

  const submit = (event: FormEvent) => {
    event.preventDefault()
    // React hands on the forms of dialogs that were opened from this one, too.
    if (event.target === event.currentTarget) save(composer)
  }
  const paste = (event: ClipboardEvent) => pasteFiles(composer, event.nativeEvent)

  return (
    <Modal className="dialog composer" labelledBy={titleId} busy={heldOpen} onClose={() => close(composer)}>
      <form noValidate onSubmit={submit} onPasteCapture={paste}>
        <div className="dialog-head">
          <h2 id={titleId}>{title}</h2>
          {draftId && <TrashButton />}
          <IconButton
            name="x"
            label="Close composer"
            className="dialog-close"
            disabled={heldOpen}
            onClick={() => close(composer)}
          />
        </div>
        <div className="dialog-body scroller">
          <SignatureNotice />
          {notice && <p className="composer-notice">{notice}</p>}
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
    ({ busy, sending, files, record }) =>
      busy || sending || files.work !== null || record?.draft.submissionPending === true,
  )
  if (!canThrowAway(composer)) return null
  return (
    <IconButton name="trash-2" label="Move draft to Trash" disabled={disabled} onClick={() => throwAway(composer)} />
  )
}

function OpeningDraft() {
  const error = useComposerState((state) => state.error)
  return error ? <Alert>{error}</Alert> : <StatusLine busy>Opening draft…</StatusLine>
}

/** The images of the signature are attached before the message can be written; that can take time, and fail. */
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

/** It cannot close now. A save is no reason: the dialog closes after it. */
function isHeldOpen({ record, busy, sending, files }: ComposerState): boolean {
  return sending || files.work !== null || (busy && !record)
}

/** On its way out a message is saved, but whoever leaves now may take it back without knowing. */
function holdsWork({ record, sending }: ComposerState): boolean {
  return sending || (record !== null && (record.pendingFileNames.length > 0 || !isSaved(record)))
}
