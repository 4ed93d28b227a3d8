/** Some people need this long between the clicks of a double click, which the browser then reports as two clicks. */
const SLOW_DOUBLE_CLICK_MS = 900
/** A shaking hand moves the mouse this far between both clicks. */
const DOUBLE_CLICK_PX = 20

/** Buttons that make their own row disappear, so that the same button of the next row takes their place. */
const ROW_BUTTONS = '[aria-label^="Remove "], [aria-label^="Add "], .due-reminder button'

/**
 * Ignores the second click of a double click if the first one has opened or closed a dialog or a menu, has hidden what
 * was clicked, such as a message that covers the list, or has changed what the button does. It was meant for the same
 * place, but hits what is there now: the "Send" button can be where "Reply" was. On the backdrop, or on the button of a
 * menu, it would close again what has just opened.
 */
export function ignoreMisplacedClicks(): void {
  let lastClick: MouseEvent | undefined
  let lastPress: MouseEvent | undefined
  /** How often the same place was pressed without a pause. */
  let pressCount = 0
  let clicked: Element | null = null
  let clickedControl: Element | null = null
  let clickedState = ''
  let clickedRowButton: Element | null = null
  let clickedDialog: Element | null = null
  let previousMenu: Element | null = null
  let isMisplaced = false

  const stop = (event: MouseEvent) => {
    event.preventDefault()
    event.stopPropagation()
  }
  const press = (event: MouseEvent) => {
    const element = elementOf(event)
    const isSecond = event.detail > 1 || isSlowDoubleClick(lastClick, event)
    pressCount = isSlowDoubleClick(lastPress, event) ? pressCount + 1 : 1
    lastPress = event
    const hasChangedLayer = dialogOf(element) !== clickedDialog || openMenu() !== previousMenu || isHidden(clicked)
    // The dialog may have become smaller, so that its buttons were where the backdrop is now.
    const isOnBackdrop = element instanceof HTMLDialogElement && element !== clicked
    // People who click a third time want to remove or add several.
    const hitsNextRow = pressCount === 2 && clickedRowButton?.isConnected === false && rowButtonOf(element) !== null
    // "Show images" is "Hide images" now, or details that the first click has opened would be closed again.
    const isReversed =
      event.detail > 1 && controlOf(element) === clickedControl && stateOf(clickedControl) !== clickedState
    isMisplaced = isReversed || (isSecond && (hasChangedLayer || isOnBackdrop || hitsNextRow))
    // The first field of the new dialog keeps the focus.
    if (isMisplaced) stop(event)
    // What the first click has opened, such as a folder, would be selected as text.
    else if (event.detail > 1 && element !== clicked) event.preventDefault()
  }
  const click = (event: MouseEvent) => {
    const isByKeyboard = event.detail === 0
    if (isByKeyboard) return
    if (isMisplaced) stop(event)
    else {
      lastClick = event
      clicked = elementOf(event)
      clickedControl = controlOf(clicked)
      clickedState = stateOf(clickedControl)
      clickedRowButton = rowButtonOf(clicked)
      clickedDialog = dialogOf(clicked)
      previousMenu = openMenu()
    }
    // The next click may have no "mousedown" event: that of a suggested recipient is canceled, to keep the focus.
    isMisplaced = false
  }

  // Earlier than all other listeners.
  window.addEventListener('mousedown', press, true)
  window.addEventListener('click', click, true)
}

const elementOf = ({ target }: Event) => (target instanceof Element ? target : null)
const dialogOf = (element: Element | null) => element?.closest('dialog') ?? null
const controlOf = (element: Element | null) => element?.closest('button, summary') ?? null
const rowButtonOf = (element: Element | null) => element?.closest(ROW_BUTTONS) ?? null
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
