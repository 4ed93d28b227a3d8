import { type ReactNode, type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import './load-more.css'

interface LoadMoreProps {
  busy: boolean
  disabled?: boolean
  /** The number of rows. When it changes, the position of the button is checked again. */
  count: number
  /**
   * The scroll container of the list. With it, the next page is loaded automatically. Omit it after an error, so that
   * the user has to press the button.
   */
  scroller?: RefObject<Element | null>
  onLoad(): void
  children: ReactNode
}

export function LoadMore({ busy, disabled = false, count, scroller, onLoad, children }: LoadMoreProps) {
  const button = useRef<HTMLButtonElement>(null)
  const load = useEffectEvent(onLoad)
  const idle = !busy && !disabled

  // biome-ignore lint/correctness/useExhaustiveDependencies: an observer reports only once, so more rows need a new one
  useEffect(() => {
    const root = scroller?.current
    if (!root || !idle || !button.current || !('IntersectionObserver' in window)) return
    // A busy browser reports several entries together. The last one is the current state.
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
