/**
 * Waits until the page has nothing else to do, or for so many milliseconds. What somebody waits for needs such a limit:
 * animations alone can take all the time of a slow machine. Not every browser tells.
 */
export function whenIdle(timeoutMs = 0): Promise<unknown> {
  return new Promise((resolve) => {
    if (window.requestIdleCallback) window.requestIdleCallback(resolve, { timeout: timeoutMs })
    else setTimeout(resolve)
  })
}
