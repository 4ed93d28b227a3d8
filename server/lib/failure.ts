/** What a mail server lets a user upload per hour. */
export interface UploadLimits {
  files: number
  bytes: number
}

/** An error that is reported to the user. The server throws no other type on purpose. */
export class Failure extends Error {
  readonly status: number
  /** In UPPER_SNAKE. The page decides by it, so it must not change. */
  readonly code: string
  /** The HTTP status of the mail server's response. Not sent to the page. */
  upstreamStatus?: number
  /** The connection was closed before any response arrived. That happens when an idle connection is used again. */
  isConnectionClosed?: true
  /** No connection could be opened, so the mail server has not received the request. */
  isUnreachable?: true
  /** The size of the file, if the requested range is outside of it. */
  size?: number
  /** Seconds after which the mail server accepts requests again, if it has specified that. */
  retryAfter?: number
  /** The limits that the mail server has reported, if one of them was reached. */
  uploadLimits?: UploadLimits
  /**
   * Tells the operator of this server what to do. Logged without being sent to the page, and must not contain secrets.
   */
  logMessage?: string

  /** `message` is shown to the user, so it must be a complete sentence. */
  constructor(status: number, code: string, message: string) {
    super(message)
    this.name = 'Failure'
    this.status = status
    this.code = code
  }
}
