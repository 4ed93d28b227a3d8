import type { MailEndpoint } from '../../config-types.ts'
import { connectionTrouble } from '../../jmap/connection-trouble.ts'
import { logCause } from '../../lib/log.ts'

/** Tells whoever looks after this server why a provider of its configuration cannot be used. Others are named by people. */
export function reportTrouble({ host, port, guard }: MailEndpoint, error: unknown): void {
  const { tlsFailed, code = tlsFailed && 'ETLS' } = error as { tlsFailed?: boolean; code?: unknown }
  if (guard || typeof code !== 'string') return
  const trouble = connectionTrouble(code)
  logCause(`${host}:${port} ${trouble}`, `The mail server at ${host}:${port} ${trouble}.`)
}
