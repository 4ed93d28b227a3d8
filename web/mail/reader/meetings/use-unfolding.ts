import { type RefObject, useRef, useState } from 'react'
import { flushSync } from 'react-dom'

interface Unfolding<Element> {
  root: RefObject<Element | null>
  open: boolean
  show(open: boolean): void
}

/** For a button that gives way to what it opens, and comes back: the keyboard goes on where the mouse would. */
export function useUnfolding<Element extends HTMLElement>(): Unfolding<Element> {
  const root = useRef<Element>(null)
  const [open, setOpen] = useState(false)
  const show = (wanted: boolean) => {
    flushSync(() => setOpen(wanted))
    root.current?.querySelector<HTMLElement>('button:enabled')?.focus({ preventScroll: true })
  }
  return { root, open, show }
}
