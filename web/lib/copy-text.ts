/** Copies a text to the clipboard. If that fails, it passes the reason to `onError` and returns false. */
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
