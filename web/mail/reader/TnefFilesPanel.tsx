import { type ReactNode, useEffect, useRef, useState } from 'react'
import type { TnefFile } from '../../../shared/mail.ts'
import type { MessageFile } from '../../api/message.ts'
import { messageOf } from '../../lib/message-of.ts'
import { startDownload } from '../../lib/start-download.ts'
import { CLASS } from '../../ui/class-names.ts'
import { Icon } from '../../ui/Icon.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { FilePreviewDialog } from '../dialogs.ts'
import { useMail } from '../use-mail.ts'
import { attachmentFormat, formatAttachmentSize, tnefEntryFile } from './attachment-files.ts'

interface TnefFilesPanelProps {
  messageId: string
  wrapper: MessageFile
  busy: string
  setBusy(key: string): void
  /** The wrapper's own download button. */
  children: ReactNode
}

const URL_KEPT_FOR = 60_000

/** An Outlook attachment that opens to show the files inside it. */
export function TnefFilesPanel({ messageId, wrapper, busy, setBusy, children }: TnefFilesPanelProps) {
  const list = useMail((mail) => mail.tnefFiles)
  const fetchFile = useMail((mail) => mail.tnefFile)
  const { notify } = useWorkspace().notices
  const [open, setOpen] = useState(false)
  const [files, setFiles] = useState<TnefFile[]>()
  const [error, setError] = useState('')
  const [shown, setShown] = useState<TnefFile>()
  const running = useRef<AbortController>(null)
  useEffect(() => () => running.current?.abort(), [])

  const partId = wrapper.partId!
  const key = `tnef:${partId}`

  /** Everything that is fetched from this message takes its turn. */
  const inTurn = async (turn: string, fallback: string, work: (signal: AbortSignal) => Promise<void>) => {
    running.current = new AbortController()
    const { signal } = running.current
    setBusy(turn)
    setError('')
    try {
      await work(signal)
    } catch (failure) {
      if (!signal.aborted) setError(messageOf(failure, fallback))
    }
    setBusy('')
  }
  const toggle = () => {
    setOpen(!open)
    if (open || files || !list || busy) return
    inTurn(key, 'The files inside this Outlook attachment could not be read.', async (signal) => {
      const inside = await list(messageId, partId, signal)
      if (!signal.aborted) setFiles(inside)
    })
  }
  const download = (file: TnefFile) => {
    if (!fetchFile || busy) return
    inTurn(`${key}:${file.index}`, 'The file could not be downloaded.', async (signal) => {
      const { name, blob } = await fetchFile(messageId, partId, file.index, signal)
      if (signal.aborted) return
      const url = URL.createObjectURL(blob)
      startDownload({ name, url })
      setTimeout(() => URL.revokeObjectURL(url), URL_KEPT_FOR)
      notify(`Downloaded ${name}.`, 'nav')
    })
  }

  return (
    <div className={`${CLASS.attachmentBlock} tnef-block`}>
      {children}
      <button type="button" aria-expanded={open} disabled={!open && busy !== ''} onClick={toggle}>
        {open
          ? 'Hide files'
          : files
            ? `Show ${files.length} ${files.length === 1 ? 'file' : 'files'}`
            : 'Show files inside'}
      </button>
      {open && (
        <fieldset className="tnef-files" aria-label={`Files inside ${wrapper.name}`}>
          {busy === key && <StatusLine busy>Opening the Outlook attachment…</StatusLine>}
          {files?.length === 0 && <p>No files inside. This Outlook attachment only carries message formatting.</p>}
          {files?.map((file) => (
            <div key={file.index} className="tnef-file">
              <button
                type="button"
                className={CLASS.attachment}
                aria-label={`Download ${file.name}`}
                disabled={busy !== ''}
                onClick={() => download(file)}
              >
                <Icon name="file" />
                <strong title={file.name}>{file.name}</strong>
                <small>
                  {busy === `${key}:${file.index}` ? 'Preparing download…' : formatAttachmentSize(file.size)}
                </small>
                <Icon name="arrow-down-to-line" />
              </button>
              {fetchFile && attachmentFormat(tnefEntryFile(file)) && (
                <button
                  type="button"
                  aria-label={`Preview ${file.name}`}
                  disabled={busy !== ''}
                  onClick={() => setShown(file)}
                >
                  Preview
                </button>
              )}
            </div>
          ))}
          {error && <StatusLine error={error} />}
        </fieldset>
      )}
      {shown && fetchFile && (
        <FilePreviewDialog
          key={shown.index}
          file={tnefEntryFile(shown)}
          load={async (signal) => (await fetchFile(messageId, partId, shown.index, signal)).blob}
          label="ATTACHMENT PREVIEW"
          onClose={() => setShown(undefined)}
        />
      )}
    </div>
  )
}
