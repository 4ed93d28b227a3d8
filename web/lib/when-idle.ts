/** Waits until the page has nothing else to do; not every browser tells that. */
export function whenIdle(): Promise<unknown> {
  return new Promise((idle) => (window.requestIdleCallback ?? setTimeout)(idle))
}
