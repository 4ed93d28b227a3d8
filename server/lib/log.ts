const QUIET = 60_000

/** When each cause was last told. */
const told = new Map<string, number>()

/**
 * A line for the person who looks after this server, in which nothing secret stands.
 * Whatever goes on for hours, or happens to everybody at once, is told once a minute.
 */
export function logCause(cause: string, line: string): void {
  const now = Date.now()
  for (const [known, at] of told) if (now - at >= QUIET) told.delete(known)
  if (told.has(cause)) return
  told.set(cause, now)
  console.error(line)
}
