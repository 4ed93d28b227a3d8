import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { changesSince } from '../../jmap/changes.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { batches } from '../../jmap/ids.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { type PageStart, pageCursor, readFromCursor } from '../../jmap/paged-read.ts'
import { userOf } from '../../jmap/per-sign-in.ts'
import { invalidResponse, objectsIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { contactSummary, SUMMARY_PROPERTIES } from '../cards/contact-summary.ts'
import { type ContactsJmap, listChanged, type StoredCard } from '../cards/contacts-jmap.ts'

const IDLE_TIMEOUT_MS = 5 * 60_000
const SWEEP_INTERVAL_MS = 60_000
const MAX_VIEWS = 16
const MAX_BYTES = 16 * 1024 * 1024
/** Leaves memory for other users. */
const MAX_BYTES_PER_USER = 32 * 1024 * 1024
const MAX_TOTAL_BYTES = 64 * 1024 * 1024
const MAX_CONTACTS = 100_000
const PAGES_PER_REQUEST = 10
const PROPERTIES = [...SUMMARY_PROPERTIES, 'updated']
/** After more changes, everything is read again. */
const MAX_CHANGES = 2000

interface CachedContact {
  summary: ContactSummary
  updated: string
  bytes: number
}

/**
 * A cache of all contacts in some address books. They are read over several requests of the page, and after that only
 * changes are read.
 */
export interface ContactDirectory {
  /** The sign-in that has read it. Others have no access. */
  owner: JmapDiscovery
  /** Identifies the account and the filter. */
  source: string
  /** The state up to which all changes are included. */
  state: string | undefined
  /** The end of the last page that was read. */
  cursor: string
  /** The number of contacts read so far. `total` is the number of all. */
  scanned: number
  total: number | null
  /** Sorted by the time of the last change when `ready` is true. */
  items: CachedContact[]
  ready: boolean
  bytes: number
  /** Pending while contacts are being read. */
  loading: Promise<void> | undefined
  touched: number
  views: Map<string, ContactView>
}

/** The contacts of a directory in a certain order, or those that a search has found. */
export interface ContactView {
  id: string
  scope: string
  /** Undefined until the directory is ready. */
  items: ContactSummary[] | undefined
  busy: boolean
  touched: number
}

/** The directories of all users. */
const directories = new Set<ContactDirectory>()
let sweepTimer: NodeJS.Timeout | undefined

export function findDirectory(owner: JmapDiscovery, viewId: string): ContactDirectory | undefined {
  removeIdle()
  return [...directories].find((directory) => directory.owner === owner && directory.views.has(viewId))
}

/** The cached directory, or an empty one. */
export function getDirectory(contacts: ContactsJmap, filter: JsonObject): ContactDirectory {
  removeIdle()
  const owner = contacts.connection.session
  const source = JSON.stringify([contacts.accountId, filter])
  const existing = [...directories].find((each) => each.owner === owner && each.source === source)
  if (existing) return existing
  const directory: ContactDirectory = {
    owner,
    source,
    state: undefined,
    cursor: '',
    scanned: 0,
    total: null,
    items: [],
    ready: false,
    bytes: 0,
    loading: undefined,
    touched: Date.now(),
    views: new Map(),
  }
  directories.add(directory)
  sweepTimer ??= setInterval(removeIdle, SWEEP_INTERVAL_MS).unref()
  return directory
}

export function addView(directory: ContactDirectory, scope: string): ContactView {
  const view = { id: crypto.randomUUID(), scope, items: undefined, busy: false, touched: Date.now() }
  directory.views.set(view.id, view)
  try {
    makeRoom(directory, view)
  } catch (error) {
    directory.views.delete(view.id)
    throw error
  }
  return view
}

/** Reads more pages. If that is already going on, waits for it instead. */
export async function loadMore(directory: ContactDirectory, contacts: ContactsJmap, filter: JsonObject): Promise<void> {
  directory.loading ??= readPages(directory, contacts, filter).finally(() => {
    directory.loading = undefined
  })
  await directory.loading
}

/**
 * Reads what has changed. If the mail server can't report that, the directory is emptied and has to be loaded again.
 */
export async function refreshDirectory(
  directory: ContactDirectory,
  contacts: ContactsJmap,
  filter: JsonObject,
): Promise<void> {
  directory.loading ??= readChanges(directory, contacts, filter).finally(() => {
    directory.loading = undefined
  })
  await directory.loading
}

async function readChanges(directory: ContactDirectory, contacts: ContactsJmap, filter: JsonObject): Promise<void> {
  const invalid = () => invalidResponse('Contact changes could not load.')
  const limit = maxObjectsPerCall(contacts.connection)
  for (let changeCount = 0; ; changeCount += limit) {
    const since = directory.state ?? ''
    const changes =
      changeCount < MAX_CHANGES && (await changesSince(contacts.call, 'ContactCard', { since, max: limit }, invalid))
    if (!changes) {
      resetDirectory(directory)
      return
    }
    const { created, updated, destroyed, newState, hasMoreChanges } = changes
    const changedIds = [...new Set([...created, ...updated])]
    const responses = await Promise.all(
      batches(changedIds, limit).map((ids) => contacts.call('ContactCard/get', { ids, properties: PROPERTIES })),
    )
    const cards = responses.flatMap((response) => objectsIn<StoredCard>(response, 'Invalid contact details.'))
    const outdatedIds = new Set([...changedIds, ...destroyed])
    const items = [
      ...cards.map(toCachedContact).filter(({ summary }) => isInBooks(summary, filter)),
      ...directory.items.filter(({ summary }) => !outdatedIds.has(summary.id)),
    ]
    const count = { scanned: items.length, total: items.length }
    Object.assign(directory, { ...count, state: newState, items: newestFirst(items), bytes: totalBytes(items) })
    if (!hasMoreChanges) return
  }
}

function resetDirectory(directory: ContactDirectory): void {
  Object.assign(directory, { state: undefined, scanned: 0, total: null, items: [], ready: false, bytes: 0 })
}

/** Whether a contact is in one of the address books of a filter. */
function isInBooks({ addressBookIds }: ContactSummary, filter: JsonObject): boolean {
  const books = Array.isArray(filter.conditions) ? (filter.conditions as JsonObject[]) : [filter]
  return books.some(
    ({ inAddressBook }) => inAddressBook === undefined || addressBookIds.includes(String(inAddressBook)),
  )
}

function toCachedContact(card: StoredCard): CachedContact {
  const summary = contactSummary(card)
  return { summary, updated: String(card.updated ?? ''), bytes: Buffer.byteLength(JSON.stringify(summary)) }
}

function newestFirst(items: CachedContact[]): CachedContact[] {
  return items.sort((a, b) => (a.updated < b.updated ? 1 : a.updated > b.updated ? -1 : 0))
}

function totalBytes(items: CachedContact[]): number {
  return items.reduce((sum, { bytes }) => sum + bytes, 0)
}

export function removeDirectory(directory: ContactDirectory): void {
  directories.delete(directory)
}

async function readPages(directory: ContactDirectory, contacts: ContactsJmap, filter: JsonObject): Promise<void> {
  const limit = maxObjectsPerCall(contacts.connection)
  const read = (start: PageStart) => contacts.readPage({ filter, start, limit, properties: PROPERTIES })
  for (let pages = 0; pages < PAGES_PER_REQUEST && !directory.ready; pages++) {
    const { scanned: position, cursor } = directory
    const page = await (position === 0
      ? read({ position })
      : readFromCursor(position, cursor, read, listChanged)
    ).catch(undefinedIfChanged)
    if (!page) {
      resetDirectory(directory)
      continue
    }
    const items = page.cards.map(toCachedContact)
    directory.state ??= page.state
    directory.cursor = pageCursor(page.ids, position)
    directory.total = page.total
    directory.scanned += page.ids.length
    directory.bytes += totalBytes(items)
    directory.items.push(...items)
    if (directory.scanned > MAX_CONTACTS || (page.total ?? 0) > MAX_CONTACTS || directory.bytes > MAX_BYTES)
      throw new Failure(
        413,
        'CONTACT_VIEW_LARGE',
        'This directory is too large to sort at once. Choose an address book or narrow the search.',
      )
    makeRoom(directory)
    directory.ready = page.isLast
  }
  if (!directory.ready) return
  // A contact that was changed meanwhile may have been read twice. Either version will do here, since changes are read
  // from the state of the first page.
  const items = new Map(directory.items.map((item) => [item.summary.id, item]))
  directory.items = newestFirst([...items.values()])
}

/** Used when all contacts at the end of a page were deleted, so that the next page can't be found. */
function undefinedIfChanged(error: unknown): undefined {
  if (!(error instanceof Failure && error.code === 'REFRESH_REQUIRED')) throw error
}

/** Removes the least recently used views and directories, but none that is in use. */
function makeRoom(current: ContactDirectory, newView?: ContactView): void {
  const leastRecentlyUsed = <Item extends { touched: number }>(items: Item[]) =>
    items.sort((a, b) => a.touched - b.touched)[0]
  const busy = () => new Failure(429, 'CONTACT_VIEW_BUSY', 'Other contact lists are still loading. Try again shortly.')
  // The number of views is limited per sign-in, so that users don't affect each other.
  const ownDirectories = () => [...directories].filter(({ owner }) => owner === current.owner)
  const views = () => ownDirectories().flatMap((directory) => [...directory.views.values()])
  const user = userOf(current.owner)
  const directoriesOfUser = () => [...directories].filter(({ owner }) => userOf(owner) === user)
  while (views().length > MAX_VIEWS) {
    const view = leastRecentlyUsed(views().filter((each) => each !== newView && !each.busy))
    if (!view) throw busy()
    for (const directory of ownDirectories()) directory.views.delete(view.id)
  }
  const limitBytes = (candidates: () => ContactDirectory[], maxBytes: number) => {
    while (candidates().reduce((total, { bytes }) => total + bytes, 0) > maxBytes) {
      const directory = leastRecentlyUsed(candidates().filter((each) => each !== current && !isInUse(each)))
      if (!directory) throw busy()
      directories.delete(directory)
    }
  }
  limitBytes(directoriesOfUser, MAX_BYTES_PER_USER)
  limitBytes(() => [...directories], MAX_TOTAL_BYTES)
}

function isInUse({ loading, views }: ContactDirectory): boolean {
  return loading !== undefined || [...views.values()].some(({ busy }) => busy)
}

function removeIdle(): void {
  const earliest = Date.now() - IDLE_TIMEOUT_MS
  for (const directory of directories) {
    for (const view of directory.views.values())
      if (!view.busy && view.touched < earliest) directory.views.delete(view.id)
    if (!isInUse(directory) && directory.touched < earliest) directories.delete(directory)
  }
  if (directories.size > 0) return
  clearInterval(sweepTimer)
  sweepTimer = undefined
}
