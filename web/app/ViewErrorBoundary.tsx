import type { ReactNode } from 'react'
import { ErrorBoundary } from '../ui/ErrorBoundary.tsx'

/** Shows an error message instead of an empty page if rendering fails. */
export function ViewErrorBoundary({ children }: { children: ReactNode }) {
  return <ErrorBoundary fallback={() => <FailedView />}>{children}</ErrorBoundary>
}

function FailedView() {
  return (
    <div className="startup-error">
      <h1>Tavro couldn’t open this view.</h1>
      <p>Your saved sample drafts are still on this device.</p>
      <button type="button" onClick={() => location.reload()}>
        Reload
      </button>
    </div>
  )
}
