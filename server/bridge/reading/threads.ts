/*
 * Turns conversation ids into the ids of their messages. An id of kind `single` stands for one
 * message, which is located and fetched to see that it still exists. Ids of kind `native` are
 * grouped by folder and searched for on the server. Both results are merged in the order of the
 * request, and ids without a result are reported as not found.
 */
import type { JsonObject } from '../../../shared/lib/json.ts'
import { batches } from '../../jmap/ids.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import { BridgeError } from '../bridge-error.ts'
import type { Call } from '../call.ts'
import type { Listing } from '../folders/folders.ts'
import { emailId, parseThreadId } from '../ids.ts'
import type { SearchNode } from '../imap/search-node.ts'
import { permanentId } from '../message-memory.ts'
import { fetchMessages, isDeleted, locate } from './fetch-messages.ts'
import { readMessages } from './matches.ts'

const MAX_IDS = 500
/** How many conversations are searched for in one command. */
const BATCH_SIZE = 10

/** Only Gmail has conversations. Elsewhere, each message is one of its own. */
export async function getThreads({ ids }: JsonObject, call: Call): Promise<JsonObject> {
  if (!Array.isArray(ids) || ids.length > MAX_IDS)
    throw new MethodError('requestTooLarge', `At most ${MAX_IDS} conversations can be read at the same time.`)
  return call.account.folders.withCached((listing) => findThreads(ids, listing, call))
}

async function findThreads(ids: string[], listing: Listing, call: Call): Promise<JsonObject> {
  // Repeated ids collapse into one entry at their first position. An id that gives no thread stays
  // as a key, so it ends up in `notFound`.
  const threads = new Map([...new Set(ids)].map((id) => [id, parseThreadId(id)]))
  const single = [...threads.values()].flatMap((thread) =>
    thread?.kind === 'single' ? (locate(call, listing, emailId(thread)) ?? []) : [],
  )
  const rows = await fetchMessages(call, single, { flags: true })
  const native = [...threads.values()].filter((thread) => thread?.kind === 'native')
  const emailIdsByThread = new Map<string, string[]>()
  // A search covers one folder, so its keys go together. Results are stored by path and key, which
  // keeps equal keys of two folders apart.
  for (const [path, group] of Map.groupBy(native, ({ path }) => path)) {
    const keys = group.map(({ key }) => key)
    for (const [key, emailIds] of await readConversations(call, listing, path, keys))
      emailIdsByThread.set(`${path} ${key}`, emailIds)
  }
  const list: { id: string; emailIds: string[] }[] = []
  for (const [id, thread] of threads) {
    if (thread?.kind === 'native') {
      const emailIds = emailIdsByThread.get(`${thread.path} ${thread.key}`)
      if (emailIds) list.push({ id, emailIds })
    } else if (thread) {
      // Rows are keyed by where a message lies now, which can differ from the place in its id. The
      // answer keeps the id that was asked for.
      const place = locate(call, listing, emailId(thread))
      const row = place && rows.get(emailId(place))
      if (row && !isDeleted(row)) list.push({ id, emailIds: [emailId(thread)] })
    }
  }
  const existingIds = new Set<unknown>(list.map(({ id }) => id))
  return { state: listing.mailState, list, notFound: [...threads.keys()].filter((id) => !existingIds.has(id)) }
}

/**
 * Returns the messages of conversations in a folder, oldest first. A page of conversations takes no longer than one.
 */
async function readConversations(
  { account, mailbox }: Call,
  listing: Listing,
  path: string,
  keys: string[],
): Promise<Map<string, string[]>> {
  const folder = account.folders.findByPath(listing, path)
  const uidValidity = folder?.status?.uidValidity
  // Message ids need the UIDVALIDITY, so without it all conversations of this folder count as not
  // found.
  if (!folder || uidValidity === undefined) return new Map()
  const search = (node: SearchNode) => mailbox.search(folder.path, node)
  const find = async (threads: string[]) => {
    const terms = threads.map((thread) => ({ thread }))
    return search({ or: terms }).catch(async (error: unknown) => {
      // Gmail's documentation covers only searches for a single conversation.
      if (!(error instanceof BridgeError && error.kind === 'rejected')) throw error
      return (await Promise.all(terms.map(search))).flat()
    })
  }
  // The searches are started together: 25 keys make three, for 10, 10 and 5 conversations.
  const uids = (await Promise.all(batches(keys, BATCH_SIZE).map(find))).flat()
  const messages = await readMessages(mailbox, { path: folder.path, hasThreads: true }, uids)
  // Equal dates, or a difference of NaN, fall back to the UID. Grouping keeps this order within
  // each conversation.
  messages.sort((a, b) => Number(a.internalDate) - Number(b.internalDate) || a.uid - b.uid)
  return new Map(
    Array.from(
      Map.groupBy(messages, ({ threadId }) => threadId ?? ''),
      ([key, messages]) => [
        key,
        messages.map(({ uid }) => permanentId(account, { path: folder.path, uidValidity, uid })),
      ],
    ),
  )
}
