import { isTouchScreen } from '../../lib/touch-screen.ts'
import { FOCUSABLE, TEXT_FIELD } from '../focusable.ts'
import { controlOf, isCheckbox, stateOf } from './control-state.ts'

/** Some people need this long between the clicks of a double click, which the browser then reports as two clicks. */
const SLOW_DOUBLE_CLICK_MS = 900
/** A shaking hand moves the mouse this far between both clicks. */
const DOUBLE_CLICK_PX = 20

/** Not meant if it has just appeared under the mouse. In most dialogs, people quickly take the next step there. */
const REPLACEMENTS =
  ':not(dialog *), .run-dialog .dialog-foot > button, .composer button, [type="checkbox"], [aria-label^="Remove "]'

/** These open a menu or a calendar of the browser, which gets the next click instead of the page. */
const POPUP_FIELD = 'select, [type="date"], [list]'
const MENU = '.popover, [role="menu"]'

type ClickPoint = Pick<MouseEvent, 'clientX' | 'clientY' | 'timeStamp'>

/** What was clicked, and what was open at that time. */
interface Click {
  event: ClickPoint
  element: Element | null
  control: Element | null
  controlState: string
  dialog: Element | null
  menu: Element | null
}

/**
 * Ignores the second click of a double click if the first one has opened or closed a dialog or a menu, has hidden what
 * was clicked, such as a message that covers the list, or has changed what the button does. It was meant for the same
 * place, but hits what is there now: the "Send" button can be where "Reply" was. On the backdrop, or on the button of a
 * menu, it would close again what has just opened.
 *
 * On phones, a tap beside a menu only closes it. It would often open a message or hit "Trash", which are right there.
 */
export function ignoreMisplacedClicks(): void {
  let last: Click | undefined
  /** Also if it was ignored. People who press the button long release it long after the "mousedown" event. */
  let lastRelease: ClickPoint | undefined
  /** The field that was pressed last, whose popup may be open. */
  let popupField: Element | null = null
  /** Whether the window has lost the focus since the last press, such as to the file dialog of the browser. */
  let hasLostFocus = false
  /** Reports what was chosen in the popup or the file dialog, but not where. */
  let choice: Event | undefined
  /** How often the same place was pressed without a pause. */
  let pressCount = 0
  /** The menu that was open when a finger touched the page. */
  let touchedMenu: Element | null = null
  let isIgnored = false

  const stop = (event: MouseEvent) => {
    event.preventDefault()
    event.stopPropagation()
  }
  const press = (event: MouseEvent) => {
    popupField = elementOf(event)?.closest(POPUP_FIELD) ?? null
    hasLostFocus = false
    pressCount = isSlowDoubleClick(lastRelease, event) ? pressCount + 1 : 1
    const hasClosedMenu = touchedMenu?.isConnected === false
    isIgnored = hasClosedMenu || (last !== undefined && isMisplaced(last, event, pressCount))
    // The first field of the new dialog keeps the focus.
    if (isIgnored) stop(event)
    // What the first click has opened, such as a folder, would be selected as text.
    else if (last && event.detail > 1 && elementOf(event) !== last.element) event.preventDefault()
    // A shaking hand drags the image instead, without a "click" event.
    if (!isIgnored && event.target instanceof HTMLImageElement) {
      last = clickOf(event)
      lastRelease = event
    }
  }
  const click = (event: MouseEvent) => {
    const isByKeyboard = event.detail === 0
    if (isByKeyboard) return
    lastRelease = event
    if (isIgnored) stop(event)
    else last = clickOf(event)
    // The next click may have no "mousedown" event: that of a suggested recipient is canceled, to keep the focus.
    isIgnored = false
  }
  const choose = (event: Event) => {
    const field = elementOf(event)
    if (field === popupField || (hasLostFocus && field?.matches('[type="file"]'))) choice = event
  }
  const blur = () => {
    hasLostFocus = true
  }
  const touch = ({ pointerType }: PointerEvent) => {
    touchedMenu = pointerType === 'touch' ? document.querySelector(MENU) : null
  }
  // When the popup or the file dialog has closed, the mouse is still where it was clicked.
  const locateChoice = (event: PointerEvent) => {
    if (!choice || event.pointerType !== 'mouse') return
    // On slow computers, the event may only arrive when people press the next button.
    const { clientX, clientY } = event.getCoalescedEvents?.()[0] ?? event
    lastRelease = { clientX, clientY, timeStamp: choice.timeStamp }
    last = { ...clickOf(event), event: lastRelease, menu: elementOf(choice) }
    choice = undefined
  }

  // Nobody types, scrolls or opens a context menu during a double click. But people make a short word bold with a click
  // before and after it, select several messages without moving the mouse, and archive one after the other by its menu.
  const forget = () => {
    last = undefined
    lastRelease = undefined
    popupField = null
  }
  // Chromium reports a suggestion that was clicked as a press without a key.
  const keyDown = (event: KeyboardEvent) => {
    if (event.key) forget()
    else popupField = elementOf(event)
  }

  // Earlier than all other listeners.
  window.addEventListener('keydown', keyDown, true)
  window.addEventListener('wheel', forget, { capture: true, passive: true })
  window.addEventListener('contextmenu', forget, true)
  window.addEventListener('mousedown', press, true)
  window.addEventListener('click', click, true)
  window.addEventListener('input', choose, true)
  // For "Cancel" in the file dialog.
  window.addEventListener('cancel', choose, true)
  window.addEventListener('blur', blur)
  window.addEventListener('pointermove', locateChoice, true)
  // Firefox reports no movement if the mouse rests during a double click.
  window.addEventListener('pointerdown', locateChoice, true)
  window.addEventListener('pointerdown', touch, true)
}

