import type { ServerEntry } from '../config-types.ts'
import type { Fetcher } from '../jmap/protocol.ts'
import { BRIDGE_SUFFIX, isBridged } from './providers/bridged-server.ts'

/** Stands between the server and the network for IMAP providers, whose entries have origins that exist only here. */
export interface Bridge {
  fetcher: Fetcher
  /** Adds an entry; one with the same origin gives way. */
  register: (server: ServerEntry) => ServerEntry
  /** Drops the entries of "Other mail provider" sign-ins whose ids are no longer wanted. */
  retain: (wanted: (id: string) => boolean) => void
  /** How many entries there are. */
  registered: () => number
}

export function createBridge({ servers }: { servers: ServerEntry[] }, { fetcher }: { fetcher: Fetcher }): Bridge {
  const entries = new Map<string, ServerEntry>()
  const register = (server: ServerEntry) => {
    if (!isBridged(server)) throw new Error('The bridge serves IMAP providers only')
    entries.set(server.sessionUrl, server)
    return server
  }
  servers.filter(isBridged).forEach(register)
  return {
    async fetcher(url, init) {
      if (new URL(url).hostname.endsWith(BRIDGE_SUFFIX)) throw new Error('This IMAP provider cannot be reached')
      return fetcher(url, init)
    },
    register,
    retain(wanted) {
      for (const [key, { id, custom }] of entries) if (custom && !wanted(id)) entries.delete(key)
    },
    registered: () => entries.size,
  }
}
