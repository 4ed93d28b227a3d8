import { useState } from 'react'
import { updateAction, useIsPageOutdated } from '../lib/page-version.ts'
import { IconButton } from '../ui/IconButton.tsx'
import './update-notice.css'

/** Offers to reload the page after the server was updated. Can be dismissed, to finish other work first. */
export function UpdateNotice() {
  const isOutdated = useIsPageOutdated()
  const [isDismissed, setDismissed] = useState(false)
  if (!isOutdated || isDismissed) return null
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
