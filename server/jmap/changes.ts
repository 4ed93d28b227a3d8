import { type JsonObject, text } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import { isIdList } from './answers.ts'
import type { ReadCall } from './read-call.ts'

const LONGEST_STATE = 4096

/** What has changed of one type of objects. */
export interface Changes {
  created: string[]
  updated: string[]
  destroyed: string[]
  newState: string
  hasMoreChanges: boolean
}

export function isState(value: unknown): value is string {
  return text(value, LONGEST_STATE)
}

/** The changes since a state, `most` at a time; nothing when the server no longer knows them. */
export async function changesSince(
  call: ReadCall,
  type: string,
  { since, most }: { since: string; most: number },
  invalid: () => Failure,
): Promise<Changes | undefined> {
  const answer = await call(`${type}/changes`, { sinceState: since, maxChanges: most }).catch((error: unknown) => {
    // After an update some mail servers cannot even read their own states of before, and turn the request away.
    const isForgotten = error instanceof Failure && (error.code === 'CHANGES_EXPIRED' || error.upstreamStatus === 400)
    if (isForgotten) return undefined
    throw error
  })
  if (answer && !isChanges(answer, since)) throw invalid()
  return answer
}

function isChanges(answer: JsonObject, since: string): answer is JsonObject & Changes {
  const { oldState, newState, hasMoreChanges, created, updated, destroyed } = answer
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
