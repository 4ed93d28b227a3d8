import type { SearchNode } from './search-node.ts'

type TextTerm = Extract<SearchNode, { field: string }>

/** Some programs leave the space at the end of the line (RFC 3676). */
const LINE_BREAKS = ['\n', ' \n', '\r\n', ' \r\n']
/** The accents of letters that have names in HTML. Programs rarely use the names of other letters. */
const ACCENTS: Record<string, string> = {
  ...{ '\u0300': 'grave', '\u0301': 'acute', '\u0302': 'circ', '\u0303': 'tilde' },
  ...{ '\u0308': 'uml', '\u030a': 'ring', '\u0327': 'cedil' },
}
/** All other messages also have a plain text. Dovecot remembers this field, so it doesn't read them again. */
const MAY_BE_ONLY_HTML: SearchNode = {
  not: { or: ['text/plain', 'multipart/alternative'].map((value) => ({ header: 'Content-Type', value })) },
}

/**
 * Extends a search for Dovecot. It searches the source of texts, where phrases can contain a line break, and letters can
 * be written as "&uuml;".
 */
export function toDovecotSearch(node: SearchNode): SearchNode {
  if ('and' in node) return { and: node.and.map(toDovecotSearch) }
  if ('or' in node) return { or: node.or.map(toDovecotSearch) }
  if (!('field' in node && ['text', 'body'].includes(node.field))) return node
  const html = toHtml(node.value)
  const term = withLineBreaks(node)
  if (html === node.value) return term
  return { or: [term, { and: [MAY_BE_ONLY_HTML, withLineBreaks({ field: 'body', value: html })] }] }
}

function toHtml(text: string): string {
  return text.replaceAll('ß', '&szlig;').replace(/[\u00c0-\u00ff]/g, (character) => {
    const [letter, accent = ''] = character.normalize('NFD')
    return accent in ACCENTS ? `&${letter}${ACCENTS[accent]};` : character
  })
}

/** Messages without the longest word are ruled out first, so that this takes no longer than searching for the phrase. */
function withLineBreaks(term: TextTerm): SearchNode {
  const { field, value } = term
  const words = value.split(/(?<!§) /)
  if (words.length === 1) return term
  const [longest = ''] = words.toSorted((a, b) => b.length - a.length)
  const broken = words.slice(1).map((_, index): SearchNode => {
    const start = words.slice(0, index + 1).join(' ')
    const end = words.slice(index + 1).join(' ')
    const phrases = LINE_BREAKS.map((lineBreak) => ({ field, value: start + lineBreak + end }))
    return { and: [{ field, value: `\n${end}` }, { or: phrases }] }
  })
  return { and: [{ field, value: longest }, { or: [term, ...broken] }] }
}
