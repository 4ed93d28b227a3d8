const TOGGLES = '[type="checkbox"], [type="radio"]'

/**
 * Lets people click the name of a checkbox while the mouse moves a little. Otherwise, Chromium selects the text instead,
 * and Firefox ignores the click.
 */
export function acceptUnsteadyLabelClicks(): void {
  window.addEventListener('mousedown', (event) => {
    const control = event.target instanceof Element ? event.target.closest('label')?.control : null
    if (control?.matches(TOGGLES) && event.target !== control) event.preventDefault()
  })
}
