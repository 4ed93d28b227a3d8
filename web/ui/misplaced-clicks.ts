/** Some people need this long between the clicks of a double click, which the browser then reports as two clicks. */
const SLOW_DOUBLE_CLICK_MS = 900
/** A shaking hand moves the mouse this far between both clicks. */
const DOUBLE_CLICK_PX = 20

/** Buttons that make their own row disappear, so that the same button of the next row takes their place. */
const ROW_BUTTONS = '[aria-label^="Remove "], [aria-label^="Add "], .due-reminder button'

/** What was clicked, and what was open at that time. */
interface Click {
  event: MouseEvent
  element: Element | null
  control: Element | null
  controlState: string
  rowButton: Element | null
  /** The buttons below a list that is reviewed before it is applied. */
  reviewButtons: Element | null
  dialog: Element | null
  menu: Element | null
  bulkBar: Element | null
}

/**
 * Ignores the second click of a double click if the first one has opened or closed a dialog or a menu, has hidden what
 * was clicked, such as a message that covers the list, or has changed what the button does. It was meant for the same
 * place, but hits what is there now: the "Send" button can be where "Reply" was. On the backdrop, or on the button of a
 * menu, it would close again what has just opened.
 */
export function ignoreMisplacedClicks(): void {
  let last: Click | undefined
  let lastPress: MouseEvent | undefined
  /** How often the same place was pressed without a pause. */
  let pressCount = 0
  let isIgnored = false

  const stop = (event: MouseEvent) => {
    event.preventDefault()
    event.stopPropagation()
  }
  const press = (event: MouseEvent) => {
    pressCount = isSlowDoubleClick(lastPress, event) ? pressCount + 1 : 1
    lastPress = event
    isIgnored = last !== undefined && isMisplaced(last, event, pressCount)
    // The first field of the new dialog keeps the focus.
    if (isIgnored) stop(event)
    // What the first click has opened, such as a folder, would be selected as text.
    else if (event.detail > 1 && elementOf(event) !== last?.element) event.preventDefault()
  }
  const click = (event: MouseEvent) => {
    const isByKeyboard = event.detail === 0
    if (isByKeyboard) return
    if (isIgnored) stop(event)
    else last = clickOf(event)
    // The next click may have no "mousedown" event: that of a suggested recipient is canceled, to keep the focus.
    isIgnored = false
  }

  // Earlier than all other listeners.
  window.addEventListener('mousedown', press, true)
  window.addEventListener('click', click, true)
}

function clickOf(event: MouseEvent): Click {
  const element = elementOf(event)
  const control = controlOf(element)
  return {
    event,
    element,
    control,
    controlState: stateOf(control),
    rowButton: rowButtonOf(element),
    reviewButtons: reviewButtonsOf(element),
    dialog: dialogOf(element),
    menu: openMenu(),
    bulkBar: document.querySelector('.bulk-bar'),
  }
}

function isMisplaced(last: Click, press: MouseEvent, pressCount: number): boolean {
  const element = elementOf(press)
  const isDoubleClick = press.detail > 1
  const hasNewMeaning = controlOf(element) === last.control && stateOf(last.control) !== last.controlState
  // "Show images" is "Hide images" now, or details that the first click has opened would be closed again.
  if (isDoubleClick && hasNewMeaning) return true
  if (!isDoubleClick && !isSlowDoubleClick(last.event, press)) return false
  // On phones, the button that opens the folders is where "Back to inbox" was, and people often need both in a row.
  if (!isDoubleClick && element?.closest('.wb-open-nav')) return false
  // People who click a third time want to remove or add several.
  const hitsNextRow = pressCount === 2 && last.rowButton?.isConnected === false && rowButtonOf(element) !== null
  // The dialog may have become smaller, so that its buttons were where the backdrop is now.
  const isOnBackdrop = element instanceof HTMLDialogElement && element !== last.element
  const hasChangedLayer = dialogOf(element) !== last.dialog || openMenu() !== last.menu || isHidden(last.element)
  // "Trash (2)" has moved the selected messages, and would move the open one now.
  const hasClearedSelection = last.bulkBar?.isConnected === false
  // 2 January, below December, has opened January, which has another day there.
  const hitsOtherDay = hasNewMeaning && last.control?.matches('.month-day') === true
  // "Delete 2 contacts" has appeared where "Review changes" was.
  const hitsNextStep =
    last.reviewButtons !== null &&
    reviewButtonsOf(element) === last.reviewButtons &&
    (hasNewMeaning || last.control?.isConnected === false)
  // "Set Reply-To" can be where "Formatting" was, or an empty place, which would take the focus from the text.
  const hasChangedComposer =
    pressCount === 2 && last.control?.isConnected === false && last.dialog?.matches('.composer') === true
  return (
    hitsNextRow ||
    isOnBackdrop ||
    hasChangedLayer ||
    hasClearedSelection ||
    hitsOtherDay ||
    hitsNextStep ||
    hasChangedComposer
  )
}

const elementOf = ({ target }: Event) => (target instanceof Element ? target : null)
/** A question counts as a dialog of its own: "Discard edits" can be where "Cancel" was. */
const dialogOf = (element: Element | null) => element?.closest('dialog, .confirmation') ?? null
const controlOf = (element: Element | null) => element?.closest('button, summary') ?? null
const rowButtonOf = (element: Element | null) => element?.closest(ROW_BUTTONS) ?? null
const reviewButtonsOf = (element: Element | null) => element?.closest('.run-dialog > .dialog-foot') ?? null
const openMenu = () => document.querySelector('.popover, [role="menu"]')

/** Changes when the button or summary gets another meaning. */
function stateOf(control: Element | null): string {
  if (!control) return ''
  const { ariaLabel, ariaExpanded, ariaPressed, textContent } = control
  return [ariaLabel ?? textContent, ariaExpanded, ariaPressed, control.closest('details')?.open].join()
}

function isSlowDoubleClick(click: MouseEvent | undefined, press: MouseEvent): boolean {
  if (!click) return false
  const distance = Math.hypot(press.clientX - click.clientX, press.clientY - click.clientY)
  const delay = press.timeStamp - click.timeStamp
  return press.button === 0 && delay < SLOW_DOUBLE_CLICK_MS && distance < DOUBLE_CLICK_PX
}

/** An element that was removed doesn't count: people quickly archive one message after the other. */
function isHidden(element: Element | null): boolean {
  return element?.isConnected === true && !element.checkVisibility()
}
