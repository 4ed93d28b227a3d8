/*
 * Keeps the connection health of each session in React state. Window events and `markReady` update
 * it, and sessions that are gone are dropped.
 */
import { useCallback, useEffect, useState } from 'react'
import type { PublicSession } from '../../shared/session.ts'
import { type ConnectionHealth, connectionHealthKey, type HealthNotice, healthAfter } from './connection-health.ts'

const NOTICES = ['tavro-connection-health', 'tavro-session-expired']

export function useConnectionHealth(sessions: readonly PublicSession[]) {
  const [health, setHealth] = useState<ReadonlyMap<string, ConnectionHealth>>(new Map())

  useEffect(() => {
    const keys = new Set(sessions.map(connectionHealthKey))
    // Returns the same map if no entry has to go, so React can skip a render.
    setHealth((known) => ([...known.keys()].every((key) => keys.has(key)) ? known : keep(known, keys)))
    const listen = (event: Event) => {
      const { detail } = event as CustomEvent<HealthNotice | null>
      // A notice without detail is ignored. The listener uses the sessions of its own effect run,
      // so it is replaced whenever they change.
      if (detail) setHealth((known) => healthAfter(known, sessions, detail))
    }
    for (const notice of NOTICES) window.addEventListener(notice, listen)
    return () => {
      for (const notice of NOTICES) window.removeEventListener(notice, listen)
    }
  }, [sessions])

  /** The session was just signed in or opened. */
  const markReady = useCallback(
    (session: PublicSession) => setHealth((known) => new Map(known).set(connectionHealthKey(session), 'ready')),
    [],
  )
  return { health, markReady }
}

/**
 * Builds a new map, because React detects a change by identity.
 */
function keep(health: ReadonlyMap<string, ConnectionHealth>, keys: Set<string>): ReadonlyMap<string, ConnectionHealth> {
  return new Map([...health].filter(([key]) => keys.has(key)))
}
