import type { PublicSession } from '../../shared/accounts/session.ts'
import { reportReturn } from '../lib/environment.ts'

/** The result of a connection's last request. There is none before the first one. */
export type ConnectionHealth = 'ready' | 'unavailable' | 'expired'

export interface HealthNotice {
  connectionId?: string
  connectionVersion?: string
  /** Undefined if the sign-in has ended. */
  status?: 'ready' | 'unavailable'
  /** Whether something could not be saved because the sign-in has ended. */
  isWrite?: boolean
}

type HealthSession = Pick<PublicSession, 'connectionId' | 'connectionVersion'>

/** Includes the version, so that a new sign-in to the same mailbox starts without a health status. */
export function connectionHealthKey({ connectionId, connectionVersion }: HealthSession): string {
  return JSON.stringify([connectionId, connectionVersion])
}

/** The connections with requests that could not reach the mail server since the last successful check for new mail. */
const interrupted = new Set<string>()

/** How often each request has failed for that reason since it last succeeded. */
const failures = new Map<string, number>()

/** A request that the mail server never answers would otherwise reload the whole page every ten seconds. */
const MAX_FAILURES = 3

/**
 * Reports the result of a request to the page. Requests that manage connections are ignored, because they don't depend
 * on the mail server. `code` is that of the error.
 */
export function reportConnectionHealth(path: string, status: 'ready' | 'unavailable', code?: string): void {
  const { pathname, searchParams } = new URL(path, 'https://page.invalid/')
  const connectionId = searchParams.get('connectionId')
  if (!connectionId || /^\/(?:(?:login|logout|connections|config)$|oauth\/)/.test(pathname)) return
  const detail: HealthNotice = {
    connectionId,
    connectionVersion: searchParams.get('connectionVersion') || undefined,
    status,
  }
  window.dispatchEvent(new CustomEvent('tavro-connection-health', { detail }))
  const isCheck = pathname === '/mail-state'
  if (status === 'ready') {
    failures.delete(path)
    // After a tunnel, for example, load what could not load there. Other errors may be permanent.
    if (isCheck && interrupted.delete(connectionId)) reportReturn()
  } else if (isCheck || code === 'CONNECTION_FAILED') {
    const count = (failures.get(path) ?? 0) + 1
    failures.set(path, count)
    if (isCheck || count <= MAX_FAILURES) interrupted.add(connectionId)
  }
}

/** A notice without a connection or version applies to all of them. */
export function isForSession(notice: HealthNotice, session: HealthSession): boolean {
  if (notice.connectionId && notice.connectionId !== session.connectionId) return false
  return !notice.connectionVersion || notice.connectionVersion === session.connectionVersion
}

/**
 * Returns the health of all sessions after a notice, or the same map if nothing has changed. Only a new sign-in ends
 * the status "expired".
 */
export function updateHealth(
  health: ReadonlyMap<string, ConnectionHealth>,
  sessions: readonly HealthSession[],
  notice: HealthNotice,
): ReadonlyMap<string, ConnectionHealth> {
  const status = notice.status ?? 'expired'
  const changedKeys = sessions
    .filter((session) => isForSession(notice, session))
    .map(connectionHealthKey)
    .filter((key) => health.get(key) !== status && health.get(key) !== 'expired')
  return changedKeys.length ? new Map([...health, ...changedKeys.map((key) => [key, status] as const)]) : health
}
