import { isObject, isNonEmptyString } from '../../../shared/lib/json.ts'
import type { MailFilePart } from '../../../shared/mail/mail.ts'

const MOST_PARTS = 1000
const DEEPEST = 30
const LONGEST_ID = 2048

export interface CalendarPart extends MailFilePart {
  partId: string
  blobId: string
}

/** Where the parts of a message are listed. */
type Listed = { [List in 'bodyStructure' | 'textBody' | 'htmlBody' | 'attachments']?: unknown }

/** The calendar files of a message, also those in its text or deep in its structure that no list of attachments names. */
export function calendarParts(email: Listed): CalendarPart[] {
  const found = new Map<string, CalendarPart>()
  let visited = 0
  const walk = (part: unknown, depth: number): void => {
    if (!isObject(part) || ++visited > MOST_PARTS || depth > DEEPEST) return
    if (isCalendarPart(part)) found.set(part.partId, part)
    if (Array.isArray(part.subParts)) for (const inner of part.subParts) walk(inner, depth + 1)
  }
  walk(email.bodyStructure, 0)
  for (const list of [email.textBody, email.htmlBody, email.attachments])
    if (Array.isArray(list)) for (const part of list) walk(part, 0)
  return [...found.values()]
}

function isCalendarPart(part: MailFilePart): part is CalendarPart {
  const type = typeof part.type === 'string' ? part.type.replace(/;.*/s, '').trim().toLowerCase() : ''
  const name = typeof part.name === 'string' ? part.name.trim() : ''
  return (
    (type === 'text/calendar' || /\.ics$/i.test(name)) && isNonEmptyString(part.partId, LONGEST_ID) && isNonEmptyString(part.blobId, LONGEST_ID)
  )
}
