/** Animations alone can take all the time of a slow machine: that of a letter being opened would be waited for for good. */
const LONGEST_WAIT = 300

/** Waits until the page has nothing else to do, but not for long; not every browser tells that. */
export function whenIdle(): Promise<unknown> {
  return new Promise((idle) => {
    if (window.requestIdleCallback) window.requestIdleCallback(idle, { timeout: LONGEST_WAIT })
    else setTimeout(idle)
  })
}
