import { type JsonObject, object, whole } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import type { JmapConnection } from './connection.ts'
import { batches } from './ids.ts'
import { mostObjects } from './limits.ts'
import { callMethod, type MethodCall, type MethodOutcome, methodOutcome, postMethods } from './method-call.ts'

const MOST_CALLS = 16
/** What a mail server says to a call that it would answer if it were told the ids, or fewer at once. */
const REFERENCE_REFUSALS = ['invalidResultReference', 'invalidArguments', 'requestTooLarge']

/** A call that changes nothing, and what is made of its outcome. */
export interface Reading extends Omit<MethodCall, 'callId'> {
  args: JsonObject
  /** Gives the arguments of the answer, or throws the words for what went wrong. */
  understand: (outcome: MethodOutcome) => JsonObject
  answer: Promise<JsonObject>
  settle: (answer: Promise<JsonObject>) => void
}

/** An argument that lies in the answer to another reading call, which may still be under way. */
class Reference {
  readonly answer: Promise<JsonObject>
  readonly path: string
  readonly most: number | undefined

  constructor(answer: Promise<JsonObject>, path: string, most?: number) {
    this.answer = answer
    this.path = path
    this.most = most
  }
}

/**
 * Takes ids from the answer to another call: `{ ids: fromAnswer(query, '/ids') }`. In the path, "*" is each of a list.
 * Where there are so many that they have to be read in portions, only the first `most` are.
 */
export function fromAnswer(answer: Promise<JsonObject>, path: string, most?: number): unknown {
  return new Reference(answer, path, most)
}

/** A read that goes on while others are waited for: its failure counts only when somebody waits for it. */
export function underWay<T>(read: Promise<T>): Promise<T> {
  read.catch(() => {})
  return read
}

/**
 * Makes a reading call. Those that are made before anybody waits travel in one request, each way to the mail server and
 * back being what people wait for most; the server itself then takes ids from one answer to the next call.
 */
export function readTogether(
  connection: JmapConnection,
  call: Pick<Reading, 'method' | 'accountId' | 'args' | 'using' | 'understand'>,
): Promise<JsonObject> {
  const { promise: answer, resolve: settle } = Promise.withResolvers<JsonObject>()
  // Whoever asked may leave before it comes, because another call has failed.
  underWay(answer)
  const { readings } = connection
  readings.push({ ...call, answer, settle })
  if (readings.length === 1) queueMicrotask(() => send(connection, readings.splice(0)))
  return answer
}

function send(connection: JmapConnection, readings: Reading[]): void {
  const most = connection.session.coreLimits.maxCallsInRequest
  const together: Reading[] = []
  for (const reading of readings) {
    const known = references(reading).every(({ answer }) => together.some((earlier) => earlier.answer === answer))
    const fits = together.length < (whole(most, 1) ? most : MOST_CALLS) && !isTooLong(connection, reading)
    if (known && fits) together.push(reading)
    else reading.settle(readAlone(connection, reading))
  }
  if (together.length > 0) void readJointly(connection, together)
}

async function readJointly(connection: JmapConnection, readings: Reading[]): Promise<void> {
  const callIds = new Map(readings.map(({ answer, method }, index) => [answer, { method, callId: `tavro${index}` }]))
  const calls = readings.map(({ method, accountId, args, answer }): [string, JsonObject, string] => {
    const sent = Object.entries(args).map(([name, value]) => {
      if (!(value instanceof Reference)) return [name, value]
      const { method, callId } = callIds.get(value.answer)!
      return [`#${name}`, { resultOf: callId, name: method, path: value.path }]
    })
    return [method, { ...Object.fromEntries(sent), accountId }, callIds.get(answer)!.callId]
  })
  const using = [...new Set(readings.flatMap((reading) => reading.using))]
  try {
    const responses = await readAgainWhenClosed(() => postMethods(connection, using, calls))
    for (const reading of readings) {
      const { method, accountId, answer } = reading
      const outcome = methodOutcome(responses, method, accountId, callIds.get(answer)!.callId)
      reading.settle(
        isReferenceRefused(reading, outcome) ? readAlone(connection, reading) : understood(reading, outcome),
      )
    }
  } catch (error) {
    // One call that a server cannot read, or answers at too great length, takes along all that came with it.
    const isAboutOne = error instanceof Failure && (error.upstreamStatus === 400 || error.code === 'RESPONSE_TOO_LARGE')
    const alone = readings.length > 1 && isAboutOne
    for (const reading of readings) reading.settle(alone ? readAlone(connection, reading) : Promise.reject(error))
  }
}

/** A mail server closes connections that were idle; a read that met one on its way out is simply sent again. */
async function readAgainWhenClosed<T>(read: () => Promise<T>): Promise<T> {
  try {
    return await read()
  } catch (error) {
    if (error instanceof Failure && error.closed) return read()
    throw error
  }
}

function isReferenceRefused(reading: Reading, outcome: MethodOutcome): boolean {
  return outcome.kind === 'error' && references(reading).length > 0 && REFERENCE_REFUSALS.includes(outcome.type)
}

async function understood(reading: Reading, outcome: MethodOutcome): Promise<JsonObject> {
  return reading.understand(outcome)
}

/** The old way: waits for the answers that a call refers to, and asks for many objects in several portions. */
async function readAlone(connection: JmapConnection, reading: Reading): Promise<JsonObject> {
  const args: JsonObject = {}
  for (const [name, value] of Object.entries(reading.args))
    args[name] = value instanceof Reference ? await valuesOf(value) : value
  const told = { ...reading, args }
  if (!isTooLong(connection, told))
    return reading.understand(await readAgainWhenClosed(() => callMethod(connection, { ...told, callId: 'tavro' })))

  const portions = batches(args.ids as unknown[], mostObjects(connection))
  const answers = await Promise.all(
    portions.map((ids) => readTogether(connection, { ...told, args: { ...args, ids } })),
  )
  const states = new Set(answers.map(({ state }) => state))
  const lists = answers.map(({ list }) => list)
  return {
    ...answers[0],
    // Whoever compares states has to see that something changed in between.
    state: states.size === 1 ? answers[0]?.state : undefined,
    list: lists.every((list) => Array.isArray(list)) ? lists.flat() : undefined,
  }
}

function isTooLong(connection: JmapConnection, { args }: Reading): boolean {
  return Array.isArray(args.ids) && args.ids.length > mostObjects(connection)
}

function references({ args }: Pick<Reading, 'args'>): Reference[] {
  return Object.values(args).filter((value) => value instanceof Reference)
}

/** What a reference leads to (RFC 8620, section 3.7), as one list without repetitions. */
async function valuesOf({ answer, path, most }: Reference): Promise<unknown[]> {
  let values: unknown[] = [await answer]
  for (const step of path.split('/').slice(1))
    values = values.flatMap((value) => (step === '*' ? value : object(value) ? (value[step] ?? []) : []))
  return [...new Set(values)].slice(0, most)
}
