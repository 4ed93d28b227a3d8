/** An id for things of this browser. `crypto.randomUUID` is missing on a page served over plain http. */
export function randomId(): string {
  return Array.from(crypto.getRandomValues(new Uint32Array(4)), (part) => part.toString(36)).join('-')
}
