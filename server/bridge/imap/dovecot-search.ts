import { indexedAccentSpellings } from '../../lib/search-words.ts'
import type { SearchNode } from './search-node.ts'

type TextTerm = Extract<SearchNode, { field: string }>

/** Some programs leave the space at the end of the line (RFC 3676). */
const LINE_BREAKS = ['\n', ' \n', '\r\n', ' \r\n']
/** The accents of letters that have names in HTML. Programs rarely use the names of other letters. */
const ACCENTS: Record<string, string> = {
  ...{ '\u0300': 'grave', '\u0301': 'acute', '\u0302': 'circ', '\u0303': 'tilde' },
  ...{ '\u0308': 'uml', '\u030a': 'ring', '\u0327': 'cedil' },
}
/** Divided among the words of a search, since long ones would take too long, or be rejected. */
const MAX_SPELLINGS = 40
/** All other messages also have a plain text. Dovecot remembers this field, so it doesn't read them again. */
const MAY_BE_ONLY_HTML: SearchNode = {
  not: { or: ['text/plain', 'multipart/alternative'].map((value) => ({ header: 'Content-Type', value })) },
}

/**
 * Extends a search for Dovecot. It searches the source of texts, where phrases can contain a line break, and letters can
 * be written as "&uuml;".
 */
export function toDovecotSearch(node: SearchNode, maxSpellings = MAX_SPELLINGS / countTexts(node)): SearchNode {
  if ('and' in node) return { and: node.and.map((each) => toDovecotSearch(each, maxSpellings)) }
  if ('or' in node) return { or: node.or.map((each) => toDovecotSearch(each, maxSpellings)) }
  if (!('field' in node)) return node
  const { field, value } = node
  const terms = field === 'text' || field === 'body' ? textTerms(node) : [node]
  const headers = field === 'text' ? (['from', 'subject'] as const) : [field].filter((name) => name !== 'body')
  const spellings = accentSpellings(value, maxSpellings)
  terms.push(...headers.flatMap((header) => spellings.map((spelling) => ({ field: header, value: spelling }))))
  return terms.length > 1 ? { or: terms } : terms[0]!
}

function countTexts(node: SearchNode): number {
  if ('field' in node) return 1
  const nodes = 'and' in node ? node.and : 'or' in node ? node.or : []
  return nodes.reduce((sum, each) => sum + countTexts(each), 0)
}

function textTerms(term: TextTerm): SearchNode[] {
  const html = toHtml(term.value)
  const inHtml = { and: [MAY_BE_ONLY_HTML, withLineBreaks({ field: 'body', value: html })] }
  return html === term.value ? [withLineBreaks(term)] : [withLineBreaks(term), inHtml]
}

function toHtml(text: string): string {
  return text.replaceAll('ß', '&szlig;').replace(/[\u00c0-\u00ff]/g, (character) => {
    const [letter, accent = ''] = character.normalize('NFD')
    return accent in ACCENTS ? `&${letter}${ACCENTS[accent]};` : character
  })
}

/** People type "garcia" and "reunion". Only used for header fields, since Dovecot would have to read all texts again. */
function accentSpellings(word: string, max: number): string[] {
  const spellings = new Set(indexedAccentSpellings(word, max + 1))
  spellings.delete(word)
  return [...spellings].slice(0, max)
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
