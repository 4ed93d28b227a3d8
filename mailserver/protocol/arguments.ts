import { MethodError, requestError } from '../../server/jmap-host/errors.ts'
import { type JsonObject, isObject, isWholeNumber } from '../../shared/lib/json.ts'
import { decodeId } from '../store/ids.ts'
import { STATE_PATTERN } from '../store/journal.ts'

type Check = (value: unknown) => boolean

const text: Check = (value) => typeof value === 'string'
const truth: Check = (value) => typeof value === 'boolean'
const texts: Check = (value) => Array.isArray(value) && value.every(text)
const count: Check = (value) => isWholeNumber(value)
const state: Check = (value) => typeof value === 'string' && STATE_PATTERN.test(value)
const record: Check = isObject
const orNull =
  (check: Check): Check =>
  (value) =>
    value === null || check(value)

/** Arguments have one meaning in all methods. */
const known: Record<string, Check> = {
  accountId: text,
  fromAccountId: text,
  ids: orNull(texts),
  emailIds: texts,
  blobIds: texts,
  properties: orNull(texts),
  bodyProperties: orNull(texts),
  ifInState: orNull(state),
  ifFromInState: orNull(state),
  sinceState: state,
  sinceQueryState: state,
  maxChanges: orNull(count),
  create: orNull(record),
  update: orNull(record),
  destroy: orNull(texts),
  filter: orNull(record),
  sort: orNull((value) => Array.isArray(value) && value.every(isObject)),
  position: Number.isSafeInteger,
  anchor: orNull(text),
  anchorOffset: Number.isSafeInteger,
  limit: orNull(count),
  calculateTotal: truth,
  collapseThreads: truth,
  fetchTextBodyValues: truth,
  fetchHTMLBodyValues: truth,
  fetchAllBodyValues: truth,
  maxBodyValueBytes: count,
}

/** Times are in UTC, or local ones without a zone where the type has those. */
const TIME_FORM = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d+)?Z?$/
const time: Check = (value) => typeof value === 'string' && TIME_FORM.test(value)

const id: Check = (value) => typeof value === 'string' && (value.startsWith('#') || decodeId(value) !== undefined)
const ids: Check = (value) => Array.isArray(value) && value.every(id)

const conditions: Record<string, Check> = {
  ...Object.fromEntries(['before', 'after', 'sentBefore', 'sentAfter'].map((name) => [name, time])),
  ...Object.fromEntries(['minSize', 'maxSize'].map((name) => [name, count])),
  ...Object.fromEntries(['hasAttachment', 'hasAnyRole', 'isSubscribed'].map((name) => [name, truth])),
  ...Object.fromEntries(
    ['inMailboxOtherThan', 'identityIds', 'emailIds', 'threadIds', 'accountIds'].map((name) => [name, ids]),
  ),
  inMailbox: id,
  inThread: id,
  header: texts,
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
    ].map((name) => [name, text]),
  ),
}

/** A wrong argument fails the whole request, but when it is the call's last: then only the call fails. */
export function checkArguments(args: JsonObject, isParsing = false): void {
  const wrong = wrongMember(args, known) ?? (wrongCondition(args.filter) === undefined ? undefined : 'filter')
  if (wrong === undefined) return
  if (wrong !== Object.keys(args).at(-1)) throw requestError('notRequest', `${wrong} has a wrong type.`)
  if (!isParsing) throw new MethodError('invalidArguments', `${wrong} has a wrong type.`)
}

function wrongMember(given: JsonObject, checks: Record<string, Check>): string | undefined {
  return Object.keys(given).find((name) => Object.hasOwn(checks, name) && !checks[name]!(given[name]))
}

function wrongCondition(filter: unknown): string | undefined {
  if (!isObject(filter)) return undefined
  if (!('operator' in filter)) return wrongMember(filter, conditions)
  if (!Array.isArray(filter.conditions)) return 'conditions'
  return filter.conditions.map(wrongCondition).find((wrong) => wrong !== undefined)
}
