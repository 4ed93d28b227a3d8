const INTERVAL_MS = 60_000

/** When each key was last logged. */
const lastLogged = new Map<string, number>()

/**
 * Logs a problem that the operator of this server can solve, but only once a minute for each key: it may last for hours
 * or affect everybody. The message must not contain anything secret.
 */
export function logOncePerMinute(key: string, message: string): void {
  const now = Date.now()
  for (const [earlierKey, time] of lastLogged) if (now - time >= INTERVAL_MS) lastLogged.delete(earlierKey)
  if (lastLogged.has(key)) return
  lastLogged.set(key, now)
  console.error(message)
}
