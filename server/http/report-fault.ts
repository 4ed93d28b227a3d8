import { Failure } from '../lib/failure.ts'
import { logCause } from '../lib/log.ts'

/** Whoever leaves in the middle of a download has ended it. */
const LEFT = ['ERR_STREAM_PREMATURE_CLOSE', 'ERR_STREAM_UNABLE_TO_PIPE']

/** What people read of a fault hides its cause. Only errors of the system say nothing of what mail holds. */
export function reportFault(error: unknown): void {
  if (error instanceof Failure) return void (error.report && logCause(error.code, error.report))
  const { code, name } = error as NodeJS.ErrnoException
  if (!(error instanceof Error) || name === 'AbortError' || LEFT.includes(code ?? '')) return
  const place = /server\/[^\s)]+/.exec(error.stack ?? '')?.[0] ?? 'an unknown place'
  logCause(place, `Unexpected error at ${place}: ${code ? error.message : error.name}`)
}
