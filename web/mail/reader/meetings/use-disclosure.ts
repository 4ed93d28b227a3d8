import { type RefObject, useRef, useState } from 'react'
import { flushSync } from 'react-dom'

interface Disclosure<Element> {
  root: RefObject<Element | null>
  open: boolean
  setOpen(open: boolean): void
}

/**
 * For a button that is replaced by the content that it opens. The focus moves to the first button in the new content.
 */
export function useDisclosure<Element extends HTMLElement>(): Disclosure<Element> {
  const root = useRef<Element>(null)
  const [open, setOpenState] = useState(false)
  const setOpen = (isOpen: boolean) => {
    flushSync(() => setOpenState(isOpen))
    root.current?.querySelector<HTMLElement>('button:enabled')?.focus({ preventScroll: true })
  }
  return { root, open, setOpen }
}
