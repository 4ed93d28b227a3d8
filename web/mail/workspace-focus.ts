import { isTouchScreen } from '../lib/touch-screen.ts'
import { CLASS, WORKSPACE_NAVIGATION_ID } from '../ui/class-names.ts'
import { isUsable } from '../ui/focus-return-target.ts'
import { FOCUSABLE } from '../ui/focusable.ts'
import type { MailController } from './store/mail-controller.ts'

const PANES = [
  `#${WORKSPACE_NAVIGATION_ID}`,
  `aside.${CLASS.sidebar}`,
  `section.${CLASS.inboxPane}`,
  `section.${CLASS.readerPane}`,
].join(', ')
const SELECTED_ROW = `.${CLASS.messageRow}.${CLASS.selected}`
const EMPTY_LIST = `section.${CLASS.inboxPane}:has([role="list"]):not(:has(.${CLASS.messageRow}))`
/** The current item in a pane: a folder, a row or a message. */
const CURRENT_ITEM = [
  `.${CLASS.navigationItem}:is(.${CLASS.selected}, [aria-current]:not([aria-current="false"]))`,
  SELECTED_ROW,
  `article.${CLASS.reading}`,
].join(', ')

/** Safari doesn't show the focus when a key handler moves it, unless it is told to. */
export const KEYBOARD_FOCUS: FocusOptions = { focusVisible: true }

/** Moves the focus to the next pane of the mail section. Returns false if there is none. */
export function cycleWorkspaceFocus(backwards: boolean, root: ParentNode = document, visible = paneVisible): boolean {
  const panes = [...root.querySelectorAll<HTMLElement>(PANES)].filter(visible)
  const current = panes.findIndex((pane) => pane.contains(document.activeElement))
  const next = backwards ? panes.at(current < 0 ? -1 : current - 1) : panes[(current + 1) % panes.length]
  if (!next) return false
  const target = paneFocusTarget(next)
  if (!target.matches(FOCUSABLE) && !target.hasAttribute('tabindex')) target.tabIndex = -1
  // A message is taller than its pane, so the browser would scroll its beginning away.
  target.focus(target.matches('article') ? { preventScroll: true } : KEYBOARD_FOCUS)
  return document.activeElement === target
}

/** Doesn't scroll, because the list does. */
export function focusSelectedRow(): void {
  document.querySelector<HTMLElement>(SELECTED_ROW)?.focus({ preventScroll: true })
}

export function focusedRowId(): string | undefined {
  return document.activeElement?.closest<HTMLElement>(`.${CLASS.messageRow}`)?.dataset.id
}

/** Focuses the reader, so that the keyboard scrolls the message. */
export function focusReader(reader: HTMLElement, options?: FocusOptions): void {
  reader.tabIndex = -1
  reader.focus({ preventScroll: true, ...options })
}

/** Moves the focus to the reader if the message covers the list, and with it the row that was focused. */
export function followToReader(reader: HTMLElement): void {
  const { activeElement } = document
  const hiddenElement = activeElement?.checkVisibility() ? undefined : activeElement
  const isFocusLost = activeElement === document.body || hiddenElement !== undefined
  if (!isFocusLost || document.querySelector(SELECTED_ROW)?.checkVisibility() !== false) return
  // Otherwise, Chrome shows an outline around the message if the tapped row already had the focus. On phones, typing a
  // search or a reply isn't a sign that somebody uses the keyboard for everything.
  focusReader(reader, { focusVisible: !isTouchScreen() && hiddenElement?.matches(':focus-visible') })
}

/** Returns the selected row, the first one or, if the list is empty, the first control of its pane. */
export function listFocusTarget(): HTMLElement | null {
  const row = document.querySelector<HTMLElement>(SELECTED_ROW) ?? document.querySelector(`.${CLASS.messageRow}`)
  return row ?? emptyListTarget()
}

/** Returns null while the list is loading, because one of its rows will get the focus. */
function emptyListTarget(): HTMLElement | null {
  const pane = document.querySelector<HTMLElement>(EMPTY_LIST)
  return pane && paneFocusTarget(pane)
}

/** Whether nothing has the focus. Browsers notice only later that its element was hidden or disabled. */
export function isFocusLost(): boolean {
  const { activeElement } = document
  return activeElement === document.body || !activeElement?.checkVisibility() || !isUsable(activeElement)
}

/** Closes the open message. Its row, or the one of its conversation, gets the focus if that was in the message. */
export function closeMessage({ message, rows }: MailController, close: () => void, focus?: FocusOptions): void {
  const conversation = rows.find(({ threadId }) => threadId === message?.threadId)
  const row =
    document.querySelector<HTMLElement>(SELECTED_ROW) ??
    document.querySelector<HTMLElement>(`.${CLASS.messageRow}[data-id="${CSS.escape(conversation?.id ?? '')}"]`)
  const isCovered = row?.checkVisibility() === false
  const control = document.activeElement?.closest(`section.${CLASS.readerPane} *`)
  close()
  const nextKey = new AbortController()
  const focusRow = () => {
    if (nextKey.signal.aborted) return
    nextKey.abort()
    // If the control was removed with the message, the focus may already be at the first row.
    const isRemoved = control?.isConnected === false
    // After a click into the text, nothing has the focus, or a frame that was removed with the message.
    if (isFocusLost() || isRemoved) (row ?? listFocusTarget())?.focus({ ...focus, preventScroll: !isCovered })
    if (isCovered) row?.scrollIntoView({ block: 'nearest' })
  }
  requestAnimationFrame(focusRow)
  // A fast Arrow Down comes before the next frame, and has to continue at this row.
  window.addEventListener('keydown', focusRow, { capture: true, signal: nextKey.signal })
}

function paneVisible(pane: HTMLElement): boolean {
  if (pane.closest('[hidden], [inert], [aria-hidden="true"]')) return false
  const { width, height, top, right, bottom, left } = pane.getBoundingClientRect()
  return width > 0 && height > 0 && bottom > 0 && right > 0 && top < window.innerHeight && left < window.innerWidth
}

function paneFocusTarget(pane: HTMLElement): HTMLElement {
  const currentItem = pane.querySelector<HTMLElement>(CURRENT_ITEM)
  if (currentItem) return currentItem
  const controls = [...pane.querySelectorAll<HTMLElement>(FOCUSABLE)]
  return controls.find((control) => control.checkVisibility()) ?? pane
}
