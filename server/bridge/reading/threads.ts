import type { JsonObject } from '../../../shared/lib/json.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import type { Call } from '../call.ts'
import type { Listing } from '../folders/folders.ts'
import { emailId, parseThreadId } from '../ids.ts'
import { readMessages } from './matches.ts'
import { readRows, relocate } from './message-rows.ts'

const MOST_IDS = 500

/** Only Gmail knows conversations; elsewhere each message is one of its own. */
export async function getThreads({ ids }: JsonObject, call: Call): Promise<JsonObject> {
  if (!Array.isArray(ids) || ids.length > MOST_IDS)
    throw new MethodError('requestTooLarge', `At most ${MOST_IDS} conversations are read at once.`)
  const listing = await call.account.folders.usable()
  const threads = new Map([...new Set(ids)].map((id) => [id, parseThreadId(id)]))
  const single = [...threads.values()].flatMap((thread) =>
    thread?.kind === 'single' ? (relocate(call, listing, thread) ?? []) : [],
  )
  const rows = await readRows(call, single, { flags: true })
  const list: { id: string; emailIds: string[] }[] = []
  for (const [id, thread] of threads) {
    const place = thread?.kind === 'single' ? relocate(call, listing, thread) : undefined
    const emailIds =
      thread?.kind === 'native' ? await conversation(call, listing, thread) : place ? [emailId(place)] : []
    if (emailIds.length > 0 && (!place || rows.has(emailIds[0]!))) list.push({ id, emailIds })
  }
  const found = new Set<unknown>(list.map(({ id }) => id))
  return { state: listing.mailState, list, notFound: [...threads.keys()].filter((id) => !found.has(id)) }
}

/** Oldest first. */
async function conversation(
  { account, mailbox }: Call,
  listing: Listing,
  { path, key }: { path: string; key: string },
): Promise<string[]> {
  const folder = account.folders.under(listing, path)
  const uidValidity = folder?.status?.uidValidity
  if (!folder || uidValidity === undefined) return []
  const uids = await mailbox.search(folder.path, { thread: key })
  const messages = await readMessages(mailbox, { path: folder.path, hasThreads: false }, uids)
  return messages
    .sort((a, b) => Number(a.internalDate) - Number(b.internalDate) || a.uid - b.uid)
    .map(({ uid }) => emailId({ path: folder.path, uidValidity, uid }))
}
