import { whenIdle } from '../lib/when-idle.ts'

/** Milliseconds that the rows have for themselves. */
const LONGEST_WAIT = 300

let normalizeFullMessage: typeof import('./normalize-full-message.ts').normalizeFullMessage | undefined

/** What reads letters, and makes them safe to show. The rows are drawn without it, and first. */
export async function loadMessageNormalizer() {
  if (normalizeFullMessage) return normalizeFullMessage
  await whenIdle(LONGEST_WAIT)
  try {
    ;({ normalizeFullMessage } = await import('./normalize-full-message.ts'))
    return normalizeFullMessage
  } catch {
    throw new Error('This part of Tavro could not be loaded.')
  }
}
