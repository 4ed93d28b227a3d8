import type { ImapAttribute } from 'imapflow'

/** What to look for. An `and` of nothing is every message, an `or` of nothing is none. */
export type SearchNode =
  | { and: SearchNode[] }
  | { or: SearchNode[] }
  | { not: SearchNode }
  | { flag: string; set: boolean }
  | { field: 'text' | 'from' | 'to' | 'cc' | 'bcc' | 'subject' | 'body'; value: string }
  /** An empty value finds every message that has the field. */
  | { header: string; value: string }
  /** By the day of arrival, in whatever time zone the server keeps. */
  | { since: Date }
  | { before: Date }
  /** In bytes, not counting the number itself. */
  | { larger: number }
  | { smaller: number }
  | { uid: string }
  /** Changed at this number or later. */
  | { modseq: string }
  /** Gmail's number of a conversation, and its own search language. */
  | { thread: string }
  | { gmraw: string }

/** System flags have keys of their own, each with an opposite. */
const SYSTEM_FLAGS = ['\\seen', '\\flagged', '\\answered', '\\draft', '\\deleted']
const QUOTABLE = /^[\x20-\x7e\t]*$/

/** The same search without the UIDs that it is limited to, for servers that take none, and what chooses by them then. */
export function withoutUids(node: SearchNode): { node: SearchNode; isMeant: (uid: number) => boolean } | undefined {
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
    isMeant: (uid) => ranges.every((set) => set.some(isWithin(uid))),
  }
}

/** The keys of an IMAP search, with the charset where one is needed. */
export function searchKeys(node: SearchNode): { charset: 'UTF-8' | 'US-ASCII'; keys: ImapAttribute[] } {
  const keys = keysOf(node)
  return { charset: keys.some(hasLiteral) ? 'UTF-8' : 'US-ASCII', keys }
}

function keysOf(node: SearchNode): ImapAttribute[] {
  if ('and' in node) return node.and.length === 0 ? [atom('ALL')] : node.and.flatMap(keysOf)
  if ('or' in node) return eitherOf(node.or)
  if ('not' in node) return [atom('NOT'), ...single(node.not)]
  if ('flag' in node) return flagKeys(node.flag, node.set)
  if ('field' in node) return [atom(node.field.toUpperCase()), textToken(node.value)]
  if ('header' in node) return [atom('HEADER'), textToken(node.header), textToken(node.value)]
  if ('since' in node) return [atom('SINCE'), atom(day(node.since))]
  if ('before' in node) return [atom('BEFORE'), atom(day(node.before))]
  if ('larger' in node) return [atom('LARGER'), atom(String(node.larger))]
  if ('smaller' in node) return [atom('SMALLER'), atom(String(node.smaller))]
  if ('uid' in node) return [atom('UID'), { type: 'SEQUENCE', value: node.uid }]
  if ('modseq' in node) return [atom('MODSEQ'), atom(node.modseq)]
  if ('thread' in node) return [atom('X-GM-THRID'), atom(node.thread)]
  return [atom('X-GM-RAW'), textToken(node.gmraw)]
}

function eitherOf([first, ...others]: SearchNode[]): ImapAttribute[] {
  if (!first) return [atom('NOT'), atom('ALL')]
  return others.length === 0 ? keysOf(first) : [atom('OR'), ...single(first), ...single({ or: others })]
}

/** What stands for one key: several are bracketed. */
function single(node: SearchNode): ImapAttribute[] {
  const keys = keysOf(node)
  return 'and' in node && node.and.length > 1 ? [keys] : keys
}

function flagKeys(flag: string, set: boolean): ImapAttribute[] {
  if (SYSTEM_FLAGS.includes(flag.toLowerCase())) return [atom(`${set ? '' : 'UN'}${flag.slice(1).toUpperCase()}`)]
  return [atom(set ? 'KEYWORD' : 'UNKEYWORD'), atom(flag)]
}

function atom(value: string): ImapAttribute {
  return { type: 'ATOM', value }
}

function textToken(value: string): ImapAttribute {
  return QUOTABLE.test(value) ? { type: 'STRING', value } : { type: 'LITERAL', value: Buffer.from(value) }
}

function hasLiteral(token: ImapAttribute): boolean {
  return Array.isArray(token) ? token.some(hasLiteral) : token?.type === 'LITERAL'
}

/** "5-Mar-2026" */
function day(date: Date): string {
  const [, number, month, year] = date.toUTCString().split(' ')
  return `${Number(number)}-${month}-${year}`
}
