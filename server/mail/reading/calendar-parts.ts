import { isNonEmptyString, isObject } from '../../../shared/lib/json.ts'
import type { MailFilePart } from '../../../shared/mail/mail.ts'

const MAX_PARTS = 1000
const MAX_DEPTH = 30
const MAX_ID_LENGTH = 2048

export interface CalendarPart extends MailFilePart {
  partId: string
  blobId: string
}

/** The properties of a message that list its parts. */
type PartLists = { [List in 'bodyStructure' | 'textBody' | 'htmlBody' | 'attachments']?: unknown }

/**
 * Returns the calendar files of a message, including those in its text or deep in its structure, which are not in
 * `attachments`.
 */
export function calendarParts(email: PartLists): CalendarPart[] {
  const parts = new Map<string, CalendarPart>()
  let visitedCount = 0
  const walk = (part: unknown, depth: number): void => {
    if (!isObject(part) || ++visitedCount > MAX_PARTS || depth > MAX_DEPTH) return
    if (isCalendarPart(part)) parts.set(part.partId, part)
    if (Array.isArray(part.subParts)) for (const inner of part.subParts) walk(inner, depth + 1)
  }
  walk(email.bodyStructure, 0)
  for (const list of [email.textBody, email.htmlBody, email.attachments])
    if (Array.isArray(list)) for (const part of list) walk(part, 0)
  return [...parts.values()]
}

function isCalendarPart(part: MailFilePart): part is CalendarPart {
  const type = typeof part.type === 'string' ? part.type.replace(/;.*/s, '').trim().toLowerCase() : ''
  const name = typeof part.name === 'string' ? part.name.trim() : ''
  return (
    (type === 'text/calendar' || /\.ics$/i.test(name)) &&
    isNonEmptyString(part.partId, MAX_ID_LENGTH) &&
    isNonEmptyString(part.blobId, MAX_ID_LENGTH)
  )
}
