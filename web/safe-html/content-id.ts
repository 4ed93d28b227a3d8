/** Returns the Content-ID in the URL of an image, or null if it isn't a "cid:" URL. */
export function contentIdOf(address: string): string | null {
  if (!/^cid:/i.test(address)) return null
  try {
    return decodeURIComponent(address.slice('cid:'.length)).replace(/^<|>$/g, '')
  } catch {
    return null
  }
}
