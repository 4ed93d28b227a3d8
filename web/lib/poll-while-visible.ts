import type { Environment } from './environment.ts'

/**
 * Calls `run` at regular intervals and when the user returns, but never while the page is hidden. The returned function
 * stops it.
 */
export function pollWhileVisible(
  { clock, isVisible, onReturn }: Environment,
  interval: number,
  run: () => void,
): () => void {
  const runIfVisible = () => {
    if (isVisible()) run()
  }
  let cancel = () => {}
  const schedule = () => {
    cancel = clock.after(interval, () => {
      runIfVisible()
      schedule()
    })
  }
  schedule()
  const stopListening = onReturn(runIfVisible)
  return () => {
    cancel()
    stopListening()
  }
}
