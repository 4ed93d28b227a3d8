import type { Call } from '../call.ts'
import type { Listing } from '../folders/folders.ts'

/** Whether something of such a size has come into any folder between two listings, and so may be a copy. */
export async function mayHaveCome(
  { mailbox }: Call,
  sizes: readonly number[],
  before: Listing,
  now: Listing,
): Promise<boolean> {
  for (const { path, status } of now.folders.values()) {
    if (!status) continue
    const old = before.folders.get(path)?.status
    if (!old?.uidNext || !status.uidNext || old.uidValidity !== status.uidValidity) return true
    if (old.uidNext === status.uidNext) continue
    const arrived = await mailbox.fetch(path, `${old.uidNext}:${status.uidNext - 1}`, { size: true })
    if (arrived.some(({ size }) => size === undefined || sizes.includes(size))) return true
  }
  return false
}
