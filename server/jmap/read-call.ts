import type { JsonObject } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import type { JmapConnection } from './connection.ts'
import { readTogether } from './joint-reads.ts'
import type { MethodOutcome } from './method-call.ts'

type Words = Readonly<ConstructorParameters<typeof Failure>>

/** What a service may read, and what it says when that fails. */
export interface ReadArea {
  /** The methods that may be called, each with the capabilities that it needs beside the core. */
  methods: Record<string, string[]>
  /** For any other method: a reading call changes nothing. */
  readOnly: Words
  /** What the errors of the mail server mean, by their types. */
  errors: Record<string, Words>
  /** For any other error, and for an answer to something else. */
  failed: Words
}

export type ReadCall = (method: string, args?: JsonObject) => Promise<JsonObject>

/**
 * The reading call of an area, for one account. Calls that are made before anybody waits travel in one request, and one
 * may take ids from the answer to another:
 *
 *     const query = call('Email/query', { filter })
 *     const emails = call('Email/get', { ids: fromAnswer(query, '/ids') })
 */
export function readCall(connection: JmapConnection, accountId: string, area: ReadArea): ReadCall {
  const understand = (outcome: MethodOutcome) => understood(area, outcome)
  return (method, args = {}) => {
    const using = Object.hasOwn(area.methods, method) ? area.methods[method] : undefined
    if (!using) return Promise.reject(new Failure(...area.readOnly))
    return readTogether(connection, { method, accountId, args, using, understand })
  }
}

function understood({ errors, failed }: ReadArea, outcome: MethodOutcome): JsonObject {
  if (outcome.kind === 'answer') return outcome.args
  const words = outcome.kind === 'error' && Object.hasOwn(errors, outcome.type) ? errors[outcome.type] : undefined
  throw new Failure(...(words ?? failed))
}
