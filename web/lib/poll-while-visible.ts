import type { Environment } from './environment.ts'

/** Runs after each such time, and when the user comes back, but never while nobody sees the page. The result ends it. */
export function pollWhileVisible(
  { clock, isVisible, onReturn }: Environment,
  interval: number,
  run: () => void,
): () => void {
  const runIfVisible = () => {
    if (isVisible()) run()
  }
  let cancel = () => {}
  const wait = () => {
    cancel = clock.after(interval, () => {
      runIfVisible()
      wait()
    })
  }
  wait()
  const stopListening = onReturn(runIfVisible)
  return () => {
    cancel()
    stopListening()
  }
}
