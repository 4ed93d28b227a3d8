import { Failure } from '../jmap/failure.ts'
import { logCause } from '../lib/log.ts'

/** What people read of a fault hides its cause. Only errors of the system say nothing of what mail holds. */
export function reportFault(error: unknown): void {
  if (error instanceof Failure) return void (error.report && logCause(error.code, error.report))
  // Whoever leaves in the middle of a download has ended it.
  if (!(error instanceof Error) || error.name === 'AbortError') return
  const { code } = error as NodeJS.ErrnoException
  const place = /server\/[^\s)]+/.exec(error.stack ?? '')?.[0] ?? 'an unknown place'
  logCause(place, `Unexpected error at ${place}: ${code ? error.message : error.name}`)
}
