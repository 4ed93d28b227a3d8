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
  if (blob.upload) {
    const { userId, expiresAt } = blob.upload
    return userId === user.id && expiresAt > store.clock.now() && part === '' ? blob.origin.source : undefined
  }
  const message = account.messages.get(blob.messageId ?? '')
  if (!message || !mayReadMessage(account, message, user)) return undefined
  if (part === '') return message.source
  const inner = message.parsed.parts[decodeId(part) ?? -1]
  return inner && content(inner)
}
