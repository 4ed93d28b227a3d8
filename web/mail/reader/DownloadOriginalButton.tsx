import { useEffect, useRef, useState } from 'react'
import { messageOf } from '../../lib/message-of.ts'
import { DOWNLOAD_STARTED, startDownload } from '../../lib/start-download.ts'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { useMail } from '../use-mail.ts'

interface DownloadOriginalButtonProps {
  /** The message. */
  id: string
  /** Only an icon, for the toolbar. */
  compact?: boolean
}

const LABEL = 'Download original (.eml)'

export function DownloadOriginalButton({ id, compact = false }: DownloadOriginalButtonProps) {
  const prepare = useMail((mail) => mail.downloadOriginalMessage)
  const notify = useMail((mail) => mail.notify)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState('')
  const preparing = useRef<AbortController>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another message ends the preparation
  useEffect(() => () => preparing.current?.abort(), [id])

  if (!prepare) return null

  const cancel = () => {
    preparing.current?.abort()
    setBusy(false)
  }
  const start = async () => {
    preparing.current = new AbortController()
    const { signal } = preparing.current
    setBusy(true)
    setError('')
    try {
      const download = await prepare(id, signal)
      if (signal.aborted) return
      startDownload(download)
      notify(DOWNLOAD_STARTED, 'nav')
    } catch (failure) {
      if (signal.aborted) return
      const message = messageOf(failure, 'The original message could not be downloaded.')
      if (compact) notify(message, 'nav')
      else setError(message)
    }
    setBusy(false)
  }

  if (compact) {
    return (
      <IconButton
        name={busy ? 'rotate-cw' : 'download'}
        action="download"
        className="reader-download-compact"
        label={busy ? 'Cancel original download' : LABEL}
        onClick={busy ? cancel : start}
      />
    )
  }
  return (
    <>
      <button type="button" disabled={busy} onClick={start}>
        <Icon name="download" />
        {busy ? 'Preparing original…' : LABEL}
      </button>
      {busy && (
        <button type="button" onClick={cancel}>
          Cancel download
        </button>
      )}
      {error && <p role="alert">{error}</p>}
    </>
  )
}
