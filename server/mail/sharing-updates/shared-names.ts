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

const LONGEST_NAME = 4096
/** Milliseconds: names are worth a short wait, not a long one. */
const LONGEST_LOOKUP = 2000
const LONGEST_LOOKUPS = 5000
const KEPT = 30 * 60_000
const MOST_KEPT = 500

/** The objects whose names can be asked for, and in which accounts. */
const KINDS = {
  Mailbox: { using: MAIL, accounts: 'accounts' },
  Calendar: { using: CALENDARS, accounts: 'calendarAccounts' },
  AddressBook: { using: CONTACTS, accounts: 'contactAccounts' },
  FileNode: { using: FILES, accounts: 'fileAccounts' },
} as const

type Kind = keyof typeof KINDS
type SharedObject = Pick<ShareNotice, 'objectType' | 'objectAccountId' | 'objectId'>

/** Outlives a request, so that an update about access that was withdrawn can still name what it was about. */
const memories = perSignIn(() => new ExpiringCache<string>({ lifetimeMs: KEPT, maxSize: MOST_KEPT }))

type NamedNotice = Omit<NamedShareNotice, 'others'>

/**
 * Gives each notice a name to show: its own, else the one that the object has now or had a while ago. `directory` looks
 * people up.
 */
export async function withNames(
  connection: JmapConnection,
  directory: ReadCall,
  notices: ShareNotice[],
): Promise<NamedNotice[]> {
  const memory = memories(connection.session)
  const [current, owners] = await Promise.all([
    currentNames(connection, notices),
    formerOwners(connection, directory, notices),
  ])
  for (const [key, name] of current) memory.set(key, name)

  return notices.map((notice) => {
    const key = keyOf(notice)
    const accountName = accountNameOf(connection.session, notice) ?? owners.get(notice.objectAccountId)
    const named = (name: string, nameSource: NamedShareNotice['nameSource']) => ({
      ...notice,
      accountName,
      displayName: notice.objectType === 'FileNode' ? decodeFileName(name) : name,
      nameSource,
    })
    if (notice.name.trim()) return named(notice.name, 'notification')
    const name = current.get(key)
    if (name !== undefined) return named(name, 'current')
    const known = memory.get(key)
    return known ? named(known, 'previous') : named(referenceTo(notice), 'unavailable')
  })
}

/** Asks for what has no name in its notice, for each kind and account at once, as long as there is time. */
async function currentNames(connection: JmapConnection, notices: ShareNotice[]): Promise<Map<string, string>> {
  const nameless = notices.filter((notice) => !notice.name.trim() && isReachable(connection.session, notice))
  const groups = Map.groupBy(nameless, ({ objectType, objectAccountId }) =>
    JSON.stringify([objectType, objectAccountId]),
  )
  const names = new Map<string, string>()
  const end = performance.now() + LONGEST_LOOKUPS
  for (const group of groups.values()) {
    const left = end - performance.now()
    if (left <= 0) break
    for (const [key, name] of await lookUp(connection, group, Math.min(LONGEST_LOOKUP, left))) names.set(key, name)
  }
  return names
}

/** The names of objects of one kind in one account, by their keys. */
async function lookUp(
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
    using: [KINDS[objectType as Kind].using],
    callId: 'names',
    timeout: Math.max(1, Math.floor(timeout)),
  }
  const outcome = await callMethod(connection, call).catch(unlessSignedOut)
  const list = outcome?.kind === 'response' ? outcome.args.list : undefined
  if (!Array.isArray(list) || list.length > ids.length) return []
  const found = list.filter(isObject)
  if (new Set(found.map(({ id }) => id)).size < found.length) return []
  return found.flatMap(({ id, name }): [string, string][] => {
    const isName = typeof name === 'string' && name.trim() !== '' && name.length <= LONGEST_NAME
    return isName && ids.includes(id as string)
      ? [[keyOf({ objectType, objectAccountId, objectId: id as string }), name]]
      : []
  })
}

/** What is shared no longer can often not be read: the notice is worth showing all the same. */
function unlessSignedOut(error: unknown): undefined {
  if (error instanceof Failure && error.status === 401) throw error
}

/** Names the accounts that the session no longer has, since all access to them was withdrawn. */
async function formerOwners(
  connection: JmapConnection,
  directory: ReadCall,
  notices: ShareNotice[],
): Promise<Map<string, string>> {
  const ask = async (id: string): Promise<[string, string][]> => {
    const query = directory('Principal/query', { filter: { accountIds: [id] }, limit: 1 })
    const answer = await directory('Principal/get', { ids: resultReference(query, '/ids') }).catch(unlessSignedOut)
    const [owner] = Array.isArray(answer?.list) ? answer.list : []
    return isObject(owner) && isNonEmptyString(owner.name, LONGEST_NAME) ? [[id, owner.name]] : []
  }
  const nameless = notices.filter(
    (notice) => !notice.changedBy.name && accountNameOf(connection.session, notice) === undefined,
  )
  const ids = new Set(nameless.map(({ objectAccountId }) => objectAccountId))
  return new Map((await Promise.all([...ids].map(ask))).flat())
}

function accountNameOf(session: JmapDiscovery, { objectType, objectAccountId }: SharedObject): string | undefined {
  const accounts = isKind(objectType) ? session[KINDS[objectType].accounts] : []
  return accounts.find(({ id }) => id === objectAccountId)?.name
}

function isReachable(session: JmapDiscovery, { objectType, objectAccountId }: SharedObject): boolean {
  if (!isKind(objectType)) return false
  const { using, accounts } = KINDS[objectType]
  return session.capabilities.includes(using) && session[accounts].some(({ id }) => id === objectAccountId)
}

function isKind(type: string): type is Kind {
  return Object.hasOwn(KINDS, type)
}

function referenceTo({ objectType, objectId }: SharedObject): string {
  return `${isKind(objectType) ? SHARED_OBJECT_LABELS[objectType] : objectType} (${objectId})`
}

function keyOf({ objectType, objectAccountId, objectId }: SharedObject): string {
  return JSON.stringify([objectType, objectAccountId, objectId])
}
