import { type JsonObject, object } from '../../shared/lib/json.ts'
import { CORE } from '../jmap/capabilities.ts'
import { MethodError, RequestError } from '../jmap-host/errors.ts'
import { type Invocation, resolveReferences } from '../jmap-host/references.ts'
import type { Account } from './account.ts'
import type { Call, Method } from './call.ts'
import { methodsFor } from './methods.ts'
import { accountCapabilities, LARGEST_REQUEST, MOST_CALLS, SESSION_STATE } from './session-resource.ts'
import { lossOfProvider } from './set-outcomes.ts'

/** Of methods that change nothing. */
const READING = /\/(get|query|changes)$/

/** Answers a request with one or more method calls, one after the other; reads that stand side by side are done at once. */
export async function answerCalls(account: Account, body: string, asker: AbortSignal): Promise<JsonObject> {
  const { using, methodCalls } = parsed(body, account)
  const methods = methodsFor(using)
  const followers: [string, JsonObject][] = []
  const call = newCall(account, asker, (method, answer) => followers.push([method, answer]))
  const methodResponses: Invocation[] = []
  const answerTo = (asked: Invocation, earlier: readonly Invocation[]) =>
    answer(asked, methods.get(asked[0]), call, earlier)
  for (const calls of sideBySide(methodCalls)) {
    asker.throwIfAborted()
    methodResponses.push(...(await answerAtOnce(calls, methodResponses, answerTo)))
    for (const [method, told] of followers.splice(0))
      methodResponses.push([method, { accountId: account.id, ...told }, calls[0]![2]])
  }
  return { methodResponses, sessionState: SESSION_STATE }
}

/** Reads that follow one another belong together; whatever may change something is alone. */
function sideBySide(calls: readonly Invocation[]): Invocation[][] {
  const groups: Invocation[][] = []
  for (const call of calls) {
    const before = groups.at(-1)
    if (before && READING.test(before[0]![0]) && READING.test(call[0])) before.push(call)
    else groups.push([call])
  }
  return groups
}

/** Only what takes something from another answer waits for that one. */
function answerAtOnce(
  calls: readonly Invocation[],
  earlier: readonly Invocation[],
  answerTo: (asked: Invocation, earlier: readonly Invocation[]) => Promise<Invocation>,
): Promise<Invocation[]> {
  const answers = new Map<unknown, Promise<Invocation>>()
  return Promise.all(
    calls.map((asked) => {
      const [, args, callId] = asked
      const sources = Object.values(args).flatMap((value) => (object(value) && answers.get(value.resultOf)) || [])
      const answer = Promise.all(sources).then((found) => answerTo(asked, [...earlier, ...found]))
      answers.set(callId, answer)
      return answer
    }),
  )
}

export function newCall(account: Account, asker: AbortSignal, follow: Call['follow'] = () => {}): Call {
  let changes = 0
  return {
    account,
    mailbox: account.mailbox.until(asker),
    isAwaited: () => !asker.aborted,
    changed(where = 'in the mailbox') {
      changes++
      if (where === 'in the mailbox') account.folders.changed()
    },
    hasChanged: () => changes > 0,
    follow,
  }
}

async function answer(
  [name, given, callId]: Invocation,
  method: Method | undefined,
  call: Call,
  earlier: readonly Invocation[],
): Promise<Invocation> {
  const { id: accountId } = call.account
  try {
    if (!method) throw new MethodError('unknownMethod', `Unknown method ${name}.`)
    const args = resolveReferences(given, earlier)
    if (args.accountId !== accountId) throw new MethodError('accountNotFound', 'There is no such account.')
    return [name, { accountId, ...(await method(args, call)) }, callId]
  } catch (error) {
    if (error instanceof MethodError) return ['error', { type: error.type, description: error.message }, callId]
    // Whoever gets no answer but "busy" or "sign in again" takes that as proof that nothing has happened.
    if (lossOfProvider(error) && !call.hasChanged()) throw error
    return ['error', { type: 'serverFail' }, callId]
  }
}

/** A request is checked whole before anything of it runs. */
function parsed(body: string, account: Account): { using: unknown[]; methodCalls: Invocation[] } {
  if (Buffer.byteLength(body) > LARGEST_REQUEST) throw problem(413, 'limit')
  const request = json(body)
  const { using, methodCalls }: JsonObject = object(request) ? request : {}
  if (!Array.isArray(using) || !Array.isArray(methodCalls) || methodCalls.length > MOST_CALLS)
    throw problem(400, 'notRequest')
  const offered = [CORE, ...Object.keys(accountCapabilities(account))]
  if (!using.every((name) => offered.includes(name))) throw problem(400, 'unknownCapability')
  if (!methodCalls.every(isInvocation)) throw problem(400, 'notRequest')
  return { using, methodCalls }
}

function isInvocation(call: unknown): call is Invocation {
  if (!Array.isArray(call) || call.length !== 3) return false
  const [name, args, callId] = call
  return typeof name === 'string' && object(args) && typeof callId === 'string'
}

function json(body: string): unknown {
  try {
    return JSON.parse(body)
  } catch {
    throw problem(400, 'notJSON')
  }
}

/** A whole request is refused, with a reason of RFC 8620, section 3.6.1, or one like it. */
export function problem(status: number, type: string): RequestError {
  return new RequestError(status, { type: `urn:ietf:params:jmap:error:${type}`, status })
}
