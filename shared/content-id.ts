/** Whether a value can name an image inside a message, as "cid:" addresses do. */
export function validContentId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z0-9][a-z0-9._+-]{0,127}@[a-z0-9][a-z0-9.-]{0,126}$/i.test(value)
}
