import { perSignIn } from '../../jmap/per-sign-in.ts'
import { invalidProperties } from '../../jmap-host/errors.ts'
import type { Account } from '../account.ts'
import type { Call } from '../call.ts'
import type { ListedFolder } from '../folders/folders.ts'
import { canStore, flagFromKeyword } from '../keywords.ts'
import { VOLATILE_KEYWORDS } from '../message-memory.ts'

/** Tell other programs whether a message is junk. They are also changed when it is moved. */
const JUNK_KEYWORDS = ['$junk', '$notjunk']

/** The permanent flags of folders, by path and UIDVALIDITY. */
const permanentFlags = perSignIn<Map<string, ReadonlySet<string> | undefined>, Account>(() => new Map())

interface StorableKeywords {
  flags: string[]
  /** Keywords that have to be kept in memory. */
  volatile: string[]
}

/**
 * Returns how keywords are stored in a folder. Throws if the folder can't store one of them, unless the message is
 * moved and only the keyword for junk can't be stored.
 */
export async function storableKeywords(
  { account, mailbox }: Call,
  { path, status }: ListedFolder,
  keywords: string[],
  isMoved = false,
): Promise<StorableKeywords> {
  const flagsByFolder = permanentFlags(account)
  const key = `${status?.uidValidity} ${path}`
  if (keywords.length > 0 && !flagsByFolder.has(key))
    flagsByFolder.set(key, (await mailbox.select(path)).permanentFlags)
  const canBeStored = (keyword: string) => canStore(keyword, flagsByFolder.get(key))
  const volatile = keywords.filter((keyword) => !canBeStored(keyword) && VOLATILE_KEYWORDS.includes(keyword))
  const isOmitted = (keyword: string) => isMoved && !canBeStored(keyword) && JUNK_KEYWORDS.includes(keyword)
  const flags = keywords.filter((keyword) => !volatile.includes(keyword) && !isOmitted(keyword))
  if (!flags.every(canBeStored)) {
    // Next time, a colleague may have allowed it in their folder.
    flagsByFolder.delete(key)
    throw invalidProperties('This folder cannot store custom keywords.', 'keywords')
  }
  return { flags: flags.map((keyword) => flagFromKeyword(keyword)!), volatile }
}
