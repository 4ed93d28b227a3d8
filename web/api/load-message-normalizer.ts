import { whenIdle } from '../lib/when-idle.ts'

/** The list rows are rendered first, but have no more than this time. */
const IDLE_TIMEOUT_MS = 300

let normalizeFullMessage: typeof import('./normalize-full-message.ts').normalizeFullMessage | undefined

/**
 * Loads the code that parses and sanitizes messages. It is loaded later than the page, because the list doesn't need
 * it.
 */
export async function loadMessageNormalizer() {
  if (normalizeFullMessage) return normalizeFullMessage
  await whenIdle(IDLE_TIMEOUT_MS)
  try {
    ;({ normalizeFullMessage } = await import('./normalize-full-message.ts'))
    return normalizeFullMessage
  } catch {
    throw new Error('This part of Tavro could not be loaded.')
  }
}
