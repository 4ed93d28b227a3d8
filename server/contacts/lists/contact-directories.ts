import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { objectsIn, invalidResponse } from '../../jmap/responses.ts'
import { changesSince } from '../../jmap/changes.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { batches } from '../../jmap/ids.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { pageCursor, type PageStart, readFromCursor } from '../../jmap/paged-read.ts'
import { userOf } from '../../jmap/per-sign-in.ts'
import { Failure } from '../../lib/failure.ts'
import { contactSummary, SUMMARY_PROPERTIES } from '../cards/contact-summary.ts'
import { type ContactsJmap, listChanged, type StoredCard } from '../cards/contacts-jmap.ts'

const IDLE_TIME = 5 * 60_000
const SWEEP_EVERY = 60_000
const MOST_VIEWS = 16
const MOST_BYTES = 16 * 1024 * 1024
/** Whoever reads many at once leaves room for others. */
const MOST_BYTES_OF_PERSON = 32 * 1024 * 1024
const MOST_BYTES_IN_ALL = 64 * 1024 * 1024
const MOST_CONTACTS = 100_000
const PAGES_AT_ONCE = 10
const PROPERTIES = [...SUMMARY_PROPERTIES, 'updated']
/** After more changes than these the address books are read anew. */
const MOST_CHANGES = 2000

interface KnownContact {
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
  end: string
  /** How many have been read, of how many. */
  scanned: number
  total: number | null
  /** The newest first, once all are there. */
  items: KnownContact[]
  ready: boolean
  bytes: number
  /** The read that is going on. */
  loading: Promise<void> | undefined
  touched: number
  views: Map<string, ContactView>
}

/** One order or search of a directory. */
export interface ContactView {
  id: string
  scope: string
  /** Set once the directory is there. */
  items: ContactSummary[] | undefined
  busy: boolean
  touched: number
}

/** All that is kept, for every connection of the process. */
const directories = new Set<ContactDirectory>()
let sweeping: NodeJS.Timeout | undefined

export function directoryWithView(owner: JmapDiscovery, viewId: string): ContactDirectory | undefined {
  forgetIdle()
  return [...directories].find((directory) => directory.owner === owner && directory.views.has(viewId))
}

