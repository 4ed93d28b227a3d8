import { type KeyboardEvent, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { copyText } from '../../lib/copy-text.ts'
import { isTouchScreen } from '../../lib/touch-screen.ts'
import { CLASS } from '../../ui/class-names.ts'
import {
  type ContextMenuRequest,
  isSelectedByTouch,
  isTextField,
  OPEN_CONTEXT_MENU,
  selectionContext,
} from '../../ui/context-menu.ts'
import { Icon } from '../../ui/Icon.tsx'
import { lazyComponent } from '../../ui/LazyComponent.tsx'
import { enabledButtons, moveMenuFocus } from '../../ui/menu-focus.ts'
import { clampPosition, visibleArea } from '../../ui/popover-placement.ts'
import { useCloseLayerOnBack } from '../../ui/use-close-on-back.ts'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { AddToCalendar } from './AddToCalendar.tsx'
import { type DecoratedAction, type MenuGroup, menuGroups } from './action-styles.ts'
import { clickedSection, contextActions } from './context-actions.ts'
import { isEditableTarget, isSpellChecked } from './editing.ts'
import '../../ui/popover-menu.css'
import './context-menu.css'

const TranslateDialog = lazyComponent(
  () => import('./TranslateDialog.tsx').then((module) => module.TranslateDialog),
  'Opening the translation...',
)

const MARGIN = 8
/** Distance from the element's corner when the menu is opened by keyboard. */
const INSET = 16
/** Some systems send a second `contextmenu` event after the key press, as if it came from the pointer. */
const DUPLICATE_EVENT_MS = 600
const FOCUSABLE = 'button, a[href], input, textarea, select, [tabindex], [contenteditable="true"]'

interface OpenMenu extends Pick<ContextMenuRequest, 'x' | 'y'> {
  groups: MenuGroup[]
  section: string
  /** The element that the menu is rendered into. An open dialog covers everything outside of it, including menus. */
  container: Element
  returnTo: HTMLElement | null
}

/** Replaces the browser's context menu with the page's own, except where somebody may want to correct a word. */
export function ContextMenuHost() {
  const { navigation, notices } = useWorkspace()
  const { notify } = notices
  const [menu, setMenu] = useState<OpenMenu>()
  const [textToTranslate, setTextToTranslate] = useState<string>()

  const copy = async (text: string) => {
    const copied = await copyText(text, notify, 'Could not copy this text.')
    if (copied) notify('Copied.')
    return copied
  }
  useContextMenuRequests((request) => {
    const { x, y, target, frame } = request
    const { section } = navigation.state
    const origin = frame ?? target
    setMenu({
      x,
      y,
      groups: menuGroups(contextActions(request, section, { copy, notify, translate: setTextToTranslate })),
      section: clickedSection(request, section),
      container: origin.closest('dialog[open]') ?? document.body,
      returnTo: origin.closest<HTMLElement>(`${FOCUSABLE}, iframe`) ?? (document.activeElement as HTMLElement | null),
    })
  })
  return (
    <>
      {menu && createPortal(<ContextMenu {...menu} onClose={() => setMenu(undefined)} />, menu.container)}
      <AddToCalendar />
      {textToTranslate !== undefined && (
        <TranslateDialog key={textToTranslate} text={textToTranslate} onClose={() => setTextToTranslate(undefined)} />
      )}
    </>
  )
}

/**
 * Listens for all requests for a context menu: by pointer or key anywhere on the page, or from a component that adds
 * its own actions.
 */
function useContextMenuRequests(onRequest: (request: ContextMenuRequest) => void): void {
  const open = useEffectEvent(onRequest)
  useEffect(() => {
    const controller = new AbortController()
    const { signal } = controller
    let lastKeyTime = Number.NEGATIVE_INFINITY
    /** What the user had selected before the click. */
    let selectedText = ''
    /** On macOS, a right click selects the word below it, which stays selected when the browser's menu is closed. */
    let clickedWord = ''

    const onPointerDown = ({ target }: PointerEvent) => {
      const text = target instanceof Element ? selectionContext(target, document).text : ''
      selectedText = text === clickedWord ? '' : text
    }
    const onContextMenu = (event: MouseEvent) => {
      const { target } = event
      if (!(target instanceof Element) || target.closest(`.${CLASS.contextMenu}`)) return
      if (isSelectedByTouch(target, document) || (isTouchScreen() && isEditableTarget(target))) return
      // Only the browser's menu corrects misspelled words. On macOS, Ctrl makes any click a right click.
      const isClick = event.button === 2 || event.ctrlKey
      const { text } = selectionContext(target, document)
      if (isClick && isSpellChecked(target) && (text === '' || text !== selectedText)) {
        clickedWord = text
        return
      }
      const isDuplicate = event.isTrusted && event.button !== 2 && event.timeStamp - lastKeyTime < DUPLICATE_EVENT_MS
      // Chromium also sends this event, without a button, when somebody taps a field and presses Ctrl+A. The page's menu
      // would take the focus, and what is typed next would be lost.
      if (event.isTrusted && event.button === -1 && !isDuplicate && (isTextField(target) || isEditableTarget(target)))
        return
      event.preventDefault()
      if (isDuplicate) {
        event.stopPropagation()
        return
      }
      const { left, top } = target.getBoundingClientRect()
      const hasPosition = event.clientX !== 0 || event.clientY !== 0
      const [x, y] = hasPosition ? [event.clientX, event.clientY] : [left + INSET, top + INSET]
      open({ x, y, target, document, ...selectionContext(target, document) })
    }
    const onKeyDown = (event: globalThis.KeyboardEvent) => {
      if (event.defaultPrevented || !(event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey))) return
      const { activeElement: target } = document
      if (!target || target === document.body || target.matches(`iframe, .${CLASS.contextMenu} *`)) return
      event.preventDefault()
      lastKeyTime = event.timeStamp
      const { left, top } = target.getBoundingClientRect()
      // Dispatched as a regular event, so that components can add their own actions.
      const position = { clientX: left + INSET, clientY: top + INSET }
      target.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true, ...position }))
    }
    document.addEventListener('pointerdown', onPointerDown, { capture: true, signal })
    document.addEventListener('contextmenu', onContextMenu, { capture: true, signal })
    document.addEventListener('keydown', onKeyDown, { signal })
    window.addEventListener(OPEN_CONTEXT_MENU, (event) => open((event as CustomEvent<ContextMenuRequest>).detail), {
      signal,
    })
    return () => controller.abort()
  }, [])
}

