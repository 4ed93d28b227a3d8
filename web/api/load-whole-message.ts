import { whenIdle } from '../lib/when-idle.ts'

/** Milliseconds that the rows have for themselves. */
const LONGEST_WAIT = 300

let wholeMessage: typeof import('./whole-message.ts').wholeMessage | undefined

/** What reads letters, and makes them safe to show. The rows are drawn without it, and first. */
export async function loadWholeMessage() {
  if (wholeMessage) return wholeMessage
  await whenIdle(LONGEST_WAIT)
  try {
    ;({ wholeMessage } = await import('./whole-message.ts'))
    return wholeMessage
  } catch {
    throw new Error('This part of Tavro could not be loaded.')
  }
}
