/** Returns the content as a `data:` URL of the given type. */
export function readBlobAsDataUrl(bytes: Blob, type: string, signal?: AbortSignal): Promise<string> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted()
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(new Error('The image preview could not be read.'))
    signal?.addEventListener('abort', () => {
      reader.abort()
      reject(signal.reason)
    })
    reader.readAsDataURL(bytes.slice(0, bytes.size, type))
  })
}
