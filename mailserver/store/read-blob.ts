import type { Account } from './account.ts'
import { canReadMessage } from './mailbox-access.ts'
import { isUndecodable, type ParsedMessage, parseMessage, readContent } from './parsed-message.ts'
import type { Store } from './store.ts'

/**
 * Returns the bytes of an upload, a message, a message part or a file if the user can read them. It doesn't matter in
 * which account they are requested. Uploads to somebody else's account can be read only by its owner.
 */
export function readBlob(store: Store, user: Account, blobId: string): Buffer | undefined {
  const match = store.blobs.find(blobId)
  const account = match && store.account(match.blob.accountId)
  if (!account) return undefined
  const { blob, path } = match
  if (blob.upload) {
    const canRead = account === user && blob.upload.expiresAt > store.clock.now()
    return canRead ? findPart(blob.origin.source, undefined, path) : undefined
  }
  if (blob.nodeId !== undefined) {
    const node = account.files.nodes.get(blob.nodeId)
    const canRead = node && account.files.canSee(node, user, store.switches.newerFiles)
    return canRead && path.length === 0 ? blob.origin.source : undefined
  }
  if (blob.messageId === undefined) return account === user && path.length === 0 ? blob.origin.source : undefined
  const message = account.messages.get(blob.messageId)
  const canRead = message && canReadMessage(account, message, user)
  return canRead ? findPart(message.source, message.parsed, path) : undefined
}

function findPart(
  bytes: Buffer,
  parsed: ParsedMessage | undefined,
  [partNumber, ...rest]: number[],
): Buffer | undefined {
  if (partNumber === undefined) return bytes
  const part = (parsed ?? parseMessage(bytes)).parts[partNumber]
  return part && !part.subParts && !isUndecodable(part) ? findPart(readContent(part), undefined, rest) : undefined
}
