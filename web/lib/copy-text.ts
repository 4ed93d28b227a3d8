/** False when the text did not reach the clipboard; `tell` then got the reason. */
export async function copyText(text: string, tell: (reason: string) => void, refusal: string): Promise<boolean> {
  if (!navigator.clipboard) {
    tell('Copy with Ctrl+C in this browser.')
    return false
  }
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    tell(refusal)
    return false
  }
}
