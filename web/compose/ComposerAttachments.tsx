import { ATTACHMENT_LIMIT, MAX_ATTACHMENTS } from '../../shared/lib/attachment-limit.ts'
import { formatFileSize, formatKilobytes } from '../lib/format-bytes.ts'
import type { UploadProgress } from '../lib/upload-sequentially.ts'
import { FileButton } from '../ui/FileButton.tsx'
import { Icon } from '../ui/Icon.tsx'
import { IconButton } from '../ui/IconButton.tsx'
import { ProgressLine } from '../ui/ProgressLine.tsx'
import { showInView } from '../ui/show-in-view.ts'
import { isInlineImageFile } from './attachments.ts'
import { type ComposerAttachment, withoutDeleted } from './composer-draft.ts'
import { addFiles, canAttachFiles, canQueueFiles, clearQueue, removeAttachment, uploadQueue } from './composer-files.ts'
import { senderOf } from './composer-sender.ts'
import { hasSignature, insertSignature } from './composer-signature.ts'
import { isBlocked } from './file-work.ts'
import { insertAttachment } from './inline-images.ts'
import { keepWriting } from './keep-writing.ts'
import { ComposerTemplates } from './templates/ComposerTemplates.tsx'
import { useComposer, useComposerState, useWriting } from './use-composer.ts'

export function ComposerAttachments() {
  const composer = useComposer()
  const draftAttachments = useComposerState((state) => state.record!.draft.attachments)
  const attachments = withoutDeleted(draftAttachments)
  // These functions read the state, so they must run again after each change.
  const blocked = useComposerState(() => !canAttachFiles(composer) || !canQueueFiles(composer))
  const limit = useWriting(({ options }) => options?.limits.attachmentsBytes ?? ATTACHMENT_LIMIT)

  return (
    <>
      <div className="composer-files-head">
        <FileButton
          label="Choose attachments"
          className="quiet"
          multiple
          disabled={blocked}
          onMouseDown={keepWriting}
          onFiles={(files) => addFiles(composer, files)}
        >
          <Icon name="paperclip" />
          Attach files
        </FileButton>
        <InsertSignature />
        <ComposerTemplates />
        <small>
          Up to {Math.floor(limit / 1_048_576)} MB in {MAX_ATTACHMENTS} files
        </small>
      </div>
      <section className="composer-files" aria-label="Draft attachments">
        {attachments.length > 0 && (
          <ul>
            {attachments.map((attachment, index) => (
              <AttachmentRow key={rowKey(attachment, attachments.slice(index + 1))} attachment={attachment} />
            ))}
          </ul>
        )}
        <FileWorkLine />
        <FileError />
      </section>
    </>
  )
}

/**
 * Identifies a file by its name, since its ids change each time the draft is saved, and the focus would move to another
 * file. Files with the same name are counted from the end: if the first one is removed, its button must not become that
 * of the next one, which the second click of a double click would remove.
 */
function rowKey({ name }: ComposerAttachment, filesBelow: ComposerAttachment[]): string {
  return `${filesBelow.filter((file) => file.name === name).length} ${name}`
}

function InsertSignature() {
  const composer = useComposer()
  const disabled = useComposerState(() => isBlocked(composer))
  const isVisible = useComposerState(() => hasSignature(senderOf(composer)))
  if (!isVisible) return null
  return (
    <button
      type="button"
      className="quiet"
      disabled={disabled}
      onMouseDown={keepWriting}
      onClick={() => insertSignature(composer)}
    >
      <Icon name="pen-line" />
      Insert signature
    </button>
  )
}

function AttachmentRow({ attachment }: { attachment: ComposerAttachment }) {
  const composer = useComposer()
  const disabled = useComposerState(() => isBlocked(composer))
  const { name, size, cid } = attachment
  const canInsert =
    useComposerState(({ record }) => record?.draft.html !== undefined) && !cid && isInlineImageFile(attachment)
  return (
    <li>
      <Icon name={cid ? 'image' : 'file-text'} />
      <strong dir="auto">{name}</strong>
      <span>
        {formatKilobytes(size)}
        {cid && ' · In message'}
      </span>
      {canInsert && (
        <button
          type="button"
          className="link"
          aria-label={`Insert ${name} into message`}
          disabled={disabled}
          onClick={() => insertAttachment(composer, attachment)}
        >
          In message
        </button>
      )}
      <IconButton
        name="x"
        label={cid ? `Remove image ${name}` : `Remove ${name}`}
        disabled={disabled}
        onMouseDown={keepWriting}
        onClick={() => removeAttachment(composer, attachment)}
      />
    </li>
  )
}

function FileWorkLine() {
  const { files: initialFiles = [] } = useComposer().intent
  const { work, queue } = useComposerState((state) => state.files)
  if (!work) return null
  const { status, progress, cancel } = work
  // Below a long text, the progress would not be visible. Don't scroll while images are being inserted, since the user
  // is writing there, nor for a file that the message was opened with, since the user starts with the recipient.
  const mustScroll = progress && queue.some(({ file, inline }) => !inline && !initialFiles.includes(file))
  return (
    <div ref={mustScroll ? showInView : undefined}>
      <ProgressLine status={status} {...(progress && uploadProgress(status, progress))}>
        <button type="button" className="quiet" onClick={cancel}>
          {progress ? 'Cancel upload' : 'Cancel image insertion'}
        </button>
      </ProgressLine>
    </div>
  )
}

function uploadProgress(status: string, progress: UploadProgress) {
  const { index, count } = progress
  const [done, total] = [formatFileSize(progress.done), formatFileSize(progress.total)]
  return {
    progress,
    label: 'Attachment upload progress',
    valueText: `${done} of ${total} transferred. ${status}`,
    detail: `File ${index} of ${count} · ${done} / ${total}`,
  }
}

function FileError() {
  const composer = useComposer()
  const { error, errorCount, work, queue } = useComposerState((state) => state.files)
  const names = useComposerState((state) => state.record!.pendingFileNames)
  const busy = useComposerState((state) => state.busy)

  if (!error && (!names.length || work || busy)) return null
  return (
    // Shown again if the same error is repeated. Otherwise, the close button would seem to do nothing.
    <div key={errorCount} role="alert" className="alert" ref={error ? showInView : undefined}>
      <p>{error}</p>
      {names.length > 0 && (
        <div className="composer-choices">
          {queue.length > 0 && (
            <button type="button" disabled={work !== null} onClick={() => uploadQueue(composer)}>
              Retry upload
            </button>
          )}
          <button type="button" disabled={work !== null} onClick={() => clearQueue(composer)}>
            Remove pending files
          </button>
        </div>
      )}
    </div>
  )
}
