import { useState } from 'react'
import { updateAction, useIsPageOutdated } from '../lib/page-version.ts'
import { IconButton } from '../ui/IconButton.tsx'
import './update-notice.css'

/** Offers the new page when the server was updated under the open one. Who is busy with something reloads later. */
export function UpdateNotice() {
  const outdated = useIsPageOutdated()
  const [dismissed, setDismissed] = useState(false)
  if (!outdated || dismissed) return null
  const { label, run } = updateAction()
  return (
    <div role="status" className="update-notice">
      <span>Tavro was updated.</span>
      <button type="button" onClick={run}>
        {label}
      </button>
      <IconButton name="x" label={`${label} later`} onClick={() => setDismissed(true)} />
    </div>
  )
}
