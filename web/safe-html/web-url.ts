const LONGEST_ADDRESS = 4_096

/** An absolute address on the web that carries no login, or nothing. */
export function parseWebUrl(text: string): URL | null {
  const url = text.length <= LONGEST_ADDRESS ? URL.parse(text) : null
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url : null
}
