import { useState } from 'react'
import { askDesktop, isDesktopShell } from '../lib/desktop-shell.ts'
import { useIsOutdated } from '../lib/page-version.ts'
import { IconButton } from '../ui/IconButton.tsx'
import './update-notice.css'

/** Offers the new page when the server was updated under the open one. Who is busy with something reloads later. */
export function UpdateNotice() {
  const outdated = useIsOutdated()
  const [dismissed, setDismissed] = useState(false)
  if (!outdated || dismissed) return null
  // There the server belongs to the application, and is still the old one.
  const [word, renew] = isDesktopShell()
    ? ['Restart', () => void askDesktop('action', { action: 'restart' })]
    : ['Reload', () => location.reload()]
  return (
    <div role="status" className="update-notice">
      <span>Tavro was updated.</span>
      <button type="button" onClick={renew}>
        {word}
      </button>
      <IconButton name="x" label={`${word} later`} onClick={() => setDismissed(true)} />
    </div>
  )
}
