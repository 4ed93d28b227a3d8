/*
 * Lists, groups and dismisses the sharing notices of one account over JMAP. A listing queries ids
 * newest first, fetches and checks the notices, merges those about files shared together, drops
 * the user's own, and lets `addNames` find a display name for each group. Positions count ids on
 * the mail server, and the query state ties later pages to the first, so a change in between ends
 * in a conflict. A dismissal compares the notice's revision, deletes the rest of its group before
 * the notice itself, then reads it again to confirm.
 */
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
import { addNames } from './add-names.ts'

/**
 * An upper limit: `#read` lowers it to the batch size of the session if that is smaller.
 */
const PAGE_SIZE = 25
/** For the rest of a group that doesn't fit on a page. */
const GROUP_PAGE_SIZE = 500
const MAX_GROUP_SIZE = 5000
/** Notices within this time of the newest one can belong to the same group. */
const MAX_GROUP_INTERVAL_MS = 60_000
const MAX_POSITION = 1_000_000
/** For mail folders, Stalwart returns the name of this internal account instead of the person who shared them. */
const INTERNAL_ACCOUNT_NAME = 'Recovery admin account'
/**
 * The empty name also makes `addNames` look up the owner of an account that is missing from the
 * session.
 */
const UNKNOWN_PERSON: ShareChanger = { name: '', email: null, principalId: null }
const MAX_ID_LENGTH = 1024
const MAX_NAME_LENGTH = 4096
const MAX_RIGHTS = 100

const CHANGED = [409, 'SHARE_NOTICES_CHANGED', 'Sharing updates changed. Refresh before continuing.'] as const
const UNAVAILABLE = [
  403,
  'SHARE_NOTICES_UNAVAILABLE',
  'This connection does not allow viewing or dismissing sharing updates.',
] as const
const INVALID = [
  502,
  'SHARE_NOTICES_INVALID',
  'The server returned invalid sharing updates. Refresh to try again.',
] as const

/**
 * Maps JMAP error types to failures. `#destroy` compares these entries with UNAVAILABLE by
 * identity, so they must refer to the constant itself, not to an equal copy.
 */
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
    forbidden: UNAVAILABLE,
    accountReadOnly: UNAVAILABLE,
    accountNotFound: UNAVAILABLE,
    unknownMethod: UNAVAILABLE,
  },
  failed: INVALID,
}

interface NoticeList {
  state: string
  items: ShareNotice[]
  missing: string[]
}

interface ReadPage {
  /** Includes notices that the mail server no longer returns. */
  ids: string[]
  /**
   * Can be shorter than `ids`, so an index in one isn't an index in the other.
   */
  notices: ShareNotice[]
  queryState: string
  hasMore: boolean
}

/** Reads and dismisses the mail server's notifications about objects that others have shared with the user. */
export class ShareNotifications {
  readonly #connection: JmapConnection
  readonly #account: JmapDiscovery['principalAccounts'][number]
  readonly #call: ReadCall

  /**
   * `accountId` comes from the request and can be anything. Only an exact match with an account of
   * the session is accepted.
   */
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

