/** Returns the hash in lower-case hexadecimal digits. Not available on pages served over plain http. */
export async function sha256(content: string | Blob | Uint8Array<ArrayBuffer>): Promise<string> {
  const binary = typeof content === 'string' ? new TextEncoder().encode(content) : content
  const bytes = binary instanceof Blob ? await binary.arrayBuffer() : binary
  return toHex(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)))
}

export function toHex(bytes: Uint8Array): string {
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}
