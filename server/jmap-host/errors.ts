import type { JsonObject } from '../../shared/lib/json.ts'

/** Closes the connection without a response. */
export class Dropped extends Error {}

/** Rejects the whole request, with a problem details object (RFC 8620, section 3.6.1). */
export class RequestError extends Error {
  readonly status: number
  readonly problem: JsonObject
  readonly headers: Record<string, string | string[]>

  constructor(status: number, problem: JsonObject, headers: Record<string, string | string[]> = {}) {
    super(String(problem.detail ?? problem.title ?? problem.type))
    this.status = status
    this.problem = problem
    this.headers = headers
  }
}

export const requestError = (type: 'notJSON' | 'notRequest', detail: string) =>
  new RequestError(400, { type: `urn:ietf:params:jmap:error:${type}`, status: 400, detail })

export const limitError = (limit: string) =>
  new RequestError(400, {
    type: 'urn:ietf:params:jmap:error:limit',
    status: 400,
    detail: `The request exceeds the limit ${limit}.`,
    limit,
  })

/** An error of one method call (RFC 8620, section 3.6.2). */
export class MethodError extends Error {
  readonly type: string

  constructor(type: string, description: string) {
    super(description)
    this.type = type
  }
}

/** An error about one object of a `/set` call (RFC 8620, section 5.3). */
export class SetError extends Error {
  readonly details: JsonObject

  constructor(type: string, description: string, more: JsonObject = {}) {
    super(description)
    this.details = { type, description, ...more }
  }
}

export const invalidProperties = (description: string, ...properties: string[]) =>
  new SetError('invalidProperties', description, properties.length > 0 ? { properties } : {})
