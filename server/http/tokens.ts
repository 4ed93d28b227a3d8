import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'

/** Returns a random secret of 43 characters. */
export function token(): string {
  return randomBytes(32).toString('base64url')
}

/** Compares two secrets in constant time, so that an attacker can't find out where they differ. */
export function same(a: unknown, b: unknown): boolean {
  if (typeof a !== 'string' || typeof b !== 'string') return false
  const [left, right] = [Buffer.from(a), Buffer.from(b)]
  return left.length === right.length && timingSafeEqual(left, right)
}

/** Identifies a sign-in without revealing its CSRF token. */
export function connectionVersion(session: { csrf: string }): string {
  return createHash('sha256').update(session.csrf).digest('base64url').slice(0, 22)
}
