import type { Fetcher } from '../jmap/protocol.ts'
import { forSockets, type NameLookup } from './name-lookup.ts'

type AgentClass = new (options: { connect: { lookup: ReturnType<typeof forSockets> } }) => object

/** The platform's `fetch`, which finds hosts in a way of one's own. */
export function namedFetch(find: NameLookup): Fetcher {
  // Node exports nothing of what `fetch` connects with. The agent that all share, made with the first `Headers`, tells its
  // class.
  new Headers()
  const { constructor: Agent } = Reflect.get(globalThis, Symbol.for('undici.globalDispatcher.2')) as object
  // Another one leads to a proxy, which finds the hosts itself.
  if (Agent.name !== 'Agent') return fetch
  const ways = { dispatcher: new (Agent as AgentClass)({ connect: { lookup: forSockets(find) } }) }
  return (url, init) => fetch(url, { ...init, ...ways })
}
