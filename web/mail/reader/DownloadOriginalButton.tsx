/*
 * Offers the original message as a download, as an icon for the toolbar or as a full button with
 * its own cancel button and error line. Both forms share one download state from useDownload.
 * While it is busy, the icon itself becomes the cancel button. If the source can't provide
 * originals, nothing is rendered.
 */
import { errorMessage } from '../../lib/error-message.ts'
import { DOWNLOAD_STARTED } from '../../lib/start-download.ts'
import { Icon } from '../../ui/Icon.tsx'
import { IconButton } from '../../ui/IconButton.tsx'
import { useDownload } from '../../ui/use-download.ts'
import { useSource, useWorkspace } from '../../workspace/use-workspace.ts'

interface DownloadOriginalButtonProps {
  /** The id of the message. */
  id: string
  /** Only an icon, for the toolbar. */
  compact?: boolean
}

const LABEL = 'Download original (.eml)'
const FAILED = 'The original message could not be downloaded.'

export function DownloadOriginalButton({ id, compact = false }: DownloadOriginalButtonProps) {
  const prepare = useSource().originalMessage
  const { notify } = useWorkspace().notices
  const { busy, error, start, cancel } = useDownload(FAILED)
  // Has to stay below the hooks, because React needs them to run in the same order on each render.
  if (!prepare) return null

  const download = async () => {
    const started = await start(async (signal) => {
      try {
        return await prepare(id, signal)
      } catch (failure) {
        // The toolbar has no room for an error, so it is shown as a notice.
        if (compact && !signal.aborted) notify(errorMessage(failure, FAILED), 'nav')
        // Passed on so that start learns of the failure too. The full button shows the error that
        // useDownload returns.
        throw failure
      }
    })
    // A download that failed or was canceled must not be announced as started.
    if (started) notify(DOWNLOAD_STARTED, 'nav')
  }

  if (compact) {
    return (
      <IconButton
        name={busy ? 'rotate-cw' : 'download'}
        action="download"
        className="reader-download-compact"
        label={busy ? 'Cancel original download' : LABEL}
        onClick={busy ? cancel : download}
      />
    )
  }
  return (
    <div className="original-download">
      <button type="button" disabled={busy} onClick={download}>
        <Icon name="download" />
        {busy ? 'Preparing original…' : LABEL}
      </button>
      {busy && (
        <button type="button" onClick={cancel}>
          Cancel download
        </button>
      )}
      {error && <p role="alert">{error}</p>}
    </div>
  )
}
