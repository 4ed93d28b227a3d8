import { type JsonObject, object, text, whole } from '../../../shared/lib/json.ts'
import { exactRecord, listOf, nullable } from '../../../shared/lib/record.ts'
import { ShortMemory } from '../../jmap/sign-in-memory.ts'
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

/** Of one mailbox. A provider that files nothing must not fill the disk. */
const MOST_LETTERS = 200
const MOST_IN_MEMORY = 500

const isLetter = exactRecord<UnfiledLetter>({ emailId: text, messageId: nullable(text), sentAt: whole, patch: object })
const areLetters = listOf(isLetter, MOST_LETTERS)

export function storedLetters(directory: string, key: Buffer): UnfiledLettersOf {
  const records = new SealedRecords<UnfiledLetter[]>(directory, key, {
    label: 'bridge-unfiled-v1',
    accept: (letters) => (areLetters(letters) ? letters : undefined),
    failed: (cause) => new Error('Letters that have left could not be noted', { cause }),
  })
  // On a full disk a letter has left all the same, and is filed.
  const unwritten = new ShortMemory<UnfiledLetter[]>({ most: MOST_IN_MEMORY })
  return ([serverId, username]) => {
    const name = { owner: [serverId], id: username.toLowerCase() }
    const key = JSON.stringify(name)
    return lettersIn(
      () => {
        try {
          return unwritten.get(key) ?? records.read(name)?.content
        } catch {
          return undefined
        }
      },
      (letters) => {
        try {
          if (letters.length > 0) records.write(name, letters)
          else records.delete(name)
          unwritten.delete(key)
        } catch {
          unwritten.set(key, letters)
        }
      },
    )
  }
}

/** Where nothing is kept on disk. */
export function lettersInMemory(): UnfiledLettersOf {
  const letters = new ShortMemory<UnfiledLetter[]>({ most: MOST_IN_MEMORY })
  return ([serverId, username]) => {
    const key = JSON.stringify([serverId, username.toLowerCase()])
    return lettersIn(
      () => letters.get(key),
      (left) => (left.length > 0 ? letters.set(key, left) : letters.delete(key)),
    )
  }
}

function lettersIn(read: () => UnfiledLetter[] | undefined, write: (letters: UnfiledLetter[]) => void): UnfiledLetters {
  const list = () => read() ?? []
  const others = ({ emailId }: UnfiledLetter) => list().filter((letter) => letter.emailId !== emailId)
  return {
    list,
    add: (letter) => write([...others(letter), letter].slice(-MOST_LETTERS)),
    delete: (letter) => write(others(letter)),
  }
}
