/*
 * Renders an Outlook attachment with a button that opens the list of files inside it, where each
 * file can be downloaded and, if its format and size allow, previewed. The list is fetched when
 * the panel is first opened and then kept in state while the panel is mounted. Listing and
 * downloading both run in the task that the parent passes in, and the target string of that task
 * decides which panel or row shows the progress and the error. A preview bypasses the task and
 * loads through the callback given to the dialog.
 */
import { type ReactNode, useState } from 'react'
import type { TnefFile } from '../../../shared/mail/mail.ts'
import type { MessageFile } from '../../api/message.ts'
import { downloadBlob } from '../../lib/start-download.ts'
import { CLASS } from '../../ui/class-names.ts'
import { Icon } from '../../ui/Icon.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import type { TaskHandle } from '../../ui/use-task.ts'
import { useSource, useWorkspace } from '../../workspace/use-workspace.ts'
import { FilePreviewDialog } from '../dialogs.ts'
import { attachmentFormat, formatAttachmentSize, tnefEntryFile } from './attachment-files.ts'
import './tnef-files-panel.css'

interface TnefFilesPanelProps {
  messageId: string
  wrapper: MessageFile
  /** The download task that all attachments of the message share. */
  transfer: TaskHandle
  /** The download button of the attachment itself. */
  children: ReactNode
}

/**
 * Two forms of target start with this: for part "2", `tnef:2` stands for loading the list and
 * `tnef:2:0` for downloading the file with index 0. The colon after the part ID keeps `tnef:2`
 * from matching the files of `tnef:21`.
 */
const TARGET_PREFIX = 'tnef:'

/** Whether the task loads the files inside an Outlook attachment, or their list. */
export function isTnefTarget(target: string): boolean {
  return target.startsWith(TARGET_PREFIX)
}

/** An Outlook attachment, with the files inside it. */
export function TnefFilesPanel({ messageId, wrapper, transfer, children }: TnefFilesPanelProps) {
  const list = useSource().tnefFiles
  const fetchFile = useSource().tnefFile
  const { notify } = useWorkspace().notices
  const [open, setOpen] = useState(false)
  const [files, setFiles] = useState<TnefFile[]>()
  const [previewedFile, setPreviewedFile] = useState<TnefFile>()
  const { busy, target, error, run } = transfer
  // Callers must render this panel just for attachments that have a part ID, since the requests
  // and the task key are built from it.
  const partId = wrapper.partId!
  const key = `${TARGET_PREFIX}${partId}`

  const toggle = () => {
    setOpen(!open)
    // `open` still holds the value from before the click, so this returns when the panel is being
    // closed. An empty list counts as loaded and is not fetched again, but after a failure `files`
    // is still undefined, so closing and reopening the panel tries again.
    if (open || files || !list) return
    run(
      async (signal) => {
        const innerFiles = await list(messageId, partId, signal)
        // A request can still resolve after it was aborted, and its result must not be stored
        // then.
        if (!signal.aborted) setFiles(innerFiles)
      },
      'The files inside this Outlook attachment could not be read.',
      key,
    )
  }
  const download = (file: TnefFile) => {
    if (!fetchFile) return
    run(
      async (signal) => {
        const { name, blob } = await fetchFile(messageId, partId, file.index, signal)
        // Throwing, rather than just skipping the download, ends the whole step: an aborted task
        // neither saves the file nor shows the notice.
        signal.throwIfAborted()
        downloadBlob(name, blob)
        notify(`Downloaded ${name}.`, 'nav')
      },
      'The file could not be downloaded.',
      `${key}:${file.index}`,
    )
  }

  return (
    <div className={`${CLASS.attachmentBlock} tnef-block`}>
      {children}
      <button type="button" aria-expanded={open} disabled={!open && busy} onClick={toggle}>
        {open
          ? 'Hide files'
          : files
            ? `Show ${files.length} ${files.length === 1 ? 'file' : 'files'}`
            : 'Show files inside'}
      </button>
      {open && (
        <fieldset className="tnef-files" aria-label={`Files inside ${wrapper.name}`}>
          {busy && target === key && <StatusLine busy>Opening the Outlook attachment…</StatusLine>}
          {files?.length === 0 && <p>No files inside. This Outlook attachment only carries message formatting.</p>}
          {files?.map((file) => (
            <div key={file.index} className="tnef-file">
              <button
                type="button"
                className={CLASS.attachment}
                aria-label={`Download ${file.name}`}
                disabled={busy}
                onClick={() => download(file)}
              >
                <Icon name="file" />
                <strong title={file.name}>{file.name}</strong>
                <small>
                  {busy && target === `${key}:${file.index}` ? 'Preparing download…' : formatAttachmentSize(file.size)}
                </small>
                <Icon name="arrow-down-to-line" />
              </button>
              {fetchFile && attachmentFormat(tnefEntryFile(file)) && (
                <button
                  type="button"
                  aria-label={`Preview ${file.name}`}
                  disabled={busy}
                  onClick={() => setPreviewedFile(file)}
                >
                  Preview
                </button>
              )}
            </div>
          ))}
          {error && (target === key || target.startsWith(`${key}:`)) && <StatusLine error={error} />}
        </fieldset>
      )}
      {previewedFile && fetchFile && (
        <FilePreviewDialog
          key={previewedFile.index}
          file={tnefEntryFile(previewedFile)}
          load={async (signal) => (await fetchFile(messageId, partId, previewedFile.index, signal)).blob}
          label="ATTACHMENT PREVIEW"
          onClose={() => setPreviewedFile(undefined)}
        />
      )}
    </div>
  )
}
