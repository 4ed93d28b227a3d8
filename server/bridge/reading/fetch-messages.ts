import type { Call } from '../call.ts'
import type { ListedFolder, Listing } from '../folders/folders.ts'
import { emailId, type Place } from '../ids.ts'
import type { FetchedMessage, FetchRequest, MailboxConnection } from '../imap/mailbox-connection.ts'
import { currentPlace } from '../message-memory.ts'
import { forEachFolder } from './for-each-folder.ts'

/** The current place of a message, with its folder. */
export interface LocatedMessage extends Place {
  folder: ListedFolder
}

/** So few messages can be read twice without much delay. */
const SMALL_COUNT = 10

interface CachedMessage extends FetchedMessage {
  /** The names of the header fields that were read. */
  headerNames?: string[]
}

/** What each request has read so far. Several calls in one request usually need the same messages. */
const cache = new WeakMap<Call, Map<string, CachedMessage>>()

/** Finds a message by its id. Returns undefined if its folder has been deleted or replaced. */
export function locate(call: Call, listing: Listing, id: unknown): LocatedMessage | undefined {
  const place = currentPlace(call.account, id)
  return place && locatePlace(call, listing, place)
}

export function locatePlace({ account }: Call, listing: Listing, place: Place): LocatedMessage | undefined {
  const folder = account.folders.findByPath(listing, place.path)
  if (!folder?.status || (folder.status.uidValidity ?? place.uidValidity) !== place.uidValidity) return undefined
  return { ...place, path: folder.path, folder }
}

/**
 * Starts to read messages in the places that they had when the folders were last listed, since most are still there.
 * Returns a function that reads the missing ones.
 */
export function prefetch(
  call: Call,
  ids: readonly unknown[],
  request: FetchRequest,
): (places: readonly Place[]) => Promise<Map<string, FetchedMessage>> {
  const { latest } = call.account.folders
  const places = latest && ids.length <= SMALL_COUNT ? ids.flatMap((id) => locate(call, latest, id) ?? []) : []
  const prefetched = fetchMessages(call, places, request).catch(() => new Map<string, FetchedMessage>())
  return async (places) => {
    const rows = await prefetched
    const missing = places.filter((place) => !rows.has(emailId(place)))
    return missing.length > 0 ? new Map([...rows, ...(await fetchMessages(call, missing, request))]) : rows
  }
}

/** Reads messages. Returns those that exist by their ids. */
export async function fetchMessages(
  call: Call,
  places: readonly Place[],
  request: FetchRequest,
): Promise<Map<string, FetchedMessage>> {
  const cached = (!call.hasChanged() && cache.get(call)) || new Map<string, CachedMessage>()
  cache.set(call, cached)
  const rows = new Map<string, FetchedMessage>()
  const missing: Place[] = []
  for (const place of places) {
    const row = cached.get(emailId(place))
    if (row && hasRequestedData(row, request)) rows.set(emailId(place), row)
    else missing.push(place)
  }
  const headerNames = Array.isArray(request.headers) && { headerNames: request.headers }
  const groups = [...Map.groupBy(missing, ({ path }) => path).values()]
  await forEachFolder(call.mailbox, groups, async (mailbox, group) => {
    for (const [uid, row] of await fetchByUid(mailbox, group, request)) {
      const id = emailId({ ...group[0]!, uid })
      rows.set(id, row)
      cached.set(id, { ...cached.get(id), ...row, ...headerNames })
    }
  })
  return rows
}

/**
 * Whether another program has deleted the message. Some only set this flag, and remove the message much later. Until
 * then, it has to be hidden (RFC 8621, section 4.1.1).
 */
export function isDeleted({ flags = new Set() }: FetchedMessage): boolean {
  return [...flags].some((flag) => flag.toLowerCase() === '\\deleted')
}

function hasRequestedData(row: CachedMessage, request: FetchRequest): boolean {
  const items = Object.keys(request) as (keyof FetchRequest & keyof FetchedMessage)[]
  const hasHeaders =
    !request.headers ||
    (Array.isArray(request.headers) && request.headers.every((name) => row.headerNames?.includes(name)))
  return hasHeaders && items.every((item) => row[item] !== undefined)
}

/** Reads messages of one folder. Returns them by UID. */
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
