import type { MouseEvent as ReactMouseEvent } from 'react'
import { isTouchScreen } from '../lib/touch-screen.ts'
import type { IconProps } from './Icon.tsx'

export interface ContextMenuAction {
  label: string
  run(): void
  disabled?: boolean
  group?: ContextMenuGroup
  icon?: IconProps['name']
}

export type ContextMenuGroup =
  'communicate' | 'view' | 'edit' | 'organize' | 'share' | 'clipboard' | 'language' | 'other' | 'remove'

/** The clicked element and the text that was selected there. */
export interface ContextMenuRequest {
  x: number
  y: number
  target: Element
  text: string
  /** The start and end of the selection in a text field. */
  inputSelection?: [number, number]
  range?: Range
  document: Document
  /** The frame that contains the target. */
  frame?: HTMLIFrameElement
  actions?: ContextMenuAction[]
  /** Actions for exactly this element. They are also offered for links and selected text. */
  targetActions?: ContextMenuAction[]
}

export const OPEN_CONTEXT_MENU = 'tavro-context-menu'

/**
 * Opens the context menu with these actions and those for the selected text. Rows of a list call it.
 * For a larger element, such as an open message, use `addToContextMenu`.
 */
export function openContextMenu(event: ReactMouseEvent | MouseEvent, actions: ContextMenuAction[]): void {
  const { clientX: x, clientY: y, target } = event
  event.preventDefault()
  event.stopPropagation()
  if (!(target instanceof Element)) return
  // A held finger also selects the word below it, as every right click does on macOS, but the actions are for the whole
  // row.
  if (isTouchScreen()) document.getSelection()?.removeAllRanges()
  dispatchRequest({ x, y, target, document, actions, text: '' })
}

const actionProviders = new WeakMap<Element, () => ContextMenuAction[]>()

/**
 * Adds these actions to all context menus that open inside the element, including frames in it. The returned function
 * removes them.
 */
export function addToContextMenu(element: Element, actions: () => ContextMenuAction[]): () => void {
  actionProviders.set(element, actions)
  return () => actionProviders.delete(element)
}

/** Returns the actions that were added to the nearest element around the target. */
export function addedActions(target: Element): ContextMenuAction[] {
  const provider = actionProviders.get(target)
  if (provider) return provider()
  return target.parentElement ? addedActions(target.parentElement) : []
}

/**
 * Opens the context menu for a click inside a frame. Such events don't reach the page, and `instanceof` doesn't work
 * for elements of another document.
 */
export function relayFrameContextMenu(
  event: MouseEvent,
  frame: HTMLIFrameElement,
  targetActions: ContextMenuAction[] = [],
): void {
  const frameDocument = frame.contentDocument
  if (frameDocument && isSelectedByTouch(event.target as Element, frameDocument)) return
  event.preventDefault()
  event.stopPropagation()
  const target = event.target as Element | null
  if (!frameDocument || !target) return
  const { left, top } = frame.getBoundingClientRect()
  const position = { x: left + event.clientX, y: top + event.clientY }
  const selection = selectionContext(target, frameDocument)
  dispatchRequest({ ...position, target, ...selection, document: frameDocument, frame, targetActions })
}

function dispatchRequest(detail: ContextMenuRequest): void {
  window.dispatchEvent(new CustomEvent(OPEN_CONTEXT_MENU, { detail }))
}

export function selectionContext(
  target: Element,
  ownerDocument: Document,
): Pick<ContextMenuRequest, 'text' | 'inputSelection' | 'range'> {
  const text = selectedTextOf(target, ownerDocument)
  const selection = ownerDocument.getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined
  const start = isTextField(target) ? target.selectionStart : null
  if (!isTextField(target) || start === null) return { text, range }
  return { text, range, inputSelection: [start, target.selectionEnd ?? start] }
}

/**
 * Whether somebody has selected text with a finger. That selects a single word, and only the browser's own menu lets
 * them extend the selection.
 */
export function isSelectedByTouch(target: Element, ownerDocument: Document): boolean {
  return isTouchScreen() && selectedTextOf(target, ownerDocument) !== ''
}

function selectedTextOf(target: Element, ownerDocument: Document): string {
  if (isTextField(target)) {
    if (target.getAttribute('type') === 'password') return ''
    return target.value.slice(target.selectionStart ?? 0, target.selectionEnd ?? 0)
  }
  const selection = ownerDocument.getSelection()
  if (!selection?.rangeCount || selection.isCollapsed || !selection.getRangeAt(0).intersectsNode(target)) return ''
  return selection.toString()
}

export function isTextField(element: Element): element is HTMLInputElement | HTMLTextAreaElement {
  return element.localName === 'input' || element.localName === 'textarea'
}
