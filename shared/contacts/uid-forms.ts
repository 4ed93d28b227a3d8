const WITHOUT_SCHEME = /^(?:urn:uuid:)?([^:]+)$/i

/** All in which a card can be named: the groups of phones say "urn:uuid:…" where its own uid has nothing before it. */
export function formsOfUid(uid: string): string[] {
  const [, bare] = WITHOUT_SCHEME.exec(uid) ?? []
  return bare ? [bare, `urn:uuid:${bare}`] : [uid]
}

/** The form in which phones name it. */
export function longUid(uid: string): string {
  return formsOfUid(uid).at(-1)!
}

/** Whether one of these uids names the same card, in whatever form. */
export function isAmong(uid: string, uids: readonly string[]): boolean {
  return formsOfUid(uid).some((form) => uids.includes(form))
}
