/*
 * Renders a menu into `document.body`, keeps it next to its anchor and moves the focus through its
 * buttons. The menu has no open state of its own: the caller mounts it to open it and has to
 * unmount it in `onClose`. Keys, a press or focus elsewhere and going back all end in that
 * callback, but only the keyboard paths for Escape and Shift+Tab ask for the focus to return to
 * the anchor. Placement and the first focus happen in layout effects, before the browser paints.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { FOCUSABLE } from './focusable.ts'
import { enabledButtons, moveMenuFocus } from './menu-focus.ts'
import { type PopoverPlacement, placePopover, visibleArea } from './popover-placement.ts'
import { useCloseLayerOnBack } from './use-close-on-back.ts'
import './popover-menu.css'

interface PopoverMenuProps {
  anchor: HTMLElement
  /** If `returnFocus` is true, the caller should focus the anchor. */
  onClose(returnFocus?: boolean): void
  id?: string
  label?: string
  className?: string
  placement?: PopoverPlacement
  children: ReactNode
}

/** A short menu next to the button that opened it. */
export function PopoverMenu(props: PopoverMenuProps) {
  const { anchor, onClose, id = 'reader-message-actions', label = 'Message actions', placement = 'below' } = props
  const element = useRef<HTMLDivElement>(null)
  const layout = usePlacement(element, anchor, placement)
  useOutsidePress(element, anchor, onClose)
  useCloseLayerOnBack(true, onClose)

  // Runs after the layout effect of `usePlacement`, which is declared earlier, so the menu is
  // already placed when its first enabled button gets the focus.
  useLayoutEffect(() => enabledButtons(element.current!)[0]?.focus({ preventScroll: true }), [])

  const keyDown = (event: KeyboardEvent) => {
    const buttons = enabledButtons(element.current!)
    // This is -1 if no enabled button has the focus. In a menu without enabled buttons,
    // `buttons.length - 1` is also -1, so Tab still leaves it.
    const current = buttons.indexOf(document.activeElement as HTMLButtonElement)

    if (event.key === 'Escape') onClose(true)
    else if (event.key === 'Tab' && event.shiftKey && current === 0) onClose(true)
    else if (event.key === 'Tab' && !event.shiftKey && current === buttons.length - 1) {
      // The portal puts the menu outside the anchor's place in the document, so the browser's own
      // Tab order wouldn't continue after the anchor. Focusing `next` can also trigger
      // `useOutsidePress`, so `onClose` must tolerate a second call.
      const next = focusableAfter(anchor, element.current!)
      onClose()
      next.focus()
    } else if (!moveMenuFocus(element.current!, event)) return
    // Only handled keys get here. Otherwise Tab would move the focus once more, and React
    // ancestors, which receive events through the portal, would handle the key too.
    event.preventDefault()
    event.stopPropagation()
  }

  return createPortal(
    <div
      ref={element}
      id={id}
      role="group"
      aria-label={label}
      className={`popover reader-actions-popover ${props.className ?? ''}`.trimEnd()}
      style={layout}
      onKeyDown={keyDown}
    >
      {props.children}
    </div>,
    document.body,
  )
}

function usePlacement(element: { current: HTMLElement | null }, anchor: HTMLElement, placement: PopoverPlacement) {
  const [layout, setLayout] = useState({ left: 0, top: 0, maxWidth: 0, maxHeight: 0 })

  useLayoutEffect(() => {
    const menu = element.current!
    const place = () => {
      const area = visibleArea()
      // Measure the menu at its natural size, not at the size of the previous layout.
      menu.style.maxWidth = `${area.width - 20}px`
      menu.style.maxHeight = ''
      const next = placePopover(anchor.getBoundingClientRect(), menu.getBoundingClientRect(), area, placement)
      // Written directly as well, because an unchanged layout keeps the old state object. React
      // then skips the update and wouldn't restore the limits that were just overwritten for
      // measuring.
      Object.assign(menu.style, { maxWidth: `${next.maxWidth}px`, maxHeight: `${next.maxHeight}px` })
      setLayout((last) => (JSON.stringify(last) === JSON.stringify(next) ? last : next))
    }
    place()
    const end = new AbortController()
    const { signal } = end
    const observer = new ResizeObserver(place)
    observer.observe(menu)
    window.addEventListener('resize', place, { signal })
    // Zooming or an on-screen keyboard can change the visual viewport without a `resize` event of
    // the window.
    window.visualViewport?.addEventListener('resize', place, { signal })
    window.visualViewport?.addEventListener('scroll', place, { signal })
    return () => {
      end.abort()
      observer.disconnect()
    }
  }, [element, anchor, placement])

  return layout
}

function useOutsidePress(element: { current: HTMLElement | null }, anchor: HTMLElement, onClose: () => void): void {
  // Calls the latest `onClose` without attaching the listeners again when it changes. It passes no
  // argument, so the focus stays where the user put it.
  const close = useEffectEvent(onClose)
  useEffect(() => {
    const outside = (event: Event) => {
      const target = event.target as Node
      // A press on the anchor is left to the anchor's own click handler.
      if (!element.current?.contains(target) && !anchor.contains(target)) close()
    }
    // Capturing lets the listener see events whose propagation is stopped further down.
    document.addEventListener('pointerdown', outside, true)
    document.addEventListener('focusin', outside, true)
    return () => {
      document.removeEventListener('pointerdown', outside, true)
      document.removeEventListener('focusin', outside, true)
    }
  }, [element, anchor])
}

/**
 * Returns the first visible element after the anchor that Tab could reach, or the anchor itself if
 * there is none. `querySelectorAll` yields document order, so the first match is the nearest; a
 * positive `tabIndex` gets no priority.
 */
function focusableAfter(anchor: HTMLElement, menu: HTMLElement): HTMLElement {
  const candidates = document.querySelectorAll<HTMLElement>(FOCUSABLE)
  for (const candidate of candidates) {
    const after = anchor.compareDocumentPosition(candidate) & Node.DOCUMENT_POSITION_FOLLOWING
    if (!after || anchor.contains(candidate) || menu.contains(candidate)) continue
    if (candidate.tabIndex < 0 || candidate.closest('[inert]')) continue
    if (candidate.checkVisibility({ visibilityProperty: true })) return candidate
  }
  return anchor
}
