/*
 * Checks the arguments of a method call against tables that map a name to a predicate. Absent
 * arguments and names without an entry pass, so a method has to test for required ones itself. A
 * filter is followed through its nested operators down to the conditions. The first failure found
 * decides the error, and its place among the arguments decides how far that error reaches.
 */
import { MethodError, requestError } from '../../server/jmap-host/errors.ts'
import { isObject, isWholeNumber, type JsonObject } from '../../shared/lib/json.ts'
import { decodeId } from '../store/ids.ts'
import { STATE_PATTERN } from '../store/journal.ts'

type Check = (value: unknown) => boolean

const isText: Check = (value) => typeof value === 'string'
const isBoolean: Check = (value) => typeof value === 'boolean'
const isTextList: Check = (value) => Array.isArray(value) && value.every(isText)
const isCount: Check = (value) => isWholeNumber(value)
const isState: Check = (value) => typeof value === 'string' && STATE_PATTERN.test(value)
const isRecord: Check = isObject
const orNull =
  (check: Check): Check =>
  (value) =>
    value === null || check(value)

/** The checks of arguments. An argument has the same meaning in all methods. */
const argumentChecks: Record<string, Check> = {
  accountId: isText,
  fromAccountId: isText,
  ids: orNull(isTextList),
  emailIds: isTextList,
  blobIds: isTextList,
  properties: orNull(isTextList),
  bodyProperties: orNull(isTextList),
  ifInState: orNull(isState),
  ifFromInState: orNull(isState),
  sinceState: isState,
  sinceQueryState: isState,
  maxChanges: orNull(isCount),
  create: orNull(isRecord),
  update: orNull(isRecord),
  destroy: orNull(isTextList),
  filter: orNull(isRecord),
  sort: orNull((value) => Array.isArray(value) && value.every(isObject)),
  position: Number.isSafeInteger,
  anchor: orNull(isText),
  anchorOffset: Number.isSafeInteger,
  limit: orNull(isCount),
  calculateTotal: isBoolean,
  collapseThreads: isBoolean,
  fetchTextBodyValues: isBoolean,
  fetchHTMLBodyValues: isBoolean,
  fetchAllBodyValues: isBoolean,
  maxBodyValueBytes: isCount,
}

/** A UTC time, or a local time for types that have those. */
const TIME_PATTERN = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?Z?$/
const isTime: Check = (value) => typeof value === 'string' && TIME_PATTERN.test(value)

/**
 * A `#` marks a reference to a created object, so only the marker is tested here. Other texts must
 * decode as ids.
 */
const isIdOrReference: Check = (value) =>
  typeof value === 'string' && (value.startsWith('#') || decodeId(value) !== undefined)
const isIdList: Check = (value) => Array.isArray(value) && value.every(isIdOrReference)

const conditionChecks: Record<string, Check> = {
  ...Object.fromEntries(['before', 'after', 'sentBefore', 'sentAfter'].map((name) => [name, isTime])),
  ...Object.fromEntries(['minSize', 'maxSize'].map((name) => [name, isCount])),
  ...Object.fromEntries(['hasAttachment', 'hasAnyRole', 'isSubscribed'].map((name) => [name, isBoolean])),
  ...Object.fromEntries(
    ['inMailboxOtherThan', 'identityIds', 'emailIds', 'threadIds', 'accountIds'].map((name) => [name, isIdList]),
  ),
  inMailbox: isIdOrReference,
  inThread: isIdOrReference,
  header: isTextList,
  ...Object.fromEntries(
    [
      'text',
      'from',
      'to',
      'cc',
      'bcc',
      'subject',
      'body',
      'name',
      'email',
      'hasKeyword',
      'notKeyword',
      'allInThreadHaveKeyword',
      'someInThreadHaveKeyword',
      'noneInThreadHaveKeyword',
    ].map((name) => [name, isText]),
  ),
}

/**
 * Throws if an argument has the wrong type. That rejects the whole request, unless it is the last argument of its call.
 * Then only the call fails.
 */
export function checkArguments(args: JsonObject, isParsing = false): void {
  // The conditions are searched only if the arguments themselves pass. A bad condition at any
  // depth is reported as `filter`, because the position test below needs a name from `args`.
  const invalid =
    findInvalidMember(args, argumentChecks) ?? (findInvalidCondition(args.filter) === undefined ? undefined : 'filter')
  if (invalid === undefined) return
  // In `{accountId: 5, ids: null}` the wrong argument is not the last, so the request error is
  // thrown. In `{accountId: 'a', ids: 5}` it is the last, and only the method error can follow.
  if (invalid !== Object.keys(args).at(-1)) throw requestError('notRequest', `${invalid} has a wrong type.`)
  // With `isParsing` a wrong last argument passes silently, so it is reported only by a call
  // without that flag.
  if (!isParsing) throw new MethodError('invalidArguments', `${invalid} has a wrong type.`)
}

function findInvalidMember(members: JsonObject, checks: Record<string, Check>): string | undefined {
  // `Object.hasOwn` keeps a member named `constructor` from finding an inherited function and
  // running it as a check.
  return Object.keys(members).find((name) => Object.hasOwn(checks, name) && !checks[name]!(members[name]))
}

/**
 * An object with `operator` is a group whose conditions are searched recursively. The first bad
 * name comes back, or undefined if there is none, as for a null or absent filter.
 */
function findInvalidCondition(filter: unknown): string | undefined {
  if (!isObject(filter)) return undefined
  if (!('operator' in filter)) return findInvalidMember(filter, conditionChecks)
  if (!Array.isArray(filter.conditions)) return 'conditions'
  return filter.conditions.map(findInvalidCondition).find((invalid) => invalid !== undefined)
}
