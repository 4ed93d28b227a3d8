import { setTimeout as sleep } from 'node:timers/promises'
import { type JsonObject, object } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import { isIdList } from './answers.ts'
import { isState } from './changes.ts'
import type { JmapConnection } from './connection.ts'
import { callMethod, type MethodCall, type MethodOutcome } from './method-call.ts'

/** Where others write all the time, the state has often gone on again before the write arrives. */
const MOST_TRIES = 40
/** So many at once: somebody else was only quicker. After that each waits longer, whatever the mail server means by it. */
const FEW_TRIES = 4
const FIRST_PAUSE = 10
const LONGEST_PAUSE = 100
/** How often it may refuse the very state that it names. */
const MOST_CONTRADICTIONS = 10
/** How much may have happened in an account between a reading and the write that follows it. */
const MOST_CHANGES = 5000

/** What a service says when a call that changes something was not carried out, or nobody knows. */
export interface GuardWords {
  /** Somebody else changed in between what the write was decided from. */
  changed: () => Failure
  /** Others write without end; the same as `changed` when left out. */
  crowded?: () => Failure
  /** The request may have been applied, but no answer came. */
  lost: () => Failure
  /** The server refused the whole call with this type of error; gives nothing where that settles nothing. */
  refused?: (type: string) => Failure | undefined
  /** An answer came that confirms nothing; the same as `lost` when left out. */
  unclear?: () => Failure
}

/** What a write was decided from, beside the objects that it changes or removes. */
export interface Basis {
  /** Further objects of its type; all where it was decided from a search, in which a new one would count. */
  ids?: string[] | 'all'
  /**
   * Reads again what the write was decided from, where the mail server does not tell what has changed or where a part of
   * an object counts: gives the state at which the decision still stands, or nothing.
   */
  reread?: () => Promise<string | undefined>
}

/**
 * One call that changes something, guarded by the state in `args.ifInState`: the earliest at which anything was read that
 * it was decided from. That the account has gone on since is no reason to refuse it; then it is sent again under the new
 * state, as long as nothing has changed that counts. What may have been done is never sent again: only the guard, a
 * refused sign-in (401) and a busy server (429) prove that nothing happened.
 */
export async function guardedWrite(
  connection: JmapConnection,
  call: MethodCall & { args: JsonObject },
  words: GuardWords,
  basis: Basis = {},
): Promise<JsonObject> {
  let { args } = call
  let contradictions = 0
  for (let tries = 1; ; tries++) {
    const outcome = await callMethod(connection, { ...call, args }).catch((error: unknown) => {
      if (error instanceof Failure && (error.status === 401 || error.status === 429)) throw error
      throw words.lost()
    })
    if (outcome.kind === 'answer') return outcome.args
    if (!isOvertaken(outcome)) {
      const refusal = outcome.kind === 'error' ? words.refused?.(outcome.type) : undefined
      throw refusal ?? (words.unclear ?? words.lost)()
    }
    const state = await stateToWriteAt(connection, { ...call, args }, basis)
    if (state === undefined) throw words.changed()
    if (state === args.ifInState) contradictions++
    if (tries === MOST_TRIES || contradictions === MOST_CONTRADICTIONS) throw (words.crowded ?? words.changed)()
    await pauseAfter(tries)
    args = { ...args, ifInState: state }
  }
}

/** Keeps who tries again and again from asking a mail server without end. */
export async function pauseAfter(tries: number): Promise<void> {
  if (tries >= FEW_TRIES) await sleep(Math.min(FIRST_PAUSE * 2 ** (tries - FEW_TRIES), LONGEST_PAUSE))
}

function isOvertaken(outcome: MethodOutcome): boolean {
  return outcome.kind === 'error' && outcome.type === 'stateMismatch'
}

/** The new state, when nothing that counts has changed since the one that the write names. */
async function stateToWriteAt(
  connection: JmapConnection,
  { method, accountId, using, args }: MethodCall & { args: JsonObject },
  { ids = [], reread }: Basis,
): Promise<string | undefined> {
  const { ifInState: since, update, destroy } = args
  const written = [...Object.keys(object(update) ? update : {}), ...(isIdList(destroy) ? destroy : [])]
  const untouched =
    ids === 'all' || ids.length + written.length === 0
      ? undefined
      : await stateWithout([...ids, ...written], since, { connection, type: method.split('/')[0]!, accountId, using })
  return untouched ?? reread?.()
}

interface ObjectsOfType {
  connection: JmapConnection
  type: string
  accountId: string
  using: string[]
}

/** The present state, when none of these objects has changed since another one and the mail server can tell. */
export async function stateWithout(
  ids: readonly string[],
  since: unknown,
  { connection, type, accountId, using }: ObjectsOfType,
): Promise<string | undefined> {
  const args = { sinceState: since, maxChanges: MOST_CHANGES }
  const call = { method: `${type}/changes`, accountId, args, using, callId: 'changes' }
  const outcome = await callMethod(connection, call).catch((error: unknown) => {
    if (error instanceof Failure && error.status === 401) throw error
    return undefined
  })
  if (outcome?.kind !== 'answer') return undefined
  const { newState, hasMoreChanges, created, updated, destroyed, updatedProperties } = outcome.args
  if (!isState(newState) || hasMoreChanges !== false || ![created, updated, destroyed].every(isIdList)) return undefined
  // Of folders it can say that only the numbers of their messages are others.
  const touched = new Set([created, Array.isArray(updatedProperties) ? [] : updated, destroyed].flat())
  return ids.some((id) => touched.has(id)) ? undefined : newState
}
