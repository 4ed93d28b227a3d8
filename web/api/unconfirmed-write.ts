import { ApiError } from './request.ts'

/** Whether a failure proves that nothing was written. `again`: an earlier try of the same request is still open. */
export type IsRejection = (failure: ApiError, again: boolean) => boolean

/** For writes whose refusals are known by their codes; any other failure leaves the outcome open. */
export function hasErrorCode(codes: readonly string[]): IsRejection {
  return ({ code }) => codes.includes(code)
}

/** For writes whose refusals are many: only what the server failed at, or itself calls uncertain, leaves the outcome open. */
export function isClientErrorExcept(uncertain: string): IsRejection {
  return ({ status, code }) => status < 500 && code !== uncertain
}

/**
 * A write that may have happened although its answer was lost. Its request is kept and only that one is sent again,
 * unchanged, until the outcome is known; whoever shows the form locks meanwhile what the request was made from.
 */
export class UnconfirmedWrite<Request, Answer> {
  #request: Request | undefined
  readonly #settles: IsRejection

  constructor(settles: IsRejection) {
    this.#settles = settles
  }

  /** The request whose outcome is not known, also while it is under way. */
  get request(): Request | undefined {
    return this.#request
  }

  /** The user has looked at what became of it. */
  forget(): void {
    this.#request = undefined
  }

  /** Sends this request, or the open one in its place. */
  async send(request: Request, write: (request: Request) => Promise<Answer>): Promise<Answer> {
    const again = this.#request !== undefined
    const sent = this.#request ?? request
    this.#request = sent
    try {
      const answer = await write(sent)
      this.#request = undefined
      return answer
    } catch (error) {
      if (error instanceof ApiError && this.#settles(error, again)) this.#request = undefined
      throw error
    }
  }
}
