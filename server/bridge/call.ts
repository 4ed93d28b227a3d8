import type { JsonObject } from '../../shared/lib/json.ts'
import type { Account } from './account.ts'
import type { MailboxConnection } from './imap/mailbox-connection.ts'

/** The context in which a method runs. */
export interface Call {
  account: Account
  /** For reading. It stops when the client has disconnected. */
  mailbox: MailboxConnection
  /** Whether the client is still waiting for the response. */
  isAwaited: () => boolean
  /**
   * Has to be called after each change at the provider, even after one that failed halfway. `where` says whether the
   * change shows in the mailbox.
   */
  noteChange: (where?: 'in the mailbox' | 'elsewhere') => void
  /** Whether this request has changed anything so far. */
  hasChanged: () => boolean
  /** Adds the response of another method that was carried out implicitly. */
  addResponse: (method: string, response: JsonObject) => void
}

export type Method = (args: JsonObject, call: Call) => Promise<JsonObject>

/** Returns the same call for work that has to be completed even if the client disconnects. */
export function uninterruptible(call: Call): Call {
  return { ...call, mailbox: call.account.mailbox, isAwaited: () => true }
}
