import type { PublicSession } from '../../shared/accounts/session.ts'

/** How a connection's last request went; nothing before its first. */
export type ConnectionHealth = 'ready' | 'unavailable' | 'expired'

export interface HealthNotice {
  connectionId?: string
  connectionVersion?: string
  /** Absent when the sign-in has ended. */
  status?: 'ready' | 'unavailable'
}

type HealthSession = Pick<PublicSession, 'connectionId' | 'connectionVersion'>

/** A new sign-in of the same mailbox has another version, and so starts without health. */
export function connectionHealthKey({ connectionId, connectionVersion }: HealthSession): string {
  return JSON.stringify([connectionId, connectionVersion])
}

/** Tells the page how a request went. Calls that manage connections say nothing about them. */
export function reportConnectionHealth(path: string, status: 'ready' | 'unavailable'): void {
  const { pathname, searchParams } = new URL(path, 'https://page.invalid/')
  const connectionId = searchParams.get('connectionId')
  if (!connectionId || /^\/(?:(?:login|logout|connections|config)$|oauth\/)/.test(pathname)) return
  const detail: HealthNotice = {
    connectionId,
    connectionVersion: searchParams.get('connectionVersion') || undefined,
    status,
  }
  window.dispatchEvent(new CustomEvent('tavro-connection-health', { detail }))
}

/** A notice that names no connection, or no version, is about every one. */
export function isForSession(notice: HealthNotice, session: HealthSession): boolean {
  if (notice.connectionId && notice.connectionId !== session.connectionId) return false
  return !notice.connectionVersion || notice.connectionVersion === session.connectionVersion
}

/** The health of the sessions after a notice, the same map when it says nothing new. Only signing in again ends "expired". */
export function updateHealth(
  health: ReadonlyMap<string, ConnectionHealth>,
  sessions: readonly HealthSession[],
  notice: HealthNotice,
): ReadonlyMap<string, ConnectionHealth> {
  const status = notice.status ?? 'expired'
  const changed = sessions
    .filter((session) => isForSession(notice, session))
    .map(connectionHealthKey)
    .filter((key) => health.get(key) !== status && health.get(key) !== 'expired')
  return changed.length ? new Map([...health, ...changed.map((key) => [key, status] as const)]) : health
}
