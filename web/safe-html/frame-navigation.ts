const MARGIN = 20
const STEP = 48

/**
 * A message frame never scrolls itself, the pane around it does. This function adds what users expect of a page: keys
 * that scroll, links within the message, and a focus that stays visible.
 */
export function attachFrameNavigation(
  frame: HTMLIFrameElement,
  scroller: HTMLElement,
  onContextMenu: (event: MouseEvent, frame: HTMLIFrameElement) => void,
): () => void {
  const body = frame.contentDocument?.body
  if (!body) return () => {}
  // The Tab key also stops at frames without links. The focused body shows an outline.
  body.tabIndex = 0
  const controller = new AbortController()
  const listen = <Name extends keyof HTMLElementEventMap>(
    name: Name,
    run: (event: HTMLElementEventMap[Name]) => void,
  ) => body.addEventListener(name, run, { signal: controller.signal })

  const followFragment = (event: MouseEvent) => {
    const link = closest(event.target, '[data-tavro-fragment]')
    if (!link) return
    consume(event)
    if (event.button !== 0) return
    const id = link.dataset.tavroFragment
    const target = id ? body.ownerDocument.getElementById(id) : body
    if (!target) return
    scrollIntoPane(target, frame, scroller, true)
    target.tabIndex = -1
    target.focus({ preventScroll: true })
  }
  // The second click of a double click may be meant for what has covered the message, such as the list. Only the page
  // knows that, and cancels the event.
  const ignoreSecondClick = (event: MouseEvent) => {
    const { type, button, detail } = event
    const { x, y } = frame.getBoundingClientRect()
    const [clientX, clientY] = [x + event.clientX, y + event.clientY]
    const isMeant = frame.dispatchEvent(new MouseEvent(type, { cancelable: true, button, detail, clientX, clientY }))
    const opensAgain = type === 'click' && detail > 1 && closest(event.target, 'a')
    if (!isMeant || opensAgain) consume(event)
  }
  for (const name of ['mousedown', 'click'] as const)
    body.addEventListener(name, ignoreSecondClick, { capture: true, signal: controller.signal })
  listen('click', followFragment)
  listen('auxclick', followFragment)
  let isClicked = false
  // Browsers don't tell whether caret browsing is on. But without a click, only that puts a caret into the text.
  const movesCaret = ({ key }: KeyboardEvent) =>
    key !== ' ' && !isClicked && body.ownerDocument.getSelection()!.rangeCount > 0
  listen('keydown', (event) => {
    const move = movesCaret(event) ? null : scrollOptionsFor(event, scroller)
    if (!move) {
      // Passes other keys to the page, so that its shortcuts also work after a click into the message.
      const isHandled = !event.defaultPrevented && !frame.dispatchEvent(new KeyboardEvent(event.type, event))
      if (isHandled) event.preventDefault()
      return
    }
    consume(event)
    scroller.scrollBy({ ...move, behavior: 'instant' })
  })
  listen('focusin', (event) => {
    const element = closest(event.target, '*')
    if (element && element !== body) scrollIntoPane(element, frame, scroller, false)
  })
  listen('contextmenu', (event) => onContextMenu(event, frame))
  // Forwards presses to the frame element, so that open menus of the page close.
  listen('pointerdown', ({ pointerType }) => {
    isClicked = true
    frame.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, pointerType }))
  })
  return () => controller.abort()
}

/** Like `Element.closest`, but also works for elements in a frame, where `instanceof` fails. */
export function closest(target: EventTarget | null, selector: string): HTMLElement | null {
  const node = target as Node | null
  const element = node?.nodeType === Node.ELEMENT_NODE ? (node as Element) : node?.parentElement
  return element?.closest<HTMLElement>(selector) ?? null
}

export function consume(event: Event): void {
  event.preventDefault()
  event.stopPropagation()
}

/** The footer covers the end of the scrolling area. */
function visibleHeight(scroller: HTMLElement): number {
  const { top, bottom } = scroller.getBoundingClientRect()
  const footer = scroller.parentElement?.querySelector('.reader-footer')
  return Math.max(STEP, Math.min(bottom, footer?.getBoundingClientRect().top ?? bottom) - top)
}

function scrollIntoPane(element: HTMLElement, frame: HTMLIFrameElement, scroller: HTMLElement, align: boolean): void {
  const pane = scroller.getBoundingClientRect()
  const outer = frame.getBoundingClientRect()
  const inner = element.getBoundingClientRect()
  const top = outer.top + inner.top - pane.top
  const left = outer.left + inner.left - pane.left
  const height = visibleHeight(scroller)
  const overflow = top + Math.min(inner.height, height - 2 * MARGIN) - height + MARGIN
  const sideways = left < 0 || left + inner.width > scroller.clientWidth
  scroller.scrollBy({
    top: align || top < MARGIN ? top - MARGIN : Math.max(0, overflow),
    left: sideways ? left - 16 : 0,
    behavior: 'instant',
  })
}

function scrollOptionsFor(event: KeyboardEvent, scroller: HTMLElement): ScrollToOptions | null {
  if (event.defaultPrevented || event.altKey || event.ctrlKey || event.metaKey || event.isComposing) return null
  if (event.shiftKey && event.key !== ' ') return null
  const page = Math.max(STEP, visibleHeight(scroller) - 2 * MARGIN)
  const sideways = scroller.scrollWidth > scroller.clientWidth + 1
  switch (event.key) {
    case 'PageDown':
      return { top: page }
    case 'PageUp':
      return { top: -page }
    case ' ':
      return { top: event.shiftKey ? -page : page }
    case 'ArrowDown':
      return { top: STEP }
    case 'ArrowUp':
      return { top: -STEP }
    case 'Home':
      return { top: -scroller.scrollTop, left: -scroller.scrollLeft }
    case 'End':
      return { top: scroller.scrollHeight }
    case 'ArrowRight':
      return sideways ? { left: STEP } : null
    case 'ArrowLeft':
      return sideways ? { left: -STEP } : null
    default:
      return null
  }
}
