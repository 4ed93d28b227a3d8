const MAX_LENGTH = 4_096

/** Parses an absolute http or https URL. Returns null if it is invalid or contains a username or password. */
export function parseWebUrl(text: string): URL | null {
  const url = text.length <= MAX_LENGTH ? URL.parse(text) : null
  return url && /^https?:$/.test(url.protocol) && !url.username && !url.password ? url : null
}
