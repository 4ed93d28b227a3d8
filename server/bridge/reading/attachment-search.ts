import { batches } from '../../jmap/ids.ts'
import { perSignIn, ShortMemory } from '../../jmap/sign-in-memory.ts'
import { hasAttachment } from '../../mime/body-lists.ts'
import { type BodyStructure, fromBodyStructure } from '../../mime/body-structure.ts'
import type { Account } from '../account.ts'
import type { SearchNode } from '../imap/search-node.ts'
import type { Field } from './matches.ts'

const MOST_FOLDERS = 300
/** Messages that can be read while others wait. */
const FEW = 500
const PORTION = 4000

/** Which messages have attachments, by folder: a search that was given up goes on from there. */
const answers = perSignIn<ShortMemory<Map<number, boolean>>, Account>(() => new ShortMemory({ most: MOST_FOLDERS }))

/** Gmail can look for attachments itself. */
export function attachmentTerms({ isGmail }: Account, wanted: boolean | undefined): SearchNode[] {
  return isGmail && wanted !== undefined ? [{ gmraw: `${wanted ? '' : '-'}has:attachment` }] : []
}

/** Elsewhere each message's structure has to be read. */
export function attachmentChoice(
  account: Account,
  { path, uidValidity }: Pick<Field, 'path' | 'uidValidity'>,
  wanted: boolean | undefined,
): Field['choose'] {
  if (wanted === undefined || account.isGmail) return undefined
  const folders = answers(account)
  const key = `${uidValidity} ${path}`
  const known = folders.get(key) ?? new Map<number, boolean>()
  folders.set(key, known)
  return async (mailbox, uids) => {
    const unknown = uids.filter((uid) => !known.has(uid))
    const way = unknown.length > FEW ? mailbox.aside() : mailbox
    for (const portion of batches(unknown, PORTION))
      for (const { uid, bodyStructure } of await way.fetch(path, portion, { bodyStructure: true }))
        known.set(uid, holdsFile(bodyStructure))
    return new Set(uids.filter((uid) => known.get(uid) === wanted))
  }
}

function holdsFile(structure: BodyStructure | undefined): boolean {
  try {
    return structure !== undefined && hasAttachment(fromBodyStructure(structure))
  } catch {
    return false
  }
}
