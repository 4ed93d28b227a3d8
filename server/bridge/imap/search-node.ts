import type { ImapAttribute } from 'imapflow'
import { atom } from './imapflow-internals.ts'

/** A search. An empty `and` matches every message, an empty `or` matches none. */
export type SearchNode =
  | { and: SearchNode[] }
  | { or: SearchNode[] }
  | { not: SearchNode }
  | { flag: string; set: boolean }
  | { field: 'text' | 'from' | 'to' | 'cc' | 'bcc' | 'subject' | 'body'; value: string }
  /** An empty value matches every message that has the field. */
  | { header: string; value: string }
  /** By the day of arrival, in the server's time zone. */
  | { since: Date }
  | { before: Date }
  /** In bytes. A message of exactly this size doesn't match. */
  | { larger: number }
  | { smaller: number }
  | { uid: string }
  /** Matches messages with this modseq or a higher one. */
  | { modseq: string }
  /** Gmail's conversation id, and a query in Gmail's own search syntax. */
  | { thread: string }
  | { gmraw: string }

/** IMAP has search keys for each system flag and for its absence. */
const SYSTEM_FLAGS = ['\\seen', '\\flagged', '\\answered', '\\draft', '\\deleted']
const QUOTABLE_TEXT = /^[\x20-\x7e\t]*$/

/**
 * Returns the search without its UID ranges, for servers that don't support them, and a function that filters the
 * result by those ranges.
 */
export function withoutUids(node: SearchNode): { node: SearchNode; matches: (uid: number) => boolean } | undefined {
  const terms = 'and' in node ? node.and : [node]
  const sets = terms.flatMap((term) => ('uid' in term ? term.uid : []))
  if (sets.length === 0) return undefined
  const ranges = sets.map((set) => set.split(',').map((range) => range.replace('*', 'Infinity').split(':').map(Number)))
  const isWithin =
    (uid: number) =>
    ([first, last = first]: number[]) =>
      uid >= first! && uid <= last!
  return {
    node: { and: terms.filter((term) => !('uid' in term)) },
    matches: (uid) => ranges.every((set) => set.some(isWithin(uid))),
  }
}

/** Returns the search without flags that contain "~", for servers that reject them and so have none. */
export function withoutTildes(node: SearchNode): SearchNode {
  const simplify = (terms: SearchNode[]) =>
    terms.filter((term) => !('flag' in term && term.flag.includes('~'))).map(withoutTildes)
  if ('and' in node) return { and: simplify(node.and) }
  if ('or' in node) return { or: simplify(node.or) }
  return 'not' in node ? { not: withoutTildes(node.not) } : node
}

/** Returns the keys of an IMAP search, and the charset of their text. */
export function searchKeys(node: SearchNode): { charset: 'UTF-8' | 'US-ASCII'; keys: ImapAttribute[] } {
  const keys = keysOf(node)
  return { charset: keys.some(containsLiteral) ? 'UTF-8' : 'US-ASCII', keys }
}

function keysOf(node: SearchNode): ImapAttribute[] {
  if ('and' in node) return node.and.length === 0 ? [atom('ALL')] : node.and.flatMap(keysOf)
  if ('or' in node) return orKeys(node.or)
  if ('not' in node) return [atom('NOT'), ...singleKey(node.not)]
  if ('flag' in node) return flagKeys(node.flag, node.set)
  if ('field' in node) return [atom(node.field.toUpperCase()), textArgument(node.value)]
  if ('header' in node) return [atom('HEADER'), textArgument(node.header), textArgument(node.value)]
  if ('since' in node) return [atom('SINCE'), atom(imapDate(node.since))]
  if ('before' in node) return [atom('BEFORE'), atom(imapDate(node.before))]
  if ('larger' in node) return [atom('LARGER'), atom(String(node.larger))]
  if ('smaller' in node) return [atom('SMALLER'), atom(String(node.smaller))]
  if ('uid' in node) return [atom('UID'), { type: 'SEQUENCE', value: node.uid }]
  if ('modseq' in node) return [atom('MODSEQ'), atom(node.modseq)]
  if ('thread' in node) return [atom('X-GM-THRID'), atom(node.thread)]
  return [atom('X-GM-RAW'), textArgument(node.gmraw)]
}

function orKeys([first, ...others]: SearchNode[]): ImapAttribute[] {
  if (!first) return [atom('NOT'), atom('ALL')]
  return others.length === 0 ? singleKey(first) : [atom('OR'), ...singleKey(first), ...singleKey({ or: others })]
}

/** Returns a single key. Several keys are put into parentheses. */
function singleKey(node: SearchNode): ImapAttribute[] {
  const keys = keysOf(node)
  return 'and' in node && node.and.length > 1 ? [keys] : keys
}

function flagKeys(flag: string, set: boolean): ImapAttribute[] {
  if (SYSTEM_FLAGS.includes(flag.toLowerCase())) return [atom(`${set ? '' : 'UN'}${flag.slice(1).toUpperCase()}`)]
  return [atom(set ? 'KEYWORD' : 'UNKEYWORD'), atom(flag)]
}

function textArgument(value: string): ImapAttribute {
  return QUOTABLE_TEXT.test(value) ? { type: 'STRING', value } : { type: 'LITERAL', value: Buffer.from(value) }
}

function containsLiteral(token: ImapAttribute): boolean {
  return Array.isArray(token) ? token.some(containsLiteral) : token?.type === 'LITERAL'
}

/** "5-Mar-2026" */
function imapDate(date: Date): string {
  const [, number, month, year] = date.toUTCString().split(' ')
  return `${Number(number)}-${month}-${year}`
}
