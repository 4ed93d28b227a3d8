import type { Call } from '../call.ts'
import type { Listing } from '../folders/folders.ts'
import { unlessLocked } from '../reading/unless-locked.ts'

/** Whether a message of one of these sizes has arrived in any folder between two listings, so that it may be a copy. */
export async function hasPossibleCopy(
  { mailbox }: Call,
  sizes: readonly number[],
  before: Listing,
  now: Listing,
): Promise<boolean> {
  for (const { path, status } of now.folders.values()) {
    if (!status) continue
    const previous = before.folders.get(path)?.status
    if (!previous?.uidNext || !status.uidNext || previous.uidValidity !== status.uidValidity) return true
    if (previous.uidNext === status.uidNext) continue
    const range = `${previous.uidNext}:${status.uidNext - 1}` as const
    const arrived = await unlessLocked(mailbox, path, () => mailbox.fetch(path, range, { size: true }))
    if (arrived?.some(({ size }) => size === undefined || sizes.includes(size))) return true
  }
  return false
}
