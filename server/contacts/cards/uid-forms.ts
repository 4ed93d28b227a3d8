const UUID = /^(?:urn:uuid:)?([\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})$/i

/** All in which a card can be named: the groups of phones say "urn:uuid:…" where its own uid has nothing before it. */
export function formsOfUid(uid: string): string[] {
  const [, uuid] = UUID.exec(uid) ?? []
  return uuid ? [uuid, `urn:uuid:${uuid}`] : [uid]
}
