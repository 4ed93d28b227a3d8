/** People need longer than this to notice what the first press has done. */
const REACTION_MS = 300

const TEXT_FIELD = 'input, textarea, [contenteditable="true"]'

/**
 * Ignores a key that is held, or pressed twice, when the first press has moved the focus. People whose hands shake
 * would otherwise save a contact when they add a phone number to it, or write "rrr" into the reply that "R" has opened.
 */
export function ignoreMisplacedKeys(): void {
  let last: KeyboardEvent | undefined

  const keyDown = (event: KeyboardEvent) => {
    if (last && isMisplaced(last, event)) {
      event.preventDefault()
      event.stopPropagation()
    } else {
      last = event
    }
  }

  // Earlier than all other listeners.
  window.addEventListener('keydown', keyDown, true)
}

function isMisplaced(last: KeyboardEvent, { key, target, repeat, timeStamp }: KeyboardEvent): boolean {
  const isSamePress = repeat || timeStamp - last.timeStamp < REACTION_MS
  // Chromium doesn't report the Enter that chooses a suggestion of a "datalist", but sends an event without a key.
  if (!last.key) return key === 'Enter' && isSamePress
  if (key !== last.key || target === last.target) return false
  if (key === 'Enter' || key === ' ') return isSamePress
  // Arrow keys and "J" may be held to move through a list. A letter that is pressed twice may be meant.
  return repeat && key.length === 1 && (target as Element).closest(TEXT_FIELD) !== null
}
