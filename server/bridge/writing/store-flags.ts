import { setTimeout as sleep } from 'node:timers/promises'
import { SEND_PENDING } from '../../../shared/mail/mail-tags.ts'
import type { Call } from '../call.ts'
import type { FetchedMessage, FlagChange } from '../imap/mailbox-connection.ts'
import { atProvider, lossOfProvider } from '../set-outcomes.ts'
import { refused } from './refused.ts'

/** Milliseconds in which somebody who has reserved a draft sends it. */
const TIME_TO_SEND = 2000
/** Milliseconds for which a provider that has gone away is awaited then: later, nobody could say whose the draft is. */
const TIME_TO_RETURN = 6000
const PAUSE = 500

/** Changes flags, each kind in a step of its own, and gives the messages that were left alone. */
export async function storeFlags(
  call: Call,
  path: string,
  uids: readonly number[],
  { add = [], remove = [], unchangedSince, isFirst }: FlagChange,
): Promise<number[]> {
  const left = add.length > 0 ? await storeSurely(call, path, uids, { add, unchangedSince, isFirst }) : []
  if (remove.length === 0 || left.length === uids.length) return left
  const open = uids.filter((uid) => !left.includes(uid))
  // The first step has changed them itself.
  const condition = add.length > 0 ? {} : { unchangedSince }
  return [...left, ...(await storeSurely(call, path, open, { remove, ...condition }))]
}

/** When the line breaks, the flags themselves tell whether they were changed. */
async function storeSurely(call: Call, path: string, uids: readonly number[], change: FlagChange): Promise<number[]> {
  const store = (open: readonly number[]) => atProvider(call, (mailbox) => mailbox.store(path, open, change), refused)
  try {
    return await store(uids)
  } catch (error) {
    if (lossOfProvider(error) !== 'unavailable') throw error
  }
  // Another computer may have reserved the draft in this very moment: then it is gone soon.
  const isReserving = change.add?.includes(SEND_PENDING)
  if (isReserving) await sleep(TIME_TO_SEND)
  const rows = await flagsOf(call, path, uids, isReserving ? TIME_TO_RETURN : 0)
  const open = rows.filter((row) => !isDone(row, change)).map(({ uid }) => uid)
  if (open.length < rows.length) call.changed()
  const gone = uids.filter((uid) => !rows.some((row) => row.uid === uid))
  return [...gone, ...(open.length > 0 ? await store(open) : [])]
}

async function flagsOf(
  { account }: Call,
  path: string,
  uids: readonly number[],
  patience: number,
): Promise<FetchedMessage[]> {
  for (let waited = 0; ; waited += PAUSE) {
    try {
      return await account.mailbox.fetch(path, uids, { flags: true })
    } catch (error) {
      if (lossOfProvider(error) !== 'unavailable' || waited >= patience) throw error
    }
    await sleep(PAUSE)
  }
}

/** Whether a message has its flags as a change leaves them. */
export function isDone({ flags = new Set() }: FetchedMessage, { add = [], remove = [] }: FlagChange): boolean {
  const now = new Set(Array.from(flags, (flag) => flag.toLowerCase()))
  const has = (flag: string) => now.has(flag.toLowerCase())
  return add.every(has) && !remove.some(has)
}
