import { type JsonObject, line, object, text, whole } from '../../../shared/lib/json.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import type { Account } from '../account.ts'
import type { Listing } from '../folders/folders.ts'
import type { SearchNode } from '../imap/search-node.ts'
import { flagsFromKeyword } from '../keywords.ts'

const MOST_CONDITIONS = 100
const LONGEST_TEXT = 1000
const TEXT_FIELDS = ['text', 'from', 'to', 'cc', 'bcc', 'subject', 'body'] as const
const KEYWORD_FIELDS = ['hasKeyword', 'notKeyword']

/** What to look for, and where. */
export interface MailFilter {
  /** The paths of the one folder to look in, or of those to leave out. */
  only: Set<string> | undefined
  except: Set<string>
  /** What the server looks for; a message has to meet all of it. */
  terms: SearchNode[]
  /** Bounds of the arrival, in milliseconds: IMAP knows no time of day. */
  after: number
  before: number
  hasAttachment: boolean | undefined
  /** Whether the list changes when messages are only marked. */
  readsFlags: boolean
  findsDrafts: boolean
}

export function mailFilter(filter: unknown, account: Account, listing: Listing): MailFilter {
  const found: MailFilter = {
    only: undefined,
    except: new Set(),
    terms: [],
    after: Number.NEGATIVE_INFINITY,
    before: Number.POSITIVE_INFINITY,
    hasAttachment: undefined,
    readsFlags: false,
    findsDrafts: false,
  }
  const pathOf = (id: unknown) => account.folders.find(listing, id)?.path
  const leaveOut = (ids: unknown[]) => {
    for (const path of ids.map(pathOf)) if (path !== undefined) found.except.add(path)
  }

  const isAll = object(filter) && filter.operator === 'AND'
  for (const condition of isAll ? conditionsOf(filter) : filter ? [filter] : []) {
    const folders = leftOut(condition)
    if (folders) leaveOut(folders)
    else found.terms.push(...termsOf(condition, false))
  }
  return found

  function termsOf(condition: unknown, isNested: boolean): SearchNode[] {
    if (!object(condition)) throw unsupported('condition')
    if (condition.operator !== undefined) return [operation(condition)]
    return Object.entries(condition).flatMap(([key, value]) => {
      const term = termOf(key, value)
      if (term) {
        found.readsFlags ||= KEYWORD_FIELDS.includes(key)
        found.findsDrafts ||= !isNested && key === 'hasKeyword' && value === '$draft'
        return term
      }
      if (key === 'minSize' && value === 0) return []
      if (isNested) throw unsupported(key)
      narrow(key, value)
      return []
    })
  }

  function operation(condition: JsonObject): SearchNode {
    const nodes = conditionsOf(condition).map((each) => ({ and: termsOf(each, true) }))
    if (condition.operator === 'AND') return { and: nodes }
    if (condition.operator === 'OR') return { or: nodes }
    if (condition.operator === 'NOT') return { not: { or: nodes } }
    throw unsupported('operator')
  }

  /** What no server looks for: that is settled here. */
  function narrow(key: string, value: unknown): void {
    const time = typeof value === 'string' ? Date.parse(value) : Number.NaN
    if (key === 'inMailbox') {
      const path = pathOf(value)
      const here = new Set(path === undefined ? [] : [path])
      found.only = found.only?.intersection(here) ?? here
    } else if (key === 'inMailboxOtherThan' && Array.isArray(value)) leaveOut(value)
    else if (key === 'after' && !Number.isNaN(time)) found.after = Math.max(found.after, time)
    else if (key === 'before' && !Number.isNaN(time)) found.before = Math.min(found.before, time)
    else if (key === 'hasAttachment' && typeof value === 'boolean' && found.hasAttachment !== !value)
      found.hasAttachment = value
    else throw unsupported(key)
  }
}

function conditionsOf({ conditions }: JsonObject): unknown[] {
  if (!Array.isArray(conditions) || conditions.length > MOST_CONDITIONS) throw unsupported('conditions')
  return conditions
}

/** Folders that are not to be looked in are no question to the server. */
function leftOut(condition: unknown): unknown[] | undefined {
  if (!object(condition) || condition.operator !== 'NOT') return undefined
  const conditions = conditionsOf(condition)
  const isFolder = (each: unknown): each is JsonObject =>
    object(each) && text(each.inMailbox) && Object.keys(each).length === 1
  return conditions.length > 0 && conditions.every(isFolder) ? conditions.map(({ inMailbox }) => inMailbox) : undefined
}

function termOf(key: string, value: unknown): SearchNode | undefined {
  const field = TEXT_FIELDS.find((name) => name === key)
  // IMAP takes any text for a phrase, and quotes for a part of it.
  if (field && line(value, LONGEST_TEXT)) return { field, value: /^"(.+)"$/.exec(value)?.[1] ?? value }
  if (KEYWORD_FIELDS.includes(key)) {
    const set = key === 'hasKeyword'
    const terms = (typeof value === 'string' ? flagsFromKeyword(value) : []).map((flag) => ({ flag, set }))
    return terms.length > 1 ? (set ? { or: terms } : { and: terms }) : terms[0]
  }
  if (key === 'minSize' && whole(value, 1)) return { larger: value - 1 }
  if (key === 'maxSize' && whole(value)) return { smaller: value }
  if (key === 'header' && Array.isArray(value) && value.length <= 2) {
    const [name, content = ''] = value
    const isName = typeof name === 'string' && /^[!-9;-~]{1,100}$/.test(name)
    return isName && (content === '' || line(content, LONGEST_TEXT)) ? { header: name, value: content } : undefined
  }
  return undefined
}

function unsupported(name: string): MethodError {
  return new MethodError('unsupportedFilter', `Messages are not found by this ${name}.`)
}
