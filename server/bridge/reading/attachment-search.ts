import { batches } from '../../jmap/ids.ts'
import { perSignIn, ShortMemory } from '../../jmap/sign-in-memory.ts'
import { hasAttachment } from '../../mime/body-lists.ts'
import { type BodyStructure, fromBodyStructure } from '../../mime/body-structure.ts'
import type { Account } from '../account.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'
import type { SearchNode } from '../imap/search-node.ts'
import type { Choice, Field } from './matches.ts'

const MOST_FOLDERS = 300
/** Messages that can be read while others wait. */
const FEW = 500
const PORTION = 4000

const contentType = (value: string): SearchNode => ({ header: 'Content-Type', value })
/**
 * Messages that are one text, which servers find much quicker than their structure. Some find nothing by such fields, so
 * only what is found counts.
 */
const ONE_TEXT: SearchNode = {
  and: [
    { or: [contentType('text/plain'), contentType('text/html')] },
    { not: { or: [contentType('multipart/'), { header: 'Content-Disposition', value: 'attachment' }] } },
  ],
}

/** Which messages have attachments, by folder: a search that was given up goes on from there. */
const answers = perSignIn<ShortMemory<Map<number, boolean>>, Account>(() => new ShortMemory({ most: MOST_FOLDERS }))

/** Each message's structure has to be read; Gmail looks for attachments itself. */
export function attachmentChoice(
  account: Account,
  { path, uidValidity }: Pick<Field, 'path' | 'uidValidity'>,
  wanted: boolean | undefined,
): Choice | undefined {
  if (wanted === undefined || account.isGmail) return undefined
  const folders = answers(account)
  const key = `${uidValidity} ${path}`
  const known = folders.get(key) ?? new Map<number, boolean>()
  folders.set(key, known)
  return async (mailbox, uids) => {
    const unknown = uids.filter((uid) => !known.has(uid))
    const areMany = unknown.length > FEW
    const way = areMany ? mailbox.aside() : mailbox
    for (const portion of batches(unknown, PORTION)) {
      const open = areMany ? await suspects(way, path, portion) : portion
      for (const { uid, bodyStructure } of await way.fetch(path, open, { bodyStructure: true }))
        known.set(uid, holdsFile(bodyStructure))
      for (const uid of new Set(portion).difference(new Set(open))) known.set(uid, false)
    }
    return new Set(uids.filter((uid) => known.get(uid) === wanted))
  }
}

async function suspects(mailbox: MailboxConnection, path: string, uids: number[]): Promise<number[]> {
  const range = { uid: `${Math.min(...uids)}:${Math.max(...uids)}` }
  const texts = new Set(await mailbox.search(path, { and: [range, ONE_TEXT] }))
  return uids.filter((uid) => !texts.has(uid))
}

function holdsFile(structure: BodyStructure | undefined): boolean {
  try {
    return structure !== undefined && hasAttachment(fromBodyStructure(structure))
  } catch {
    return false
  }
}
