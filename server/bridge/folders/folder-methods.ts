import { type JsonObject, line, object, text, whole } from '../../../shared/lib/json.ts'
import type { Mailbox } from '../../../shared/mail/mail.ts'
import { invalidProperties, MethodError, SetError } from '../../jmap-host/errors.ts'
import { BridgeError, type FailureKind } from '../bridge-error.ts'
import type { Call, Method } from '../call.ts'
import { isNameablePath, mailboxId } from '../ids.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'
import { atProvider, lossOfProvider, outcomes } from '../set-outcomes.ts'
import { assignRoles, isInbox, type Role, rights, sortOrder } from './folder-roles.ts'
import type { Folders, ListedFolder, Listing } from './folders.ts'

const MOST_IDS = 500
const MOST_RESULTS = 1000
const LONGEST_NAME = 200

export const folderMethods: Record<string, Method> = {
  'Mailbox/get': getFolders,
  'Mailbox/query': queryFolders,
  'Mailbox/set': setFolders,
}

type FolderObject = Mailbox & { totalThreads: number; unreadThreads: number; isSubscribed: boolean }

async function getFolders({ ids, properties }: JsonObject, { account }: Call): Promise<JsonObject> {
  const listing = await account.folders.recent()
  const shown = (folder: ListedFolder) => withProperties(folderObject(folder, listing), properties)
  const state = `${listing.folderState} ${listing.countState}`
  if (ids === undefined || ids === null)
    return { state, list: Array.from(listing.folders.values(), shown), notFound: [] }
  if (!Array.isArray(ids) || ids.length > MOST_IDS)
    throw new MethodError('requestTooLarge', `At most ${MOST_IDS} folders are read at once.`)
  const found = new Map(ids.map((id) => [id, account.folders.find(listing, id)]))
  return {
    state,
    // An id from before a renaming is answered under that id.
    list: [...found].flatMap(([id, folder]) => (folder ? { ...shown(folder), id } : [])),
    notFound: ids.filter((id) => !found.get(id)),
  }
}

function folderObject(folder: ListedFolder, { folders }: Listing): FolderObject {
  const { id, path, name, role, status, parentPath, subscribed } = folder
  const { messages = 0, unseen = 0 } = status ?? {}
  return {
    id,
    name: isInbox(path) ? 'Inbox' : name || path,
    parentId: folders.get(parentPath)?.id ?? null,
    role,
    sortOrder: sortOrder(role),
    // A conversation is one message here.
    totalEmails: messages,
    unreadEmails: unseen,
    totalThreads: messages,
    unreadThreads: unseen,
    myRights: rights(folder),
    isSubscribed: subscribed,
  }
}

export function withProperties(whole: object, properties: unknown): JsonObject {
  const all = Object.entries(whole)
  return Object.fromEntries(
    Array.isArray(properties) ? all.filter(([name]) => name === 'id' || properties.includes(name)) : all,
  )
}

const CONDITIONS: Record<string, (folder: FolderObject, wanted: unknown) => boolean> = {
  parentId: ({ parentId }, wanted) => parentId === wanted,
  role: ({ role }, wanted) => role === wanted,
  hasAnyRole: ({ role }, wanted) => (role !== null) === wanted,
  isSubscribed: ({ isSubscribed }, wanted) => isSubscribed === wanted,
  name: ({ name }, wanted) => name.toLowerCase().includes(String(wanted).toLowerCase()),
}
const BY_NAME = new Intl.Collator('en', { sensitivity: 'base' })
const COMPARISONS: Record<string, (a: FolderObject, b: FolderObject) => number> = {
  sortOrder: (a, b) => a.sortOrder - b.sortOrder,
  name: (a, b) => BY_NAME.compare(a.name, b.name),
}

async function queryFolders(args: JsonObject, { account }: Call): Promise<JsonObject> {
  const listing = await account.folders.recent()
  const found = idsFound(listing, args)
  const position = whole(args.position) ? args.position : 0
  const limit = whole(args.limit, 0, MOST_RESULTS) ? args.limit : MOST_RESULTS
  return {
    queryState: listing.folderState,
    canCalculateChanges: false,
    position,
    ids: found.slice(position, position + limit),
    ...(args.calculateTotal === true && { total: found.length }),
  }
}

/** What was found last in each list: great ones are read page by page. */
const lastFound = new WeakMap<Listing, { question: string; ids: string[] }>()

