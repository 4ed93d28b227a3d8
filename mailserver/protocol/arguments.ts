import { type JsonObject, object, whole } from '../../shared/json.ts'
import { statePattern } from '../store/journal.ts'
import { requestError } from './errors.ts'

type Check = (value: unknown) => boolean

const text: Check = (value) => typeof value === 'string'
const truth: Check = (value) => typeof value === 'boolean'
const texts: Check = (value) => Array.isArray(value) && value.every(text)
const count: Check = (value) => whole(value)
const state: Check = (value) => typeof value === 'string' && statePattern.test(value)
const record: Check = object
const orNull =
  (check: Check): Check =>
  (value) =>
    value === null || check(value)

/** Arguments have one meaning in all methods. A wrong type fails the whole request, as on the real server. */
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
  sort: orNull((value) => Array.isArray(value) && value.every(object)),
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

/** Times are in UTC, or local ones without a zone where the type has those. A fraction of a second is never zero. */
const timeForm = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d*[1-9]\d*)?Z?$/
const time: Check = (value) => typeof value === 'string' && timeForm.test(value)

const conditions: Record<string, Check> = {
  ...Object.fromEntries(['before', 'after', 'sentBefore', 'sentAfter'].map((name) => [name, time])),
  ...Object.fromEntries(['minSize', 'maxSize'].map((name) => [name, count])),
  ...Object.fromEntries(['hasAttachment', 'hasAnyRole', 'isSubscribed'].map((name) => [name, truth])),
  ...Object.fromEntries(
    ['inMailboxOtherThan', 'header', 'identityIds', 'emailIds', 'threadIds', 'accountIds'].map((name) => [name, texts]),
  ),
  ...Object.fromEntries(
    [
      ...['text', 'from', 'to', 'cc', 'bcc', 'subject', 'body', 'inMailbox', 'inThread', 'name', 'email'],
      ...['hasKeyword', 'notKeyword', 'allInThreadHaveKeyword', 'someInThreadHaveKeyword', 'noneInThreadHaveKeyword'],
    ].map((name) => [name, text]),
  ),
}

export function checkArguments(args: JsonObject): void {
  const wrong = wrongMember(args, known) ?? wrongCondition(args.filter)
  if (wrong !== undefined) throw requestError('notRequest', `${wrong} has a wrong type.`)
}

function wrongMember(given: JsonObject, checks: Record<string, Check>): string | undefined {
  return Object.keys(given).find((name) => Object.hasOwn(checks, name) && !checks[name]!(given[name]))
}

function wrongCondition(filter: unknown): string | undefined {
  if (!object(filter)) return undefined
  if (!('operator' in filter)) return wrongMember(filter, conditions)
  if (!Array.isArray(filter.conditions)) return 'conditions'
  return filter.conditions.map(wrongCondition).find((wrong) => wrong !== undefined)
}
