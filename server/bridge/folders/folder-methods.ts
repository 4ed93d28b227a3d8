/*
 * Implements the JMAP methods that read, search and change folders. Reading and searching work on
 * a listing that requests can share, and turn each of its folders into a JMAP object. Changes
 * start from a fresh listing and run in the order create, update, destroy; each is checked against
 * the listing before the provider is asked. The path identifies a folder, so after a rename the
 * old paths are recorded to keep earlier ids usable.
 */
import {
  isNonEmptyLine,
  isNonEmptyString,
  isObject,
  isWholeNumber,
  type JsonObject,
  objectOf,
} from '../../../shared/lib/json.ts'
import type { Mailbox } from '../../../shared/mail/mail.ts'
import { invalidProperties, MethodError, SetError } from '../../jmap-host/errors.ts'
import { BridgeError, type FailureKind } from '../bridge-error.ts'
import type { Call, Method } from '../call.ts'
import { isSupportedPath, mailboxId } from '../ids.ts'
import type { MailboxConnection } from '../imap/mailbox-connection.ts'
import { providerFailure, runEach, writeToProvider } from '../provider-errors.ts'
import { assignRoles, isInbox, type Role, rights, sortOrder } from './folder-roles.ts'
import type { Folders, ListedFolder, Listing } from './folders.ts'

const MAX_IDS = 500
const MAX_RESULTS = 1000
const MAX_NAME_LENGTH = 200

export const folderMethods: Record<string, Method> = {
  'Mailbox/get': getFolders,
  'Mailbox/query': queryFolders,
  'Mailbox/set': setFolders,
}

type FolderObject = Mailbox & { totalThreads: number; unreadThreads: number; isSubscribed: boolean }

async function getFolders({ ids, properties }: JsonObject, { account }: Call): Promise<JsonObject> {
  const listing = await account.folders.recent()
  const toObject = (folder: ListedFolder) => pickProperties(folderObject(folder, listing), properties)
  // Folders and message counts have separate states, joined by a space. `setFolders` compares only
  // the part before the space.
  const state = `${listing.folderState} ${listing.countState}`
  if (ids === undefined || ids === null)
    return { state, list: Array.from(listing.folders.values(), toObject), notFound: [] }
  if (!Array.isArray(ids) || ids.length > MAX_IDS)
    throw new MethodError('requestTooLarge', `At most ${MAX_IDS} folders can be read at the same time.`)
  // The map keeps one entry per id, so an id that is requested twice gives one folder.
  const foldersById = new Map(ids.map((id) => [id, account.folders.find(listing, id)]))
  return {
    state,
    // A folder that was renamed is returned under the requested id.
    list: [...foldersById].flatMap(([id, folder]) => (folder ? { ...toObject(folder), id } : [])),
    notFound: ids.filter((id) => !foldersById.get(id)),
  }
}

/**
 * A folder that has no status counts as having no messages. A shared one gets its owner's name if
 * the folder above it can't be opened: `Archive` of costa becomes `Archive (costa)`. It can't be
 * renamed then, as the name shown is not the one at the server. A folder with an empty name shows
 * its path.
 */
function folderObject(folder: ListedFolder, { folders }: Listing): FolderObject {
  const { id, path, name, role, status, parentPath, subscribed, owner } = folder
  const { messages = 0, unseen = 0 } = status ?? {}
  const myRights = rights(folder)
  // If the folder above it can't be opened, it is shown at the top level, among the user's own.
  const isDetached = owner !== undefined && name !== owner && !folders.get(parentPath)?.status
  return {
    id,
    name: isInbox(path) ? 'Inbox' : isDetached ? `${name} (${owner})` : name || path,
    parentId: folders.get(parentPath)?.id ?? null,
    role,
    sortOrder: sortOrder(role),
    // Every message is a conversation of its own.
    totalEmails: messages,
    unreadEmails: unseen,
    totalThreads: messages,
    unreadThreads: unseen,
    // Renaming also requires a right to the folder above it (RFC 4314, section 4).
    myRights: isDetached ? { ...myRights, mayRename: false } : myRights,
    isSubscribed: subscribed,
  }
}

/**
 * The id is kept even if it was not asked for. Unknown names are ignored, and anything but an
 * array selects all properties.
 */
export function pickProperties(object: object, properties: unknown): JsonObject {
  const all = Object.entries(object)
  return Object.fromEntries(
    Array.isArray(properties) ? all.filter(([name]) => name === 'id' || properties.includes(name)) : all,
  )
}

