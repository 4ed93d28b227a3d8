/** What reads letters, and makes them safe to show. The rows come without it. */
export async function loadWholeMessage() {
  try {
    return (await import('./whole-message.ts')).wholeMessage
  } catch {
    throw new Error('This part of Tavro could not be loaded.')
  }
}
