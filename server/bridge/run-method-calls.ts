import { isObject, type JsonObject, objectOf } from '../../shared/lib/json.ts'
import { CORE } from '../jmap/capabilities.ts'
import { MethodError, RequestError } from '../jmap-host/errors.ts'
import { type Invocation, resolveReferences } from '../jmap-host/references.ts'
import type { Account } from './account.ts'
import type { Call, Method } from './call.ts'
import { methodsFor } from './methods.ts'
import { providerFailure } from './provider-errors.ts'
import { accountCapabilities, MAX_CALLS, MAX_REQUEST_SIZE, SESSION_STATE } from './session-resource.ts'

/** Matches methods that change nothing. */
const READ_METHOD = /\/(get|query|changes)$/

/** Runs the method calls of a JMAP request one after the other. Consecutive reads run at the same time. */
export async function runMethodCalls(account: Account, body: string, signal: AbortSignal): Promise<JsonObject> {
  const { using, methodCalls } = parseRequest(body, account)
  const methods = methodsFor(using)
  const addedResponses: [string, JsonObject][] = []
  const call = createCall(account, signal, (method, response) => addedResponses.push([method, response]))
  const methodResponses: Invocation[] = []
  const run = (invocation: Invocation, earlier: readonly Invocation[]) =>
    runMethod(invocation, methods.get(invocation[0]), call, earlier)
  for (const calls of groupReads(methodCalls)) {
    signal.throwIfAborted()
    methodResponses.push(...(await runTogether(calls, methodResponses, run)))
    for (const [method, response] of addedResponses.splice(0))
      methodResponses.push([method, { accountId: account.id, ...response }, calls[0]![2]])
  }
  return { methodResponses, sessionState: SESSION_STATE }
}

/** Groups consecutive reads. A call that may change something is a group of its own. */
function groupReads(calls: readonly Invocation[]): Invocation[][] {
  const groups: Invocation[][] = []
  for (const call of calls) {
    const previous = groups.at(-1)
    if (previous && READ_METHOD.test(previous[0]![0]) && READ_METHOD.test(call[0])) previous.push(call)
    else groups.push([call])
  }
  return groups
}

/** Runs calls at the same time. A call waits only for those whose result it refers to. */
function runTogether(
  calls: readonly Invocation[],
  earlier: readonly Invocation[],
  run: (invocation: Invocation, earlier: readonly Invocation[]) => Promise<Invocation>,
): Promise<Invocation[]> {
  const responses = new Map<unknown, Promise<Invocation>>()
  return Promise.all(
    calls.map((invocation) => {
      const [, args, callId] = invocation
      const sources = Object.values(args).flatMap((value) => (isObject(value) && responses.get(value.resultOf)) || [])
      const response = Promise.all(sources).then((results) => run(invocation, [...earlier, ...results]))
      responses.set(callId, response)
      return response
    }),
  )
}

export function createCall(account: Account, signal: AbortSignal, addResponse: Call['addResponse'] = () => {}): Call {
  let changes = 0
  return {
    account,
    mailbox: account.mailbox.withSignal(signal),
    isAwaited: () => !signal.aborted,
    noteChange(where = 'in the mailbox') {
      changes++
      if (where === 'in the mailbox') account.folders.noteChange()
    },
    hasChanged: () => changes > 0,
    addResponse,
  }
}

async function runMethod(
  [name, givenArgs, callId]: Invocation,
  method: Method | undefined,
  call: Call,
  earlier: readonly Invocation[],
): Promise<Invocation> {
  const { id: accountId } = call.account
  try {
    if (!method) throw new MethodError('unknownMethod', `Unknown method ${name}.`)
    const args = resolveReferences(givenArgs, earlier)
    if (args.accountId !== accountId) throw new MethodError('accountNotFound', 'This account does not exist.')
    return [name, { accountId, ...(await method(args, call)) }, callId]
  } catch (error) {
    if (error instanceof MethodError) return ['error', { type: error.type, description: error.message }, callId]
    // The client takes "busy" or "sign in again" as proof that nothing was changed.
    if (providerFailure(error) && !call.hasChanged()) throw error
    return ['error', { type: 'serverFail' }, callId]
  }
}

/** Checks the whole request before any call runs. */
function parseRequest(body: string, account: Account): { using: unknown[]; methodCalls: Invocation[] } {
  if (Buffer.byteLength(body) > MAX_REQUEST_SIZE) throw requestProblem(413, 'limit')
  const request = parseJson(body)
  const { using, methodCalls }: JsonObject = objectOf(request)
  if (!Array.isArray(using) || !Array.isArray(methodCalls) || methodCalls.length > MAX_CALLS)
    throw requestProblem(400, 'notRequest')
  const supported = [CORE, ...Object.keys(accountCapabilities(account))]
  if (!using.every((name) => supported.includes(name))) throw requestProblem(400, 'unknownCapability')
  if (!methodCalls.every(isInvocation)) throw requestProblem(400, 'notRequest')
  return { using, methodCalls }
}

function isInvocation(call: unknown): call is Invocation {
  if (!Array.isArray(call) || call.length !== 3) return false
  const [name, args, callId] = call
  return typeof name === 'string' && isObject(args) && typeof callId === 'string'
}

function parseJson(body: string): unknown {
  try {
    return JSON.parse(body)
  } catch {
    throw requestProblem(400, 'notJSON')
  }
}

/** An error for the whole request, with a type of RFC 8620, section 3.6.1, or a similar one. */
export function requestProblem(status: number, type: string): RequestError {
  return new RequestError(status, { type: `urn:ietf:params:jmap:error:${type}`, status })
}
