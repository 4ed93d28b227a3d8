import type { Surroundings } from './surroundings.ts'

/** Runs after each such time, and when the user comes back, but never while nobody sees the page. The result ends it. */
export function nowAndThen({ clock, visible, onReturn }: Surroundings, interval: number, run: () => void): () => void {
  const runIfSeen = () => {
    if (visible()) run()
  }
  let cancel = () => {}
  const wait = () => {
    cancel = clock.after(interval, () => {
      runIfSeen()
      wait()
    })
  }
  wait()
  const stopListening = onReturn(runIfSeen)
  return () => {
    cancel()
    stopListening()
  }
}
