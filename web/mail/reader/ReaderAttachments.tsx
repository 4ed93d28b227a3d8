/*
 * Lists the files of the open message and lets the user download, preview or unwrap them.
 * Attachments owns the shared state: one transfer task, the part id of the one preview shown in
 * place, and the file open in the dialog. Each row gets these as props and reports clicks back
 * through callbacks, so opening one inline preview closes the other and a running download
 * disables the buttons of all rows. What a row offers depends on which functions the mail source
 * has and on whether the mailbox is live.
 */
import { useRef, useState } from 'react'
import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'
import type { MailMessage, MessageFile } from '../../api/message.ts'
import { DOWNLOAD_STARTED, startDownload } from '../../lib/start-download.ts'
import type { PreviewFormat } from '../../preview/preview.ts'
import { CLASS } from '../../ui/class-names.ts'
import { Icon } from '../../ui/Icon.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { type TaskHandle, useTask } from '../../ui/use-task.ts'
import { useSource, useWorkspace } from '../../workspace/use-workspace.ts'
import { isInRole } from '../mailboxes.ts'
import { useMail } from '../use-mail.ts'
import { AttachmentPreviewDialog } from './AttachmentPreviewDialog.tsx'
import { attachmentFormat, attachmentPreviewFile, isTnefAttachment } from './attachment-files.ts'
import { InlineAttachmentPreview } from './InlineAttachmentPreview.tsx'
import { isTnefTarget, TnefFilesPanel } from './TnefFilesPanel.tsx'
import './reader-attachments.css'

/**
 * 2 MiB. Larger images and PDFs can still be previewed, but only after a click.
 */
const MAX_AUTO_PREVIEW_BYTES = 2_097_152

export function ReaderAttachments() {
  const message = useMail((mail) => mail.message)
  return message?.files.length ? <Attachments message={message} /> : null
}

function Attachments({ message }: { message: MailMessage }) {
  // Undefined if the source cannot download attachments. The rows then disable their download
  // buttons in a live mailbox.
  const prepare = useSource().attachmentDownload
  const { notify } = useWorkspace().notices
  /** The running download. There is only one at a time, including files inside Outlook attachments. */
  const transfer = useTask()
  const { busy, error, run } = transfer
  // The shared task may be working on a file inside a container. The cancel button and the error
  // of this list are then left out, because they concern its own files only.
  const isAttachment = !isTnefTarget(transfer.target)
  const [canceled, setCanceled] = useState(false)
  const { files, inlineImages } = message
  // Inline images are matched by part id, because the message body already shows them.
  const isInMessage = (file: MessageFile) => inlineImages.some(({ partId }) => partId === file.partId)
  const isJunk = useMail(({ mailboxes }) => isInRole('junk', message, mailboxes))
  // The initializer runs once, when the component mounts. It takes the first file that is small
  // enough and not already in the message, for example the third of three if the first is inline
  // and the second has 3 MiB. In junk mail nothing is chosen, so no attachment is fetched before a
  // click.
  const [previewedPartId, setPreviewedPartId] = useState(() =>
    isJunk ? undefined : files.find((file) => hasAutoPreview(file) && !isInMessage(file))?.partId,
  )
  const [dialog, setDialog] = useState<MessageFile>()

  const download = ({ partId }: MessageFile) => {
    // A file without a part id cannot be requested from the source.
    if (!prepare || !partId) return
    // Removes the message about an earlier canceled download before the new one starts.
    setCanceled(false)
    run(
      async (signal) => {
        const link = await prepare(message.id, partId, signal)
        // A cancel can arrive while the link is being prepared, and prepare may still resolve.
        // Without this check, the canceled download would start anyway.
        signal.throwIfAborted()
        startDownload(link)
        notify(DOWNLOAD_STARTED, 'nav')
      },
      'The attachment could not be downloaded.',
      partId,
    )
  }
  // The flag is needed because the task is merely no longer busy after a cancel, which looks the
  // same as a finished download. The text appears once busy is false.
  const cancel = () => {
    transfer.cancel()
    setCanceled(true)
  }

  return (
    <section className="attachments" aria-label="Attachments">
      <h3>
        <Icon name="paperclip" />
        {files.length} {files.length === 1 ? 'attachment' : 'attachments'}
      </h3>
      {files.map((file, index) => (
        <Attachment
          key={file.partId ?? index}
          file={file}
          messageId={message.id}
          transfer={transfer}
          onDownload={download}
          isPreviewShown={file.partId !== undefined && previewedPartId === file.partId}
          onShow={(show) => setPreviewedPartId(show ? file.partId : undefined)}
          onExpand={() => setDialog(file)}
        />
      ))}
      {busy && isAttachment && (
        <button type="button" className="quiet" onClick={cancel}>
          Cancel download
        </button>
      )}
      <StatusLine>{canceled && !busy && 'Download canceled.'}</StatusLine>
      {error && isAttachment && <StatusLine error={error} />}
      {dialog && <AttachmentPreviewDialog file={dialog} messageId={message.id} onClose={() => setDialog(undefined)} />}
    </section>
  )
}

