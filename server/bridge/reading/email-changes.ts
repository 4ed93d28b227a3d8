import { type JsonObject, text, whole } from '../../../shared/json.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import type { Call } from '../call.ts'
import { emailId } from '../ids.ts'
import type { FolderStatus } from '../imap/mailbox-connection.ts'

const MOST_CHANGES = 500

/** Tells what has come in or was marked since a state, where the folders' counters prove that nothing else happened. */
export async function changedEmails({ sinceState, maxChanges }: JsonObject, call: Call): Promise<JsonObject> {
  if (!text(sinceState)) throw new MethodError('invalidArguments', 'Since which state?')
  const { folders } = call.account
  const now = await folders.recent()
  const created: string[] = []
  const updated: string[] = []
  const answer = { oldState: sinceState, newState: now.mailState, hasMoreChanges: false, destroyed: [] }
  if (sinceState === now.mailState) return { ...answer, created, updated }

  const before = folders.at(sinceState)
  const open = (listing: typeof now) => [...listing.folders.values()].filter(({ status }) => status)
  if (before?.unseenChanges !== now.unseenChanges || open(before).length !== open(now).length) throw unknown()
  const most = whole(maxChanges, 1) ? maxChanges : MOST_CHANGES
  for (const { path, status } of open(now)) {
    const old = before.folders.get(path)?.status
    if (!old) throw unknown()
    const changes = await folderChanges(call, path, old, status!)
    const ids = (uids: number[]) => uids.map((uid) => emailId({ path, uidValidity: old.uidValidity!, uid }))
    created.push(...ids(changes.created))
    updated.push(...ids(changes.updated))
    if (created.length + updated.length > most) throw unknown()
  }
  return { ...answer, created, updated }
}

async function folderChanges({ account, mailbox }: Call, path: string, old: FolderStatus, now: FolderStatus) {
  const [first, next] = [old.uidNext, now.uidNext]
  if (now.uidValidity === undefined || old.uidValidity !== now.uidValidity || !first || !next || next < first)
    throw unknown()
  const range = { uid: `${first}:${next - 1}` }
  const created = next > first ? await mailbox.search(path, range) : []
  if (now.messages !== old.messages + created.length) throw unknown()
  const { capabilities } = account.mailbox
  if (!capabilities.has('CONDSTORE') && !capabilities.has('QRESYNC')) {
    const unseen =
      created.length > 0 ? await mailbox.search(path, { and: [range, { flag: '\\Seen', set: false }] }) : []
    if (now.unseen !== old.unseen + unseen.length) throw unknown()
    return { created, updated: [] }
  }
  if (old.highestModseq === now.highestModseq) return { created, updated: [] }
  if (old.highestModseq === undefined) throw unknown()
  const changed = await mailbox.search(path, { modseq: String(BigInt(old.highestModseq) + 1n) })
  // What has come in since the folders were read belongs to the next state.
  return { created, updated: changed.filter((uid) => uid < first) }
}

function unknown(): MethodError {
  return new MethodError('cannotCalculateChanges', 'More has changed than can be told.')
}
