import { batches } from '../../jmap/ids.ts'
import { othersTurn } from '../../lib/others-turn.ts'
import { asText, headerValues, parseHeaders } from '../../mime/headers.ts'
import type { SearchNode } from '../imap/search-node.ts'
import type { Choice } from './matches.ts'

/** Fewer letters in a row stand in nearly every message. */
const TELLING = /[a-z0-9]{4}/i
/** Messages that can be read while others wait. */
const PORTION = 500
const FIELDS = ['From', 'To', 'Cc', 'Bcc', 'Subject']

export type Word = Extract<SearchNode, { field: string }>

interface AsciiSearch {
  terms: SearchNode[]
  /** Words of which too little is left: they are looked for in the header fields of what the server finds. */
  words: Word[]
}

/**
 * What to ask instead of a server that knows ASCII alone: for the rest of each word, which finds some messages too many.
 * Nothing where that is no way.
 */
export function inAscii(terms: readonly SearchNode[]): AsciiSearch | undefined {
  const isForeign = (term: SearchNode) => /[^ -~]/.test(JSON.stringify(term))
  const foreign = terms.filter(isForeign)
  const words = foreign.filter((term) => 'field' in term)
  const short = words.filter(({ value }) => !TELLING.test(value))
  if (words.length === 0 || words.length < foreign.length || short.some(({ field }) => field === 'body'))
    return undefined
  const others = terms.filter((term) => !isForeign(term))
  return { terms: [...others, ...words.flatMap(piecesOf)], words: short }
}

function piecesOf({ field, value }: Word): Word[] {
  const pieces = value.match(/[ -~]+/g) ?? []
  return pieces.filter((piece) => /\w\w/.test(piece)).map((piece) => ({ field, value: piece.trim() }))
}

/** Chooses the messages that have all these words in their subject, or among their senders and recipients. */
export function wordChoice(path: string, words: readonly Word[]): Choice | undefined {
  if (words.length === 0) return undefined
  return async (mailbox, uids) => {
    const way = uids.length > PORTION ? mailbox.aside() : mailbox
    const chosen = new Set<number>()
    for (const portion of batches(uids, PORTION))
      for (const { uid, headers = '' } of await way.fetch(path, portion, { headers: FIELDS })) {
        await othersTurn()
        const fields = parseHeaders(headers)
        const textOf = (name: string) => headerValues(fields, name).map(asText).join('\n').toLowerCase()
        const isIn = ({ field, value }: Word) =>
          (field === 'text' ? FIELDS : [field]).some((name) =>
            textOf(name).includes(value.normalize('NFC').toLowerCase()),
          )
        if (words.every(isIn)) chosen.add(uid)
      }
    return chosen
  }
}
