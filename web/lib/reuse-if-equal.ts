/** What came again gives the old object when it says the same, so that nothing that shows it is drawn again. */
export function reuseIfEqual<T extends object>(old: T | undefined, next: T): T {
  return old && JSON.stringify(old) === JSON.stringify(next) ? old : next
}
