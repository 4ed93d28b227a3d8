/** Alerts that a browser gets through its push service while Tavro is closed. */
export interface PushStatus {
  /** Whether this server can send them for this connection. */
  available: boolean
  /** Whether it sends them to the browser that was asked about. */
  enabled: boolean
  /** The key that the browser subscribes with, in base64url. */
  publicKey?: string
  /** ISO date and time. */
  expires?: string
  /** The mail accounts whose new mail is told. */
  accounts?: string[]
}

/** A browser's subscription as its push service gave it. */
export interface BrowserSubscription {
  endpoint: string
  keys: { p256dh: string; auth: string }
}

/** All that a push says: nothing of the mail itself. */
export interface PushPayload {
  v: 1
  kind: 'mail'
  /** The mailbox, by the hash of its server and user name. */
  scope: string
  accountId: string
  connectionId: string
}

/** Subscribes a browser to new mail in the accounts, or ends that. */
interface PushRequest extends Partial<BrowserSubscription> {
  enabled?: false
  accounts?: string[]
}

export interface PushAnswers {
  push: PushStatus
}

export interface PushRequests {
  push: PushRequest
}
