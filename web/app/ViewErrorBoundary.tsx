import type { ReactNode } from 'react'
import { ErrorBoundary } from '../ui/ErrorBoundary.tsx'

/** Says so when a screen fails to draw, instead of leaving an empty page. */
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
