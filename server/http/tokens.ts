import { hash, randomBytes, timingSafeEqual } from 'node:crypto'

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

/** Cached, because each notification of new mail compares those of all sign-ins. */
const connectionVersions = new WeakMap<object, string>()

/** Identifies a sign-in without revealing its CSRF token. */
export function connectionVersion(session: { csrf: string }): string {
  const version = connectionVersions.get(session) ?? hash('sha256', session.csrf, 'base64url').slice(0, 22)
  connectionVersions.set(session, version)
  return version
}
