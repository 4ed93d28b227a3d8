import type { MailEndpoint } from '../../config-types.ts'
import { describeConnectionError } from '../../jmap/connection-errors.ts'
import { logOncePerMinute } from '../../lib/log.ts'

interface ConnectionError {
  tlsFailed?: boolean
  code?: unknown
  /** The greeting of an SMTP server that accepts no further connections. */
  response?: string
  responseCode?: number
}

/** Logs why a provider in the configuration can't be used. Errors at hosts that users have specified are not logged. */
export function logConnectionError({ host, port, guard }: MailEndpoint, error: unknown): void {
  const { tlsFailed, code = tlsFailed && 'ETLS', response, responseCode } = error as ConnectionError
  if (guard || typeof code !== 'string') return
  const isRejected = code === 'EPROTOCOL' && responseCode !== undefined
  const trouble = isRejected ? `rejects connections: ${response}` : describeConnectionError(code)
  logOncePerMinute(`${host}:${port} ${trouble}`, `The mail server at ${host}:${port} ${trouble}.`)
}
