import type {
  DismissedShareNotice,
  ShareChanger,
  ShareNotice,
  ShareNoticeDismissal,
  ShareNoticePage,
} from '../../../shared/accounts/share-notices.ts'
import type { ShareRights } from '../../../shared/accounts/sharing.ts'
import { isNonEmptyLine, isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { type Check, exactRecord, isBoolean, listOf, nullable, record } from '../../../shared/lib/record.ts'
import { grantedRights } from '../../jmap/access-lists.ts'
import { resultReference } from '../../jmap/batched-reads.ts'
import { PRINCIPALS } from '../../jmap/capabilities.ts'
import type { JmapConnection } from '../../jmap/connection.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { guardedWrite } from '../../jmap/guarded-write.ts'
import { batches } from '../../jmap/ids.ts'
import { maxObjectsPerCall } from '../../jmap/limits.ts'
import { type ReadCall, type ReadRules, readCall } from '../../jmap/read-call.ts'
import { orderByIds, outcomeOf } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision, revisionOf } from '../../lib/revision.ts'
import { withNames } from './shared-names.ts'

const PAGE = 25
/** In the middle of what belongs together. */
const LONG_PAGE = 500
const MOST_TOGETHER = 5000
/** Milliseconds. */
const ONE_GO = 60_000
const LAST_POSITION = 1_000_000
/** The main mail server names this account of its own in place of whoever shares a mail folder. */
const STAND_IN = 'Recovery admin account'
const NOBODY: ShareChanger = { name: '', email: null, principalId: null }
const LONGEST_ID = 1024
const LONGEST_NAME = 4096
const MOST_RIGHTS = 100

const CHANGED = [409, 'SHARE_NOTICES_CHANGED', 'Sharing updates changed. Refresh before continuing.'] as const
const CLOSED = [
  403,
  'SHARE_NOTICES_UNAVAILABLE',
  'This connection does not allow viewing or dismissing sharing updates.',
] as const
const INVALID = [
  502,
  'SHARE_NOTICES_INVALID',
  'The server returned invalid sharing updates. Refresh to try again.',
] as const

const readRules: ReadRules = {
  methods: {
    'ShareNotification/query': [PRINCIPALS],
    'ShareNotification/get': [PRINCIPALS],
    'Principal/query': [PRINCIPALS],
    'Principal/get': [PRINCIPALS],
  },
  readOnly: INVALID,
  errors: {
    stateMismatch: CHANGED,
    forbidden: CLOSED,
    accountReadOnly: CLOSED,
    accountNotFound: CLOSED,
    unknownMethod: CLOSED,
  },
  failed: INVALID,
}

interface Found {
  state: string
  items: ShareNotice[]
  missing: string[]
}

interface ReadPage {
  notices: ShareNotice[]
  queryState: string
  hasMore: boolean
}

/** What the mail server tells a user about things that others share with them. */
export class ShareNotifications {
  readonly #connection: JmapConnection
  readonly #account: JmapDiscovery['principalAccounts'][number]
  readonly #call: ReadCall

  constructor(connection: JmapConnection, accountId: unknown) {
    const { capabilities, principalAccounts } = connection.session
    if (!capabilities.includes(PRINCIPALS))
      throw new Failure(403, 'SHARE_NOTICES_UNAVAILABLE', 'This server does not provide sharing updates.')
    const account = principalAccounts.find(({ id }) => id === accountId)
    if (!account) throw invalidRequest()
    this.#connection = connection
    this.#account = account
    this.#call = readCall(connection, account.id, readRules)
  }

  async status(): Promise<{ available: boolean; newest?: string }> {
    const { ids, position } = await this.#call('ShareNotification/query', { position: 0, limit: 1 })
    if (position !== 0 || !isIdList(ids, 1)) throw invalidNotices()
    const [newest] = ids
    return { available: newest !== undefined, newest }
  }

