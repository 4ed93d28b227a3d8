import type { BrowserSubscription } from '../../shared/accounts/push.ts'
import { isObject } from '../../shared/lib/json.ts'
import { UnreadableFile, VaultFile } from '../vault/vault-file.ts'
import { createVapidKeys, type VapidKeys } from './vapid.ts'

const LABEL = 'push-v1'

/** A browser that is subscribed to the new mail of a mailbox. */
export interface PushSubscriptionRecord extends BrowserSubscription {
  /**
   * The last part of the URL to which the mail server sends notifications. It proves that they come from the mail
   * server.
   */
  token: string
  /** The `pushScope` of the mailbox. */
  owner: string
  accounts: string[]
  /** The subscription at the mail server. */
  jmapId: string
  connectionId: string
  /** The sign-in of the browser. Undefined if it has ended, or was made with an earlier version of Tavro. */
  connectionVersion?: string
  /** In milliseconds, like `expires`. */
  created: number
  expires: number
}

interface PushFile {
  vapid: VapidKeys
  subscriptions: PushSubscriptionRecord[]
}

/**
 * Stores the server's VAPID keys and all subscriptions. The file is read once, and written completely with each change.
 */
export class PushStore {
  readonly #file: VaultFile
  readonly #now: () => number
  #content: PushFile

  constructor(path: string, key: Buffer, now: () => number) {
    this.#file = new VaultFile(path, key, Buffer.from(LABEL))
    this.#now = now
    const stored = readIfValid(this.#file)
    this.#content = stored ?? { vapid: createVapidKeys(), subscriptions: [] }
    if (!stored) this.#file.write(this.#content)
  }

  get vapid(): VapidKeys {
    return this.#content.vapid
  }

  /** Returns the subscriptions that haven't expired. */
  list(): PushSubscriptionRecord[] {
    const now = this.#now()
    return this.#content.subscriptions.filter(({ expires }) => expires > now)
  }

  find(token: string): PushSubscriptionRecord | undefined {
    return this.list().find((record) => record.token === token)
  }

  /** Adds a subscription. It replaces an earlier one of the same browser for the same mailbox. */
  put(record: PushSubscriptionRecord): void {
    const { token, owner, endpoint } = record
    const isReplaced = (other: PushSubscriptionRecord) =>
      other.token === token || (other.owner === owner && other.endpoint === endpoint)
    this.#write([...this.list().filter((other) => !isReplaced(other)), record])
  }

  remove(token: string): void {
    const remaining = this.list().filter((record) => record.token !== token)
    if (remaining.length < this.#content.subscriptions.length) this.#write(remaining)
  }

  #write(subscriptions: PushSubscriptionRecord[]): void {
    const content = { vapid: this.vapid, subscriptions }
    this.#file.write(content)
    this.#content = content
  }
}

/** Returns undefined if the file can't be decrypted. Then browsers notice the new VAPID key and subscribe again. */
function readIfValid(file: VaultFile): PushFile | undefined {
  try {
    const content = file.read()
    if (isObject(content) && content.vapid && Array.isArray(content.subscriptions))
      return content as unknown as PushFile
  } catch (error) {
    // A file that can't even be read may be fine the next time, so it must not be replaced.
    if (!(error instanceof UnreadableFile)) throw error
  }
  return undefined
}
