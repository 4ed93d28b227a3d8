import { content } from '../mime/parse.ts'
import { mayReadMessage } from './access.ts'
import type { Account } from './account.ts'
import { decodeId } from './ids.ts'
import type { Store } from './store.ts'

/** The bytes of an upload, a message or a message's part, for a user who may read them through that account. */
export function readBlob(store: Store, account: Account, user: Account, blobId: string): Buffer | undefined {
  const found = store.blobs.find(blobId)
  if (!found || found.blob.accountId !== account.id) return undefined
  const { blob, part } = found
  if (blob.expiresAt !== undefined && blob.expiresAt <= store.clock.now()) return undefined
  const message = blob.messageId === undefined ? undefined : account.messages.get(blob.messageId)
  if (message ? !mayReadMessage(account, message, user) : account !== user) return undefined
  if (part === '') return blob.origin.source
  const inner = message?.parsed.parts[decodeId(part) ?? -1]
  return inner && content(inner)
}
