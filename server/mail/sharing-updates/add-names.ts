import {
  type NamedShareNotice,
  SHARED_OBJECT_LABELS,
  type ShareNotice,
} from '../../../shared/accounts/share-notices.ts'
import { isNonEmptyString, isObject } from '../../../shared/lib/json.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { CALENDARS, CONTACTS, FILES, MAIL } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { decodeFileName } from '../../jmap/file-names.ts'
import { callMethod } from '../../jmap/method-call.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import type { ReadCall } from '../../jmap/read-call.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'

const MAX_NAME_LENGTH = 4096
/** Names aren't important enough for a long delay. */
const REQUEST_TIMEOUT_MS = 2000
const TOTAL_TIMEOUT_MS = 5000
const CACHE_LIFETIME_MS = 30 * 60_000
const MAX_CACHED_NAMES = 500

/** The types of objects whose names can be read, and the accounts that contain them. */
const OBJECT_TYPES = {
  Mailbox: { using: MAIL, accounts: 'accounts' },
  Calendar: { using: CALENDARS, accounts: 'calendarAccounts' },
  AddressBook: { using: CONTACTS, accounts: 'contactAccounts' },
  FileNode: { using: FILES, accounts: 'fileAccounts' },
} as const

type ObjectType = keyof typeof OBJECT_TYPES
type SharedObject = Pick<ShareNotice, 'objectType' | 'objectAccountId' | 'objectId'>

/** Names that were read earlier. After the user has lost access to an object, its name can no longer be read. */
const nameCache = perSignIn(
  () => new ExpiringCache<string>({ lifetimeMs: CACHE_LIFETIME_MS, maxSize: MAX_CACHED_NAMES }),
)

type NamedNotice = Omit<NamedShareNotice, 'others'>

/**
 * Adds a name to each notice: its own, or the current or last known one of the object. `directory` reads principals.
 */
export async function addNames(
  connection: JmapConnection,
  directory: ReadCall,
  notices: ShareNotice[],
): Promise<NamedNotice[]> {
  const cachedNames = nameCache(connection.session)
  const [currentNames, accountNames] = await Promise.all([
    readCurrentNames(connection, notices),
    readFormerAccountNames(connection, directory, notices),
  ])
  for (const [key, name] of currentNames) cachedNames.set(key, name)

  return notices.map((notice) => {
    const key = keyOf(notice)
    const accountName = accountNameOf(connection.session, notice) ?? accountNames.get(notice.objectAccountId)
    const withName = (name: string, nameSource: NamedShareNotice['nameSource']) => ({
      ...notice,
      accountName,
      displayName: notice.objectType === 'FileNode' ? decodeFileName(name) : name,
      nameSource,
    })
    if (notice.name.trim()) return withName(notice.name, 'notification')
    const name = currentNames.get(key)
    if (name !== undefined) return withName(name, 'current')
    const cachedName = cachedNames.get(key)
    return cachedName ? withName(cachedName, 'previous') : withName(fallbackName(notice), 'unavailable')
  })
}

/**
 * Reads the names that are missing in the notices, with one request for each type and account, until the time is up.
 */
async function readCurrentNames(connection: JmapConnection, notices: ShareNotice[]): Promise<Map<string, string>> {
  const nameless = notices.filter((notice) => !notice.name.trim() && canReadName(connection.session, notice))
  const groups = Map.groupBy(nameless, ({ objectType, objectAccountId }) =>
    JSON.stringify([objectType, objectAccountId]),
  )
  const names = new Map<string, string>()
  const end = performance.now() + TOTAL_TIMEOUT_MS
  for (const group of groups.values()) {
    const remainingMs = end - performance.now()
    if (remainingMs <= 0) break
    for (const [key, name] of await readNames(connection, group, Math.min(REQUEST_TIMEOUT_MS, remainingMs)))
      names.set(key, name)
  }
  return names
}

/** Returns the names of objects of the same type and account, by their keys. */
async function readNames(
  connection: JmapConnection,
  notices: ShareNotice[],
  timeout: number,
): Promise<[string, string][]> {
  const { objectType, objectAccountId } = notices[0]!
  const ids = [...new Set(notices.map(({ objectId }) => objectId))]
  const call = {
    method: `${objectType}/get`,
    accountId: objectAccountId,
    args: { ids, properties: ['id', 'name'] },
    using: [OBJECT_TYPES[objectType as ObjectType].using],
    callId: 'names',
    timeout: Math.max(1, Math.floor(timeout)),
  }
  const outcome = await callMethod(connection, call).catch(ignoreError)
  const list = outcome?.kind === 'response' ? outcome.args.list : undefined
  if (!Array.isArray(list) || list.length > ids.length) return []
  const objects = list.filter(isObject)
  if (new Set(objects.map(({ id }) => id)).size < objects.length) return []
  return objects.flatMap(({ id, name }): [string, string][] => {
    const isName = typeof name === 'string' && name.trim() !== '' && name.length <= MAX_NAME_LENGTH
    return isName && ids.includes(id as string)
      ? [[keyOf({ objectType, objectAccountId, objectId: id as string }), name]]
      : []
  })
}

/**
 * Ignores errors except an expired sign-in. Objects that are no longer shared often can't be read, but their notices
 * are shown anyway.
 */
function ignoreError(error: unknown): undefined {
  if (error instanceof Failure && error.status === 401) throw error
}

/** Returns the names of accounts that are missing in the session, since the user has lost all access to them. */
async function readFormerAccountNames(
  connection: JmapConnection,
  directory: ReadCall,
  notices: ShareNotice[],
): Promise<Map<string, string>> {
  const readName = async (id: string): Promise<[string, string][]> => {
    const query = directory('Principal/query', { filter: { accountIds: [id] }, limit: 1 })
    const response = await directory('Principal/get', { ids: resultReference(query, '/ids') }).catch(ignoreError)
    const [owner] = Array.isArray(response?.list) ? response.list : []
    return isObject(owner) && isNonEmptyString(owner.name, MAX_NAME_LENGTH) ? [[id, owner.name]] : []
  }
  const nameless = notices.filter(
    (notice) => !notice.changedBy.name && accountNameOf(connection.session, notice) === undefined,
  )
  const ids = new Set(nameless.map(({ objectAccountId }) => objectAccountId))
  return new Map((await Promise.all([...ids].map(readName))).flat())
}

function accountNameOf(session: JmapDiscovery, { objectType, objectAccountId }: SharedObject): string | undefined {
  const accounts = isObjectType(objectType) ? session[OBJECT_TYPES[objectType].accounts] : []
  return accounts.find(({ id }) => id === objectAccountId)?.name
}

function canReadName(session: JmapDiscovery, { objectType, objectAccountId }: SharedObject): boolean {
  if (!isObjectType(objectType)) return false
  const { using, accounts } = OBJECT_TYPES[objectType]
  return session.capabilities.includes(using) && session[accounts].some(({ id }) => id === objectAccountId)
}

function isObjectType(type: string): type is ObjectType {
  return Object.hasOwn(OBJECT_TYPES, type)
}

function fallbackName({ objectType, objectId }: SharedObject): string {
  return `${isObjectType(objectType) ? SHARED_OBJECT_LABELS[objectType] : objectType} (${objectId})`
}

function keyOf({ objectType, objectAccountId, objectId }: SharedObject): string {
  return JSON.stringify([objectType, objectAccountId, objectId])
}
