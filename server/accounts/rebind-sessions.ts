import { isDeepStrictEqual } from 'node:util'
import type { AppConfig } from '../config.ts'
import { openVault } from '../vault/vault.ts'
import { SignInFiles } from './session-store.ts'

/**
 * Moves the remembered sign-ins to a configuration that only adds to the previous one.
 * Called again with the same two configurations, as after a crash, it changes nothing.
 */
export function rebindSessionStore(
  directory: string,
  previous: AppConfig,
  next: AppConfig,
  key: Buffer,
  { adopting = [] }: { adopting?: string[] } = {},
): void {
  const vault = openVault(directory, key)
  if (!onlyAdds(previous, next, adopting))
    throw new Error('Existing mail server policy cannot change during an additive migration.')
  const from = new SignInFiles(vault, previous)
  const to = new SignInFiles(vault, next)
  from.takeOverList()
  const rows = from.all()
  if (rows.length === 0 && to.all().length === 0 && !to.isEmpty())
    throw new Error('Saved sign-in could not be migrated. The existing vault was not changed.')
  for (const row of rows) to.of(row.id).write(row)
}

/** Whether the next configuration is the previous one with more servers and, when adopted, a first provider policy. */
function onlyAdds(previous: AppConfig, next: AppConfig, adopting: string[]): boolean {
  const { servers: oldServers, ...oldRest } = previous
  const { servers: newServers, ...newRest } = next
  const rest: Record<string, unknown> = newRest
  for (const name of adopting) {
    if (name !== 'mailProviders' || name in oldRest || !(name in rest)) return false
    delete rest[name]
  }
  return (
    isDeepStrictEqual(oldRest, rest) &&
    oldServers.every((old) => newServers.some((server) => isDeepStrictEqual(old, server)))
  )
}
