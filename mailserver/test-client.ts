/*
 * Sends JMAP requests to a test server as one user, with Basic authentication on each. The call
 * method wraps a single method call, request takes several, and both go through fetch, which also
 * serves other paths of the server.
 */
import type { JsonObject } from '../shared/lib/json.ts'
import type { MailServer } from './server.ts'

export type MethodCall = [name: string, args: JsonObject, callId: string]

const CAPABILITIES = [
  'core',
  'mail',
  'submission',
  'quota',
  'principals',
  'blob',
  'vacationresponse',
  'sieve',
  'contacts',
].map((name) => `urn:ietf:params:jmap:${name}`)

/** A JMAP client for tests of the mail server itself. */
export class TestClient {
  readonly headers: Record<string, string>
  readonly accountId: string
  readonly #url: string
  /**
   * Can be replaced by a test to send requests with other capabilities.
   */
  using = CAPABILITIES

  constructor(server: MailServer, login: string, password: string) {
    this.#url = server.url
    this.accountId = server.account(login).id
    this.headers = {
      authorization: `Basic ${Buffer.from(`${login}:${password}`).toString('base64')}`,
      'content-type': 'application/json',
    }
  }

  async fetch(path: string, init: RequestInit = {}): Promise<Response> {
    // Headers given by the caller win over the defaults. They have to be a plain object, since
    // spreading a Headers instance yields nothing.
    return await fetch(new URL(path, this.#url), { ...init, headers: { ...this.headers, ...init.headers } })
  }

  async request(...methodCalls: MethodCall[]): Promise<MethodCall[]> {
    const body = JSON.stringify({ using: this.using, methodCalls })
    const response = await this.fetch('/jmap/', { method: 'POST', body })
    // Only HTTP failures throw. Errors of single methods arrive as ordinary responses.
    if (!response.ok) throw new Error(`${response.status} ${await response.text()}`)
    const { methodResponses } = (await response.json()) as { methodResponses: MethodCall[] }
    return methodResponses
  }

  /** Calls a method in the user's own account and returns its response. An error response has a `type`. */
  async call<Result = JsonObject>(name: string, args: JsonObject = {}): Promise<Result> {
    // Later arguments win, so args can name another accountId. Only the first response is
    // returned; use request when a call causes several.
    const [response] = await this.request([name, { accountId: this.accountId, ...args }, '0'])
    return response![1] as Result
  }
}