function ContextMenu({ x, y, groups, section, returnTo, onClose }: OpenMenu & { onClose(): void }) {
  const element = useRef<HTMLDivElement>(null)
  const place = () => {
    const menu = element.current!
    const { left, top, width, height } = visibleArea()
    menu.style.maxHeight = `${height - 2 * MARGIN}px`
    const size = menu.getBoundingClientRect()
    menu.style.left = `${clampPosition(x, left, width, size.width, MARGIN)}px`
    menu.style.top = `${clampPosition(y, top, height, size.height, MARGIN)}px`
  }
  useCloseOutside(element, onClose)
  // The keyboard of a phone disappears when the menu takes the focus.
  useOnResize(() => (isTouchScreen() ? place() : onClose()))
  useCloseLayerOnBack(true, onClose)
  // biome-ignore lint/correctness/useExhaustiveDependencies: opening the menu elsewhere changes its actions
  useLayoutEffect(() => {
    place()
    const menu = element.current!
    const first = enabledButtons(menu)[0] ?? menu
    first.focus({ preventScroll: true })
  }, [x, y, groups])

  const closeAndRestoreFocus = () => {
    onClose()
    returnTo?.focus({ preventScroll: true })
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape' || event.key === 'Tab') closeAndRestoreFocus()
    else if (!moveMenuFocus(element.current!, event)) return
    event.preventDefault()
    event.stopPropagation()
  }
  const runAction = ({ run }: DecoratedAction) => {
    closeAndRestoreFocus()
    run()
  }
  return (
    <div
      ref={element}
      role="menu"
      aria-label="Contextual actions"
      className={CLASS.contextMenu}
      data-app={section}
      tabIndex={-1}
      onKeyDown={onKeyDown}
      onContextMenu={(event) => event.preventDefault()}
    >
      {groups.map(({ group, title, actions }) => (
        <section key={group} role="group" aria-label={title} data-group={group}>
          {groups.length > 1 && <h3>{title}</h3>}
          {actions.map((action) => (
            <button
              key={action.label}
              type="button"
              role="menuitem"
              data-group={group}
              data-tone={action.tone}
              disabled={action.disabled}
              onClick={() => runAction(action)}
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
    const closeIfOutside = ({ target }: Event) => {
      if (!element.current?.contains(target as Node)) close()
    }
    document.addEventListener('pointerdown', closeIfOutside, true)
    return () => document.removeEventListener('pointerdown', closeIfOutside, true)
  }, [element])
}

function useOnResize(onResize: () => void): void {
  const run = useEffectEvent(onResize)
  useEffect(() => {
    const listener = () => run()
    window.addEventListener('resize', listener)
    return () => window.removeEventListener('resize', listener)
  }, [])
}
