import type { ServerEntry } from '../config-types.ts'
import type { OutsideTransport } from '../http/outside-transport.ts'
import type { Fetcher } from '../jmap/protocol.ts'
import { AccountPool, type Connect } from './account-pool.ts'
import { newCall, problem } from './api.ts'
import { answerAsServer, basicCredentials, refusal } from './endpoint.ts'
import { ImapMailbox } from './imap/imap-mailbox.ts'
import { BRIDGE_SUFFIX, isBridged } from './providers/bridged-server.ts'
import { profilesInMemory, type SenderProfiles } from './senders/sender-profiles.ts'
import { resumeFiling } from './sending/submissions.ts'
import { submitTo } from './sending/submit.ts'
import { lettersInMemory, type UnfiledLettersOf } from './sending/unfiled-letters.ts'

/** Stands between the server and the network and answers for IMAP providers, whose entries have origins that exist only here. */
export interface Bridge {
  fetcher: Fetcher
  /** Adds an entry; one with the same origin gives way. */
  register: (server: ServerEntry) => ServerEntry
  /** Drops the entries of "Other mail provider" sign-ins whose ids are no longer wanted. */
  retain: (wanted: (id: string) => boolean) => void
  /** How many entries there are. */
  registered: () => number
  /** How many mailboxes are open. */
  accounts: () => number
  /** Closes the mailbox of a sign-in that has ended. */
  release: (server: ServerEntry, authorization: string) => void
  /** Ends once all that is under way has ended. */
  close: () => void
}

export interface BridgeOptions {
  fetcher: Fetcher
  now: () => number
  /** Absent where nothing is kept on disk. */
  profiles?: SenderProfiles
  unfiled?: UnfiledLettersOf
  /** Another way to find the addresses of hosts that users name. */
  lookup?: OutsideTransport['lookup']
  /** Another way to providers. */
  connect?: Connect
}

export function createBridge({ servers }: { servers: ServerEntry[] }, options: BridgeOptions): Bridge {
  const { fetcher, now, lookup, profiles = profilesInMemory(), unfiled = lettersInMemory() } = options
  const atProvider: Connect = ({ imap, smtp, login }, { user, pass }) => {
    const credentials = { user: login ?? user, pass }
    return {
      mailbox: ImapMailbox.at(imap!, credentials, lookup),
      ...(smtp && { submit: submitTo(smtp, credentials, lookup) }),
    }
  }
  const pool = new AccountPool(options.connect ?? atProvider, { now, profiles, unfiled }, (account) =>
    resumeFiling(newCall(account, new AbortController().signal)),
  )
  const entries = new Map<string, ServerEntry>()
  const register = (server: ServerEntry) => {
    if (!isBridged(server)) throw new Error('The bridge serves IMAP providers only')
    entries.set(server.allowedOrigins[0]!, server)
    return server
  }
  servers.filter(isBridged).forEach(register)
  return {
    async fetcher(url, init) {
      const target = URL.parse(url)
      const server = target && entries.get(target.origin)
      if (server) return answerAsServer(pool, server, target, init)
      // An entry that is gone is no reason to ask the network for a name that leads nowhere.
      if (target?.hostname.endsWith(BRIDGE_SUFFIX)) return refusal(problem(404, 'notFound'))
      return fetcher(url, init)
    },
    register,
    retain(wanted) {
      for (const [origin, { id, custom }] of entries) if (custom && !wanted(id)) entries.delete(origin)
    },
    registered: () => entries.size,
    accounts: () => pool.size,
    release(server, authorization) {
      const credentials = isBridged(server) ? basicCredentials(authorization) : undefined
      if (credentials) pool.release(server, credentials)
    },
    close: () => pool.close(),
  }
}