interface AttachmentProps {
  file: MessageFile
  messageId: string
  transfer: TaskHandle
  onDownload(file: MessageFile): void
  /** Whether its preview is shown. */
  isPreviewShown: boolean
  /**
   * True makes this file the one that is shown inline, false closes the inline preview.
   */
  onShow(show: boolean): void
  onExpand(): void
}

function Attachment({ file, messageId, transfer, onDownload, isPreviewShown, onShow, onExpand }: AttachmentProps) {
  const live = useMail((mail) => mail.live)
  // Sources may lack either function. Without attachment there are no preview buttons, and without
  // tnefFiles a container is listed like any other file.
  const previews = useSource().attachment !== undefined
  const unwraps = useSource().tnefFiles !== undefined
  const toggle = useRef<HTMLButtonElement>(null)
  const button = <AttachmentButton file={file} transfer={transfer} onDownload={onDownload} />
  // An unknown size counts as 0 and passes the limit. Files that are too large fall through to the
  // plain row below, where they can still be downloaded. This return has to stay after the hooks,
  // which must run in each render.
  if (live && unwraps && file.partId && isTnefAttachment(file) && (file.bytes ?? 0) <= ATTACHMENT_LIMIT) {
    return (
      <TnefFilesPanel messageId={messageId} wrapper={file} transfer={transfer}>
        {button}
      </TnefFilesPanel>
    )
  }
  // Null means that no preview button is rendered, either because the format is not supported or
  // because the mailbox is not live.
  const format = live && previews ? attachmentFormat(attachmentPreviewFile(file)) : null
  const inline = isInline(format)
  const close = () => {
    // The button that closes the preview disappears with it.
    toggle.current?.focus({ preventScroll: true })
    onShow(false)
  }
  return (
    <>
      <div className={CLASS.attachmentBlock}>
        {button}
        {format && (
          <button
            ref={toggle}
            type="button"
            aria-label={`${inline && isPreviewShown ? 'Hide preview of' : 'Preview'} ${file.name}`}
            disabled={transfer.busy}
            onClick={() => (inline ? onShow(!isPreviewShown) : onExpand())}
          >
            {inline && isPreviewShown ? 'Hide preview' : 'Preview'}
          </button>
        )}
      </div>
      {inline && isPreviewShown && (
        <InlineAttachmentPreview file={file} messageId={messageId} onExpand={onExpand} onClose={close} />
      )}
    </>
  )
}

/**
 * Images and PDFs open below their row. Other supported formats go to the dialog, and null gives
 * false.
 */
function isInline(format: PreviewFormat | null): boolean {
  return format?.kind === 'image' || format?.kind === 'pdf'
}

/**
 * A file of exactly 2,097,152 bytes still qualifies, and so does one of unknown size, which counts
 * as 0.
 */
function hasAutoPreview(file: MessageFile): boolean {
  return isInline(attachmentFormat(attachmentPreviewFile(file))) && (file.bytes ?? 0) <= MAX_AUTO_PREVIEW_BYTES
}

interface AttachmentButtonProps {
  file: MessageFile
  transfer: TaskHandle
  onDownload(file: MessageFile): void
}

/**
 * In a live mailbox the button is disabled without a part id, without a download function or while
 * any transfer runs. In the sample mailbox it stays enabled, so that a click can explain itself.
 */
function AttachmentButton({ file, transfer: { busy, target }, onDownload }: AttachmentButtonProps) {
  const live = useMail((mail) => mail.live)
  const canDownload = useSource().attachmentDownload !== undefined
  const { notify } = useWorkspace().notices
  // Busy alone would mark every row as preparing, because all rows share one task.
  const preparing = busy && target === file.partId
  return (
    <button
      type="button"
      className={CLASS.attachment}
      aria-label={live ? `Download ${file.name}` : undefined}
      disabled={live && (!file.partId || !canDownload || busy)}
      onClick={({ detail }) => {
        // Many people double-click files, and would get each of them twice.
        if (detail > 1) return
        // Sample files have no content to fetch, so a click only shows a notice.
        if (live) onDownload(file)
        else notify(`${file.name} is a sample attachment.`)
      }}
    >
      <Icon name={file.kind} />
      <strong title={file.name} dir="auto">
        {file.name}
      </strong>
      <small>{preparing ? 'Preparing download…' : live ? file.size : `${file.size} · PDF`}</small>
      <Icon name="arrow-down-to-line" />
    </button>
  )
}
