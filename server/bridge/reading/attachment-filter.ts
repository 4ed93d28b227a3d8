import { batches } from '../../jmap/ids.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { hasAttachment } from '../../mime/body-lists.ts'
import { type BodyStructure, fromBodyStructure } from '../../mime/body-structure.ts'
import type { Account } from '../account.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'
import type { SearchNode } from '../imap/search-node.ts'
import type { FolderSearch, MessageFilter } from './matches.ts'

const MAX_FOLDERS = 300
/** Reading so few messages doesn't block other requests for long. */
const SMALL_COUNT = 500
const BATCH_SIZE = 4000

const contentType = (value: string): SearchNode => ({ header: 'Content-Type', value })
/**
 * Finds messages that consist of a single text, which is much quicker than reading their structure. Some servers can't
 * search for these fields and return nothing, so only matches count.
 */
const SINGLE_TEXT: SearchNode = {
  and: [
    { or: [contentType('text/plain'), contentType('text/html')] },
    { not: { or: [contentType('multipart/'), { header: 'Content-Disposition', value: 'attachment' }] } },
  ],
}

/** Which messages have attachments, by folder. An aborted search continues from there. */
const caches = perSignIn<ExpiringCache<Map<number, boolean>>, Account>(
  () => new ExpiringCache({ maxSize: MAX_FOLDERS }),
)

/**
 * Returns a filter for messages with or without attachments, which has to read the structure of each message. Gmail can
 * search for attachments itself.
 */
export function attachmentFilter(
  account: Account,
  { path, uidValidity }: Pick<FolderSearch, 'path' | 'uidValidity'>,
  isWanted: boolean | undefined,
): MessageFilter | undefined {
  if (isWanted === undefined || account.isGmail) return undefined
  const folders = caches(account)
  const key = `${uidValidity} ${path}`
  const cache = folders.get(key) ?? new Map<number, boolean>()
  folders.set(key, cache)
  return async (mailbox, uids) => {
    const unknown = uids.filter((uid) => !cache.has(uid))
    const areMany = unknown.length > SMALL_COUNT
    const connection = areMany ? mailbox.inBackground() : mailbox
    for (const batch of batches(unknown, BATCH_SIZE)) {
      const candidates = areMany ? await findCandidates(connection, path, batch) : batch
      for (const { uid, bodyStructure } of await connection.fetch(path, candidates, { bodyStructure: true }))
        cache.set(uid, hasFile(bodyStructure))
      for (const uid of new Set(batch).difference(new Set(candidates))) cache.set(uid, false)
    }
    return new Set(uids.filter((uid) => cache.get(uid) === isWanted))
  }
}

async function findCandidates(mailbox: MailboxConnection, path: string, uids: number[]): Promise<number[]> {
  const range = { uid: `${Math.min(...uids)}:${Math.max(...uids)}` }
  const texts = new Set(await mailbox.search(path, { and: [range, SINGLE_TEXT] }))
  return uids.filter((uid) => !texts.has(uid))
}

function hasFile(structure: BodyStructure | undefined): boolean {
  try {
    return structure !== undefined && hasAttachment(fromBodyStructure(structure))
  } catch {
    return false
  }
}
