/** In lower-case hexadecimal digits. It cannot be had on a page served over plain http. */
export async function sha256(content: string | Blob | Uint8Array<ArrayBuffer>): Promise<string> {
  const given = typeof content === 'string' ? new TextEncoder().encode(content) : content
  const bytes = given instanceof Blob ? await given.arrayBuffer() : given
  return hexOf(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)))
}

export function hexOf(bytes: Uint8Array): string {
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}
