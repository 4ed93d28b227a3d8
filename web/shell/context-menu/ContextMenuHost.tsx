import { type KeyboardEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { copyText } from '../../lib/copy-text.ts'
import { CLASS } from '../../ui/class-names.ts'
import { type ContextMenuRequest, OPEN_CONTEXT_MENU, selectionContext } from '../../ui/context-menu.ts'
import { Icon } from '../../ui/Icon.tsx'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { enabledButtons, moveMenuFocus } from '../../ui/menu-focus.ts'
import { visibleArea, clampPosition } from '../../ui/popover-placement.ts'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { AddToCalendar } from './AddToCalendar.tsx'
import { type DecoratedAction, type MenuSection, menuSections } from './action-styles.ts'
import { contextActions, sectionOf } from './context-actions.ts'
import '../../ui/popover-menu.css'
import './context-menu.css'

const TranslateDialog = lazyComponent(
  () => import('./TranslateDialog.tsx').then((part) => part.TranslateDialog),
  'Opening the translation...',
)

const MARGIN = 8
/** From the corner of an element that was not pointed at. */
const INSET = 16
/** So long after the key, some systems send the same wish once more, as if from the pointer. */
const ECHO = 600
const FOCUSABLE = 'button, a[href], input, textarea, select, [tabindex], [contenteditable="true"]'

interface OpenMenu extends Pick<ContextMenuRequest, 'x' | 'y'> {
  sections: MenuSection[]
  program: string
  /** An open dialog lies over everything else, also over menus. */
  place: Element
  returnTo: HTMLElement | null
}

/** The page's own context menu, instead of the browser's. */
export function ContextMenuHost() {
  const { navigation, notices } = useWorkspace()
  const { notify } = notices
  const [menu, setMenu] = useState<OpenMenu>()
  const [translated, setTranslated] = useState<string>()

  const copy = async (text: string) => {
    const copied = await copyText(text, notify, 'Could not copy this text.')
    if (copied) notify('Copied.')
    return copied
  }
  useRequests((request) => {
    const { x, y, target, frame } = request
    const { section } = navigation.state
    const near = frame ?? target
    setMenu({
      x,
      y,
      sections: menuSections(contextActions(request, section, { copy, notify, translate: setTranslated })),
      program: sectionOf(request, section),
      place: near.closest('dialog[open]') ?? document.body,
      returnTo: near.closest<HTMLElement>(`${FOCUSABLE}, iframe`) ?? (document.activeElement as HTMLElement | null),
    })
  })
  return (
    <>
      {menu && createPortal(<ContextMenu {...menu} onClose={() => setMenu(undefined)} />, menu.place)}
      <AddToCalendar />
      {translated !== undefined && (
        <TranslateDialog key={translated} text={translated} onClose={() => setTranslated(undefined)} />
      )}
    </>
  )
}

/** Hears of every wish for a menu: by pointer or key anywhere on the page, or from a screen that has its own actions. */
function useRequests(onRequest: (request: ContextMenuRequest) => void): void {
  const request = useEffectEvent(onRequest)
  useEffect(() => {
    const end = new AbortController()
    const { signal } = end
    let keyPressed = Number.NEGATIVE_INFINITY

    const pointed = (event: MouseEvent) => {
      const { target } = event
      if (!(target instanceof Element) || target.closest(`.${CLASS.contextMenu}`)) return
      event.preventDefault()
      if (event.isTrusted && event.button !== 2 && event.timeStamp - keyPressed < ECHO) {
        event.stopPropagation()
        return
      }
      const { left, top } = target.getBoundingClientRect()
      const placed = event.clientX !== 0 || event.clientY !== 0
      const [x, y] = placed ? [event.clientX, event.clientY] : [left + INSET, top + INSET]
      request({ x, y, target, document, ...selectionContext(target, document) })
    }
    const pressed = (event: globalThis.KeyboardEvent) => {
      if (event.defaultPrevented || !(event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey))) return
      const { activeElement: target } = document
      if (!target || target === document.body || target.matches(`iframe, .${CLASS.contextMenu} *`)) return
      event.preventDefault()
      keyPressed = event.timeStamp
      const { left, top } = target.getBoundingClientRect()
      // Goes the same way as a click, so that a screen can add its own actions.
      const place = { clientX: left + INSET, clientY: top + INSET }
      target.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, ...place }))
    }
    document.addEventListener('contextmenu', pointed, { capture: true, signal })
    document.addEventListener('keydown', pressed, { signal })
    window.addEventListener(OPEN_CONTEXT_MENU, (event) => request((event as CustomEvent<ContextMenuRequest>).detail), {
      signal,
    })
    return () => end.abort()
  }, [])
}

function ContextMenu({ x, y, sections, program, returnTo, onClose }: OpenMenu & { onClose(): void }) {
  const element = useRef<HTMLDivElement>(null)
  useCloseOutside(element, onClose)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a screen with its own actions opens the menu anew
  useLayoutEffect(() => {
    const menu = element.current!
    const { left, top, width, height } = visibleArea()
    menu.style.maxHeight = `${height - 2 * MARGIN}px`
    const size = menu.getBoundingClientRect()
    menu.style.left = `${clampPosition(x, left, width, size.width, MARGIN)}px`
    menu.style.top = `${clampPosition(y, top, height, size.height, MARGIN)}px`
    const first = enabledButtons(menu)[0] ?? menu
    first.focus({ preventScroll: true })
  }, [x, y, sections])

  const leave = () => {
    onClose()
    returnTo?.focus({ preventScroll: true })
  }
  const keyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape' || event.key === 'Tab') leave()
    else if (!moveMenuFocus(element.current!, event.key)) return
    event.preventDefault()
    event.stopPropagation()
  }
  const choose = ({ run }: DecoratedAction) => {
    leave()
    run()
  }
  return (
    <div
      ref={element}
      role="menu"
      aria-label="Contextual actions"
      className={CLASS.contextMenu}
      data-app={program}
      tabIndex={-1}
      onKeyDown={keyDown}
      onContextMenu={(event) => event.preventDefault()}
    >
      {sections.map(({ group, title, actions }) => (
        <section key={group} role="group" aria-label={title} data-group={group}>
          {sections.length > 1 && <h3>{title}</h3>}
          {actions.map((action) => (
            <button
              key={action.label}
              type="button"
              role="menuitem"
              data-group={group}
              data-tone={action.tone}
              disabled={action.disabled}
              onClick={() => choose(action)}
            >
              <Icon name={action.icon} />
              {action.label}
            </button>
          ))}
        </section>
      ))}
    </div>
  )
}

function useCloseOutside(element: { current: HTMLElement | null }, onClose: () => void): void {
  const close = useEffectEvent(onClose)
  useEffect(() => {
    const end = new AbortController()
    const { signal } = end
    const outside = ({ target }: Event) => {
      if (!element.current?.contains(target as Node)) close()
    }
    document.addEventListener('pointerdown', outside, { capture: true, signal })
    window.addEventListener('resize', () => close(), { signal })
    return () => end.abort()
  }, [element])
}
