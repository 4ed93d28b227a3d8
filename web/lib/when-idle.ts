/**
 * Waits until the browser is idle, or until the timeout (in milliseconds). If the user is waiting, set a timeout: on a
 * slow computer, animations alone can keep the browser busy. Safari has no `requestIdleCallback`.
 */
export function whenIdle(timeoutMs = 0): Promise<unknown> {
  return new Promise((resolve) => {
    if (window.requestIdleCallback) window.requestIdleCallback(resolve, { timeout: timeoutMs })
    else setTimeout(resolve)
  })
}
