import type { Call } from '../call.ts'
import type { ListedFolder, Listing } from '../folders/folders.ts'
import { emailId, type Place } from '../ids.ts'
import type { FetchedMessage, FetchRequest, MailboxConnection } from '../imap/mailbox-connection.ts'
import { placeNow } from '../message-memory.ts'
import { inFolders } from './in-folders.ts'

/** Where a message lies by now, with its folder. */
export interface LocatedMessage extends Place {
  folder: ListedFolder
}

/** Messages that can be read twice without anybody having to wait for that. */
const FEW = 10

/** What each request has read so far: calls that come together mostly ask about the same messages. */
const known = new WeakMap<Call, Map<string, FetchedMessage>>()

/** The message that an id names; nothing when its folder is gone or numbers its messages anew. */
export function locate(call: Call, listing: Listing, id: unknown): LocatedMessage | undefined {
  const place = placeNow(call.account, id)
  return place && relocate(call, listing, place)
}

export function relocate({ account }: Call, listing: Listing, place: Place): LocatedMessage | undefined {
  const folder = account.folders.under(listing, place.path)
  if (!folder?.status || (folder.status.uidValidity ?? place.uidValidity) !== place.uidValidity) return undefined
  return { ...place, path: folder.path, folder }
}

/**
 * Reads messages where they lay when the folders were listed last, while that may be done again: mostly they still lie
 * there. Gives what then reads the others.
 */
export function readAhead(
  call: Call,
  ids: readonly unknown[],
  request: FetchRequest,
): (places: readonly Place[]) => Promise<Map<string, FetchedMessage>> {
  const { latest } = call.account.folders
  const places = latest && ids.length <= FEW ? ids.flatMap((id) => locate(call, latest, id) ?? []) : []
  const early = readRows(call, places, request).catch(() => new Map<string, FetchedMessage>())
  return async (places) => {
    const rows = await early
    const others = places.filter((place) => !rows.has(emailId(place)))
    return others.length > 0 ? new Map([...rows, ...(await readRows(call, others, request))]) : rows
  }
}

/** Reads messages and gives those that exist by their ids. */
export async function readRows(
  call: Call,
  places: readonly Place[],
  request: FetchRequest,
): Promise<Map<string, FetchedMessage>> {
  const before = (!call.hasChanged() && known.get(call)) || new Map<string, FetchedMessage>()
  known.set(call, before)
  const rows = new Map<string, FetchedMessage>()
  const missing: Place[] = []
  for (const place of places) {
    const row = before.get(emailId(place))
    if (row && holds(row, request)) rows.set(emailId(place), row)
    else missing.push(place)
  }
  const groups = [...Map.groupBy(missing, ({ path }) => path).values()]
  await inFolders(call.mailbox, groups, async (mailbox, group) => {
    for (const [uid, row] of await fetchByUid(mailbox, group, request)) {
      const id = emailId({ ...group[0]!, uid })
      rows.set(id, row)
      before.set(id, { ...before.get(id), ...row })
    }
  })
  return rows
}

/** Header fields are read anew: each time others may be wanted. */
function holds(row: FetchedMessage, request: FetchRequest): boolean {
  const wanted = Object.keys(request) as (keyof FetchRequest & keyof FetchedMessage)[]
  return !request.headers && wanted.every((item) => row[item] !== undefined)
}

/** Messages of one folder. */
export async function fetchByUid(
  mailbox: MailboxConnection,
  places: readonly Place[],
  request: FetchRequest,
): Promise<Map<number, FetchedMessage>> {
  const [first] = places
  if (!first) return new Map()
  const uids = [...new Set(places.map(({ uid }) => uid))]
  const rows = await mailbox.fetch(first.path, uids, request)
  return new Map(rows.map((row) => [row.uid, row]))
}
