import { batches } from '../../jmap/ids.ts'
import { domainForms } from '../../lib/international-domains.ts'
import { toPlainSpelling } from '../../lib/search-words.ts'
import { yieldToEventLoop } from '../../lib/yield-to-event-loop.ts'
import { asText, headerValues, parseHeaders } from '../../mime/headers.ts'
import type { SearchNode } from '../imap/search-node.ts'
import type { MessageFilter } from './matches.ts'

/** Shorter texts occur in almost every message, except sections of a law such as "§ 40". */
const SEARCHABLE = /[a-z0-9]{4}|§/i
/** With this many others, such as in a quoted sentence, the short words aren't needed to find the right messages. */
const ENOUGH_WORDS = 3
/** Reading so few messages doesn't block other requests for long. */
const BATCH_SIZE = 500
const FIELDS = ['From', 'To', 'Cc', 'Bcc', 'Subject']

export type TextTerm = Extract<SearchNode, { field: string }>

interface AsciiSearch {
  terms: SearchNode[]
  /**
   * Words with too few ASCII characters. They are searched for in the header fields of the messages that the server
   * finds.
   */
  shortWords: TextTerm[]
}

/**
 * Returns a search for a server that supports only ASCII. It contains the ASCII parts of each word, so it may find too
 * many messages. Undefined if that doesn't work for this search.
 */
export function toAsciiSearch(nodes: readonly SearchNode[]): AsciiSearch | undefined {
  const terms = nodes.map(withOneSpelling)
  const isNonAscii = (term: SearchNode) => /[^ -~]/.test(JSON.stringify(term))
  const nonAscii = terms.filter(isNonAscii)
  const words = nonAscii.filter((term) => 'field' in term)
  const short = words.filter(({ value }) => !SEARCHABLE.test(value))
  const hasEnoughOthers = terms.filter((term) => 'field' in term).length - short.length >= ENOUGH_WORDS
  const shortWords = hasEnoughOthers ? [] : short
  if (!nodes.some(isNonAscii) || words.length < nonAscii.length || shortWords.some(({ field }) => field === 'body'))
    return undefined
  const others = terms.filter((term) => !isNonAscii(term))
  return { terms: [...others, ...words.flatMap(asciiPieces)], shortWords }
}

/**
 * Returns the spelling with the fewest ASCII characters, as these are part of the other ones, too. Of an
 * internationalized domain, returns the ASCII form.
 */
function withOneSpelling(node: SearchNode): SearchNode {
  const alternatives = 'or' in node ? node.or : []
  const terms = alternatives.filter((each) => 'field' in each)
  const [first] = terms
  const last = terms.at(-1)
  if (!first || !last || terms.length < alternatives.length) return node
  const areFormsOf = (firstForm: (text: string) => string | undefined) =>
    terms.every(({ field, value }) => field === first.field && firstForm(value) === first.value)
  if (areFormsOf(toPlainSpelling)) return last
  return areFormsOf((text) => domainForms(text)[0]) ? first : node
}

function asciiPieces({ field, value }: TextTerm): TextTerm[] {
  const pieces = value.match(/[ -~]+/g) ?? []
  return pieces.filter((piece) => /\w\w/.test(piece)).map((piece) => ({ field, value: piece.trim() }))
}

/** Returns a filter for messages that contain all these texts in the subject, the sender or the recipients. */
export function textFilter(path: string, texts: readonly TextTerm[]): MessageFilter | undefined {
  if (texts.length === 0) return undefined
  return async (mailbox, uids) => {
    const connection = uids.length > BATCH_SIZE ? mailbox.inBackground() : mailbox
    const matching = new Set<number>()
    for (const batch of batches(uids, BATCH_SIZE))
      for (const { uid, headers = '' } of await connection.fetch(path, batch, { headers: FIELDS })) {
        await yieldToEventLoop()
        const fields = parseHeaders(headers)
        const textOf = (name: string) =>
          toPlainSpelling(headerValues(fields, name).map(asText).join('\n')).toLowerCase()
        const isMatch = ({ field, value }: TextTerm) =>
          (field === 'text' ? FIELDS : [field]).some((name) =>
            textOf(name).includes(toPlainSpelling(value).toLowerCase()),
          )
        if (texts.every(isMatch)) matching.add(uid)
      }
    return matching
  }
}
