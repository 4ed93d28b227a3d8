/** "1 event", "2 events"; some names have a plural of their own. */
export function pluralize(count: number, name: string, names = `${name}s`): string {
  return `${count} ${count === 1 ? name : names}`
}
