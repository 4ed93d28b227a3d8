import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'

/** 43 characters that nobody can guess. */
export function token(): string {
  return randomBytes(32).toString('base64url')
}

/** Whether two secrets are the same text, in a time that tells nothing about where they differ. */
export function same(a: unknown, b: unknown): boolean {
  if (typeof a !== 'string' || typeof b !== 'string') return false
  const [left, right] = [Buffer.from(a), Buffer.from(b)]
  return left.length === right.length && timingSafeEqual(left, right)
}

/** Names one sign-in of a connection without giving its CSRF token away. */
export function connectionVersion(session: { csrf: string }): string {
  return createHash('sha256').update(session.csrf).digest('base64url').slice(0, 22)
}
