import { isNonEmptyLine, isNonEmptyString, isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import { searchWords, spellings } from '../../lib/search-words.ts'
import type { Account } from '../account.ts'
import type { Listing } from '../folders/folders.ts'
import type { SearchNode } from '../imap/search-node.ts'
import { flagsFromKeyword } from '../keywords.ts'

const MAX_CONDITIONS = 100
const MAX_TEXT_LENGTH = 1000
/** Longer phrases often contain a line break in the text, which Dovecot doesn't take for a space. */
const MAX_PHRASE_LENGTH = 30
/**
 * Punctuation around a word, as in "(draft)" or a dictated "contract." Short words such as "No." keep their period, since
 * they would be found in nearly all messages.
 */
const PUNCTUATION = /^[([]+(?=.*[\p{L}\p{N}])|(?<=[\p{L}\p{N}].*)[,;:?!)]+$|(?<=\S{4})\p{P}+$/gu
/** A mark such as "[EXT]" in a subject. Without its brackets, it would be found in words such as "next". */
const SHORT_MARK = /^[([].{1,3}[)\]]$/u
const TEXT_FIELDS = ['text', 'from', 'to', 'cc', 'bcc', 'subject', 'body'] as const
const KEYWORD_FIELDS = ['hasKeyword', 'notKeyword']

/** A parsed "Email/query" filter. */
export interface MailFilter {
  /** The paths of the folders to search, or to leave out. */
  onlyFolders: Set<string> | undefined
  excludedFolders: Set<string>
  /** The terms that the server searches for. A message has to match all of them. */
  terms: SearchNode[]
  /** The range of dates, in milliseconds. IMAP can only search for whole days. */
  after: number
  before: number
  hasAttachment: boolean | undefined
  /** Whether the result changes when flags change. */
  dependsOnFlags: boolean
  findsDrafts: boolean
}

export function parseMailFilter(filter: unknown, account: Account, listing: Listing): MailFilter {
  const result: MailFilter = {
    onlyFolders: undefined,
    excludedFolders: new Set(),
    terms: [],
    after: Number.NEGATIVE_INFINITY,
    before: Number.POSITIVE_INFINITY,
    hasAttachment: undefined,
    dependsOnFlags: false,
    findsDrafts: false,
  }
  const pathOf = (id: unknown) => account.folders.find(listing, id)?.path
  const exclude = (ids: unknown[]) => {
    for (const path of ids.map(pathOf)) if (path !== undefined) result.excludedFolders.add(path)
  }

  const isAll = isObject(filter) && filter.operator === 'AND'
  for (const condition of isAll ? conditionsOf(filter) : filter ? [filter] : []) {
    const folders = excludedFolderIds(condition)
    if (folders) exclude(folders)
    else result.terms.push(...termsOf(condition, false))
  }
  return result

  function termsOf(condition: unknown, isNested: boolean): SearchNode[] {
    if (!isObject(condition)) throw unsupported('condition')
    if (condition.operator !== undefined) return [operatorNode(condition)]
    return Object.entries(condition).flatMap(([key, value]) => {
      const field = TEXT_FIELDS.find((name) => name === key)
      if (field && isNonEmptyLine(value, MAX_TEXT_LENGTH))
        return searchWords(value)
          .flatMap((word) => (['text', 'body'].includes(field) ? splitLongPhrase(word) : word))
          .map((word) => wordNode(field, word))
      const term = termOf(key, value)
      if (term) {
        result.dependsOnFlags ||= KEYWORD_FIELDS.includes(key)
        result.findsDrafts ||= !isNested && key === 'hasKeyword' && value === '$draft'
        return term
      }
      if (key === 'minSize' && value === 0) return []
      if (isNested) throw unsupported(key)
      addLocalCondition(key, value)
      return []
    })
  }

  function operatorNode(condition: JsonObject): SearchNode {
    const nodes = conditionsOf(condition).map((each) => {
      const terms = termsOf(each, true)
      return terms.length === 1 ? terms[0]! : { and: terms }
    })
    if (condition.operator === 'AND') return { and: nodes }
    if (condition.operator === 'OR') return { or: nodes }
    if (condition.operator === 'NOT') return { not: { or: nodes } }
    throw unsupported('operator')
  }

  /** Adds a condition that IMAP can't express and that is checked here. */
  function addLocalCondition(key: string, value: unknown): void {
    const time = typeof value === 'string' ? Date.parse(value) : Number.NaN
    if (key === 'inMailbox') {
      const path = pathOf(value)
      const folder = new Set(path === undefined ? [] : [path])
      result.onlyFolders = result.onlyFolders?.intersection(folder) ?? folder
    } else if (key === 'inMailboxOtherThan' && Array.isArray(value)) exclude(value)
    else if (key === 'after' && !Number.isNaN(time)) result.after = Math.max(result.after, time)
    else if (key === 'before' && !Number.isNaN(time)) result.before = Math.min(result.before, time)
    else if (key === 'hasAttachment' && typeof value === 'boolean' && result.hasAttachment !== !value)
      result.hasAttachment = value
    else throw unsupported(key)
  }
}

function conditionsOf({ conditions }: JsonObject): unknown[] {
  if (!Array.isArray(conditions) || conditions.length > MAX_CONDITIONS) throw unsupported('conditions')
  return conditions
}

/** Returns the folders that a condition excludes, as they are not part of the IMAP search. */
function excludedFolderIds(condition: unknown): unknown[] | undefined {
  if (!isObject(condition) || condition.operator !== 'NOT') return undefined
  const conditions = conditionsOf(condition)
  const isFolder = (each: unknown): each is JsonObject =>
    isObject(each) && isNonEmptyString(each.inMailbox) && Object.keys(each).length === 1
  return conditions.length > 0 && conditions.every(isFolder) ? conditions.map(({ inMailbox }) => inMailbox) : undefined
}

/** Few other messages contain all words of a long phrase. */
function splitLongPhrase(word: string): string[] {
  const isLongPhrase = word.startsWith('"') && word.length > MAX_PHRASE_LENGTH
  return isLongPhrase ? searchWords(word.slice(1, -1)) : [word]
}

/** IMAP looks for exactly the given characters, so all spellings of a word are searched for. */
function wordNode(field: (typeof TEXT_FIELDS)[number], word: string): SearchNode {
  const text = /^"(.+)"$/.exec(word)?.[1] ?? (SHORT_MARK.test(word) ? word : word.replace(PUNCTUATION, ''))
  const nodes = spellings(text).map((value) => ({ field, value }))
  return nodes.length > 1 ? { or: nodes } : nodes[0]!
}

function termOf(key: string, value: unknown): SearchNode | undefined {
  if (KEYWORD_FIELDS.includes(key)) {
    const set = key === 'hasKeyword'
    const terms = (typeof value === 'string' ? flagsFromKeyword(value) : []).map((flag) => ({ flag, set }))
    return terms.length > 1 ? (set ? { or: terms } : { and: terms }) : terms[0]
  }
  if (key === 'minSize' && isWholeNumber(value, 1)) return { larger: value - 1 }
  if (key === 'maxSize' && isWholeNumber(value)) return { smaller: value }
  if (key === 'header' && Array.isArray(value) && value.length <= 2) {
    const [name, content = ''] = value
    const isName = typeof name === 'string' && /^[!-9;-~]{1,100}$/.test(name)
    return isName && (content === '' || isNonEmptyLine(content, MAX_TEXT_LENGTH))
      ? { header: name, value: content }
      : undefined
  }
  return undefined
}

function unsupported(name: string): MethodError {
  return new MethodError('unsupportedFilter', `Messages can't be searched by this ${name}.`)
}
