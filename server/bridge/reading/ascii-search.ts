import { batches } from '../../jmap/ids.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { asText, headerValues, parseHeaders } from '../../mime/headers.ts'
import type { SearchNode } from '../imap/search-node.ts'
import type { MessageFilter } from './matches.ts'

/** Fewer letters in a row stand in nearly every message. */
const SEARCHABLE = /[a-z0-9]{4}/i
/** Messages that can be read while others wait. */
const BATCH_SIZE = 500
const FIELDS = ['From', 'To', 'Cc', 'Bcc', 'Subject']

export type TextTerm = Extract<SearchNode, { field: string }>

interface AsciiSearch {
  terms: SearchNode[]
  /** Words of which too little is left: they are looked for in the header fields of what the server finds. */
  words: TextTerm[]
}

/**
 * What to ask instead of a server that knows ASCII alone: for the rest of each word, which finds some messages too many.
 * Nothing where that is no way.
 */
export function toAsciiSearch(terms: readonly SearchNode[]): AsciiSearch | undefined {
  const isNonAscii = (term: SearchNode) => /[^ -~]/.test(JSON.stringify(term))
  const nonAscii = terms.filter(isNonAscii)
  const words = nonAscii.filter((term) => 'field' in term)
  const short = words.filter(({ value }) => !SEARCHABLE.test(value))
  if (words.length === 0 || words.length < nonAscii.length || short.some(({ field }) => field === 'body'))
    return undefined
  const others = terms.filter((term) => !isNonAscii(term))
  return { terms: [...others, ...words.flatMap(asciiPieces)], words: short }
}

function asciiPieces({ field, value }: TextTerm): TextTerm[] {
  const pieces = value.match(/[ -~]+/g) ?? []
  return pieces.filter((piece) => /\w\w/.test(piece)).map((piece) => ({ field, value: piece.trim() }))
}

/** Chooses the messages that have all these words in their subject, or among their senders and recipients. */
export function textFilter(path: string, texts: readonly TextTerm[]): MessageFilter | undefined {
  if (texts.length === 0) return undefined
  return async (mailbox, uids) => {
    const connection = uids.length > BATCH_SIZE ? mailbox.inBackground() : mailbox
    const matching = new Set<number>()
    for (const batch of batches(uids, BATCH_SIZE))
      for (const { uid, headers = '' } of await connection.fetch(path, batch, { headers: FIELDS })) {
        await yieldToEventLoop()
        const fields = parseHeaders(headers)
        const textOf = (name: string) => headerValues(fields, name).map(asText).join('\n').toLowerCase()
        const isMatch = ({ field, value }: TextTerm) =>
          (field === 'text' ? FIELDS : [field]).some((name) =>
            textOf(name).includes(value.normalize('NFC').toLowerCase()),
          )
        if (texts.every(isMatch)) matching.add(uid)
      }
    return matching
  }
}
