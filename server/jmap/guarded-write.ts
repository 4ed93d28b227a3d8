import { setTimeout as sleep } from 'node:timers/promises'
import { type JsonObject, objectOf } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import { isState } from './changes.ts'
import type { JmapConnection } from './connection.ts'
import { callMethod, type MethodCall, type MethodOutcome } from './method-call.ts'
import { isIdList } from './responses.ts'

/** In a busy account, the state has often changed again before a write arrives. */
const MAX_ATTEMPTS = 40
/** Attempts without a delay in between. */
const IMMEDIATE_ATTEMPTS = 4
const MIN_DELAY_MS = 10
const MAX_DELAY_MS = 100
/** How often the server may reject a state that it has just returned as the current one. */
const MAX_CONTRADICTIONS = 10
/** Between a read and the write that follows it. */
const MAX_CHANGES = 5000

/** The failures that users see if a write doesn't succeed, or if that is unknown. */
export interface GuardFailures {
  /** Somebody else has changed the objects that the write is based on. */
  changed: () => Failure
  /** Other programs kept writing, so every attempt failed. By default the same as `changed`. */
  busy?: () => Failure
  /** No response arrived, so the write may have been carried out. */
  noResponse: () => Failure
  /** The whole call failed with this type of error. Returns undefined for types that leave the outcome open. */
  methodError?: (type: string) => Failure | undefined
  /** The response doesn't say whether the write was carried out. By default the same as `noResponse`. */
  unconfirmed?: () => Failure
}

/** What a write is based on, in addition to the objects that it updates or destroys. */
export interface Basis {
  /** Other objects of the same type. Use "all" after a search, which might find an object that is created meanwhile. */
  ids?: string[] | 'all'
  /**
   * Reads the relevant data again. Used if the mail server doesn't report changes, or if only a part of an object
   * matters. Returns the state at which the write is still right, or undefined if it no longer is.
   */
  reread?: () => Promise<string | undefined>
}

/**
 * Sends a call that writes, with the state in `args.ifInState`. That must be the earliest state at which anything was
 * read that the write is based on. If the account has changed since then, but nothing that matters, the call is
 * repeated with the new state. Calls that may have been carried out are never repeated. Only a `stateMismatch` and the
 * statuses 401 and 429 prove that nothing has happened.
 */
export async function guardedWrite(
  connection: JmapConnection,
  call: MethodCall & { args: JsonObject },
  failures: GuardFailures,
  basis: Basis = {},
): Promise<JsonObject> {
  let { args } = call
  let contradictions = 0
  for (let attempts = 1; ; attempts++) {
    const outcome = await callMethod(connection, { ...call, args }).catch((error: unknown) => {
      if (error instanceof Failure && (error.status === 401 || error.status === 429)) throw error
      throw failures.noResponse()
    })
    if (outcome.kind === 'response') return outcome.args
    if (!isStateMismatch(outcome)) {
      const failure = outcome.kind === 'error' ? failures.methodError?.(outcome.type) : undefined
      throw failure ?? (failures.unconfirmed ?? failures.noResponse)()
    }
    const state = await newStateFor(connection, { ...call, args }, basis)
    if (state === undefined) throw failures.changed()
    if (state === args.ifInState) contradictions++
    if (attempts === MAX_ATTEMPTS || contradictions === MAX_CONTRADICTIONS) throw (failures.busy ?? failures.changed)()
    await waitBeforeRetry(attempts)
    args = { ...args, ifInState: state }
  }
}

/** Waits longer after each attempt, except the first ones. */
export async function waitBeforeRetry(attempts: number): Promise<void> {
  if (attempts >= IMMEDIATE_ATTEMPTS)
    await sleep(Math.min(MIN_DELAY_MS * 2 ** (attempts - IMMEDIATE_ATTEMPTS), MAX_DELAY_MS))
}

function isStateMismatch(outcome: MethodOutcome): boolean {
  return outcome.kind === 'error' && outcome.type === 'stateMismatch'
}

/** The current state, unless something that the write is based on has changed. */
async function newStateFor(
  connection: JmapConnection,
  { method, accountId, using, args }: MethodCall & { args: JsonObject },
  { ids = [], reread }: Basis,
): Promise<string | undefined> {
  const { ifInState: since, update, destroy } = args
  const writtenIds = [...Object.keys(objectOf(update)), ...(isIdList(destroy) ? destroy : [])]
  const state =
    ids === 'all' || ids.length + writtenIds.length === 0
      ? undefined
      : await stateIfUnchanged([...ids, ...writtenIds], since, {
          connection,
          type: method.split('/')[0]!,
          accountId,
          using,
        })
  return state ?? reread?.()
}

interface ObjectType {
  connection: JmapConnection
  type: string
  accountId: string
  using: string[]
}

/** The current state, if none of the objects has changed since another state. Undefined if the server can't tell. */
export async function stateIfUnchanged(
  ids: readonly string[],
  since: unknown,
  { connection, type, accountId, using }: ObjectType,
): Promise<string | undefined> {
  const args = { sinceState: since, maxChanges: MAX_CHANGES }
  const call = { method: `${type}/changes`, accountId, args, using, callId: 'changes' }
  const outcome = await callMethod(connection, call).catch((error: unknown) => {
    if (error instanceof Failure && error.status === 401) throw error
    return undefined
  })
  if (outcome?.kind !== 'response') return undefined
  const { newState, hasMoreChanges, created, updated, destroyed, updatedProperties } = outcome.args
  if (!isState(newState) || hasMoreChanges !== false || ![created, updated, destroyed].every(isIdList)) return undefined
  // `updatedProperties` says that only the message counts of folders have changed (RFC 8621, section 2.2).
  const changed = new Set([created, Array.isArray(updatedProperties) ? [] : updated, destroyed].flat())
  return ids.some((id) => changed.has(id)) ? undefined : newState
}
