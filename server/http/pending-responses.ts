import type { ServerResponse } from 'node:http'

/** How much may wait for the browsers of one user, and of all outsiders together, in bytes. */
const USER_LIMIT = 67_108_864
const OUTSIDER_LIMIT = 4 * USER_LIMIT

/** By user, the size of each response that the browser hasn't received completely, the oldest first. */
const pending = new Map<string, Map<ServerResponse, number>>()

interface User {
  key: string
  isOutsider: boolean
}

/**
 * Keeps clients from filling the memory with responses that they don't read. If those of a user exceed the limit, the
 * oldest connections are closed.
 */
export function trackPendingResponse(response: ServerResponse, bytes: number, { key, isOutsider }: User): void {
  const [owner, limit] = isOutsider ? ['outsiders', OUTSIDER_LIMIT] : [key, USER_LIMIT]
  const responses = pending.get(owner) ?? new Map<ServerResponse, number>()
  pending.set(owner, responses.set(response, bytes))
  const remove = () => {
    if (responses.delete(response) && responses.size === 0) pending.delete(owner)
  }
  response.once('finish', remove).once('close', remove)
  let excess = responses.values().reduce((sum, size) => sum + size, -limit)
  for (const [oldest, size] of responses) {
    if (excess <= 0 || oldest === response) return
    excess -= size
    responses.delete(oldest)
    oldest.destroy()
  }
}
