import { isNonEmptyString, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import type { Call } from '../call.ts'
import { emailId } from '../ids.ts'
import type { FolderStatus } from '../imap/mailbox-connection.ts'
import { wasMoved } from '../message-memory.ts'

const MAX_CHANGES = 500

/**
 * Tells what has come in or was marked since a state. What was deleted or moved away no server tells; where the folders'
 * counters show such a thing, the answer goes as far as the new mail and ends at a state between the two. Only from there
 * on nothing can be told, so that nobody misses mail because something else has gone.
 */
export async function getEmailChanges({ sinceState, maxChanges }: JsonObject, call: Call): Promise<JsonObject> {
  if (!isNonEmptyString(sinceState)) throw new MethodError('invalidArguments', 'Since which state?')
  const { account } = call
  const { folders } = account
  const now = await folders.recent()
  const response = { oldState: sinceState, newState: now.mailState, hasMoreChanges: false, destroyed: [] }
  const since = await folders.resolveState(sinceState)
  if (since === now.mailState) return { ...response, created: [], updated: [] }

  const before = since && folders.atState(since)
  if (!before) throw cannotCalculate()
  const selectable = (listing: typeof now) => [...listing.folders.values()].filter(({ status }) => status)
  let isComplete = before.localChanges === now.localChanges && selectable(before).length === selectable(now).length
  const created: string[] = []
  const updated: string[] = []
  const arrivalStatuses = new Map<string, FolderStatus>()
  for (const { path, status } of selectable(now)) {
    const old = before.folders.get(path)?.status
    const arrival = old && (await readArrivals(call, path, old, status!))
    if (!arrival) {
      isComplete = false
      continue
    }
    const ids = (uids: number[]) => uids.map((uid) => emailId({ path, uidValidity: old.uidValidity!, uid }))
    for (const id of ids(arrival.uids)) (wasMoved(account, id) ? updated : created).push(id)
    arrivalStatuses.set(path, arrival.status)
    const flagged = isComplete ? await changedMessages(call, path, arrival.status, status!) : undefined
    if (flagged) updated.push(...ids(flagged.filter((uid) => uid < old.uidNext!)))
    else isComplete = false
  }
  const limit = isWholeNumber(maxChanges, 1) ? maxChanges : MAX_CHANGES
  if (isComplete && created.length + updated.length <= limit) return { ...response, created, updated }
  if (created.length === 0 || created.length > limit) throw cannotCalculate()
  return {
    ...response,
    created,
    updated: [],
    newState: folders.addIntermediateState(before, arrivalStatuses),
    hasMoreChanges: true,
  }
}

/** What has come into a folder, and how it would stand if nothing else had happened; nothing when it was made anew. */
async function readArrivals({ account, mailbox }: Call, path: string, old: FolderStatus, now: FolderStatus) {
  const [first, next] = [old.uidNext, now.uidNext]
  if (now.uidValidity === undefined || old.uidValidity !== now.uidValidity || !first || !next || next < first)
    return undefined
  if (next === first) return { uids: [], status: old }
  const range = { uid: `${first}:${next - 1}` }
  const uids = await mailbox.search(path, range)
  const unseen =
    uids.length > 0 && !account.folders.hasModseq
      ? await mailbox.search(path, { and: [range, { flag: '\\Seen', set: false }] })
      : []
  const status = { ...old, uidNext: next, messages: old.messages + uids.length, unseen: old.unseen + unseen.length }
  return { uids, status }
}

/** The messages that were marked, when nothing was removed; nothing where the counters do not prove that. */
export async function changedMessages(
  { account, mailbox }: Call,
  path: string,
  old: FolderStatus,
  now: FolderStatus,
): Promise<number[] | undefined> {
  if (now.messages !== old.messages) return undefined
  if (!account.folders.hasModseq) return now.unseen === old.unseen ? [] : undefined
  if (old.highestModseq === now.highestModseq) return []
  if (old.highestModseq === undefined) return undefined
  return mailbox.search(path, { modseq: String(BigInt(old.highestModseq) + 1n) })
}

function cannotCalculate(): MethodError {
  return new MethodError('cannotCalculateChanges', 'More has changed than can be told.')
}