const CONDITIONS: Record<string, (folder: FolderObject, value: unknown) => boolean> = {
  parentId: ({ parentId }, value) => parentId === value,
  role: ({ role }, value) => role === value,
  hasAnyRole: ({ role }, value) => (role !== null) === value,
  isSubscribed: ({ isSubscribed }, value) => isSubscribed === value,
  name: ({ name }, value) => name.toLowerCase().includes(String(value).toLowerCase()),
}
/**
 * Ignores case and accents, so `Entwürfe` and `entwurfe` count as equal here; `folderOrder`
 * settles such ties.
 */
const BY_NAME = new Intl.Collator('en', { sensitivity: 'base' })
const COMPARATORS: Record<string, (a: FolderObject, b: FolderObject) => number> = {
  sortOrder: (a, b) => a.sortOrder - b.sortOrder,
  name: (a, b) => BY_NAME.compare(a.name, b.name),
}

async function queryFolders(args: JsonObject, { account }: Call): Promise<JsonObject> {
  const listing = await account.folders.recent()
  const ids = matchingIds(listing, args)
  const position = isWholeNumber(args.position) ? args.position : 0
  // A limit outside the range is replaced rather than refused: 5000 gives at most 1000 results.
  const limit = isWholeNumber(args.limit, 0, MAX_RESULTS) ? args.limit : MAX_RESULTS
  return {
    queryState: listing.folderState,
    canCalculateChanges: false,
    position,
    ids: ids.slice(position, position + limit),
    ...(args.calculateTotal === true && { total: ids.length }),
  }
}

/** The last query result for each listing, as long results are read page by page. */
const lastResults = new WeakMap<Listing, { query: string; ids: string[] }>()

function matchingIds(listing: Listing, { filter, sort }: JsonObject): string[] {
  // The text is compared as it is, so the same conditions in another order are simply evaluated
  // again. A new listing starts without a stored result.
  const query = JSON.stringify([filter, sort])
  const last = lastResults.get(listing)
  if (last?.query === query) return last.ids
  const matches = folderFilter(filter)
  const compare = folderOrder(sort)
  // Conditions and order apply to the folders as they are shown, so a search for `inbox` or for an
  // owner's name finds what the user sees.
  const matching = Array.from(listing.folders.values(), (folder) => folderObject(folder, listing)).filter(matches)
  const ids = matching.sort(compare).map(({ id }) => id)
  lastResults.set(listing, { query, ids })
  return ids
}

function folderFilter(filter: unknown): (folder: FolderObject) => boolean {
  const conditions = isObject(filter) ? Object.entries(filter) : []
  // Null and undefined both mean no filter, and then every folder matches. Other values that are
  // not objects are refused instead of being ignored.
  if ((filter ?? undefined) !== undefined && !isObject(filter)) throw unsupported('Filter', 'this')
  // `hasOwn` keeps inherited names such as `constructor` from passing as conditions.
  for (const [name] of conditions) if (!Object.hasOwn(CONDITIONS, name)) throw unsupported('Filter', name)
  return (folder) => conditions.every(([name, value]) => CONDITIONS[name]!(folder, value))
}

function folderOrder(sort: unknown): (a: FolderObject, b: FolderObject) => number {
  const criteria = Array.isArray(sort) ? sort : [{ property: 'sortOrder' }, { property: 'name' }]
  const comparators = criteria.map((criterion) => {
    const { property, isAscending } = objectOf(criterion)
    const compare =
      isNonEmptyString(property) && Object.hasOwn(COMPARATORS, property) ? COMPARATORS[property] : undefined
    if (!compare) throw unsupported('Sort', String(property))
    return isAscending === false ? (a: FolderObject, b: FolderObject) => compare(b, a) : compare
  })
  // The first comparison that isn't 0 decides. The id settles what is left, so the order is
  // complete and the pages of a long result neither overlap nor leave gaps.
  return (a, b) => comparators.reduce((order, compare) => order || compare(a, b), 0) || (a.id < b.id ? -1 : 1)
}

function unsupported(what: 'Filter' | 'Sort', name: string): MethodError {
  return new MethodError(`unsupported${what}`, `Folders can't be searched or sorted by ${name}.`)
}

async function setFolders(args: JsonObject, call: Call): Promise<JsonObject> {
  const { folders } = call.account
  // Reads the folders again instead of sharing a recent listing, as `ifInState` must be compared
  // with what the provider has now.
  const { folderState: oldState } = await folders.current()
  // Changes to folders don't depend on the number of their messages.
  if (typeof args.ifInState === 'string' && args.ifInState.split(' ')[0] !== oldState)
    throw new MethodError('stateMismatch', 'The folders have changed.')
  const create = objectOf(args.create)
  const update = objectOf(args.update)
  const destroy = Array.isArray(args.destroy) ? args.destroy.map(String) : []
  // The three steps run one after the other, so an update already sees the folders created before
  // it. An entry that is refused is collected in `failed` with its error and appears under
  // `notCreated`, `notUpdated` or `notDestroyed`.
  const created = await runEach(Object.keys(create), call, (key) => createFolder(create[key], call))
  const updated = await runEach(Object.keys(update), call, (id) => updateFolder(id, update[id], call))
  const destroyed = await runEach(destroy, call, (id) => destroyFolder(id, args.onDestroyRemoveEmails === true, call))
  return {
    oldState,
    newState: await readNewState(call),
    created: Object.fromEntries(created.done),
    updated: Object.fromEntries(updated.done),
    destroyed: [...destroyed.done.keys()],
    notCreated: Object.fromEntries(created.failed),
    notUpdated: Object.fromEntries(updated.failed),
    notDestroyed: Object.fromEntries(destroyed.failed),
  }
}

