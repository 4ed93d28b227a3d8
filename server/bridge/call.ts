import type { JsonObject } from '../../shared/lib/json.ts'
import type { Account } from './account.ts'
import type { MailboxConnection } from './imap/mailbox-connection.ts'

/** What a method works with. */
export interface Call {
  account: Account
  /** Where it reads: that ends when nobody waits for the answer any more. */
  mailbox: MailboxConnection
  /** Whether anybody still waits for the answer. */
  isAwaited: () => boolean
  /** To be told after each change at the provider, also after one that failed half way, and where it can be seen. */
  changed: (where?: 'in the mailbox' | 'elsewhere') => void
  /** Whether this request has changed anything so far. */
  hasChanged: () => boolean
  /** Adds the answer to a further method, which the one that runs has carried out along the way. */
  follow: (method: string, answer: JsonObject) => void
}

export type Method = (args: JsonObject, call: Call) => Promise<JsonObject>

/** The same call for what has to be done to its end, whether anybody waits for it or not. */
export function goingOn(call: Call): Call {
  return { ...call, mailbox: call.account.mailbox, isAwaited: () => true }
}
