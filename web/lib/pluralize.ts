/** Returns "1 event" or "2 events". Irregular plurals are passed as `names`. */
export function pluralize(count: number, name: string, names = `${name}s`): string {
  return `${count} ${count === 1 ? name : names}`
}
