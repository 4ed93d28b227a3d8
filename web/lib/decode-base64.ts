/** Chrome and Edge only have `Uint8Array.fromBase64` from version 140 on. */
export function decodeBase64(text: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(atob(text), (character) => character.charCodeAt(0))
}