function idsFound(listing: Listing, { filter, sort }: JsonObject): string[] {
  const question = JSON.stringify([filter, sort])
  const last = lastFound.get(listing)
  if (last?.question === question) return last.ids
  const passes = folderFilter(filter)
  const order = folderOrder(sort)
  const found = Array.from(listing.folders.values(), (folder) => folderObject(folder, listing)).filter(passes)
  const ids = found.sort(order).map(({ id }) => id)
  lastFound.set(listing, { question, ids })
  return ids
}

function folderFilter(filter: unknown): (folder: FolderObject) => boolean {
  const conditions = object(filter) ? Object.entries(filter) : []
  if ((filter ?? undefined) !== undefined && !object(filter)) throw unsupported('Filter', 'this')
  for (const [name] of conditions) if (!Object.hasOwn(CONDITIONS, name)) throw unsupported('Filter', name)
  return (folder) => conditions.every(([name, wanted]) => CONDITIONS[name]!(folder, wanted))
}

function folderOrder(sort: unknown): (a: FolderObject, b: FolderObject) => number {
  const steps = Array.isArray(sort) ? sort : [{ property: 'sortOrder' }, { property: 'name' }]
  const comparisons = steps.map((step) => {
    const { property, isAscending } = object(step) ? step : {}
    const compare = text(property) && Object.hasOwn(COMPARISONS, property) ? COMPARISONS[property] : undefined
    if (!compare) throw unsupported('Sort', String(property))
    return isAscending === false ? (a: FolderObject, b: FolderObject) => compare(b, a) : compare
  })
  return (a, b) => comparisons.reduce((order, compare) => order || compare(a, b), 0) || (a.id < b.id ? -1 : 1)
}

function unsupported(what: 'Filter' | 'Sort', name: string): MethodError {
  return new MethodError(`unsupported${what}`, `Folders are not found by ${name}.`)
}

async function setFolders(args: JsonObject, call: Call): Promise<JsonObject> {
  const { folders } = call.account
  const { folderState: oldState } = await folders.current()
  // What is done to folders does not depend on how many messages they hold.
  if (typeof args.ifInState === 'string' && args.ifInState.split(' ')[0] !== oldState)
    throw new MethodError('stateMismatch', 'The folders have changed.')
  const create = object(args.create) ? args.create : {}
  const update = object(args.update) ? args.update : {}
  const destroy = Array.isArray(args.destroy) ? args.destroy.map(String) : []
  const created = await outcomes(Object.keys(create), call, (key) => createFolder(create[key], call))
  const updated = await outcomes(Object.keys(update), call, (id) => updateFolder(id, update[id], call))
  const destroyed = await outcomes(destroy, call, (id) => destroyFolder(id, args.onDestroyRemoveEmails === true, call))
  return {
    oldState,
    newState: await stateAfter(call),
    created: Object.fromEntries(created.done),
    updated: Object.fromEntries(updated.done),
    destroyed: [...destroyed.done.keys()],
    notCreated: Object.fromEntries(created.failed),
    notUpdated: Object.fromEntries(updated.failed),
    notDestroyed: Object.fromEntries(destroyed.failed),
  }
}

/** A provider that is lost after a change costs the new state, not the answer. */
async function stateAfter({ account, hasChanged }: Call): Promise<string> {
  try {
    return (await account.folders.recent()).folderState
  } catch (error) {
    if (lossOfProvider(error) && hasChanged()) return 'unknown'
    throw error
  }
}

async function createFolder(folder: unknown, call: Call): Promise<JsonObject> {
  const { name, parentId, role = null }: JsonObject = object(folder) ? folder : {}
  const listing = await call.account.folders.recent()
  const twin = role === null ? undefined : listing.folders.values().find((folder) => folder.role === role)
  // Of two computers that need an archive at once, both get the same.
  if (twin) return newFolder(twin.path, listing)
  const wanted = targetPath(call.account.folders, listing, { name, parentId })
  // The provider gives the roles, or they come with the name.
  if (role !== null && role !== roleToBe(wanted, listing))
    throw invalidProperties('A role is given by the provider.', 'role')
  const make = (mailbox: MailboxConnection) =>
    mailbox.createFolder(wanted).catch((error: unknown) => {
      if (role !== null && error instanceof BridgeError && error.kind === 'exists') return wanted
      throw error
    })
  return newFolder(await atProvider(call, make, refused), listing)
}