  /**
   * Makes a single read and skips notices about the user's own changes. `newest` is undefined if
   * no others are found.
   */
  async status(): Promise<{ available: boolean; newest?: string }> {
    const { notices } = await this.#read(0, GROUP_PAGE_SIZE, undefined)
    const newest = notices.find((notice) => !this.#isOwn(notice))
    return { available: newest !== undefined, newest: newest?.id }
  }

  async list(position: number, queryState: string | undefined): Promise<ShareNoticePage> {
    // Only the first page can be requested without a state. Any later position needs the state
    // that came with the page before it.
    const isValidState = queryState === undefined ? position === 0 : isId(queryState)
    if (!isWholeNumber(position, 0, MAX_POSITION) || !isValidState) throw invalidRequest()
    const page = await this.#read(position, PAGE_SIZE, queryState)
    const { ids, notices } = page
    let { hasMore } = page
    // Read on until the last group is complete.
    const lastGroupStart = groupNotices(notices).at(-1)?.[0]
    // Goes on only while the last notice read still belongs to the last group. Groups other than
    // those of files never continue, since `isSameGroup` rejects them.
    while (
      hasMore &&
      notices.length < MAX_GROUP_SIZE &&
      lastGroupStart &&
      isSameGroup(lastGroupStart, notices.at(-1)!)
    ) {
      // Passing the state of the first read makes this fail with a conflict if the list has
      // changed, instead of skipping or repeating notices.
      const next = await this.#read(position + ids.length, GROUP_PAGE_SIZE, page.queryState)
      ids.push(...next.ids)
      notices.push(...next.notices)
      hasMore = next.hasMore
    }
    // Grouped again because the last group may have grown. Reading on can also bring in notices of
    // later groups, which are cut off here and left for the next page.
    const groups = groupNotices(notices)
    const visibleGroups = groups.slice(
      0,
      lastGroupStart ? groups.findIndex(([newest]) => newest === lastGroupStart) + 1 : 0,
    )
    const nextNotice = notices[visibleGroups.flat().length]
    // Looks in `ids`, since missing notices take up positions too. With ids a, b, c, d, where b is
    // missing and a and c are shown, the next notice d is at 3, not at 2.
    const end = nextNotice ? ids.indexOf(nextNotice.id) : ids.length
    const nextPosition = hasMore || nextNotice ? position + end : null
    const groupsOfOthers = visibleGroups.filter(([newest]) => !this.#isOwn(newest!))
    // Nothing on this page is worth showing, so the next one is returned instead of an empty page.
    // The position grows each time, and the recursion ends when no next position is left.
    if (groupsOfOthers.length === 0 && nextPosition !== null) return this.list(nextPosition, page.queryState)
    // The oldest notice of a group is about the shared folder itself.
    const items = await addNames(
      this.#connection,
      this.#call,
      groupsOfOthers.map((group) => group.at(-1)!),
    )
    return {
      items: items.map((item, index) => ({ ...item, others: groupsOfOthers[index]!.slice(0, -1).map(({ id }) => id) })),
      queryState: page.queryState,
      nextPosition,
      canDismiss: !this.#account.readOnly,
    }
  }

  /** Stalwart also notifies users of the files that they add to a shared folder, or delete there, themselves. */
  #isOwn({ changedBy: { principalId } }: ShareNotice): boolean {
    // A changer without a principal is never taken for the user, even if the user's own principal
    // is unknown.
    return principalId !== null && principalId === this.#account.currentUserPrincipalId
  }

  async #read(position: number, maxLength: number, queryState: string | undefined): Promise<ReadPage> {
    const limit = Math.min(this.#connection.session.batchSize, maxLength)
    const sort = [{ property: 'created', isAscending: false }]
    const query = this.#call('ShareNotification/query', { sort, position, limit })
    // Requested before the query is awaited, because a JMAP result reference can only point to a
    // call in the same request.
    const noticeRequest = this.#call('ShareNotification/get', { ids: resultReference(query, '/ids') })
    const page = await query
    const { ids } = page
    if (!isIdList(ids, limit) || !isId(page.queryState)) throw invalidNotices()
    // After the end of the list, some servers return position 0.
    const isPastEnd = ids.length === 0 && page.position === 0
    if (page.position !== position && !isPastEnd) throw invalidNotices()
    // The first page has no state to compare. For later pages, another state means that positions
    // may have shifted.
    if (queryState !== undefined && queryState !== page.queryState) throw changed()

    // Some servers return all objects for an empty list of ids.
    const { items, missing } =
      ids.length > 0 ? this.#parseNotices(await noticeRequest, ids) : { items: [], missing: [] }
    // The query has just returned these ids, so a notice that is not found was deleted in between.
    if (missing.length > 0) throw changed()
    // JMAP doesn't promise to return objects in the order of the ids, and grouping needs newest
    // first. A full page only suggests that more follows: after exactly 25 notices, the next read
    // is empty.
    return { ids, notices: orderByIds(ids, items), queryState: page.queryState, hasMore: ids.length === limit }
  }

  /**
   * Can be repeated after a failure: a notice that is already gone counts as dismissed, and one
   * that has changed is never deleted.
   */
  async dismiss(action: unknown): Promise<DismissedShareNotice> {
    if (this.#account.readOnly) throw new Failure(403, 'SHARE_NOTICES_READ_ONLY', 'This sharing account is read-only.')
    if (!isDismissal(action)) throw invalidRequest()
    const { id, revision, others } = action
    const { state, items } = await this.#get(id)
    // The visible notice is deleted last, so there is nothing left to do if it is gone.
    if (!items[0]) return { id, dismissed: true, unchanged: true }
    if (items[0].revision !== revision) throw changed()
    // The visible notice is deleted last, so that the user can try again if something fails.
    await this.#destroy([...others, id], state)

    // Success is reported only if the server now lists the id as not found. A failed read proves
    // nothing and counts as uncertain, except that an expired sign-in is passed on.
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

  async #destroy(ids: string[], initialState: string): Promise<void> {
    // Each batch changes the state on the server. Without taking over `newState`, the second batch
    // would fail because of the first.
    let state: unknown = initialState
    for (const batch of batches(ids, maxObjectsPerCall(this.#connection))) {
      const response = await guardedWrite(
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
          // Only errors about missing access are translated here. For others, undefined leaves the
          // choice to `guardedWrite`.
          methodError: (type) => (readRules.errors[type] === UNAVAILABLE ? new Failure(...UNAVAILABLE) : undefined),
        },
      )
      // Throws at the first id that wasn't deleted, before the next batch is sent.
      for (const id of batch) checkDestroyed(response, id)
      state = response.newState ?? state
    }
  }

  async #get(id: string): Promise<NoticeList> {
    return this.#parseNotices(await this.#call('ShareNotification/get', { ids: [id] }), [id])
  }

  /**
   * Parses the notices in a response. Stalwart leaves out those by people whose account has been deleted, without
   * listing them in `notFound`.
   */
  #parseNotices({ state, list, notFound }: JsonObject, ids: string[]): NoticeList {
    if (!isId(state) || !Array.isArray(list) || !Array.isArray(notFound)) throw invalidNotices()
    const items = list.map((notice) => this.#parseNotice(notice))
    const remainingIds = new Set(ids)
    // `delete` returns false for an id that wasn't requested or was seen before. For ids a and b,
    // a list of only a passes, but a twice fails, and so does a in both `list` and `notFound`.
    const isExpected = [...items.map(({ id }) => id), ...notFound].every((id) => remainingIds.delete(id))
    if (!isExpected) throw invalidNotices()
    return { state, items, missing: notFound }
  }

  #parseNotice(value: unknown): ShareNotice {
    if (!isNotice(value)) throw invalidNotices()
    const { id, created, name, objectType, objectAccountId, objectId, oldRights, newRights } = value
    const { name: changer, email, principalId } = value.changedBy
    const changedBy = changer === INTERNAL_ACCOUNT_NAME ? UNKNOWN_PERSON : { name: changer, email, principalId }
    const notice = { id, created, name, objectType, objectAccountId, objectId, changedBy, oldRights, newRights }
    // Covers everything that is kept of the notice, so any change to it makes an earlier dismissal
    // request outdated. The rights are sorted because the server may return them in another order.
    const revision = revisionOf([
      this.#account.id,
      id,
      created,
      name,
      objectType,
      objectAccountId,
      objectId,
      ...Object.values(changedBy),
      sortedRights(oldRights),
      sortedRights(newRights),
    ])
    return { ...notice, revision }
  }
}

function checkDestroyed(response: JsonObject, id: string): void {
  const error = outcomeOf(response, 'notDestroyed', id)?.value
  // Another device has already dismissed it.
  if (isObject(error) && error.type === 'notFound') return
  // A refusal for any other reason means that the notice still exists.
  if (error !== undefined)
    throw new Failure(
      403,
      'SHARE_NOTICE_REJECTED',
      'The server did not allow dismissing this update. Refresh to check your access.',
    )
  // The id is neither refused nor confirmed, so the outcome is unknown.
  if (!Array.isArray(response.destroyed) || !response.destroyed.includes(id)) throw uncertain()
}

/** Groups notices about files that were shared together. The newest one comes first. */
function groupNotices(notices: ShareNotice[]): ShareNotice[][] {
  const groups: ShareNotice[][] = []
  for (const notice of notices) {
    const group = groups.at(-1)
    // Compares with the newest notice of the group, not with the previous one, so a group can't
    // stretch on. Of notices 0, 40 and 80 seconds old, the third starts a new group.
    if (group && isSameGroup(group[0]!, notice)) group.push(notice)
    else groups.push([notice])
  }
  return groups
}

/** Whether the same person shared two files or folders at about the same time. */
function isSameGroup(newer: ShareNotice, older: ShareNotice): boolean {
  // Whether any right is granted is part of the key, so granting and removing access are never
  // merged, while different granted rights can be.
  const groupKey = ({ objectType, objectAccountId, changedBy, newRights }: ShareNotice) =>
    JSON.stringify([objectType, objectAccountId, changedBy, grantedRights(newRights).length > 0])
  const isRecent = Date.parse(newer.created) - Date.parse(older.created) < MAX_GROUP_INTERVAL_MS
  return newer.objectType === 'FileNode' && isRecent && groupKey(newer) === groupKey(older)
}

const isId: Check<string> = (value) => isNonEmptyLine(value, MAX_ID_LENGTH)
/**
 * Accepts an empty name, unlike `isId`. `addNames` then looks for one elsewhere.
 */
const isName = maxText(MAX_NAME_LENGTH)

const isRights: Check<ShareRights> = (value): value is ShareRights =>
  isObject(value) &&
  Object.keys(value).length <= MAX_RIGHTS &&
  Object.entries(value).every(([right, granted]) => isId(right) && isBoolean(granted))

const isNotice = record<Omit<ShareNotice, 'revision'>>({
  id: isId,
  created: isUtcDate,
  name: isName,
  objectType: isId,
  objectAccountId: isId,
  objectId: isId,
  changedBy: record<ShareChanger>({ name: isName, email: nullable(maxText(1024)), principalId: nullable(isId) }),
  oldRights: nullable(isRights),
  newRights: nullable(isRights),
})
const isDismissal = exactRecord<ShareNoticeDismissal>({
  id: isId,
  revision: isRevision,
  others: listOf(isId, MAX_GROUP_SIZE),
})

function isUtcDate(value: unknown): value is string {
  // The pattern demands UTC and a full year, and the parse rules out impossible values.
  // `isSameGroup` relies on this, as comparisons with NaN would be false.
  return typeof value === 'string' && /^\d{4}-\d\d-\d\dT.*Z$/.test(value) && !Number.isNaN(Date.parse(value))
}

function maxText(maxLength: number): Check<string> {
  return (value): value is string => typeof value === 'string' && value.length <= maxLength
}

function isIdList(value: unknown, maxLength: number): value is string[] {
  // Duplicates are rejected, since positions are found by searching for an id.
  return Array.isArray(value) && value.length <= maxLength && value.every(isId) && new Set(value).size === value.length
}

function sortedRights(rights: ShareRights | null): [string, boolean][] | null {
  // Null stays null, so having no rights object differs from an empty one. Keys of an object are
  // unique, so the comparison needs no case for equal ones.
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

/**
 * Used when a deletion may have happened without proof. Trying again settles it, as `dismiss`
 * reads the notice first.
 */
function uncertain(): Failure {
  return new Failure(
    409,
    'SHARE_NOTICE_UNCERTAIN',
    'Dismissal could not be confirmed. Retry to check whether this update was already dismissed.',
  )
}
