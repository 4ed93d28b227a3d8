import { type JsonObject, isNonEmptyLine, isObject } from '../../../shared/lib/json.ts'
import type { SearchCriteria } from '../../../shared/mail/mail.ts'
import { validTagKeyword } from '../../../shared/mail/mail-tags.ts'

const LONGEST_TEXT = { from: 500, to: 500, subject: 500, mailboxId: 1024 }
const FLAGS = {
  unread: { notKeyword: '$seen' },
  starred: { hasKeyword: '$flagged' },
  attachments: { hasAttachment: true },
}
const TEXT_FIELDS = ['from', 'to', 'subject', 'mailboxId'] as const
const DATE_FIELDS = ['after', 'before'] as const
const FLAG_FIELDS = ['unread', 'starred', 'attachments'] as const
const FIELDS = new Set<string>(['keyword', ...TEXT_FIELDS, ...DATE_FIELDS, ...FLAG_FIELDS])

/** All ways to write a keyword. */
export type Spellings = (keyword: string) => string[]

/**
 * Turns the advanced-search form, as JSON text or as an object, into JMAP filter conditions.
 * What is wrong with it is thrown as an error in words for the user.
 */
export function searchConditions(raw: unknown, spellingsOf: Spellings = (keyword) => [keyword]): JsonObject[] {
  const fields = searchFields(raw)
  const conditions: JsonObject[] = []
  if (fields.keyword !== undefined) {
    const tagged = spellingsOf(fields.keyword).map((spelling) => ({ hasKeyword: spelling }))
    conditions.push(tagged.length === 1 ? tagged[0]! : { operator: 'OR', conditions: tagged })
  }
  for (const name of TEXT_FIELDS) {
    const value = fields[name]?.trim()
    if (value) conditions.push({ [name === 'mailboxId' ? 'inMailbox' : name]: value })
  }
  // JMAP has no fraction of a second that is zero (RFC 8620, section 1.4).
  for (const name of DATE_FIELDS) if (fields[name]) conditions.push({ [name]: fields[name].replace('.000Z', 'Z') })
  for (const name of FLAG_FIELDS) if (fields[name]) conditions.push(FLAGS[name])
  return conditions
}

function searchFields(raw: unknown): SearchCriteria {
  const fields = parsed(raw)
  if (!isObject(fields) || Object.keys(fields).some((name) => !FIELDS.has(name)))
    throw new Error('Invalid search options.')
  const given = (name: string) => fields[name] !== undefined
  if (given('keyword') && !validTagKeyword(fields.keyword)) throw new Error('Choose a valid tag.')
  if (TEXT_FIELDS.some((name) => given(name) && fields[name] !== '' && !isNonEmptyLine(fields[name], LONGEST_TEXT[name])))
    throw new Error('Check the search fields.')
  if (DATE_FIELDS.some((name) => given(name) && fields[name] !== '' && !dateTime(fields[name])))
    throw new Error('Choose valid search dates.')
  if (fields.after && fields.before && fields.after >= fields.before)
    throw new Error('The end date must follow the start date.')
  if (FLAG_FIELDS.some((name) => given(name) && typeof fields[name] !== 'boolean'))
    throw new Error('Invalid search filter.')
  return fields
}

function parsed(raw: unknown): unknown {
  if (typeof raw !== 'string') return raw ?? {}
  try {
    return JSON.parse(raw || '{}')
  } catch {
    return undefined
  }
}

/** Whether text is a date and time that exists, in the one form that also sorts as text. */
function dateTime(value: unknown): boolean {
  if (typeof value !== 'string' || !/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z$/.test(value)) return false
  const date = new Date(value)
  return !Number.isNaN(date.getTime()) && date.toISOString() === value
}
