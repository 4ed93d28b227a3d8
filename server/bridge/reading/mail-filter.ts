/*
 * Turns the filter of a query into terms for an IMAP search and conditions that are checked
 * separately. The parser takes a top-level AND apart, so that its direct members can set folders,
 * dates and attachments. Deeper operators become nested search nodes, and there a condition that
 * IMAP can't express makes the whole filter fail. Both paths share one translation of properties,
 * in which undefined means "not expressible" and an empty array means "nothing to check".
 */
import { isNonEmptyLine, isNonEmptyString, isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import type { Account } from '../account.ts'
import type { Listing } from '../folders/folders.ts'
import type { SearchNode } from '../imap/search-node.ts'
import { flagFromKeyword, flagsFromKeyword } from '../keywords.ts'
import { type TextField, textNodes } from './text-search.ts'

const MAX_CONDITIONS = 100
const MAX_TEXT_LENGTH = 1000
const TEXT_FIELDS: TextField[] = ['text', 'from', 'to', 'cc', 'bcc', 'subject', 'body']

/** Conditions that IMAP can't express, or not exactly. They are checked here. */
interface LocalConditions {
  /** The paths of the folders to search, or to leave out. */
  onlyFolders: Set<string> | undefined
  excludedFolders: Set<string>
  /** The range of dates, in milliseconds. IMAP can only search for whole days. */
  after: number
  before: number
  hasAttachment: boolean | undefined
}

/** A parsed "Email/query" filter. */
export interface MailFilter extends LocalConditions {
  /** The terms that the server searches for. A message has to match all of them. */
  terms: SearchNode[]
  /** Whether the result changes when flags change. */
  dependsOnFlags: boolean
  findsDrafts: boolean
}

export function parseMailFilter(filter: unknown, account: Account, listing: Listing): MailFilter {
  const terms: SearchNode[] = []
  const local: LocalConditions = {
    onlyFolders: undefined,
    excludedFolders: new Set(),
    after: Number.NEGATIVE_INFINITY,
    before: Number.POSITIVE_INFINITY,
    hasAttachment: undefined,
  }
  // An unknown id gives undefined. As an exclusion it is skipped, but as `inMailbox` it leaves an
  // empty set of folders.
  const pathOf = (id: unknown) => account.folders.find(listing, id)?.path
  const exclude = (ids: unknown[]) => {
    for (const path of ids.map(pathOf)) if (path !== undefined) local.excludedFolders.add(path)
  }

  // Any other filter counts as a list with one condition, and a missing filter as an empty list.
  const isAll = isObject(filter) && filter.operator === 'AND'
  for (const condition of isAll ? conditionsOf(filter) : filter ? [filter] : []) {
    // This has to come before `conditionNode`, which would reject `inMailbox` inside a NOT.
    const folders = excludedFolderIds(condition)
    if (folders) exclude(folders)
    else if (!isObject(condition) || condition.operator !== undefined) terms.push(conditionNode(condition))
    else
      for (const [key, value] of Object.entries(condition)) {
        const nodes = nodesOf(key, value)
        // An empty array is truthy, so `minSize: 0` adds no term and isn't mistaken for a local
        // condition.
        if (nodes) terms.push(...nodes)
        else addLocalCondition(key, value)
      }
  }
  // Looks only at the outermost terms, unlike `hasFlag`, which also descends into nested ones.
  const findsDrafts = terms.some((term) => 'flag' in term && term.set && term.flag === flagFromKeyword('$draft'))
  return { ...local, terms, findsDrafts, dependsOnFlags: terms.some(hasFlag) }

  function addLocalCondition(key: string, value: unknown): void {
    const time = typeof value === 'string' ? Date.parse(value) : Number.NaN
    if (key === 'inMailbox') {
      const path = pathOf(value)
      const folder = new Set(path === undefined ? [] : [path])
      // Conditions are combined with AND, so two different folders leave an empty set. That
      // differs from undefined, which means no restriction.
      local.onlyFolders = local.onlyFolders?.intersection(folder) ?? folder
    } else if (key === 'inMailboxOtherThan' && Array.isArray(value)) exclude(value)
    else if (key === 'after' && !Number.isNaN(time)) local.after = Math.max(local.after, time)
    else if (key === 'before' && !Number.isNaN(time)) local.before = Math.min(local.before, time)
    else if (key === 'hasAttachment' && typeof value === 'boolean' && local.hasAttachment !== !value)
      local.hasAttachment = value
    else throw unsupported(key)
  }
}

function hasFlag(node: SearchNode): boolean {
  if ('and' in node) return node.and.some(hasFlag)
  if ('or' in node) return node.or.some(hasFlag)
  return 'not' in node ? hasFlag(node.not) : 'flag' in node
}

/** Returns the IMAP search for a condition. Throws if IMAP can't express all of it. */
function conditionNode(condition: unknown): SearchNode {
  if (!isObject(condition)) throw unsupported('condition')
  const { operator } = condition
  if (operator === undefined) {
    const nodes = Object.entries(condition).flatMap(([key, value]) => {
      const nodes = nodesOf(key, value)
      if (!nodes) throw unsupported(key)
      return nodes
    })
    // An empty condition becomes an `and` without nodes.
    return nodes.length === 1 ? nodes[0]! : { and: nodes }
  }
  const nodes = conditionsOf(condition).map(conditionNode)
  if (operator === 'AND') return { and: nodes }
  if (operator === 'OR') return { or: nodes }
  // NOT means that none of the conditions match, so NOT [a, b] becomes not (a or b).
  if (operator === 'NOT') return { not: { or: nodes } }
  throw unsupported('operator')
}

function conditionsOf({ conditions }: JsonObject): unknown[] {
  // The limit applies to each operator separately, not to the filter as a whole.
  if (!Array.isArray(conditions) || conditions.length > MAX_CONDITIONS) throw unsupported('conditions')
  return conditions
}

/** Returns the folders that a condition excludes, as they are not part of the IMAP search. */
function excludedFolderIds(condition: unknown): unknown[] | undefined {
  if (!isObject(condition) || condition.operator !== 'NOT') return undefined
  const conditions = conditionsOf(condition)
  const isFolder = (each: unknown): each is JsonObject =>
    isObject(each) && isNonEmptyString(each.inMailbox) && Object.keys(each).length === 1
  // `every` is true for an empty array, hence the check of the length. If just one condition isn't
  // a plain folder, none are taken.
  return conditions.length > 0 && conditions.every(isFolder) ? conditions.map(({ inMailbox }) => inMailbox) : undefined
}

/** Returns the terms for one property of a condition. Undefined if IMAP can't express it. */
function nodesOf(key: string, value: unknown): SearchNode[] | undefined {
  const field = TEXT_FIELDS.find((name) => name === key)
  if (field) return isNonEmptyLine(value, MAX_TEXT_LENGTH) ? textNodes(field, value) : undefined
  if (key === 'hasKeyword' || key === 'notKeyword') return keywordNodes(value, key === 'hasKeyword')
  // IMAP's LARGER excludes the given size, but `minSize` includes it: 1000 becomes larger than
  // 999.
  if (key === 'minSize' && isWholeNumber(value)) return value === 0 ? [] : [{ larger: value - 1 }]
  if (key === 'maxSize' && isWholeNumber(value)) return [{ smaller: value }]
  if (key !== 'header' || !Array.isArray(value) || value.length > 2) return undefined
  const [name, content = ''] = value
  // Visible ASCII characters except the colon, which ends a header name. Spaces and line breaks
  // can't get into the command this way.
  const isName = typeof name === 'string' && /^[!-9;-~]{1,100}$/.test(name)
  const isContent = content === '' || isNonEmptyLine(content, MAX_TEXT_LENGTH)
  return isName && isContent ? [{ header: name, value: content }] : undefined
}

function keywordNodes(keyword: unknown, set: boolean): SearchNode[] | undefined {
  const nodes = (typeof keyword === 'string' ? flagsFromKeyword(keyword) : []).map((flag) => ({ flag, set }))
  // A keyword may stand for several flags. Any of them is enough to have it, but all must be
  // absent to not have it.
  if (nodes.length > 1) return [set ? { or: nodes } : { and: nodes }]
  return nodes.length === 1 ? nodes : undefined
}

/**
 * Only creates the error, so callers have to throw it.
 */
function unsupported(name: string): MethodError {
  return new MethodError('unsupportedFilter', `Messages can't be searched by this ${name}.`)
}