/**
 * Returns the new state. If the provider fails after a change, the state is unknown, but the change is still reported.
 */
async function readNewState({ account, hasChanged }: Call): Promise<string> {
  try {
    return (await account.folders.recent()).folderState
  } catch (error) {
    // An error here would hide that the change was made, and the client might repeat it.
    if (providerFailure(error) && hasChanged()) return 'unknown'
    throw error
  }
}

async function createFolder(folder: unknown, call: Call): Promise<JsonObject> {
  const { name, parentId, role = null }: JsonObject = objectOf(folder)
  const listing = await call.account.folders.recent()
  // Only a request with a role looks for an existing folder, and its name doesn't matter then.
  // Without a role, a name that is taken is an error.
  const existing = role === null ? undefined : listing.folders.values().find((folder) => folder.role === role)
  // If two computers create the archive at the same time, both get the same folder.
  if (existing) return newFolder(existing.path, listing)
  const path = targetPath(call.account.folders, listing, { name, parentId })
  // The provider assigns roles, or they follow from the name.
  if (role !== null && role !== futureRole(path, listing))
    throw invalidProperties('The provider assigns the roles.', 'role')
  const create = (mailbox: MailboxConnection) =>
    mailbox.createFolder(path).catch((error: unknown) => {
      // Somebody else may have created the folder since the listing was read. That is as good as
      // creating it, but only if a role was asked for.
      if (role !== null && error instanceof BridgeError && error.kind === 'exists') return path
      throw error
    })
  // The id is made from the path that the connection returns, which need not be the one that was
  // requested.
  return newFolder(await writeToProvider(call, create, (kind) => toSetError(kind, name)), listing)
}

function newFolder(path: string, listing: Listing): JsonObject {
  return {
    id: mailboxId(path),
    sortOrder: sortOrder(futureRole(path, listing)),
    totalEmails: 0,
    unreadEmails: 0,
    totalThreads: 0,
    unreadThreads: 0,
    isSubscribed: true,
  }
}

/** Returns the role that a new folder will have at this path. */
function futureRole(path: string, { folders, delimiter }: Listing): Role | null {
  // Folders that can't be opened are left out. The new one is added without flags, so its role can
  // come only from its path and from how roles are shared out among the others.
  const selectable = [...folders.values()].filter(({ status }) => status)
  return assignRoles([...selectable, { path, delimiter, flags: new Set() }]).get(path) ?? null
}

const CHANGEABLE = ['name', 'parentId', 'isSubscribed', 'sortOrder']

async function updateFolder(id: string, patch: unknown, call: Call): Promise<null> {
  const { folders, movedMessages, id: accountId } = call.account
  const listing = await folders.recent()
  const folder = requireFolder(folders.find(listing, id))
  // An empty string marks a patch that is not an object. For an object this is the first property
  // that can't be changed, or undefined if all can.
  const unknown = isObject(patch) ? Object.keys(patch).find((key) => !CHANGEABLE.includes(key)) : ''
  if (!isObject(patch) || unknown !== undefined)
    throw invalidProperties('This property cannot be changed.', unknown ?? '')
  // Subscriptions and order are left to other mail programs.
  if (!('name' in patch || 'parentId' in patch)) return null
  if (!rights(folder).mayRename) throw new SetError('forbidden', 'This folder cannot be renamed or moved.')
  // What the patch leaves out keeps its value, so a move needs no name and a rename no parent. The
  // defaults replace only undefined: a `parentId` of null moves the folder to the top level.
  const { name = folder.name, parentId = listing.folders.get(folder.parentPath)?.id } = patch
  const path = targetPath(folders, listing, { name, parentId }, folder)
  if (path === folder.path) return null
  const rename = (mailbox: MailboxConnection) => mailbox.renameFolder(folder.path, path)
  // A name that stays the same is not passed on, as it can't be the reason for a refusal.
  await writeToProvider(call, rename, (kind) => toSetError(kind, name === folder.name ? undefined : name))
  // Recorded only after the provider has accepted the change. The listing still has the old paths,
  // which are needed for the subfolders, too: if `Projects` becomes `aside`, `Projects/Garden` is
  // recorded as `aside/Garden`.
  folders.noteRename(folder.path, path, folder.delimiter)
  for (const { path: old, status } of [...listing.folders.values()].filter((each) => isWithin(each, folder)))
    movedMessages.recordRename(accountId, status?.uidValidity, old, path + old.slice(folder.path.length))
  return null
}

