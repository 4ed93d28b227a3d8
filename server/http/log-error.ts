import { Failure } from '../lib/failure.ts'
import { logOncePerMinute } from '../lib/log.ts'

/** The client has canceled a download. */
const CANCELED_CODES = ['ERR_STREAM_PREMATURE_CLOSE', 'ERR_STREAM_UNABLE_TO_PIPE']

/**
 * Logs the cause of an error that users only see in general terms. Only the messages of system errors are logged, since
 * others may contain parts of mail.
 */
export function logError(error: unknown): void {
  if (error instanceof Failure) return void (error.logMessage && logOncePerMinute(error.code, error.logMessage))
  const { code, name } = error as NodeJS.ErrnoException
  if (!(error instanceof Error) || name === 'AbortError' || CANCELED_CODES.includes(code ?? '')) return
  const place = /server\/[^\s)]+/.exec(error.stack ?? '')?.[0] ?? 'an unknown place'
  logOncePerMinute(place, `Unexpected error at ${place}: ${code ? error.message : error.name}`)
}
