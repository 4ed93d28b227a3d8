import { isObject, isWholeNumber, type JsonObject } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import type { JmapConnection } from './connection.ts'
import { batches } from './ids.ts'
import { maxObjectsPerCall } from './limits.ts'
import { callMethod, type MethodCall, type MethodOutcome, methodOutcome, postMethods } from './method-call.ts'

const DEFAULT_MAX_CALLS = 16
/** Errors that go away once the ids are sent instead of a result reference, or in smaller batches. */
const REFERENCE_ERRORS = ['invalidResultReference', 'invalidArguments', 'requestTooLarge']

/** A method call that reads, and waits for the next request. */
export interface PendingRead extends Omit<MethodCall, 'callId'> {
  args: JsonObject
  /** Returns the arguments of the response, or throws the `Failure` for an error. */
  parse: (outcome: MethodOutcome) => JsonObject
  response: Promise<JsonObject>
  settle: (response: Promise<JsonObject>) => void
}

class ResultReference {
  readonly response: Promise<JsonObject>
  readonly path: string
  readonly max: number | undefined

  constructor(response: Promise<JsonObject>, path: string, max?: number) {
    this.response = response
    this.path = path
    this.max = max
  }
}

/**
 * Takes an argument from the response to another read (RFC 8620, section 3.7), as in
 * `{ ids: resultReference(query, '/ids') }`. If there are more ids than one call may contain, only the first `max` are
 * read.
 */
export function resultReference(response: Promise<JsonObject>, path: string, max?: number): unknown {
  return new ResultReference(response, path, max)
}

/**
 * Marks a promise that is awaited after others. If one of those fails first, this one is never awaited, and its failure
 * must not count as an unhandled rejection.
 */
export function awaitLater<T>(promise: Promise<T>): Promise<T> {
  promise.catch(() => {})
  return promise
}

/**
 * Calls a method that reads. All calls that are made before the next `await` are sent in one request, since users
 * mostly wait for round trips. The mail server resolves the result references between them.
 */
export function readInBatch(
  connection: JmapConnection,
  call: Pick<PendingRead, 'method' | 'accountId' | 'args' | 'using' | 'parse'>,
): Promise<JsonObject> {
  const { promise: response, resolve: settle } = Promise.withResolvers<JsonObject>()
  awaitLater(response)
  const { pendingReads } = connection
  pendingReads.push({ ...call, response, settle })
  if (pendingReads.length === 1) queueMicrotask(() => send(connection, pendingReads.splice(0)))
  return response
}

function send(connection: JmapConnection, reads: PendingRead[]): void {
  const limit = connection.session.coreLimits.maxCallsInRequest
  const maxCalls = isWholeNumber(limit, 1) ? limit : DEFAULT_MAX_CALLS
  const batch: PendingRead[] = []
  const nextBatch: PendingRead[] = []
  for (const read of reads) {
    const canRefer = references(read).every(({ response }) => batch.some((earlier) => earlier.response === response))
    const isSmall = !hasTooManyIds(connection, read)
    if (isSmall && canRefer && batch.length < maxCalls) batch.push(read)
    else if (isSmall && references(read).length === 0) nextBatch.push(read)
    else read.settle(readSeparately(connection, read))
  }
  if (batch.length > 0) void sendBatch(connection, batch)
  if (nextBatch.length > 0) send(connection, nextBatch)
}

async function sendBatch(connection: JmapConnection, reads: PendingRead[]): Promise<void> {
  const callIds = new Map(reads.map(({ response, method }, index) => [response, { method, callId: `tavro${index}` }]))
  const calls = reads.map(({ method, accountId, args, response }): [string, JsonObject, string] => {
    const sentArgs = Object.entries(args).map(([name, value]) => {
      if (!(value instanceof ResultReference)) return [name, value]
      const { method, callId } = callIds.get(value.response)!
      return [`#${name}`, { resultOf: callId, name: method, path: value.path }]
    })
    return [method, { ...Object.fromEntries(sentArgs), accountId }, callIds.get(response)!.callId]
  })
  const using = [...new Set(reads.flatMap((read) => read.using))]
  try {
    const responses = await retryIfClosed(() => postMethods(connection, using, calls))
    for (const read of reads) {
      const { method, accountId, response } = read
      const outcome = methodOutcome(responses, method, accountId, callIds.get(response)!.callId)
      read.settle(isReferenceError(read, outcome) ? readSeparately(connection, read) : parseOutcome(read, outcome))
    }
  } catch (error) {
    // A single call that is invalid for the server, or has a very large response, makes the whole request fail.
    const isDueToOne = error instanceof Failure && (error.upstreamStatus === 400 || error.code === 'RESPONSE_TOO_LARGE')
    const canSeparate = reads.length > 1 && isDueToOne
    for (const read of reads) read.settle(canSeparate ? readSeparately(connection, read) : Promise.reject(error))
  }
}

/** Mail servers close idle connections, sometimes just as one is used again. A read can simply be repeated then. */
async function retryIfClosed<T>(read: () => Promise<T>): Promise<T> {
  try {
    return await read()
  } catch (error) {
    if (error instanceof Failure && error.isConnectionClosed) return read()
    throw error
  }
}

function isReferenceError(read: PendingRead, outcome: MethodOutcome): boolean {
  return outcome.kind === 'error' && references(read).length > 0 && REFERENCE_ERRORS.includes(outcome.type)
}

async function parseOutcome(read: PendingRead, outcome: MethodOutcome): Promise<JsonObject> {
  return read.parse(outcome)
}

/** Sends a call in a request of its own, with the ids in place of references, and many ids in several batches. */
async function readSeparately(connection: JmapConnection, read: PendingRead): Promise<JsonObject> {
  const args: JsonObject = {}
  for (const [name, value] of Object.entries(read.args))
    args[name] = value instanceof ResultReference ? await resolveReference(value) : value
  const resolved = { ...read, args }
  if (!hasTooManyIds(connection, resolved))
    return read.parse(await retryIfClosed(() => callMethod(connection, { ...resolved, callId: 'tavro' })))

  const idBatches = batches(args.ids as unknown[], maxObjectsPerCall(connection))
  const responses = await Promise.all(
    idBatches.map((ids) => readInBatch(connection, { ...resolved, args: { ...args, ids } })),
  )
  const states = new Set(responses.map(({ state }) => state))
  const lists = responses.map(({ list }) => list)
  return {
    ...responses[0],
    // If something changed between the batches, there is no state that belongs to all of them.
    state: states.size === 1 ? responses[0]?.state : undefined,
    list: lists.every((list) => Array.isArray(list)) ? lists.flat() : undefined,
  }
}

function hasTooManyIds(connection: JmapConnection, { args }: PendingRead): boolean {
  return Array.isArray(args.ids) && args.ids.length > maxObjectsPerCall(connection)
}

function references({ args }: Pick<PendingRead, 'args'>): ResultReference[] {
  return Object.values(args).filter((value) => value instanceof ResultReference)
}

/** Resolves a result reference like a mail server (RFC 8620, section 3.7), and removes duplicates. */
async function resolveReference({ response, path, max }: ResultReference): Promise<unknown[]> {
  let values: unknown[] = [await response]
  for (const step of path.split('/').slice(1))
    values = values.flatMap((value) => (step === '*' ? value : isObject(value) ? (value[step] ?? []) : []))
  return [...new Set(values)].slice(0, max)
}
