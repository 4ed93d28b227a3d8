/** The Content-ID that the address of an image in a message names, or null when it names none. */
export function contentIdOf(address: string): string | null {
  if (!/^cid:/i.test(address)) return null
  try {
    return decodeURIComponent(address.slice('cid:'.length)).replace(/^<|>$/g, '')
  } catch {
    return null
  }
}
