import type { BrowserSubscription } from '../../shared/accounts/push.ts'
import { isObject } from '../../shared/lib/json.ts'
import { UnreadableFile, VaultFile } from '../vault/vault-file.ts'
import { createVapidKeys, type VapidKeys } from './vapid.ts'

const LABEL = 'push-v1'

/** A browser that is told of new mail in one mailbox. */
export interface PushSubscriptionRecord extends BrowserSubscription {
  /** Ends the address to which the mail server posts, and proves that it is the mail server. */
  token: string
  /** The `pushScope` of the mailbox. */
  owner: string
  accounts: string[]
  /** The subscription at the mail server. */
  jmapId: string
  connectionId: string
  /** In milliseconds, as the end. */
  created: number
  expires: number
}

interface PushFile {
  vapid: VapidKeys
  subscriptions: PushSubscriptionRecord[]
}

/** The server's key for push services, and who is subscribed. Read once, written whole with every change. */
export class PushStore {
  readonly #file: VaultFile
  readonly #now: () => number
  #content: PushFile

  constructor(path: string, key: Buffer, now: () => number) {
    this.#file = new VaultFile(path, key, Buffer.from(LABEL))
    this.#now = now
    const saved = readable(this.#file)
    this.#content = saved ?? { vapid: createVapidKeys(), subscriptions: [] }
    if (!saved) this.#file.write(this.#content)
  }

  get vapid(): VapidKeys {
    return this.#content.vapid
  }

  /** Those that have not expired. */
  list(): PushSubscriptionRecord[] {
    const now = this.#now()
    return this.#content.subscriptions.filter(({ expires }) => expires > now)
  }

  find(token: string): PushSubscriptionRecord | undefined {
    return this.list().find((record) => record.token === token)
  }

  /** A browser has one subscription for each mailbox: a new one takes the place of the old. */
  put(record: PushSubscriptionRecord): void {
    const { token, owner, endpoint } = record
    const isReplaced = (one: PushSubscriptionRecord) =>
      one.token === token || (one.owner === owner && one.endpoint === endpoint)
    this.#write([...this.list().filter((one) => !isReplaced(one)), record])
  }

  remove(token: string): void {
    const left = this.list().filter((record) => record.token !== token)
    if (left.length < this.#content.subscriptions.length) this.#write(left)
  }

  #write(subscriptions: PushSubscriptionRecord[]): void {
    const content = { vapid: this.vapid, subscriptions }
    this.#file.write(content)
    this.#content = content
  }
}

/** Nothing for a file that does not open: browsers see the new key and subscribe again. */
function readable(file: VaultFile): PushFile | undefined {
  try {
    const content = file.read()
    if (isObject(content) && content.vapid && Array.isArray(content.subscriptions))
      return content as unknown as PushFile
  } catch (error) {
    // One that cannot even be read may be there the next time, and must not be written over.
    if (!(error instanceof UnreadableFile)) throw error
  }
  return undefined
}