  async list(position: number, queryState: string | undefined): Promise<ShareNoticePage> {
    const isState = queryState === undefined ? position === 0 : isId(queryState)
    if (!isWholeNumber(position, 0, LAST_POSITION) || !isState) throw invalidRequest()
    const page = await this.#read(position, PAGE, queryState)
    const { notices } = page
    let { hasMore } = page
    // A page ends where something else was shared.
    const last = together(notices).at(-1)?.[0]
    while (hasMore && notices.length < MOST_TOGETHER && last && isTogether(last, notices.at(-1)!)) {
      const next = await this.#read(position + notices.length, LONG_PAGE, page.queryState)
      notices.push(...next.notices)
      hasMore = next.hasMore
    }
    const groups = together(notices)
    const shown = groups.slice(0, last ? groups.findIndex(([newest]) => newest === last) + 1 : 0)
    const end = position + shown.flat().length
    // The folder itself was shared first.
    const items = await withNames(
      this.#connection,
      this.#call,
      shown.map((group) => group.at(-1)!),
    )
    return {
      items: items.map((item, index) => ({ ...item, others: shown[index]!.slice(0, -1).map(({ id }) => id) })),
      queryState: page.queryState,
      nextPosition: hasMore || end < position + notices.length ? end : null,
      canDismiss: !this.#account.readOnly,
    }
  }

  async #read(position: number, most: number, queryState: string | undefined): Promise<ReadPage> {
    const limit = Math.min(this.#connection.session.batchSize, most)
    const sort = [{ property: 'created', isAscending: false }]
    const query = this.#call('ShareNotification/query', { sort, position, limit })
    const read = this.#call('ShareNotification/get', { ids: resultReference(query, '/ids') })
    const page = await query
    const { ids } = page
    if (!isIdList(ids, limit) || !isId(page.queryState)) throw invalidNotices()
    // Behind the last one some servers answer as if they had been asked from the start.
    const isPast = ids.length === 0 && page.position === 0
    if (page.position !== position && !isPast) throw invalidNotices()
    if (queryState !== undefined && queryState !== page.queryState) throw changed()

    // Asked for none, some servers give all.
    const { items, missing } = ids.length > 0 ? this.#found(await read, ids) : { items: [], missing: [] }
    if (missing.length > 0) throw changed()
    return { notices: orderByIds(ids, items), queryState: page.queryState, hasMore: ids.length === limit }
  }

  async dismiss(action: unknown): Promise<DismissedShareNotice> {
    if (this.#account.readOnly) throw new Failure(403, 'SHARE_NOTICES_READ_ONLY', 'This sharing account is read-only.')
    if (!isDismissal(action)) throw invalidRequest()
    const { id, revision, others } = action
    const { state, items } = await this.#get(id)
    if (!items[0]) return { id, dismissed: true, unchanged: true }
    if (items[0].revision !== revision) throw changed()
    // The one that is shown goes last: while it is there, the rest can be tried again.
    await this.#destroy([...others, id], state)

    const isGone = await this.#get(id).then(
      ({ missing }) => missing.length > 0,
      (error: unknown) => {
        if (error instanceof Failure && error.status === 401) throw error
        return false
      },
    )
    if (!isGone) throw uncertain()
    return { id, dismissed: true }
  }

  async #destroy(ids: string[], before: string): Promise<void> {
    let state: unknown = before
    for (const batch of batches(ids, maxObjectsPerCall(this.#connection))) {
      const answer = await guardedWrite(
        this.#connection,
        {
          method: 'ShareNotification/set',
          accountId: this.#account.id,
          args: { ifInState: state, destroy: batch },
          using: [PRINCIPALS],
          callId: 'notices',
        },
        {
          changed,
          noResponse: uncertain,
          methodError: (type) => (readRules.errors[type] === CLOSED ? new Failure(...CLOSED) : undefined),
        },
      )
      for (const id of batch) checkDestroyed(answer, id)
      state = answer.newState ?? state
    }
  }

  async #get(id: string): Promise<Found> {
    return this.#found(await this.#call('ShareNotification/get', { ids: [id] }), [id])
  }

  /** The notices of an answer that accounts for each of the ids once. */
  #found({ state, list, notFound }: JsonObject, ids: string[]): Found {
    if (!isId(state) || !Array.isArray(list) || !Array.isArray(notFound)) throw invalidNotices()
    const items = list.map((notice) => this.#notice(notice))
    const told = new Set([...items.map(({ id }) => id), ...notFound])
    if (list.length + notFound.length !== ids.length || !ids.every((id) => told.has(id))) throw invalidNotices()
    return { state, items, missing: notFound }
  }

