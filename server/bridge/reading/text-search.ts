import { searchWords, spellings } from '../../lib/search-words.ts'
import type { SearchNode } from '../imap/search-node.ts'

/** Longer phrases would take long to find, since the text can have line breaks in many places. */
const MAX_PHRASE_LENGTH = 30
/**
 * Punctuation around a word, as in "(draft)" or a dictated "contract." Short words such as "No." keep their period, since
 * they would be found in nearly all messages.
 */
const PUNCTUATION = /^[([]+(?=.*[\p{L}\p{N}])|(?<=[\p{L}\p{N}].*)[,;:?!)]+$|(?<=\S{4})\p{P}+$/gu
/** A mark such as "[EXT]" in a subject. Without its brackets, it would be found in words such as "next". */
const SHORT_MARK = /^[([].{1,3}[)\]]$/u

export type TextField = 'text' | 'from' | 'to' | 'cc' | 'bcc' | 'subject' | 'body'

/** Returns a term for each word or phrase of a text. */
export function textNodes(field: TextField, text: string): SearchNode[] {
  const words = searchWords(text)
  const terms = field === 'text' || field === 'body' ? words.flatMap(splitLongPhrase) : words
  return terms.map((word) => wordNode(field, word))
}

/** Few other messages contain all words of a long phrase. */
function splitLongPhrase(word: string): string[] {
  const isLongPhrase = word.startsWith('"') && word.length > MAX_PHRASE_LENGTH
  return isLongPhrase ? searchWords(word.slice(1, -1)) : [word]
}

/** IMAP looks for exactly the given characters, so all spellings of a word are searched for. */
function wordNode(field: TextField, word: string): SearchNode {
  const text = /^"(.+)"$/.exec(word)?.[1] ?? (SHORT_MARK.test(word) ? word : word.replace(PUNCTUATION, ''))
  const nodes = spellings(text).map((value) => ({ field, value }))
  return nodes.length > 1 ? { or: nodes } : nodes[0]!
}
