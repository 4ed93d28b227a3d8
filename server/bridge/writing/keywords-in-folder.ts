import { perSignIn } from '../../jmap/sign-in-memory.ts'
import { invalidProperties } from '../../jmap-host/errors.ts'
import type { Account } from '../account.ts'
import type { Call } from '../call.ts'
import type { ListedFolder } from '../folders/folders.ts'
import { canStore, flagFromKeyword } from '../keywords.ts'
import { VITAL_MARKS } from '../message-memory.ts'

/** The flags that folders keep, by path and UIDVALIDITY. */
const permanentFlags = perSignIn<Map<string, ReadonlySet<string> | undefined>, Account>(() => new Map())

interface Kept {
  flags: string[]
  /** What only this process can keep. */
  marks: string[]
}

/** How a folder keeps keywords; one that it would drop is refused. */
export async function keptIn(
  { account, mailbox }: Call,
  { path, status }: ListedFolder,
  keywords: string[],
): Promise<Kept> {
  const known = permanentFlags(account)
  const key = `${status?.uidValidity} ${path}`
  if (keywords.length > 0 && !known.has(key)) known.set(key, (await mailbox.select(path)).permanentFlags)
  const isStored = (keyword: string) => canStore(keyword, known.get(key))
  const marks = keywords.filter((keyword) => !isStored(keyword) && VITAL_MARKS.includes(keyword))
  const flags = keywords.filter((keyword) => !marks.includes(keyword))
  if (!flags.every(isStored)) throw invalidProperties('This folder cannot store custom keywords.', 'keywords')
  return { flags: flags.map((keyword) => flagFromKeyword(keyword)!), marks }
}
