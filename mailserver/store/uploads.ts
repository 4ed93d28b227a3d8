import type { Account } from './account.ts'
import type { Blob } from './blobs.ts'
import type { Store } from './store.ts'

const lifetime = 60 * 60 * 1000
const mostFiles = 1000
const mostOctets = 50_000_000

/** Keeps an upload for an hour; undefined when the user has too many waiting. */
export function storeUpload(
  { blobs, clock }: Store,
  account: Account,
  user: Account,
  bytes: Buffer,
  type: string,
): Blob | undefined {
  const now = clock.now()
  for (const blob of blobs.uploadsOf(user.id)) if (blob.upload!.expiresAt <= now) blobs.remove(blob.id)
  const waiting = blobs.uploadsOf(user.id)
  const octets = waiting.reduce((total, blob) => total + blob.origin.source.length, bytes.length)
  if (waiting.length >= mostFiles || octets > mostOctets) return undefined
  const upload = { userId: user.id, expiresAt: now + lifetime }
  return blobs.add({ accountId: account.id, type, origin: { source: bytes }, upload })
}
