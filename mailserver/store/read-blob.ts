import { canReadMessage } from './access.ts'
import type { Account } from './account.ts'
import { readContent, isUndecodable, type ParsedMessage, parseMessage } from './parsed-message.ts'
import type { Store } from './store.ts'

/**
 * The bytes of an upload, a message or a message's part, for a user who may read them. Through which account they are
 * asked for does not matter; what was uploaded into somebody else's account only its owner can read.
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

function findPart(bytes: Buffer, parsed: ParsedMessage | undefined, [partNumber, ...rest]: number[]): Buffer | undefined {
  if (partNumber === undefined) return bytes
  const part = (parsed ?? parseMessage(bytes)).parts[partNumber]
  return part && !part.subParts && !isUndecodable(part) ? findPart(readContent(part), undefined, rest) : undefined
}
