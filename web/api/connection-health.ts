import type { PublicSession } from '../../shared/session.ts'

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

/** The health of the sessions after a notice. Only signing in again ends "expired". */
export function healthAfter(
  health: ReadonlyMap<string, ConnectionHealth>,
  sessions: readonly HealthSession[],
  notice: HealthNotice,
): ReadonlyMap<string, ConnectionHealth> {
  const next = new Map(health)
  for (const session of sessions) {
    if (notice.connectionId && notice.connectionId !== session.connectionId) continue
    if (notice.connectionVersion && notice.connectionVersion !== session.connectionVersion) continue
    const key = connectionHealthKey(session)
    if (next.get(key) !== 'expired') next.set(key, notice.status ?? 'expired')
  }
  return next
}
