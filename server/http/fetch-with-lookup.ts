import type { Fetcher } from '../jmap/protocol.ts'
import { type HostLookup, toSocketLookup } from './host-lookup.ts'

type AgentClass = new (options: { allowH2: boolean; connect: { lookup: ReturnType<typeof toSocketLookup> } }) => object

/** Returns a `fetch` that finds hosts with another lookup. */
export function fetchWithLookup(lookUp: HostLookup): Fetcher {
  // Node doesn't export the `Agent` class of `fetch`. But it creates a global agent with the first `Headers` object.
  new Headers()
  const { constructor: Agent } = Reflect.get(globalThis, Symbol.for('undici.globalDispatcher.2')) as object
  // With any other class, requests go through a proxy, which looks up the hosts itself.
  if (Agent.name !== 'Agent') return fetch
  // Over HTTP/2, all users would share one connection, and their event streams soon reach its limit of requests.
  const dispatcher = new (Agent as AgentClass)({ allowH2: false, connect: { lookup: toSocketLookup(lookUp) } })
  const options = { dispatcher }
  return (url, init) => fetch(url, { ...init, ...options })
}
