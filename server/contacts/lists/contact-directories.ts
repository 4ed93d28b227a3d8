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
/** Whoever reads many at once leaves room for others. */
const MAX_BYTES_PER_USER = 32 * 1024 * 1024
const MAX_TOTAL_BYTES = 64 * 1024 * 1024
const MAX_CONTACTS = 100_000
const PAGES_PER_REQUEST = 10
const PROPERTIES = [...SUMMARY_PROPERTIES, 'updated']
/** After more changes than these the address books are read anew. */
const MAX_CHANGES = 2000

interface CachedContact {
  summary: ContactSummary
  updated: string
  bytes: number
}

/**
 * The contacts of some address books, read whole from the mail server over several requests of the page. From then on
 * only what has changed is read.
 */
export interface ContactDirectory {
  /** The connection that reads it; nobody else gets to see it. */
  owner: JmapDiscovery
  /** What it holds: the account and its filter. */
  source: string
  /** The earliest at which any of it was read, or up to which all changes are in it. */
  state: string | undefined
  /** Where the last page that was read ended. */
  cursor: string
  /** How many have been read, of how many. */
  scanned: number
  total: number | null
  /** The newest first, once all are there. */
  items: CachedContact[]
  ready: boolean
  bytes: number
  /** The read that is going on. */
  loading: Promise<void> | undefined
  lastUsed: number
  views: Map<string, ContactView>
}

/** One order or search of a directory. */
export interface ContactView {
  id: string
  scope: string
  /** Set once the directory is there. */
  items: ContactSummary[] | undefined
  busy: boolean
  lastUsed: number
}

/** All that is kept, for every connection of the process. */
const directories = new Set<ContactDirectory>()
let sweepTimer: NodeJS.Timeout | undefined

export function findDirectory(owner: JmapDiscovery, viewId: string): ContactDirectory | undefined {
  removeIdle()
  return [...directories].find((directory) => directory.owner === owner && directory.views.has(viewId))
}

/** What is known of the wanted contacts; else an empty directory to read them into. */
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
    lastUsed: Date.now(),
    views: new Map(),
  }
  directories.add(directory)
  sweepTimer ??= setInterval(removeIdle, SWEEP_INTERVAL_MS).unref()
  return directory
}

export function addView(directory: ContactDirectory, scope: string): ContactView {
  const view = { id: crypto.randomUUID(), scope, items: undefined, busy: false, lastUsed: Date.now() }
  directory.views.set(view.id, view)
  try {
    makeRoom(directory, view)
  } catch (error) {
    directory.views.delete(view.id)
    throw error
  }
  return view
}

/** Reads on for a while; whoever asks meanwhile waits for the same read. */
export async function loadMore(directory: ContactDirectory, contacts: ContactsJmap, filter: JsonObject): Promise<void> {
  directory.loading ??= readPages(directory, contacts, filter).finally(() => {
    directory.loading = undefined
  })
  await directory.loading
}

/** Reads what has changed since. One that cannot be told that begins anew. */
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

/** Whether a contact lies in one of the address books that a filter names. */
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
    const { scanned: position, cursor: end } = directory
    const page = await (position === 0 ? read({ position }) : readFromCursor(position, end, read, listChanged)).catch(
      undefinedIfChanged,
    )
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
  // What others changed in between can have come twice; the changes since the first page tell which of them is right.
  const items = new Map(directory.items.map((item) => [item.summary.id, item]))
  directory.items = newestFirst([...items.values()])
}

/** Nothing when all that a page ended with are gone. */
function undefinedIfChanged(error: unknown): undefined {
  if (!(error instanceof Failure && error.code === 'REFRESH_REQUIRED')) throw error
}

/** Lets go of what was not used for longest, but never of what somebody waits for. */
function makeRoom(current: ContactDirectory, newView?: ContactView): void {
  const leastRecentlyUsed = <Item extends { lastUsed: number }>(items: Item[]) =>
    items.sort((a, b) => a.lastUsed - b.lastUsed)[0]
  const busy = () => new Failure(429, 'CONTACT_VIEW_BUSY', 'Other contact lists are still loading. Try again shortly.')
  // Those of one sign-in: others have lists of their own, however many people there are.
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
      if (!view.busy && view.lastUsed < earliest) directory.views.delete(view.id)
    if (!isInUse(directory) && directory.lastUsed < earliest) directories.delete(directory)
  }
  if (directories.size > 0) return
  clearInterval(sweepTimer)
  sweepTimer = undefined
}
