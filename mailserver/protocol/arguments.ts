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

export function checkArguments(args: JsonObject): void {
  const wrong = Object.keys(args).find((name) => known[name]?.(args[name]) === false)
  if (wrong !== undefined) throw requestError('notRequest', `The argument ${wrong} has a wrong type.`)
}