/** What is known of the wanted contacts; else an empty directory to read them into. */
export function directoryOf(contacts: ContactsJmap, filter: JsonObject): ContactDirectory {
  forgetIdle()
  const owner = contacts.connection.session
  const source = JSON.stringify([contacts.accountId, filter])
  const known = [...directories].find((each) => each.owner === owner && each.source === source)
  if (known) return known
  const created: ContactDirectory = {
    owner,
    source,
    state: undefined,
    end: '',
    scanned: 0,
    total: null,
    items: [],
    ready: false,
    bytes: 0,
    loading: undefined,
    touched: Date.now(),
    views: new Map(),
  }
  directories.add(created)
  sweeping ??= setInterval(forgetIdle, SWEEP_EVERY).unref()
  return created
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

/** Reads on for a while; whoever asks meanwhile waits for the same read. */
export async function readOn(directory: ContactDirectory, contacts: ContactsJmap, filter: JsonObject): Promise<void> {
  directory.loading ??= readPages(directory, contacts, filter).finally(() => {
    directory.loading = undefined
  })
  await directory.loading
}

/** Reads what has changed since. One that cannot be told that begins anew. */
export async function catchUp(directory: ContactDirectory, contacts: ContactsJmap, filter: JsonObject): Promise<void> {
  directory.loading ??= readChanges(directory, contacts, filter).finally(() => {
    directory.loading = undefined
  })
  await directory.loading
}

async function readChanges(directory: ContactDirectory, contacts: ContactsJmap, filter: JsonObject): Promise<void> {
  const invalid = () => invalidResponse('Contact changes could not load.')
  const most = maxObjectsPerCall(contacts.connection)
  for (let read = 0; ; read += most) {
    const since = directory.state ?? ''
    const changes = read < MOST_CHANGES && (await changesSince(contacts.call, 'ContactCard', { since, max: most }, invalid))
    if (!changes) {
      beginAnew(directory)
      return
    }
    const { created, updated, destroyed, newState, hasMoreChanges } = changes
    const touched = [...new Set([...created, ...updated])]
    const answers = await Promise.all(
      batches(touched, most).map((ids) => contacts.call('ContactCard/get', { ids, properties: PROPERTIES })),
    )
    const cards = answers.flatMap((answer) => objectsIn<StoredCard>(answer, 'Invalid contact details.'))
    const gone = new Set([...touched, ...destroyed])
    const items = [
      ...cards.map(knownContact).filter(({ summary }) => isInBooks(summary, filter)),
      ...directory.items.filter(({ summary }) => !gone.has(summary.id)),
    ]
    const count = { scanned: items.length, total: items.length }
    Object.assign(directory, { ...count, state: newState, items: newestFirst(items), bytes: bytesOf(items) })
    if (!hasMoreChanges) return
  }
}

function beginAnew(directory: ContactDirectory): void {
  Object.assign(directory, { state: undefined, scanned: 0, total: null, items: [], ready: false, bytes: 0 })
}

/** Whether a contact lies in one of the address books that a filter names. */
function isInBooks({ addressBookIds }: ContactSummary, filter: JsonObject): boolean {
  const books = Array.isArray(filter.conditions) ? (filter.conditions as JsonObject[]) : [filter]
  return books.some(
    ({ inAddressBook }) => inAddressBook === undefined || addressBookIds.includes(String(inAddressBook)),
  )
}

function knownContact(card: StoredCard): KnownContact {
  const summary = contactSummary(card)
  return { summary, updated: String(card.updated ?? ''), bytes: Buffer.byteLength(JSON.stringify(summary)) }
}

function newestFirst(items: KnownContact[]): KnownContact[] {
  return items.sort((a, b) => (a.updated < b.updated ? 1 : a.updated > b.updated ? -1 : 0))
}

function bytesOf(items: KnownContact[]): number {
  return items.reduce((sum, { bytes }) => sum + bytes, 0)
}

export function forgetDirectory(directory: ContactDirectory): void {
  directories.delete(directory)
}

async function readPages(directory: ContactDirectory, contacts: ContactsJmap, filter: JsonObject): Promise<void> {
  const limit = maxObjectsPerCall(contacts.connection)
  const read = (place: PageStart) => contacts.page({ filter, place, limit, properties: PROPERTIES })
  for (let pages = 0; pages < PAGES_AT_ONCE && !directory.ready; pages++) {
    const { scanned: position, end } = directory
    const page = await (position === 0 ? read({ position }) : readFromCursor(position, end, read, listChanged)).catch(
      unlessChanged,
    )
    if (!page) {
      beginAnew(directory)
      continue
    }
    const items = page.cards.map(knownContact)
    directory.state ??= page.state
    directory.end = pageCursor(page.ids, position)
    directory.total = page.total
    directory.scanned += page.ids.length
    directory.bytes += bytesOf(items)
    directory.items.push(...items)
    if (directory.scanned > MOST_CONTACTS || (page.total ?? 0) > MOST_CONTACTS || directory.bytes > MOST_BYTES)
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
function unlessChanged(error: unknown): undefined {
  if (!(error instanceof Failure && error.code === 'REFRESH_REQUIRED')) throw error
}

/** Lets go of what was not used for longest, but never of what somebody waits for. */
function makeRoom(needed: ContactDirectory, newView?: ContactView): void {
  const oldest = <Item extends { touched: number }>(items: Item[]) => items.sort((a, b) => a.touched - b.touched)[0]
  const busy = () => new Failure(429, 'CONTACT_VIEW_BUSY', 'Other contact lists are still loading. Try again shortly.')
  // Those of one sign-in: others have lists of their own, however many people there are.
  const own = () => [...directories].filter(({ owner }) => owner === needed.owner)
  const views = () => own().flatMap((directory) => [...directory.views.values()])
  const person = userOf(needed.owner)
  const ofPerson = () => [...directories].filter(({ owner }) => userOf(owner) === person)
  while (views().length > MOST_VIEWS) {
    const view = oldest(views().filter((each) => each !== newView && !each.busy))
    if (!view) throw busy()
    for (const directory of own()) directory.views.delete(view.id)
  }
  const shrink = (held: () => ContactDirectory[], most: number) => {
    while (held().reduce((total, { bytes }) => total + bytes, 0) > most) {
      const directory = oldest(held().filter((each) => each !== needed && !isInUse(each)))
      if (!directory) throw busy()
      directories.delete(directory)
    }
  }
  shrink(ofPerson, MOST_BYTES_OF_PERSON)
  shrink(() => [...directories], MOST_BYTES_IN_ALL)
}

function isInUse({ loading, views }: ContactDirectory): boolean {
  return loading !== undefined || [...views.values()].some(({ busy }) => busy)
}

function forgetIdle(): void {
  const earliest = Date.now() - IDLE_TIME
  for (const directory of directories) {
    for (const view of directory.views.values())
      if (!view.busy && view.touched < earliest) directory.views.delete(view.id)
    if (!isInUse(directory) && directory.touched < earliest) directories.delete(directory)
  }
  if (directories.size > 0) return
  clearInterval(sweeping)
  sweeping = undefined
}
