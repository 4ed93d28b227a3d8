/** The one error type of the server: what the page is told when something cannot be done. */
export class Failure extends Error {
  readonly status: number
  /** Stable, UPPER_SNAKE; the page decides by it. */
  readonly code: string
  /** What the mail server answered; never sent to the page. */
  upstreamStatus?: number
  /** The connection ended before anything of an answer came: a kept one can close just as it is used again. */
  closed?: true
  /** No connection came about, so the mail server knows nothing of the request. */
  unreached?: true
  /** The size of the file whose requested range cannot be served. */
  size?: number
  /** Seconds after which the mail server will answer again, when it says so. */
  retryAfter?: number
  /** What whoever looks after this server should know of it, without secrets; never sent to the page. */
  report?: string

  /** `message` is a whole sentence fit to show to the user. */
  constructor(status: number, code: string, message: string) {
    super(message)
    this.name = 'Failure'
    this.status = status
    this.code = code
  }
}
