/** Escapes a name for use in a JSON pointer (RFC 6901), such as the keys of a JMAP patch. */
export function escapePointer(name: string): string {
  return name.replaceAll('~', '~0').replaceAll('/', '~1')
}

/** Reverses `escapePointer`. */
export function unescapePointer(token: string): string {
  return token.replaceAll('~1', '/').replaceAll('~0', '~')
}