  #notice(value: unknown): ShareNotice {
    if (!isNotice(value)) throw invalidNotices()
    const { id, created, name, objectType, objectAccountId, objectId, oldRights, newRights } = value
    const { name: changer, email, principalId } = value.changedBy
    const changedBy = changer === STAND_IN ? NOBODY : { name: changer, email, principalId }
    const shown = { id, created, name, objectType, objectAccountId, objectId, changedBy, oldRights, newRights }
    const revision = revisionOf([
      this.#account.id,
      id,
      created,
      name,
      objectType,
      objectAccountId,
      objectId,
      ...Object.values(changedBy),
      pairs(oldRights),
      pairs(newRights),
    ])
    return { ...shown, revision }
  }
}

function checkDestroyed(answer: JsonObject, id: string): void {
  const refusal = outcomeOf(answer, 'notDestroyed', id)?.value
  // Somebody else was faster.
  if (isObject(refusal) && refusal.type === 'notFound') return
  if (refusal !== undefined)
    throw new Failure(
      403,
      'SHARE_NOTICE_REJECTED',
      'The server did not allow dismissing this update. Refresh to check your access.',
    )
  if (!Array.isArray(answer.destroyed) || !answer.destroyed.includes(id)) throw uncertain()
}

/** Notices, the newest first, by what they tell of. */
function together(notices: ShareNotice[]): ShareNotice[][] {
  const groups: ShareNotice[][] = []
  for (const notice of notices) {
    const group = groups.at(-1)
    if (group && isTogether(group[0]!, notice)) group.push(notice)
    else groups.push([notice])
  }
  return groups
}

/** Whether somebody shared two files or folders in one go. */
function isTogether(newer: ShareNotice, older: ShareNotice): boolean {
  const whatOf = ({ objectType, objectAccountId, changedBy, newRights }: ShareNotice) =>
    JSON.stringify([objectType, objectAccountId, changedBy, grantedRights(newRights).length > 0])
  const isSoon = Date.parse(newer.created) - Date.parse(older.created) < ONE_GO
  return newer.objectType === 'FileNode' && isSoon && whatOf(newer) === whatOf(older)
}

const isId: Check<string> = (value) => isNonEmptyLine(value, LONGEST_ID)
const isName = textUpTo(LONGEST_NAME)

const isRights: Check<ShareRights> = (value): value is ShareRights =>
  isObject(value) &&
  Object.keys(value).length <= MOST_RIGHTS &&
  Object.entries(value).every(([right, granted]) => isId(right) && isBoolean(granted))

const isNotice = record<Omit<ShareNotice, 'revision'>>({
  id: isId,
  created: isTime,
  name: isName,
  objectType: isId,
  objectAccountId: isId,
  objectId: isId,
  changedBy: record<ShareChanger>({ name: isName, email: nullable(textUpTo(1024)), principalId: nullable(isId) }),
  oldRights: nullable(isRights),
  newRights: nullable(isRights),
})
const isDismissal = exactRecord<ShareNoticeDismissal>({
  id: isId,
  revision: isRevision,
  others: listOf(isId, MOST_TOGETHER),
})

function isTime(value: unknown): value is string {
  return typeof value === 'string' && /^\d{4}-\d\d-\d\dT.*Z$/.test(value) && !Number.isNaN(Date.parse(value))
}

function textUpTo(longest: number): Check<string> {
  return (value): value is string => typeof value === 'string' && value.length <= longest
}

function isIdList(value: unknown, most: number): value is string[] {
  return Array.isArray(value) && value.length <= most && value.every(isId) && new Set(value).size === value.length
}

function pairs(rights: ShareRights | null): [string, boolean][] | null {
  return rights && Object.entries(rights).sort(([one], [other]) => (one < other ? -1 : 1))
}

function changed(): Failure {
  return new Failure(...CHANGED)
}

function invalidNotices(): Failure {
  return new Failure(...INVALID)
}

function invalidRequest(): Failure {
  return new Failure(400, 'INVALID_SHARE_NOTICE', 'Choose a sharing update from this account.')
}

function uncertain(): Failure {
  return new Failure(
    409,
    'SHARE_NOTICE_UNCERTAIN',
    'Dismissal could not be confirmed. Retry to check whether this update was already dismissed.',
  )
}
