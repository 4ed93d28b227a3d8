import type { MouseEvent as ReactMouseEvent } from 'react'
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

/** What was clicked, and the text that was selected there. */
export interface ContextMenuRequest {
  x: number
  y: number
  target: Element
  text: string
  /** Where the selection of a text field begins and ends. */
  inputSelection?: [number, number]
  range?: Range
  document: Document
  /** The frame whose document holds the target. */
  frame?: HTMLIFrameElement
  actions?: ContextMenuAction[]
}

export const OPEN_CONTEXT_MENU = 'tavro-context-menu'

/** Offers the actions of what was clicked, together with those that fit its text. */
export function openContextMenu(event: ReactMouseEvent | MouseEvent, actions: ContextMenuAction[]): void {
  const { clientX: x, clientY: y, target } = event
  event.preventDefault()
  event.stopPropagation()
  if (!(target instanceof Element)) return
  dispatchRequest({ x, y, target, document, actions, ...selectionContext(target, document) })
}

const actionProviders = new WeakMap<Element, () => ContextMenuAction[]>()

/** Menus that open anywhere in the element, also in a frame inside it, have these actions. The result takes them back. */
export function registerContextActions(element: Element, actions: () => ContextMenuAction[]): () => void {
  actionProviders.set(element, actions)
  return () => actionProviders.delete(element)
}

/** What the nearest element around the target offers. */
export function contextActionsFor(target: Element): ContextMenuAction[] {
  const provider = actionProviders.get(target)
  if (provider) return provider()
  return target.parentElement ? contextActionsFor(target.parentElement) : []
}

/** Frames keep their clicks to themselves, and elements of another document are no instance of this one's classes. */
export function relayFrameContextMenu(event: MouseEvent, frame: HTMLIFrameElement): void {
  event.preventDefault()
  event.stopPropagation()
  const inside = frame.contentDocument
  const target = event.target as Element | null
  if (!inside || !target) return
  const { left, top } = frame.getBoundingClientRect()
  const place = { x: left + event.clientX, y: top + event.clientY }
  dispatchRequest({ ...place, target, ...selectionContext(target, inside), document: inside, frame })
}

function dispatchRequest(detail: ContextMenuRequest): void {
  window.dispatchEvent(new CustomEvent(OPEN_CONTEXT_MENU, { detail }))
}

export function selectionContext(
  target: Element,
  inside: Document,
): Pick<ContextMenuRequest, 'text' | 'inputSelection' | 'range'> {
  const text = selectedTextOf(target, inside)
  const selection = inside.getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined
  const start = isTextField(target) ? target.selectionStart : null
  if (!isTextField(target) || start === null) return { text, range }
  return { text, range, inputSelection: [start, target.selectionEnd ?? start] }
}

function selectedTextOf(target: Element, inside: Document): string {
  if (isTextField(target)) {
    if (target.getAttribute('type') === 'password') return ''
    return target.value.slice(target.selectionStart ?? 0, target.selectionEnd ?? 0)
  }
  const selection = inside.getSelection()
  if (!selection?.rangeCount || selection.isCollapsed || !selection.getRangeAt(0).intersectsNode(target)) return ''
  return selection.toString()
}

export function isTextField(element: Element): element is HTMLInputElement | HTMLTextAreaElement {
  return element.localName === 'input' || element.localName === 'textarea'
}
