import { useEffect, useEffectEvent } from 'react'

/**
 * Asks again and again while the page can be seen, each time `interval` milliseconds after the last answer. A page that
 * comes back into view asks at once when a turn was missed.
 */
export function useVisiblePoll(ask: (signal: AbortSignal) => Promise<void>, interval: number, active = true): void {
  const askNow = useEffectEvent(ask)

  useEffect(() => {
    if (!active) return
    const end = new AbortController()
    let timer: ReturnType<typeof setTimeout> | undefined
    let due = Date.now() + interval
    let asking = false

    const wait = () => {
      clearTimeout(timer)
      if (!end.signal.aborted && !asking && !document.hidden) timer = setTimeout(turn, Math.max(0, due - Date.now()))
    }
    const turn = async () => {
      asking = true
      // A failed turn is reported by whoever asks; the next turn comes all the same.
      await askNow(end.signal).catch(() => {})
      asking = false
      due = Date.now() + interval
      wait()
    }

    wait()
    document.addEventListener('visibilitychange', wait, { signal: end.signal })
    return () => {
      end.abort()
      clearTimeout(timer)
    }
  }, [interval, active])
}
