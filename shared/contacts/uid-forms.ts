const WITHOUT_SCHEME = /^(?:urn:uuid:)?([^:]+)$/i

/**
 * All forms in which other cards may refer to a uid. Apple's groups always write "urn:uuid:…", even if the uid of the
 * card itself has no such prefix.
 */
export function formsOfUid(uid: string): string[] {
  const [, bare] = WITHOUT_SCHEME.exec(uid) ?? []
  return bare ? [bare, `urn:uuid:${bare}`] : [uid]
}

/** The form with the prefix "urn:uuid:". */
export function longUid(uid: string): string {
  return formsOfUid(uid).at(-1)!
}

/** Whether a list of uids contains this one in any form. */
export function includesUid(uid: string, uids: readonly string[]): boolean {
  return formsOfUid(uid).some((form) => uids.includes(form))
}