function clickOf(event: MouseEvent): Click {
  const element = elementOf(event)
  // A click on an image in the composer shows its settings, and their "Remove image" button can be where the image was.
  const control = controlOf(element) ?? element?.closest('img') ?? null
  return {
    event,
    element,
    control,
    // The browser changes a checkbox before its "click" event.
    controlState: stateOf(control, isCheckbox(element)),
    dialog: dialogOf(element),
    menu: openMenu(),
  }
}

function isMisplaced(last: Click, press: MouseEvent, pressCount: number): boolean {
  const element = elementOf(press)
  const isDoubleClick = press.detail > 1
  if (!isDoubleClick && !isSlowDoubleClick(last.event, press)) return false
  // "Show images" is "Hide images" now, or details that the first click has opened would be closed again. People who
  // click a third time want that.
  const control = controlOf(element)
  const hasNewMeaning = control === last.control && stateOf(control) !== last.controlState
  if (hasNewMeaning && (isDoubleClick || pressCount === 2)) return true
  // On phones, the button that opens the folders is where "Back to inbox" was, and people often need both in a row.
  if (!isDoubleClick && isTouchScreen() && element?.closest('.wb-open-nav')) return false
  // The dialog may have become smaller, so that its buttons were where the backdrop is now.
  const isOnBackdrop = element instanceof HTMLDialogElement && element !== last.element
  const hasChangedLayer = dialogOf(element) !== last.dialog || openMenu() !== last.menu || isHidden(last.element)
  return (
    isOnBackdrop ||
    hasChangedLayer ||
    (pressCount === 2 && isBesideRow(last, element, control)) ||
    isBesideField(element) ||
    hitsReplacement(last, control, pressCount)
  )
}

/**
 * Whether this is just outside the row that was clicked, or outside the checkbox or the star in it. The press would open
 * another message or contact, or close the one that the first click has opened.
 */
function isBesideRow(last: Click, element: Element | null, control: Element | null): boolean {
  const row = last.element?.closest('[data-scroll-id]')
  if (!row?.isConnected) return false
  return !row.contains(element) || (last.control !== null && !control)
}

/** Whether a press on this element would only take the focus from a field. What people type next would be shortcuts. */
function isBesideField(element: Element | null): boolean {
  const isWriting = document.activeElement?.matches(TEXT_FIELD) === true
  return isWriting && !element?.closest(`label, ${TEXT_FIELD}, ${FOCUSABLE}`)
}

/**
 * Whether something else is where the clicked control was, such as the "Remove" button of the next row, or "Undo" where
 * "Move selected to Trash" was. Where there is no control, the press would only take the focus from a field that the
 * first click has added.
 */
function hitsReplacement({ event, control }: Click, newControl: Element | null, pressCount: number): boolean {
  if (!control || control === newControl) return false
  const isInPlace = control.contains(document.elementFromPoint(event.clientX, event.clientY))
  if (!newControl) return !isInPlace || control.matches(':disabled')
  // People quickly open one folder inside the other. Whoever clicks a third time wants to remove or add several things.
  const isNextFolder = control.matches('.file-row') && newControl.matches('.file-row')
  const isInNextRow = newControl.textContent === control.textContent
  // "Add date" has moved to make room for the new fields, and "Add note" is in its place.
  const hasMoved = control.isConnected
  const isReplacement = hasMoved || isInNextRow || newControl.matches(REPLACEMENTS)
  return !isInPlace && !isNextFolder && pressCount === 2 && isReplacement
}

const elementOf = ({ target }: Event) => (target instanceof Element ? target : null)
const dialogOf = (element: Element | null) => element?.closest('dialog') ?? null
/** Including a question: "Discard edits" can be where "Cancel" was. */
const openMenu = () => document.querySelector(`${MENU}, [role="listbox"], .confirmation`)

function isSlowDoubleClick(click: ClickPoint | undefined, press: MouseEvent): boolean {
  if (!click) return false
  const distance = Math.hypot(press.clientX - click.clientX, press.clientY - click.clientY)
  const delay = press.timeStamp - click.timeStamp
  return press.button === 0 && delay < SLOW_DOUBLE_CLICK_MS && distance < DOUBLE_CLICK_PX
}

/** An element that was removed doesn't count: people quickly archive one message after the other. */
function isHidden(element: Element | null): boolean {
  return element?.isConnected === true && !element.checkVisibility()
}
