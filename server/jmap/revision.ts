import { hash } from 'node:crypto'

/** Names exactly what a user was shown: a later write quotes it, and a changed object has another. */
export function revisionOf(shown: unknown): string {
  return hash('sha256', JSON.stringify(shown))
}

export function isRevision(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value)
}
