import type { JsonObject } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import { readInBatch } from './batched-reads.ts'
import type { JmapConnection } from './connection.ts'
import type { MethodOutcome } from './method-call.ts'
import { withIndexedSpellings } from './stalwart-search.ts'

const TEXT_SEARCHES = ['Email/query', 'CalendarEvent/query']

type FailureArguments = Readonly<ConstructorParameters<typeof Failure>>

/** The methods that a service may call to read, and the failures that users see if that goes wrong. */
export interface ReadRules {
  /** The allowed methods, each with the capabilities that it needs in addition to the core. */
  methods: Record<string, string[]>
  /** For any other method. */
  readOnly: FailureArguments
  /** For the mail server's errors, by type. */
  errors: Record<string, FailureArguments>
  /** For any other error, and if the response is missing. */
  failed: FailureArguments
}

export type ReadCall = (method: string, args?: JsonObject) => Promise<JsonObject>

/**
 * Returns the function with which a service calls methods that read. All calls before the next `await` are sent in one
 * request, and one may use ids from the response to another:
 *
 *     const query = call('Email/query', { filter })
 *     const emails = call('Email/get', { ids: resultReference(query, '/ids') })
 */
export function readCall(connection: JmapConnection, accountId: string, rules: ReadRules): ReadCall {
  const { id, kind } = connection.server
  return (method, args = {}) => {
    const logMessage = `Server "${id}" cannot answer ${method}. Its own log has the reason.`
    const parse = (outcome: MethodOutcome) => argumentsOf(outcome, rules, kind === 'imap' ? undefined : logMessage)
    const using = Object.hasOwn(rules.methods, method) ? rules.methods[method] : undefined
    if (!using) return Promise.reject(new Failure(...rules.readOnly))
    const isExtended = connection.isStalwart && TEXT_SEARCHES.includes(method)
    const sentArgs = isExtended && args.filter ? { ...args, filter: withIndexedSpellings(args.filter) } : args
    return readInBatch(connection, { method, accountId, args: sentArgs, using, parse })
  }
}

/** `logMessage` is for the operator, if the server itself fails. */
function argumentsOf(outcome: MethodOutcome, { errors, failed }: ReadRules, logMessage?: string): JsonObject {
  if (outcome.kind === 'response') return outcome.args
  const knownError = outcome.kind === 'error' && Object.hasOwn(errors, outcome.type) ? errors[outcome.type] : undefined
  const failure = new Failure(...(knownError ?? failed))
  if (outcome.kind === 'error' && outcome.type === 'serverFail') failure.logMessage = logMessage
  throw failure
}
