import type { MailEndpoint } from '../../config-types.ts'
import { describeConnectionError } from '../../jmap/connection-errors.ts'
import { logOncePerMinute } from '../../lib/log.ts'

/** Logs why a provider in the configuration can't be used. Errors at hosts that users have specified are not logged. */
export function logConnectionError({ host, port, guard }: MailEndpoint, error: unknown): void {
  const { tlsFailed, code = tlsFailed && 'ETLS' } = error as { tlsFailed?: boolean; code?: unknown }
  if (guard || typeof code !== 'string') return
  const trouble = describeConnectionError(code)
  logOncePerMinute(`${host}:${port} ${trouble}`, `The mail server at ${host}:${port} ${trouble}.`)
}
