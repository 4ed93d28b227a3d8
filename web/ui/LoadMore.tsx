import { type ReactNode, type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import './load-more.css'

interface LoadMoreProps {
  busy: boolean
  disabled?: boolean
  /** How many rows are shown: a new page is a new reason to look whether the end is near. */
  count: number
  /** With the list's scroller the next page comes by itself; after a failure leave it out and wait for the press. */
  scroller?: RefObject<Element | null>
  onLoad(): void
  children: ReactNode
}

export function LoadMore({ busy, disabled = false, count, scroller, onLoad, children }: LoadMoreProps) {
  const button = useRef<HTMLButtonElement>(null)
  const load = useEffectEvent(onLoad)
  const idle = !busy && !disabled

  // biome-ignore lint/correctness/useExhaustiveDependencies: an observer reports once; more rows need a new one
  useEffect(() => {
    const root = scroller?.current
    if (!root || !idle || !button.current || !('IntersectionObserver' in window)) return
    // A busy page learns of several moments at once; the last is how it stands now.
    const onIntersection = (entries: IntersectionObserverEntry[]) => {
      if (entries.at(-1)?.isIntersecting && root.scrollTop > 0) load()
    }
    const observer = new IntersectionObserver(onIntersection, { root, rootMargin: '0px 0px 400px' })
    observer.observe(button.current)
    return () => observer.disconnect()
  }, [scroller, idle, count])

  return (
    <button ref={button} type="button" className="load-more" disabled={!idle} aria-busy={busy} onClick={onLoad}>
      {busy ? 'Loading…' : children}
    </button>
  )
}
