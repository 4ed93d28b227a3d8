import { callDesktopApp } from '../lib/desktop-shell.ts'
import { subscribeToModals, topModal } from '../ui/use-top-modal.ts'
import './window-frame.css'

interface WindowState {
  maximized: boolean
}

type Action = 'minimize' | 'maximize' | 'close'

const RESIZED = 120

const DRAWINGS = {
  minimize: 'M2 6h8',
  maximize: 'M3 2.5h6a.5.5 0 0 1 .5.5v6a.5.5 0 0 1-.5.5H3a.5.5 0 0 1-.5-.5V3a.5.5 0 0 1 .5-.5z',
  restore: 'M2.5 4.5h5v5h-5z M4.5 4.5v-2h5v5h-2',
  close: 'M2.5 2.5l7 7 M9.5 2.5l-7 7',
}

const LABELS = { minimize: 'Minimize', maximize: 'Maximize', restore: 'Restore', close: 'Close' }

/**
 * Draws the frame of a window that has none of its own, which only some systems want: there alone the desktop application
 * tells of its window. The result takes it away.
 */
export function installDesktopWindowFrame(): () => void {
  const end = new AbortController()
  const { signal } = end
  callDesktopApp<WindowState>('window', undefined, signal).then(({ ok, data }) => {
    if (ok && data && !signal.aborted) draw(data, signal)
  })
  return () => end.abort()
}

function draw(first: WindowState, signal: AbortSignal): void {
  const root = document.documentElement
  const strip = element('div', 'desktop-title-bar', { 'aria-hidden': 'true' })
  const group = element('div', 'desktop-window-controls', {
    role: 'group',
    'aria-label': 'Window',
    popover: 'manual',
  })
  const buttons = (['minimize', 'maximize', 'close'] as const).map((action) => {
    const button = element('button', `dwc-${action}`, { type: 'button', 'data-action': action })
    button.addEventListener('click', () => ask(action))
    show(button, action)
    return button
  })
  group.append(...buttons)

  const update = ({ maximized }: WindowState) => {
    show(buttons[1]!, maximized ? 'restore' : 'maximize')
    root.toggleAttribute('data-desktop-maximized', maximized)
  }
  const ask = async (action?: Action) => {
    const { ok, data } = await callDesktopApp<WindowState>('window', action && { action }, signal)
    if (ok && data) update(data)
  }
  const layOut = () => {
    const framed = !root.hasAttribute('data-desktop-full-screen')
    root.classList.toggle('desktop-window-controls-on', framed)
    if (!framed) return remove()
    if (!strip.isConnected) document.body.prepend(strip)
    place()
  }
  /** A dialog would cover the buttons, and take the mouse from all that is outside. */
  const place = () => {
    const top = topModal()
    if (group.parentElement === top) return
    top.append(group)
    group.showPopover()
  }
  const remove = () => {
    strip.remove()
    group.remove()
  }
  let timer: ReturnType<typeof setTimeout> | undefined
  const resized = () => {
    clearTimeout(timer)
    timer = setTimeout(ask, RESIZED)
  }
  window.addEventListener('resize', resized, { signal })
  window.addEventListener('tavro-desktop-layout', layOut, { signal })
  const unfollow = subscribeToModals(() => strip.isConnected && place())
  signal.addEventListener('abort', () => {
    unfollow()
    clearTimeout(timer)
    remove()
    root.classList.remove('desktop-window-controls-on')
    root.removeAttribute('data-desktop-maximized')
  })
  update(first)
  layOut()
}

function element<Name extends keyof HTMLElementTagNameMap>(
  name: Name,
  className: string,
  attributes: Record<string, string>,
): HTMLElementTagNameMap[Name] {
  const made = document.createElement(name)
  made.className = className
  for (const [attribute, value] of Object.entries(attributes)) made.setAttribute(attribute, value)
  return made
}

function show(button: HTMLButtonElement, look: keyof typeof DRAWINGS): void {
  button.setAttribute('aria-label', LABELS[look])
  button.title = LABELS[look]
  const drawing = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  const line = document.createElementNS('http://www.w3.org/2000/svg', 'path')
  const attributes = { viewBox: '0 0 12 12', width: '12', height: '12', fill: 'none', stroke: 'currentColor' }
  for (const [name, value] of Object.entries(attributes)) drawing.setAttribute(name, value)
  drawing.setAttribute('stroke-width', '1.1')
  drawing.setAttribute('aria-hidden', 'true')
  line.setAttribute('d', DRAWINGS[look])
  drawing.append(line)
  button.replaceChildren(drawing)
}
