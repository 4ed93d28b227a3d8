import type { ImapFlow } from 'imapflow'

/** When more memory is in use, some of it is freed. */
const MEMORY_LIMIT = 805_306_368
const CHECK_INTERVAL_MS = 100

const connections = new Set<ImapFlow>()
const caches = new Set<() => void>()
let timer: NodeJS.Timeout | undefined

/**
 * Calls `clear` before the connections of outsiders are closed to free memory. Returns a function that removes it
 * again.
 */
export function onLowMemory(clear: () => void): () => void {
  caches.add(clear)
  return () => caches.delete(clear)
}

/**
 * The servers of outsiders may send large responses on any number of connections. Before they fill the memory, the
 * connections that have received the most are closed.
 */
export function watchOutsiderConnection(connection: ImapFlow): void {
  connections.add(connection)
  connection.once('close', () => {
    connections.delete(connection)
    if (connections.size > 0) return
    clearInterval(timer)
    timer = undefined
  })
  timer ??= setInterval(freeMemory, CHECK_INTERVAL_MS).unref()
}

export function freeMemory(): void {
  const { heapUsed, arrayBuffers } = process.memoryUsage()
  let excess = heapUsed + arrayBuffers - MEMORY_LIMIT
  if (excess <= 0) return
  for (const clear of caches) clear()
  const received = new Map(Array.from(connections, (connection) => [connection, connection.stats().received]))
  for (const [connection, bytes] of [...received].sort(([, one], [, other]) => other - one)) {
    if (excess <= 0) return
    excess -= bytes
    connection.close()
  }
}
