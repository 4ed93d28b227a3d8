import { isNonEmptyLine, isObject, type JsonObject } from '../../../shared/lib/json.ts'
import type { SearchCriteria } from '../../../shared/mail/mail.ts'
import { validTagKeyword } from '../../../shared/mail/mail-tags.ts'
import { domainForms } from '../../lib/international-domains.ts'
import { toTypedText } from '../../lib/search-words.ts'

const MAX_TEXT_LENGTHS = { from: 500, to: 500, subject: 500, mailboxId: 1024 }
const FLAGS = {
  unread: { notKeyword: '$seen' },
  starred: { hasKeyword: '$flagged' },
  attachments: { hasAttachment: true },
}
const TEXT_FIELDS = ['from', 'to', 'subject', 'mailboxId'] as const
const DATE_FIELDS = ['after', 'before'] as const
const FLAG_FIELDS = ['unread', 'starred', 'attachments'] as const
const FIELDS = new Set<string>(['keyword', ...TEXT_FIELDS, ...DATE_FIELDS, ...FLAG_FIELDS])

/** Returns all spellings of a keyword. */
export type SpellingsOf = (keyword: string) => string[]

/**
 * Converts the fields of the advanced search, as JSON text or as an object, into JMAP filter conditions. The errors
 * that it throws are shown to users.
 */
export function searchConditions(raw: unknown, spellingsOf: SpellingsOf = (keyword) => [keyword]): JsonObject[] {
  const fields = searchFields(raw)
  const conditions: JsonObject[] = []
  if (fields.keyword !== undefined) conditions.push(anyOf('hasKeyword', spellingsOf(fields.keyword)))
  for (const name of TEXT_FIELDS) {
    const value = toTypedText(fields[name] ?? '').trim()
    if (value) conditions.push(name === 'mailboxId' ? { inMailbox: value } : textCondition(name, value))
  }
  // JMAP doesn't allow fractions of a second that are zero (RFC 8620, section 1.4).
  for (const name of DATE_FIELDS) if (fields[name]) conditions.push({ [name]: fields[name].replace('.000Z', 'Z') })
  for (const name of FLAG_FIELDS) if (fields[name]) conditions.push(FLAGS[name])
  return conditions
}

/** Returns a condition that finds internationalized domains in both forms, as mail servers take them for different ones. */
export const textCondition = (field: string, text: string) => anyOf(field, domainForms(text))

function anyOf(field: string, values: string[]): JsonObject {
  const conditions = values.map((value) => ({ [field]: value }))
  return conditions.length === 1 ? conditions[0]! : { operator: 'OR', conditions }
}

function searchFields(raw: unknown): SearchCriteria {
  const fields = parseFields(raw)
  if (!isObject(fields) || Object.keys(fields).some((name) => !FIELDS.has(name)))
    throw new Error('Invalid search options.')
  const isPresent = (name: string) => fields[name] !== undefined
  if (isPresent('keyword') && !validTagKeyword(fields.keyword)) throw new Error('Choose a valid tag.')
  if (
    TEXT_FIELDS.some(
      (name) => isPresent(name) && fields[name] !== '' && !isNonEmptyLine(fields[name], MAX_TEXT_LENGTHS[name]),
    )
  )
    throw new Error('Check the search fields.')
  if (DATE_FIELDS.some((name) => isPresent(name) && fields[name] !== '' && !isDateTime(fields[name])))
    throw new Error('Choose valid search dates.')
  if (fields.after && fields.before && fields.after >= fields.before)
    throw new Error('The end date must follow the start date.')
  if (FLAG_FIELDS.some((name) => isPresent(name) && typeof fields[name] !== 'boolean'))
    throw new Error('Invalid search filter.')
  return fields
}

function parseFields(raw: unknown): unknown {
  if (typeof raw !== 'string') return raw ?? {}
  try {
    return JSON.parse(raw || '{}')
  } catch {
    return undefined
  }
}

/** Whether a value is a valid date in the format of `toISOString`, which can be sorted as text. */
function isDateTime(value: unknown): boolean {
  if (typeof value !== 'string' || !/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/.test(value)) return false
  const date = new Date(value)
  return !Number.isNaN(date.getTime()) && date.toISOString() === value
}
