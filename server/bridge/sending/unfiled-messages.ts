import { isNonEmptyString, isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { exactRecord, listOf, nullable } from '../../../shared/lib/record.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { EncryptedRecords } from '../../vault/encrypted-records.ts'
import type { MailboxScope } from '../senders/sender-profiles.ts'

/** A message that was sent, but is not in the Sent folder yet. These records are stored. */
export interface UnfiledMessage {
  /** The id of the draft. */
  emailId: string
  /** Identifies a copy of the message. */
  messageId: string | null
  sentAt: number
  /** The patch that turns the draft into a sent message. */
  patch: JsonObject
}

/**
 * The unfiled messages of one mailbox. They are stored, as the provider may be unavailable for longer than this server
 * runs.
 */
export interface UnfiledMessages {
  list: () => UnfiledMessage[]
  add: (message: UnfiledMessage) => void
  delete: (message: UnfiledMessage) => void
}

export type UnfiledMessagesOf = (scope: MailboxScope) => UnfiledMessages

/** Per mailbox, so that a provider that never accepts the copies can't fill the disk. */
const MAX_MESSAGES = 200
const MAX_IN_MEMORY = 500

const isUnfiledMessage = exactRecord<UnfiledMessage>({
  emailId: isNonEmptyString,
  messageId: nullable(isNonEmptyString),
  sentAt: isWholeNumber,
  patch: isObject,
})
const areUnfiledMessages = listOf(isUnfiledMessage, MAX_MESSAGES)

export function storedUnfiledMessages(directory: string, key: Buffer): UnfiledMessagesOf {
  const records = new EncryptedRecords<UnfiledMessage[]>(directory, key, {
    label: 'bridge-unfiled-v1',
    parse: (messages) => (areUnfiledMessages(messages) ? messages : undefined),
    failed: (cause) => new Error('Sent messages could not be saved for filing', { cause }),
  })
  // If the disk is full, the messages are kept in memory, since they still have to be filed.
  const unsaved = new ExpiringCache<UnfiledMessage[]>({ maxSize: MAX_IN_MEMORY })
  return ([serverId, username]) => {
    const recordName = { owner: [serverId], id: username.toLowerCase() }
    const key = JSON.stringify(recordName)
    return messageStore(
      () => {
        try {
          return unsaved.get(key) ?? records.read(recordName)?.content
        } catch {
          return undefined
        }
      },
      (messages) => {
        try {
          if (messages.length > 0) records.write(recordName, messages)
          else records.delete(recordName)
          unsaved.delete(key)
        } catch {
          unsaved.set(key, messages)
        }
      },
    )
  }
}

/** If nothing may be stored on disk. */
export function unfiledMessagesInMemory(): UnfiledMessagesOf {
  const messages = new ExpiringCache<UnfiledMessage[]>({ maxSize: MAX_IN_MEMORY })
  return ([serverId, username]) => {
    const key = JSON.stringify([serverId, username.toLowerCase()])
    return messageStore(
      () => messages.get(key),
      (remaining) => (remaining.length > 0 ? messages.set(key, remaining) : messages.delete(key)),
    )
  }
}

function messageStore(
  read: () => UnfiledMessage[] | undefined,
  write: (messages: UnfiledMessage[]) => void,
): UnfiledMessages {
  const list = () => read() ?? []
  const others = ({ emailId }: UnfiledMessage) => list().filter((message) => message.emailId !== emailId)
  return {
    list,
    add: (message) => write([...others(message), message].slice(-MAX_MESSAGES)),
    delete: (message) => write(others(message)),
  }
}
