import { Dropped, limitError, MethodError, RequestError, requestError } from '../../server/jmap-host/errors.ts'
import { type Invocation, resolveReferences } from '../../server/jmap-host/references.ts'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import type { SharedKind } from '../store/account.ts'
import { checkArguments } from './arguments.ts'
import type { Context, Method } from './context.ts'
import { LIMITS } from './limits.ts'

/** Stalwart resolves result references only in these arguments. */
const ARGUMENTS_WITH_REFERENCES = ['ids', 'properties', 'destroy', 'emailIds']

export interface JmapRequest {
  using: string[]
  methodCalls: Invocation[]
  createdIds?: Record<string, string>
}

/** Parses and checks a complete request before any of its calls runs. */
export function parseRequest(body: string, capabilities: ReadonlySet<string>): JmapRequest {
  const request = parseJson(body)
  if (!isObject(request)) throw requestError('notRequest', 'The request is not an object.')
  const { using, methodCalls, createdIds } = request
  if (!Array.isArray(using) || !Array.isArray(methodCalls)) {
    throw requestError('notRequest', 'using and methodCalls are needed.')
  }
  const unknown = using.find((name) => !capabilities.has(name))
  if (unknown !== undefined) throw requestError('notRequest', `Unknown capability ${unknown}.`)
  if (methodCalls.length > LIMITS.maxCallsInRequest) throw limitError('maxCallsInRequest')
  for (const call of methodCalls) {
    if (!isInvocation(call)) throw requestError('notRequest', 'A method call is a name, its arguments and an id.')
    checkArguments(call[1], true)
  }
  if (createdIds !== undefined && createdIds !== null && !isObject(createdIds)) {
    throw requestError('notRequest', 'createdIds is not an object.')
  }
  return { using, methodCalls, ...(createdIds ? { createdIds: createdIds as Record<string, string> } : {}) }
}

function parseJson(body: string): unknown {
  try {
    return JSON.parse(body)
  } catch {
    throw requestError('notRequest', 'The request is not JSON.')
  }
}

function isInvocation(call: unknown): call is Invocation {
  return Array.isArray(call) && typeof call[0] === 'string' && isObject(call[1]) && typeof call[2] === 'string'
}

const SHARED_KINDS = new Map<string, SharedKind>([
  ...['Email', 'Mailbox', 'Thread', 'SearchSnippet'].map((type) => [type, 'mail'] as const),
  ...['AddressBook', 'ContactCard'].map((type) => [type, 'contacts'] as const),
  ...['Calendar', 'CalendarEvent'].map((type) => [type, 'calendars'] as const),
  ['FileNode', 'files'],
])

/**
 * An account that shares anything is listed with all capabilities, so calls for data that isn't shared are rejected.
 */
function checkSharedAccess(method: string, { accountId }: JsonObject, { store, user }: Omit<Context, 'addCall'>): void {
  const kind = SHARED_KINDS.get(method.split('/')[0]!)
  const account = typeof accountId === 'string' ? store.account(accountId) : undefined
  if (!kind || !account || account === user || account.isSharedWith(user, kind)) return
  throw new MethodError('forbidden', `No access to account ${accountId}.`)
}

/** Runs a method call. If the method adds further calls, their responses follow its own. */
export function runMethodCall(
  [name, unresolvedArgs, callId]: Invocation,
  methods: ReadonlyMap<string, Method>,
  context: Omit<Context, 'addCall'>,
  earlierResponses: readonly Invocation[],
): Invocation[] {
  const addedCalls: [string, JsonObject][] = []
  const addCall = (method: string, args: JsonObject) => addedCalls.push([method, args])
  try {
    const method = methods.get(name)
    if (!method) throw new MethodError('unknownMethod', `Unknown method ${name}.`)
    const args = resolveReferences(unresolvedArgs, earlierResponses, (argument) =>
      ARGUMENTS_WITH_REFERENCES.includes(argument),
    )
    checkArguments(args)
    checkSharedAccess(name, args, context)
    const response: Invocation = [name, method(args, { ...context, addCall }), callId]
    return [
      response,
      ...addedCalls.flatMap(([addedName, addedArgs]) =>
        runMethodCall([addedName, addedArgs, callId], methods, context, []),
      ),
    ]
  } catch (error) {
    if (error instanceof RequestError || error instanceof Dropped) throw error
    if (error instanceof MethodError) return [['error', { type: error.type, description: error.message }, callId]]
    console.error(error)
    return [['error', { type: 'serverUnavailable', description: 'The server failed.' }, callId]]
  }
}
