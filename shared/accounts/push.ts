/** The state of push notifications, which browsers show while Tavro is closed. */
export interface PushStatus {
  /** Whether the server can send them for this connection. */
  available: boolean
  /** Whether this browser is subscribed. */
  enabled: boolean
  /** The server's VAPID key in base64url, which the browser needs to subscribe. */
  publicKey?: string
  /** ISO date and time. */
  expires?: string
  /** The mail accounts with notifications. */
  accounts?: string[]
}

/** The subscription that a browser gets from its push service. */
export interface BrowserSubscription {
  endpoint: string
  keys: { p256dh: string; auth: string }
}

/** The content of a push message. It contains nothing from the mail itself. */
export interface PushPayload {
  v: 1
  kind: 'mail'
  /** Identifies the mailbox: a hash of the server and the user name. */
  scope: string
  accountId: string
  connectionId: string
}

/** Sent once when the sign-in of a browser has ended, which then asks the user to open Tavro. */
export interface SignInEndedPayload {
  v: 1
  kind: 'sign-in-ended'
}

/** Subscribes a browser to new mail in the accounts, or unsubscribes it. */
interface PushRequest extends Partial<BrowserSubscription> {
  enabled?: false
  accounts?: string[]
}

export interface PushResponses {
  push: PushStatus
}

export interface PushRequests {
  push: PushRequest
}
