/** What came again gives the old object when it says the same, so that nothing that shows it is drawn again. */
export function keepEqual<T extends object>(old: T | undefined, now: T): T {
  return old && JSON.stringify(old) === JSON.stringify(now) ? old : now
}
