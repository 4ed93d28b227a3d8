/*
 * Sets up two in-memory mail accounts and the combined source over them, so that the order of the
 * merged list is known.
 */
import type { Peer } from './source.ts'
import { TestServer } from './test-server.ts'
import { createUnifiedSource } from './unified-source.ts'

/** Creates two accounts whose messages alternate by date. */
export function twoAccounts(count = 120) {
  const servers = [new TestServer(count), new TestServer(count)] as const
  servers.forEach((server, offset) => {
    // The message at `index` becomes `2 * index + offset` minutes old: 0, 2, 4 in the first
    // account and 1, 3, 5 in the second.
    server.change((messages) =>
      messages.map((message, index) => ({ ...message, receivedAt: minutesAgo(2 * index + offset) })),
    )
  })
  const peers = servers.map((server, index): Peer => {
    const key = ['Home', 'Work'][index]!
    return { key, name: key, username: key.toLowerCase(), source: server.source() }
  })
  return { home: servers[0], work: servers[1], peers, source: createUnifiedSource(peers, 'Home') }
}

export function minutesAgo(minutes: number): string {
  return new Date(Date.UTC(2026, 0, 31) - minutes * 60_000).toISOString()
}
