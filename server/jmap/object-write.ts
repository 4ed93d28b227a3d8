import { type JsonObject, object } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import { outcomeOf } from './answers.ts'
import type { JmapConnection } from './connection.ts'
import { type Basis, type GuardWords, guardedWrite } from './guarded-write.ts'
import { isId } from './ids.ts'

/** Names the new object in the request that creates it. */
const NEW = 'new'
/** What fills an account. */
const FILLING = ['Email', 'ContactCard', 'CalendarEvent']
const NO_ROOM =
  'This account is full, so the mail server did not save this. Delete what you no longer need, also from the trash, then try again.'

/** The objects that a write is about. */
export interface Written {
  /** "Email" for `Email/set`. */
  type: string
  /** The capabilities beside the core. */
  using: string[]
  accountId: string
  /**
   * The earliest state at which anything was read that the write was decided from. A new object needs none where the mail
   * server itself refuses a second one with its name or uid.
   */
  state?: string
  /** What it was decided from beside the objects that it changes. */
  basis?: Basis
  /** Further arguments of the call. */
  options?: JsonObject
  /** Milliseconds, where the mail server has to pass on what the objects hold before it can answer. */
  timeout?: number
}

/** What a service says when its write did not go as asked. */
export interface WriteWords extends GuardWords {
  /** The server will not do this to the object. */
  rejected: (error: JsonObject) => Failure
  /** An answer came that does not name the object; the same as `unclear` when left out. */
  unnamed?: () => Failure
}

/** An object as the mail server confirms it, with the state after the write. */
export interface Confirmed {
  id: string
  state: unknown
  /** What the mail server has set otherwise than asked, or by itself, where it tells that of an update. */
  own?: JsonObject
}

/** Creates an object. As the writes below: once, or it throws the service's words for what became of it. */
export async function createObject(
  connection: JmapConnection,
  written: Written,
  properties: JsonObject,
  words: WriteWords,
): Promise<Confirmed> {
  const answer = await write(connection, written, { create: { [NEW]: properties } }, words)
  const created = outcomeOf(answer, 'created', NEW)?.value
  if (object(created) && isId(created.id)) return { id: created.id, state: answer.newState }
  throw refusal(outcomeOf(answer, 'notCreated', NEW), words, written.type)
}

export async function updateObject(
  connection: JmapConnection,
  written: Written,
  id: string,
  patch: JsonObject,
  words: WriteWords,
): Promise<Confirmed> {
  const outcomes = await updateObjects(connection, written, { [id]: patch }, words)
  const outcome = outcomes.get(id)!
  if (outcome instanceof Failure) throw outcome
  return outcome
}

/** Changes several objects at once, and tells of each what became of it. */
export async function updateObjects(
  connection: JmapConnection,
  written: Written,
  patches: Record<string, JsonObject>,
  words: WriteWords,
): Promise<Map<string, Confirmed | Failure>> {
  const answer = await write(connection, written, { update: patches }, words)
  return new Map(
    Object.keys(patches).map((id): [string, Confirmed | Failure] => {
      const confirmed = outcomeOf(answer, 'updated', id)
      if (!confirmed) return [id, refusal(outcomeOf(answer, 'notUpdated', id), words, written.type)]
      return [id, { id, state: answer.newState, ...(object(confirmed.value) && { own: confirmed.value }) }]
    }),
  )
}

export async function destroyObject(
  connection: JmapConnection,
  written: Written,
  id: string,
  words: WriteWords,
  options: JsonObject = {},
): Promise<Confirmed> {
  const answer = await write(connection, written, { ...options, destroy: [id] }, words)
  if (Array.isArray(answer.destroyed) && answer.destroyed.includes(id)) return { id, state: answer.newState }
  throw refusal(outcomeOf(answer, 'notDestroyed', id), words)
}

/** Only what the options ask for, such as another default; whether it was done has to be read. */
export async function writeOptions(connection: JmapConnection, written: Written, words: WriteWords): Promise<void> {
  await write(connection, written, {}, words)
}

function write(
  connection: JmapConnection,
  { type, using, accountId, state, basis, options, timeout }: Written,
  change: JsonObject,
  words: WriteWords,
): Promise<JsonObject> {
  const args = { ...(state !== undefined && { ifInState: state }), ...options, ...change }
  const call = { method: `${type}/set`, accountId, args, using, callId: 'write', timeout }
  return guardedWrite(connection, call, words, basis)
}

/** What became of an object that an answer does not confirm. */
export function refusal(error: { value: unknown } | undefined, words: WriteWords, type?: string): Failure {
  if (!error) return (words.unnamed ?? words.unclear ?? words.lost)()
  const reason = object(error.value) ? error.value : {}
  const failure = words.rejected(reason)
  // Of other types the mail server takes only so many.
  if (reason.type === 'overQuota' && FILLING.includes(type ?? '')) failure.message = NO_ROOM
  return failure
}
