/** Returns the old object if the new one has the same content, so that React doesn't render it again. */
export function reuseIfEqual<T extends object>(old: T | undefined, next: T): T {
  return old && JSON.stringify(old) === JSON.stringify(next) ? old : next
}
