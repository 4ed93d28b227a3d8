import type { ServerEntry } from '../config-types.ts'
import type { InternetTransport } from '../http/internet-transport.ts'
import type { Fetcher } from '../jmap/protocol.ts'
import { AccountPool, type CreateClients } from './account-pool.ts'
import { basicCredentials, errorResponse, handleRequest } from './handle-request.ts'
import { ImapMailbox } from './imap/imap-mailbox.ts'
import { MovedMessages } from './moved-messages.ts'
import { BRIDGE_SUFFIX, isBridged } from './providers/bridged-server.ts'
import { createCall, requestProblem } from './run-method-calls.ts'
import { profilesInMemory, type SenderProfiles } from './senders/sender-profiles.ts'
import { resumeFiling } from './sending/submissions.ts'
import { createSubmit } from './sending/submit.ts'
import { type UnfiledMessagesOf, unfiledMessagesInMemory } from './sending/unfiled-messages.ts'

/**
 * Answers requests to IMAP providers as a JMAP server would, and passes all others on to the network. The origins of
 * the providers exist only here.
 */
export interface Bridge {
  fetcher: Fetcher
  /** Adds a server entry, or replaces the one with the same origin. */
  register: (server: ServerEntry) => ServerEntry
  /** Removes the entries of "Other mail provider" sign-ins that are no longer needed. */
  retain: (isNeeded: (id: string) => boolean) => void
  /** The number of server entries. */
  registered: () => number
  /** The number of open mailboxes. */
  accounts: () => number
  /** Closes the mailbox of a user who has signed out. */
  release: (server: ServerEntry, authorization: string) => void
  /** Closes all mailboxes once their running requests are done. */
  close: () => void
}

export interface BridgeOptions {
  fetcher: Fetcher
  now: () => number
  /** By default, nothing is stored on disk. */
  profiles?: SenderProfiles
  unfiled?: UnfiledMessagesOf
  /** Replaces the lookup of hosts that users have specified. */
  lookup?: InternetTransport['lookup']
  /** Replaces the connections to providers. */
  connect?: CreateClients
}

export function createBridge({ servers }: { servers: ServerEntry[] }, options: BridgeOptions): Bridge {
  const { fetcher, now, lookup, profiles = profilesInMemory(), unfiled = unfiledMessagesInMemory() } = options
  const clientsFor: CreateClients = ({ imap, smtp, login }, { user, pass }) => {
    const credentials = { user: login ?? user, pass }
    return {
      mailbox: ImapMailbox.at(imap!, credentials, lookup),
      ...(smtp && { submit: createSubmit(smtp, credentials, lookup) }),
    }
  }
  // Outsiders can move any number of messages, and must not make Tavro forget where those of others are.
  const movedMessages = { ofUsers: new MovedMessages(), ofOutsiders: new MovedMessages() }
  const services = { now, profiles, unfiled, movedMessages }
  const pool = new AccountPool(options.connect ?? clientsFor, services, (account) =>
    resumeFiling(createCall(account, new AbortController().signal)),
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
      if (server) return handleRequest(pool, server, target, init)
      // The entry has been removed. The network doesn't know this host either.
      if (target?.hostname.endsWith(BRIDGE_SUFFIX)) return errorResponse(requestProblem(404, 'notFound'))
      return fetcher(url, init)
    },
    register,
    retain(isNeeded) {
      for (const [origin, { id, custom }] of entries) if (custom && !isNeeded(id)) entries.delete(origin)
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
