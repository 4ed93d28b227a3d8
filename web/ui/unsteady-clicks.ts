import { controlOf } from './control-state.ts'

const TOGGLES = '[type="checkbox"], [type="radio"]'

/** Lets people click while the mouse moves a little. */
export function acceptUnsteadyClicks(): void {
  // Otherwise, Chromium selects the name of a checkbox instead, and Firefox ignores the click.
  window.addEventListener('mousedown', (event) => {
    const control = event.target instanceof Element ? event.target.closest('label')?.control : null
    if (control?.matches(TOGGLES) && event.target !== control) event.preventDefault()
  })
  // Otherwise, a button whose text is selected is dragged instead, and can't be clicked again until the selection ends.
  window.addEventListener('dragstart', (event) => {
    const element = event.composedPath().find((target) => target instanceof Element)
    if (controlOf(element ?? null) || element?.closest('.message-row')) event.preventDefault()
  })
}
