import { TEXT_FIELD } from '../focusable.ts'
import { controlOf, stateOf } from './control-state.ts'

/** People need longer than this to notice what the first press has done. */
const REACTION_MS = 300

/**
 * Has no key if a date or a suggestion was chosen in a popup of the browser. Only Safari reports the Enter that did it,
 * followed by an "input" event. Chromium sends a "change" event or a "keydown" event without a key, and nothing if the
 * selected date was confirmed. Firefox reports only that the key was released.
 */
type KeyOrChoice = Pick<KeyboardEvent, 'target' | 'timeStamp'> & { key?: string; controlState?: string }

const ENTER_KEYS = new Set(['Enter', 'NumpadEnter'])

/**
 * Ignores a key that is held, or pressed twice, when the first press has moved the focus. People whose hands shake
 * would otherwise save a contact when they add a phone number to it, or write "rrr" into the reply that "R" has opened.
 * A second Escape would also close the message that they are writing.
 */
export function ignoreMisplacedKeys(): void {
  let last: KeyOrChoice | undefined
  const pressedKeys = new Set<string>()

  const keyDown = (event: KeyboardEvent) => {
    pressedKeys.add(event.code)
    if (last && isMisplaced(last, event)) {
      event.preventDefault()
      event.stopPropagation()
    } else {
      const { key, target, timeStamp } = event
      last = { key, target, timeStamp, controlState: stateOf(controlOf(target)) }
    }
  }

  const keyUp = ({ code, target, timeStamp }: KeyboardEvent) => {
    const wasPressedInPopup = !pressedKeys.delete(code) && ENTER_KEYS.has(code)
    if (wasPressedInPopup && target instanceof HTMLInputElement) last = { target, timeStamp }
  }

  const input = ({ target, timeStamp }: Event) => {
    const isEnterDown = last?.key === 'Enter' && [...ENTER_KEYS].some((code) => pressedKeys.has(code))
    if (isEnterDown && target instanceof HTMLInputElement) last = { target, timeStamp }
  }

  const change = (event: Event) => {
    // The browser's calendar gets the keys instead of the page.
    const isTyped = last?.key !== undefined && event.timeStamp - last.timeStamp < REACTION_MS
    if (!isTyped) last = event
  }

  const popupClosed = ({ animationName, target, timeStamp }: AnimationEvent) => {
    if (animationName === 'browser-popup') last = { target, timeStamp }
  }

  // Whoever has clicked in the meantime presses the key again on purpose.
  const mouseDown = () => {
    last = undefined
  }

  // Earlier than all other listeners.
  window.addEventListener('mousedown', mouseDown, true)
  window.addEventListener('keydown', keyDown, true)
  window.addEventListener('keyup', keyUp, true)
  window.addEventListener('input', input, true)
  window.addEventListener('change', change, true)
  window.addEventListener('animationcancel', popupClosed, true)
}

function isMisplaced(last: KeyOrChoice, { key, target, repeat, timeStamp }: KeyboardEvent): boolean {
  const isSamePress = repeat || timeStamp - last.timeStamp < REACTION_MS
  if (!last.key) return key === 'Enter' && target === last.target && isSamePress
  if (key !== last.key) return false
  // After the first press has closed a list of suggestions, the focus is still in its field.
  if (key === 'Escape') return isSamePress
  const isPress = key === 'Enter' || key === ' '
  // "Show images" is "Hide images" now.
  if (target === last.target) return isPress && isSamePress && stateOf(controlOf(target)) !== last.controlState
  if (isPress) return isSamePress
  // Arrow keys and "J" may be held to move through a list. A letter that is pressed twice may be meant.
  return repeat && key.length === 1 && (target as Element).closest(TEXT_FIELD) !== null
}
