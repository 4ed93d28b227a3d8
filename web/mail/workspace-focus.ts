import { CLASS, WORKSPACE_NAVIGATION_ID } from '../ui/class-names.ts'
import { FOCUSABLE } from '../ui/focusable.ts'

const PANES = [
  `#${WORKSPACE_NAVIGATION_ID}`,
  `aside.${CLASS.sidebar}`,
  `section.${CLASS.inboxPane}`,
  `section.${CLASS.readerPane}`,
].join(', ')
const SELECTED_ROW = `.${CLASS.messageRow}.${CLASS.selected}`
/** Where the user is in a pane. */
const PLACE = [
  `.${CLASS.navigationItem}:is(.${CLASS.selected}, [aria-current]:not([aria-current="false"]))`,
  SELECTED_ROW,
  `article.${CLASS.reading}`,
].join(', ')

/** Safari does not see by itself that a key moves the focus, and would not show where it is. */
export const BY_KEY: FocusOptions = { focusVisible: true }

/** Moves the focus to the next pane of the mail workspace. False when there is none to move to. */
export function cycleWorkspaceFocus(backwards: boolean, root: ParentNode = document, visible = paneVisible): boolean {
  const panes = [...root.querySelectorAll<HTMLElement>(PANES)].filter(visible)
  const current = panes.findIndex((pane) => pane.contains(document.activeElement))
  const next = backwards ? panes.at(current < 0 ? -1 : current - 1) : panes[(current + 1) % panes.length]
  if (!next) return false
  const target = paneFocusTarget(next)
  if (!target.matches(FOCUSABLE) && !target.hasAttribute('tabindex')) target.tabIndex = -1
  // A letter is taller than its pane: the browser would scroll its beginning away.
  target.focus(target.matches('article') ? { preventScroll: true } : BY_KEY)
  return document.activeElement === target
}

/** The list brings the row into view by itself. */
export function focusSelectedRow(): void {
  document.querySelector<HTMLElement>(SELECTED_ROW)?.focus({ preventScroll: true })
}

export function focusedRowId(): string | undefined {
  return document.activeElement?.closest<HTMLElement>(`.${CLASS.messageRow}`)?.dataset.id
}

/** Whoever reads scrolls with the keys. */
export function focusReader(reader: HTMLElement): void {
  reader.tabIndex = -1
  reader.focus({ preventScroll: true })
}

/** Where the open message takes the place of the list, and of the row that was pressed, the keyboard goes along. */
export function followMessage(reader: HTMLElement): void {
  const { activeElement } = document
  const lost = activeElement === document.body || !activeElement?.checkVisibility()
  if (lost && document.querySelector(SELECTED_ROW)?.checkVisibility() === false) focusReader(reader)
}

/**
 * Where the keyboard goes on when what it was on is gone: at the row that took its row's place, else in its pane. A
 * reader with nothing left to read has no place: there, and after a dialog about a message, it is the row after the one
 * that was read.
 */
export function placeBeside(held: HTMLElement): () => HTMLElement | null {
  const pane = held.closest<HTMLElement>(PANES)
  const reading = !pane || pane.matches(`.${CLASS.readerPane}`)
  const rows = () => [...document.querySelectorAll<HTMLElement>(`.${CLASS.messageRow}`)]
  const index = rows().findIndex((row) => (reading ? row.matches(SELECTED_ROW) : row.contains(held)))
  return () => {
    const place = pane && paneVisible(pane) ? paneFocusTarget(pane) : null
    return reading && place !== pane && place ? place : (rows()[index] ?? place)
  }
}

export function placeInList(): HTMLElement | null {
  return document.querySelector<HTMLElement>(SELECTED_ROW) ?? document.querySelector(`.${CLASS.messageRow}`)
}

/** Closes the open message. Whoever was reading it goes on at its row. */
export function closeMessage(close: () => void, focus?: FocusOptions): void {
  keepPlace(close, document.querySelector<HTMLElement>(SELECTED_ROW), focus)
}

/** Makes a change that may take away what the keyboard is on; it goes on beside that then. */
export function keepPlace(change: () => void, held = document.activeElement, focus?: FocusOptions): void {
  const place = held instanceof HTMLElement ? placeBeside(held) : null
  change()
  requestAnimationFrame(() => {
    const { activeElement } = document
    // A button that waits for the next message has the focus again once that is there.
    if (held?.matches(':disabled') && document.querySelector(SELECTED_ROW)) return
    if (activeElement === document.body || activeElement?.matches(':disabled'))
      place?.()?.focus({ ...focus, preventScroll: true })
  })
}

function paneVisible(pane: HTMLElement): boolean {
  if (pane.closest('[hidden], [inert], [aria-hidden="true"]')) return false
  const { width, height, top, right, bottom, left } = pane.getBoundingClientRect()
  return width > 0 && height > 0 && bottom > 0 && right > 0 && top < window.innerHeight && left < window.innerWidth
}

function paneFocusTarget(pane: HTMLElement): HTMLElement {
  const place = pane.querySelector<HTMLElement>(PLACE)
  if (place) return place
  const controls = [...pane.querySelectorAll<HTMLElement>(FOCUSABLE)]
  return controls.find((control) => control.checkVisibility()) ?? pane
}