async function destroyFolder(id: string, removesMail: boolean, call: Call): Promise<void> {
  const listing = await call.account.folders.recent()
  const folder = requireFolder(call.account.folders.find(listing, id))
  if (!rights(folder).mayDelete) throw new SetError('forbidden', 'This folder cannot be deleted.')
  if (listing.folders.values().some(({ parentPath }) => parentPath === folder.path))
    throw new SetError('mailboxHasChild', 'This folder has subfolders.')
  // The last check, as it is the only one that has to ask the provider. It is skipped if the mail
  // may be deleted as well.
  if (!removesMail && !(await isEmpty(folder, call))) throw new SetError('mailboxHasEmail', 'This folder is not empty.')
  await writeToProvider(call, (mailbox) => mailbox.deleteFolder(folder.path), toSetError)
}

/** Opens the folder, as its STATUS may be outdated and the messages would be deleted with it. */
async function isEmpty({ path, status, flags }: ListedFolder, { mailbox }: Call): Promise<boolean> {
  const isContainer = Array.from(flags, (flag) => flag.toLowerCase()).includes('\\noselect')
  // Without a status the messages can't be counted. Such a folder counts as empty only if its
  // flags say that it can't hold any, and otherwise it is kept.
  return status ? (await mailbox.select(path)).exists === 0 : isContainer
}

interface Placement {
  name: unknown
  parentId: unknown
}

/** Returns the path for a folder with this name and parent. `moved` is the folder that is to be renamed. */
function targetPath(folders: Folders, listing: Listing, { name, parentId }: Placement, moved?: ListedFolder): string {
  // The length limit alone would let a name of spaces pass, so that is checked separately.
  if (!isNonEmptyLine(name, MAX_NAME_LENGTH) || name.trim() === '')
    throw invalidProperties('A folder needs a name.', 'name')
  const parent = (parentId ?? null) === null ? undefined : folders.find(listing, parentId)
  // Refuses an unknown parent, one that allows no subfolders, and the moved folder itself or
  // anything inside it, which would cut the branch off from the tree.
  if ((parentId ?? null) !== null && !(parent && rights(parent).mayCreateChild && !isWithin(parent, moved)))
    throw invalidProperties('A folder cannot be created there.', 'parentId')
  const delimiter = parent?.delimiter ?? listing.delimiter
  if (name.includes(delimiter)) throw invalidProperties('The name contains the folder separator.', 'name')
  // At the top level the listing's prefix takes the place of a parent, and it is added without a
  // delimiter.
  const path = (parent ? parent.path + delimiter : listing.prefix) + name
  if (!isSupportedPath(path)) throw invalidProperties('The name is too long.', 'name')
  // Paths that differ only in case count as the same. The moved folder is exempt, so `Projects`
  // can still become `projects`.
  const existing = listing.folders.values().find((folder) => folder.path.toLowerCase() === path.toLowerCase())
  if (existing && existing !== moved) throw invalidProperties('A folder with this name already exists.', 'name')
  return path
}

function isWithin({ path }: ListedFolder, folder: ListedFolder | undefined): boolean {
  // The delimiter is added on both sides so that only whole names match: `Projects2/` does not
  // start with `Projects/`. A folder is within itself by this rule, which both callers rely on.
  return folder !== undefined && `${path}${folder.delimiter}`.startsWith(folder.path + folder.delimiter)
}

function requireFolder(folder: ListedFolder | undefined): ListedFolder {
  if (!folder) throw new SetError('notFound', 'This folder does not exist.')
  return folder
}

/** Returns the error for a refusal of the provider. `name` is the new name of the folder, if it gets one. */
function toSetError(kind: FailureKind, name?: unknown): SetError {
  // Courier separates folders with dots, but also refuses "2026/27". Cyrus refuses the others.
  if (kind === 'rejected' && /[/.%"\\^]/.test(String(name)))
    return invalidProperties('The provider refuses this name.', 'name')
  if (kind === 'exists') return invalidProperties('A folder with this name already exists.', 'name')
  // Reached for every other kind, and for a rejected name without any of the characters above;
  // only a missing folder gets an error type of its own.
  return new SetError(kind === 'missing' ? 'notFound' : 'forbidden', 'The provider rejected this change.')
}