function newFolder(path: string, listing: Listing): JsonObject {
  return {
    id: mailboxId(path),
    sortOrder: sortOrder(roleToBe(path, listing)),
    totalEmails: 0,
    unreadEmails: 0,
    totalThreads: 0,
    unreadThreads: 0,
    isSubscribed: true,
  }
}

/** The role that a new folder will have at this path. */
function roleToBe(path: string, { folders, delimiter }: Listing): Role | null {
  const open = [...folders.values()].filter(({ status }) => status)
  return assignRoles([...open, { path, delimiter, flags: new Set() }]).get(path) ?? null
}

const CHANGEABLE = ['name', 'parentId', 'isSubscribed', 'sortOrder']

async function updateFolder(id: string, patch: unknown, call: Call): Promise<null> {
  const { folders } = call.account
  const listing = await folders.recent()
  const folder = known(folders.find(listing, id))
  const unknown = object(patch) ? Object.keys(patch).find((key) => !CHANGEABLE.includes(key)) : ''
  if (!object(patch) || unknown !== undefined) throw invalidProperties('This cannot be changed.', unknown ?? '')
  // What other mail programs show, and in which order, is left to them.
  if (!('name' in patch || 'parentId' in patch)) return null
  if (!rights(folder).mayRename) throw new SetError('forbidden', 'This folder keeps its name and place.')
  const { name = folder.name, parentId = listing.folders.get(folder.parentPath)?.id } = patch
  const path = targetPath(folders, listing, { name, parentId }, folder)
  if (path === folder.path) return null
  await atProvider(call, (mailbox) => mailbox.renameFolder(folder.path, path), refused)
  folders.renamed(folder.path, path, folder.delimiter)
  return null
}

async function destroyFolder(id: string, removesMail: boolean, call: Call): Promise<void> {
  const listing = await call.account.folders.recent()
  const folder = known(call.account.folders.find(listing, id))
  if (!rights(folder).mayDelete) throw new SetError('forbidden', 'This folder cannot be deleted.')
  if (listing.folders.values().some(({ parentPath }) => parentPath === folder.path))
    throw new SetError('mailboxHasChild', 'It holds other folders.')
  if (!removesMail && !(await isEmpty(folder, call))) throw new SetError('mailboxHasEmail', 'It holds messages.')
  await atProvider(call, (mailbox) => mailbox.deleteFolder(folder.path), refused)
}

/** Counters can be behind, and the messages would go with the folder: so this looks inside. */
async function isEmpty({ path, status, flags }: ListedFolder, { mailbox }: Call): Promise<boolean> {
  const isContainer = Array.from(flags, (flag) => flag.toLowerCase()).includes('\\noselect')
  return status ? (await mailbox.select(path)).exists === 0 : isContainer
}

interface Placement {
  name: unknown
  parentId: unknown
}

/** Where a folder of this name would lie under that parent; `moved` is the one that is to go there. */
function targetPath(folders: Folders, listing: Listing, { name, parentId }: Placement, moved?: ListedFolder): string {
  if (!line(name, LONGEST_NAME) || name.trim() === '') throw invalidProperties('A folder needs a name.', 'name')
  const parent = (parentId ?? null) === null ? undefined : folders.find(listing, parentId)
  if ((parentId ?? null) !== null && !(parent && rights(parent).mayCreateChild && !isWithin(parent, moved)))
    throw invalidProperties('No folder can lie there.', 'parentId')
  const delimiter = parent?.delimiter ?? listing.delimiter
  if (name.includes(delimiter)) throw invalidProperties('The name contains the folder separator.', 'name')
  const path = (parent ? parent.path + delimiter : listing.prefix) + name
  if (!isNameablePath(path)) throw invalidProperties('The name is too long.', 'name')
  const twin = listing.folders.values().find((folder) => folder.path.toLowerCase() === path.toLowerCase())
  if (twin && twin !== moved) throw invalidProperties('A folder with this name already exists.', 'name')
  return path
}

function isWithin({ path }: ListedFolder, folder: ListedFolder | undefined): boolean {
  return folder !== undefined && `${path}${folder.delimiter}`.startsWith(folder.path + folder.delimiter)
}

function known(folder: ListedFolder | undefined): ListedFolder {
  if (!folder) throw new SetError('notFound', 'There is no such folder.')
  return folder
}

/** The words for what the provider will not do. */
function refused(kind: FailureKind): SetError {
  if (kind === 'exists') return invalidProperties('A folder with this name already exists.', 'name')
  return new SetError(kind === 'missing' ? 'notFound' : 'forbidden', 'The provider refused this.')
}
