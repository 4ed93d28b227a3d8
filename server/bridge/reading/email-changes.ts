import { type JsonObject, text, whole } from '../../../shared/lib/json.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import type { Call } from '../call.ts'
import { emailId } from '../ids.ts'
import type { FolderStatus } from '../imap/mailbox-connection.ts'
import { wasMoved } from '../message-memory.ts'

const MOST_CHANGES = 500

/**
 * Tells what has come in or was marked since a state. What was deleted or moved away no server tells; where the folders'
 * counters show such a thing, the answer goes as far as the new mail and ends at a state between the two. Only from there
 * on nothing can be told, so that nobody misses mail because something else has gone.
 */
export async function changedEmails({ sinceState, maxChanges }: JsonObject, call: Call): Promise<JsonObject> {
  if (!text(sinceState)) throw new MethodError('invalidArguments', 'Since which state?')
  const { account } = call
  const { folders } = account
  const now = await folders.recent()
  const answer = { oldState: sinceState, newState: now.mailState, hasMoreChanges: false, destroyed: [] }
  const since = await folders.knownState(sinceState)
  if (since === now.mailState) return { ...answer, created: [], updated: [] }

  const before = since && folders.at(since)
  if (!before) throw unknown()
  const open = (listing: typeof now) => [...listing.folders.values()].filter(({ status }) => status)
  let isAllTold = before.unseenChanges === now.unseenChanges && open(before).length === open(now).length
  const created: string[] = []
  const updated: string[] = []
  const reached = new Map<string, FolderStatus>()
  for (const { path, status } of open(now)) {
    const old = before.folders.get(path)?.status
    const arrived = old && (await arrivals(call, path, old, status!))
    if (!arrived) {
      isAllTold = false
      continue
    }
    const ids = (uids: number[]) => uids.map((uid) => emailId({ path, uidValidity: old.uidValidity!, uid }))
    for (const id of ids(arrived.uids)) (wasMoved(account, id) ? updated : created).push(id)
    reached.set(path, arrived.status)
    const marked = isAllTold ? await markedMessages(call, path, arrived.status, status!) : undefined
    if (marked) updated.push(...ids(marked.filter((uid) => uid < old.uidNext!)))
    else isAllTold = false
  }
  const most = whole(maxChanges, 1) ? maxChanges : MOST_CHANGES
  if (isAllTold && created.length + updated.length <= most) return { ...answer, created, updated }
  if (created.length === 0 || created.length > most) throw unknown()
  return { ...answer, created, updated: [], newState: folders.between(before, reached), hasMoreChanges: true }
}

/** What has come into a folder, and how it would stand if nothing else had happened; nothing when it was made anew. */
async function arrivals({ account, mailbox }: Call, path: string, old: FolderStatus, now: FolderStatus) {
  const [first, next] = [old.uidNext, now.uidNext]
  if (now.uidValidity === undefined || old.uidValidity !== now.uidValidity || !first || !next || next < first)
    return undefined
  if (next === first) return { uids: [], status: old }
  const range = { uid: `${first}:${next - 1}` }
  const uids = await mailbox.search(path, range)
  const unseen =
    uids.length > 0 && !account.folders.countsChanges
      ? await mailbox.search(path, { and: [range, { flag: '\\Seen', set: false }] })
      : []
  const status = { ...old, uidNext: next, messages: old.messages + uids.length, unseen: old.unseen + unseen.length }
  return { uids, status }
}

/** The messages that were marked, when nothing was removed; nothing where the counters do not prove that. */
export async function markedMessages(
  { account, mailbox }: Call,
  path: string,
  old: FolderStatus,
  now: FolderStatus,
): Promise<number[] | undefined> {
  if (now.messages !== old.messages) return undefined
  if (!account.folders.countsChanges) return now.unseen === old.unseen ? [] : undefined
  if (old.highestModseq === now.highestModseq) return []
  if (old.highestModseq === undefined) return undefined
  return mailbox.search(path, { modseq: String(BigInt(old.highestModseq) + 1n) })
}

function unknown(): MethodError {
  return new MethodError('cannotCalculateChanges', 'More has changed than can be told.')
}
