import { isNonEmptyString, type JsonObject } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import type { ReadCall } from './read-call.ts'
import { isIdList } from './responses.ts'

const MAX_STATE_LENGTH = 4096

/** The response to a `/changes` call. */
export interface Changes {
  created: string[]
  updated: string[]
  destroyed: string[]
  newState: string
  hasMoreChanges: boolean
}

export function isState(value: unknown): value is string {
  return isNonEmptyString(value, MAX_STATE_LENGTH)
}

/** Reads up to `max` changes since a state. Returns undefined if the server no longer knows that state. */
export async function changesSince(
  call: ReadCall,
  type: string,
  { since, max }: { since: string; max: number },
  invalid: () => Failure,
): Promise<Changes | undefined> {
  const response = await call(`${type}/changes`, { sinceState: since, maxChanges: max }).catch((error: unknown) => {
    // After an update, some mail servers respond with status 400 to states from before it.
    const isUnknown = error instanceof Failure && (error.code === 'CHANGES_EXPIRED' || error.upstreamStatus === 400)
    if (isUnknown) return undefined
    throw error
  })
  if (response && !isChanges(response, since)) throw invalid()
  return response
}

function isChanges(response: JsonObject, since: string): response is JsonObject & Changes {
  const { oldState, newState, hasMoreChanges, created, updated, destroyed } = response
  return (
    oldState === since &&
    isState(newState) &&
    typeof hasMoreChanges === 'boolean' &&
    !(hasMoreChanges && newState === since) &&
    isIdList(created) &&
    isIdList(updated) &&
    isIdList(destroyed)
  )
}
