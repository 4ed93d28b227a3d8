import { mayReadMessage } from './access.ts'
import type { Account } from './account.ts'
import { content, isLost, type ParsedMessage, parseMessage } from './parsed-message.ts'
import type { Store } from './store.ts'

/**
 * The bytes of an upload, a message or a message's part, for a user who may read them. Through which account they are
 * asked for does not matter; what was uploaded into somebody else's account only its owner can read.
 */
export function readBlob(store: Store, user: Account, blobId: string): Buffer | undefined {
  const found = store.blobs.find(blobId)
  const account = found && store.account(found.blob.accountId)
  if (!account) return undefined
  const { blob, path } = found
  if (blob.upload) {
    const isOpen = account === user && blob.upload.expiresAt > store.clock.now()
    return isOpen ? partAt(blob.origin.source, undefined, path) : undefined
  }
  if (blob.nodeId !== undefined) {
    const node = account.files.nodes.get(blob.nodeId)
    const isOpen = node && account.files.maySee(node, user, store.switches.newerFiles)
    return isOpen && path.length === 0 ? blob.origin.source : undefined
  }
  if (blob.messageId === undefined) return account === user && path.length === 0 ? blob.origin.source : undefined
  const message = account.messages.get(blob.messageId)
  const isOpen = message && mayReadMessage(account, message, user)
  return isOpen ? partAt(message.source, message.parsed, path) : undefined
}

function partAt(bytes: Buffer, parsed: ParsedMessage | undefined, [step, ...rest]: number[]): Buffer | undefined {
  if (step === undefined) return bytes
  const part = (parsed ?? parseMessage(bytes)).parts[step]
  return part && !part.subParts && !isLost(part) ? partAt(content(part), undefined, rest) : undefined
}
