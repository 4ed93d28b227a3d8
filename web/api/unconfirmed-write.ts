import { ApiError } from './request.ts'

/**
 * Whether an error proves that nothing was written. `isRetry`: the outcome of an earlier attempt with the same request
 * is still unknown.
 */
export type IsRejection = (error: ApiError, isRetry: boolean) => boolean

/** Only these error codes prove that nothing was written. */
export function hasErrorCode(codes: readonly string[]): IsRejection {
  return ({ code }) => codes.includes(code)
}

/** All errors prove that nothing was written, except server errors and this code. */
export function isClientErrorExcept(uncertain: string): IsRejection {
  return ({ status, code }) => status < 500 && code !== uncertain
}

/**
 * A write that may have succeeded even if its response never arrived. The request is kept, and only the same request is
 * sent again until the outcome is known. Until then, the form must not be changed.
 */
export class UnconfirmedWrite<Request, Result> {
  #request: Request | undefined
  readonly #isRejection: IsRejection

  constructor(isRejection: IsRejection) {
    this.#isRejection = isRejection
  }

  /** The request whose outcome is unknown, or which is still running. */
  get request(): Request | undefined {
    return this.#request
  }

  /** Called once the user has checked the outcome. */
  forget(): void {
    this.#request = undefined
  }

  /** Sends this request. If the outcome of an earlier one is unknown, that one is sent again instead. */
  async send(request: Request, write: (request: Request) => Promise<Result>): Promise<Result> {
    const isRetry = this.#request !== undefined
    const currentRequest = this.#request ?? request
    this.#request = currentRequest
    try {
      const result = await write(currentRequest)
      this.#request = undefined
      return result
    } catch (error) {
      if (error instanceof ApiError && this.#isRejection(error, isRetry)) this.#request = undefined
      throw error
    }
  }
}
