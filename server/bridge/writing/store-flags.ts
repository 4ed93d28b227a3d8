import { setTimeout as sleep } from 'node:timers/promises'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import type { Call } from '../call.ts'
import type { FetchedMessage, FlagChange } from '../imap/mailbox-connection.ts'
import { providerFailure, writeToProvider } from '../provider-errors.ts'
import { toRefusalError } from './refusal-error.ts'

/** After a draft has been reserved, it is usually sent within this time. */
const SEND_TIME_MS = 2000
/** How long to wait for a provider that has become unavailable. Later, nobody could tell who has reserved the draft. */
const RECOVERY_TIME_MS = 6000
const PAUSE_MS = 500

/** Adds and removes flags, one after the other. Returns the messages that were skipped. */
export async function storeFlags(
  call: Call,
  path: string,
  uids: readonly number[],
  { add = [], remove = [], unchangedSince, isFirst }: FlagChange,
): Promise<number[]> {
  const skipped = add.length > 0 ? await storeWithRetry(call, path, uids, { add, unchangedSince, isFirst }) : []
  if (remove.length === 0 || skipped.length === uids.length) return skipped
  const remaining = uids.filter((uid) => !skipped.includes(uid))
  // The first step has changed the messages itself.
  const condition = add.length > 0 ? {} : { unchangedSince }
  return [...skipped, ...(await storeWithRetry(call, path, remaining, { remove, ...condition }))]
}

/** If the connection is lost, checks whether the flags were changed, and repeats the command if not. */
async function storeWithRetry(
  call: Call,
  path: string,
  uids: readonly number[],
  change: FlagChange,
): Promise<number[]> {
  const store = (remaining: readonly number[]) =>
    writeToProvider(call, (mailbox) => mailbox.store(path, remaining, change), toRefusalError)
  try {
    return await store(uids)
  } catch (error) {
    if (providerFailure(error) !== 'unavailable') throw error
  }
  // Another computer may have reserved the draft at the same moment. Then it will be gone soon.
  const isReserving = change.add?.includes(SEND_PENDING)
  if (isReserving) await sleep(SEND_TIME_MS)
  const messages = await readFlags(call, path, uids, isReserving ? RECOVERY_TIME_MS : 0)
  const remaining = messages.filter((row) => !hasFlags(row, change)).map(({ uid }) => uid)
  if (remaining.length < messages.length) call.noteChange()
  const gone = uids.filter((uid) => !messages.some((row) => row.uid === uid))
  return [...gone, ...(remaining.length > 0 ? await store(remaining) : [])]
}

async function readFlags(
  { account }: Call,
  path: string,
  uids: readonly number[],
  maxWait: number,
): Promise<FetchedMessage[]> {
  for (let waited = 0; ; waited += PAUSE_MS) {
    try {
      return await account.mailbox.fetch(path, uids, { flags: true })
    } catch (error) {
      if (providerFailure(error) !== 'unavailable' || waited >= maxWait) throw error
    }
    await sleep(PAUSE_MS)
  }
}

/** Whether a message has the flags that a change results in. */
export function hasFlags({ flags = new Set() }: FetchedMessage, { add = [], remove = [] }: FlagChange): boolean {
  const current = new Set(Array.from(flags, (flag) => flag.toLowerCase()))
  const has = (flag: string) => current.has(flag.toLowerCase())
  return add.every(has) && !remove.some(has)
}
