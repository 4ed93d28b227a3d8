import { isNonEmptyString, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import type { Call } from '../call.ts'
import type { FolderStatus } from '../imap/mailbox-connection.ts'
import { permanentId, wasMoved } from '../message-memory.ts'
import { unlessLocked } from './unless-locked.ts'

const MAX_CHANGES = 500

/**
 * Returns the messages that were added or changed since a state. IMAP servers can't say which messages were deleted or
 * moved. If the STATUS of the folders shows that there are any, the response contains only new messages and ends at an
 * intermediate state. The next request then fails with "cannotCalculateChanges". So no new message is missed because
 * others were removed.
 */
export async function getEmailChanges({ sinceState, maxChanges }: JsonObject, call: Call): Promise<JsonObject> {
  if (!isNonEmptyString(sinceState)) throw new MethodError('invalidArguments', 'sinceState is missing.')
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
    const read = <T>(work: () => Promise<T>) => unlessLocked(call.mailbox, path, work)
    const old = before.folders.get(path)?.status
    const arrival = old && (await read(() => readArrivals(call, path, old, status!)))
    if (!arrival) {
      isComplete = false
      continue
    }
    const placeOf = (uid: number) => ({ path, uidValidity: old.uidValidity!, uid })
    const idOf = (uid: number) => permanentId(account, placeOf(uid))
    for (const uid of arrival.uids) (wasMoved(account, placeOf(uid)) ? updated : created).push(idOf(uid))
    arrivalStatuses.set(path, arrival.status)
    const changed = isComplete ? await read(() => changedMessages(call, path, arrival.status, status!)) : undefined
    if (changed) updated.push(...changed.filter((uid) => uid < old.uidNext!).map(idOf))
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

/**
 * Returns the new messages in a folder, and the STATUS that it would have if nothing else had changed. Undefined if the
 * folder was replaced.
 */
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

/** Returns the messages that were changed. Undefined if some may have been removed. */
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
  return new MethodError('cannotCalculateChanges', 'Too much has changed.')
}
