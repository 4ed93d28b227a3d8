/*
 * Draws a title bar strip and window buttons for a desktop window without a native frame. The
 * first request to the app decides whether anything is drawn. After that, clicks and resizing ask
 * the app for the window's state, which sets the icon and a root attribute, while layout events
 * and modal changes decide where the controls are. A single abort signal ends the requests and
 * listeners and removes what was drawn.
 */
import { callDesktopApp } from '../lib/desktop-shell.ts'
import { subscribeToModals, topModal } from '../ui/use-top-modal.ts'
import './window-frame.css'

interface WindowState {
  maximized: boolean
}

type Action = 'minimize' | 'maximize' | 'close'

/**
 * Resizing fires many events, so the app is asked once they have paused for this long.
 */
const RESIZE_DELAY_MS = 120

const ICON_PATHS = {
  minimize: 'M2 6h8',
  maximize: 'M3 2.5h6a.5.5 0 0 1 .5.5v6a.5.5 0 0 1-.5.5H3a.5.5 0 0 1-.5-.5V3a.5.5 0 0 1 .5-.5z',
  restore: 'M2.5 4.5h5v5h-5z M4.5 4.5v-2h5v5h-2',
  close: 'M2.5 2.5l7 7 M9.5 2.5l-7 7',
}

const LABELS = { minimize: 'Minimize', maximize: 'Maximize', restore: 'Restore', close: 'Close' }

/**
 * Adds a title bar and window controls if the desktop app's window has no native frame. Only then does the app respond
 * to `window` requests. Returns a function that removes them.
 */
export function installDesktopWindowFrame(): () => void {
  const controller = new AbortController()
  const { signal } = controller
  callDesktopApp<WindowState>('window', undefined, signal).then(({ ok, data }) => {
    // The frame may have been removed while the request was under way, and drawing it then would
    // leave it without cleanup.
    if (ok && data && !signal.aborted) drawFrame(data, signal)
  })
  return () => controller.abort()
}

function drawFrame(initialState: WindowState, signal: AbortSignal): void {
  const root = document.documentElement
  const strip = createElement('div', 'desktop-title-bar', { 'aria-hidden': 'true' })
  // As a popover, the group is shown in the top layer, above a modal dialog. "manual" keeps clicks
  // elsewhere and Escape from closing it.
  const group = createElement('div', 'desktop-window-controls', {
    role: 'group',
    'aria-label': 'Window',
    popover: 'manual',
  })
  const buttons = (['minimize', 'maximize', 'close'] as const).map((action) => {
    const button = createElement('button', `dwc-${action}`, { type: 'button', 'data-action': action })
    button.addEventListener('click', () => updateWindow(action))
    setIcon(button, action)
    return button
  })
  group.append(...buttons)

  const update = ({ maximized }: WindowState) => {
    // Index 1 is the maximize button in the order above. Its icon and label change, but it sends
    // "maximize" in both states.
    setIcon(buttons[1]!, maximized ? 'restore' : 'maximize')
    root.toggleAttribute('data-desktop-maximized', maximized)
  }
  // Without an action, this merely asks for the current state.
  const updateWindow = async (action?: Action) => {
    const { ok, data } = await callDesktopApp<WindowState>('window', action && { action }, signal)
    if (ok && data) update(data)
  }
  // Entering full screen detaches the elements but keeps them, so leaving it can insert the same
  // ones again.
  const updateLayout = () => {
    const hasFrame = !root.hasAttribute('data-desktop-full-screen')
    root.classList.toggle('desktop-window-controls-on', hasFrame)
    if (!hasFrame) return remove()
    if (!strip.isConnected) document.body.prepend(strip)
    placeControls()
  }
  /** Moves the controls into the topmost dialog, which would otherwise cover them and make them inert. */
  const placeControls = () => {
    const top = topModal()
    // Appending the group again would close the popover and drop the focus from its buttons. After
    // a removal the parent is null, so the group is placed again.
    if (group.parentElement === top) return
    top.append(group)
    // Moving an element in the document hides its popover, so it has to be shown after every move.
    group.showPopover()
  }
  const remove = () => {
    strip.remove()
    group.remove()
  }
  let timer: ReturnType<typeof setTimeout> | undefined
  const onResize = () => {
    clearTimeout(timer)
    // The timer passes no argument, so this reads the state without triggering an action.
    timer = setTimeout(updateWindow, RESIZE_DELAY_MS)
  }
  window.addEventListener('resize', onResize, { signal })
  window.addEventListener('tavro-desktop-layout', updateLayout, { signal })
  // A connected strip means that the frame is on. In full screen, an opening dialog must not bring
  // the controls back.
  const unsubscribe = subscribeToModals(() => strip.isConnected && placeControls())
  // The signal already removes the window listeners; everything else is undone here.
  signal.addEventListener('abort', () => {
    unsubscribe()
    clearTimeout(timer)
    remove()
    root.classList.remove('desktop-window-controls-on')
    root.removeAttribute('data-desktop-maximized')
  })
  update(initialState)
  // Also covers a page that is already in full screen when the app's first answer arrives.
  updateLayout()
}

function createElement<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  className: string,
  attributes: Record<string, string>,
): HTMLElementTagNameMap[Name] {
  const created = document.createElement(name)
  created.className = className
  for (const [attribute, value] of Object.entries(attributes)) created.setAttribute(attribute, value)
  return created
}

function setIcon(button: HTMLButtonElement, icon: keyof typeof ICON_PATHS): void {
  button.setAttribute('aria-label', LABELS[icon])
  button.title = LABELS[icon]
  // SVG elements need their namespace; `createElement` would make unknown HTML elements that draw
  // nothing.
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  const path = document.createElementNS('http://www.w3.org/2000/svg', 'path')
  const attributes = { viewBox: '0 0 12 12', width: '12', height: '12', fill: 'none', stroke: 'currentColor' }
  for (const [name, value] of Object.entries(attributes)) svg.setAttribute(name, value)
  svg.setAttribute('stroke-width', '1.1')
  svg.setAttribute('aria-hidden', 'true')
  path.setAttribute('d', ICON_PATHS[icon])
  svg.append(path)
  button.replaceChildren(svg)
}
