import { Component, type ReactNode } from 'react'

/** Says so when a screen fails to draw, instead of leaving an empty page. */
export class ViewErrorBoundary extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError() {
    return { failed: true }
  }

  override render() {
    if (!this.state.failed) return this.props.children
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
}
