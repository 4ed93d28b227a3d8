/** False when the text did not reach the clipboard; `tell` then got the reason. */
export async function copyText(text: string, onError: (reason: string) => void, errorText: string): Promise<boolean> {
  if (!navigator.clipboard) {
    onError('Copy with Ctrl+C in this browser.')
    return false
  }
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    onError(errorText)
    return false
  }
}
