import { type JsonObject, object, text, whole } from '../../../shared/lib/json.ts'
import { exactRecord, nullable } from '../../../shared/lib/record.ts'
import { SealedRecords } from '../../vault/sealed-records.ts'
import type { MailboxScope } from '../senders/sender-profiles.ts'

/** A letter that has left, and does not lie among the sent ones yet. */
export interface UnfiledLetter {
  /** Of its draft. */
  emailId: string
  /** By which a copy of it is known. */
  messageId: string | null
  sentAt: number
  /** What makes the draft a sent message. */
  patch: JsonObject
}

/** Those of one mailbox. A provider may be away for longer than this server runs. */
export interface UnfiledLetters {
  list: () => UnfiledLetter[]
  add: (letter: UnfiledLetter) => void
  delete: (letter: UnfiledLetter) => void
}

export type UnfiledLettersOf = (scope: MailboxScope) => UnfiledLetters

const isLetter = exactRecord<UnfiledLetter>({ emailId: text, messageId: nullable(text), sentAt: whole, patch: object })

/** Each in a file of its own. */
export function storedLetters(directory: string, key: Buffer): UnfiledLettersOf {
  const records = new SealedRecords<UnfiledLetter>(directory, key, {
    label: 'bridge-unfiled-v1',
    accept: (letter) => (isLetter(letter) ? letter : undefined),
    failed: (cause) => new Error('Letters that have left could not be noted', { cause }),
  })
  return ([serverId, username]) => {
    const owner = [serverId, username.toLowerCase()]
    return {
      list: () => attempt(() => records.list(owner).records.map(({ content }) => content)) ?? [],
      add: (letter) => void attempt(() => records.write({ owner, id: letter.emailId }, letter)),
      delete: ({ emailId }) => attempt(() => records.delete({ owner, id: emailId })),
    }
  }
}

/** On a full disk a letter has left all the same, and is filed. */
function attempt<T>(work: () => T): T | undefined {
  try {
    return work()
  } catch {
    return undefined
  }
}

/** Where nothing is kept on disk. */
export function lettersInMemory(): UnfiledLettersOf {
  const letters = new Map<string, UnfiledLetter>()
  return ([serverId, username]) => {
    const owner = JSON.stringify([serverId, username.toLowerCase()])
    return {
      list: () => [...letters].flatMap(([key, letter]) => (key.startsWith(owner) ? letter : [])),
      add: (letter) => void letters.set(owner + letter.emailId, letter),
      delete: ({ emailId }) => void letters.delete(owner + emailId),
    }
  }
}
