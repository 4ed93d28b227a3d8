import { object, text } from '../../../shared/lib/json.ts'
import type { MailFilePart } from '../../../shared/mail/mail.ts'

const MOST_PARTS = 1000
const DEEPEST = 30
const LONGEST_ID = 2048

export interface CalendarPart extends MailFilePart {
  partId: string
  blobId: string
}

/** The calendar files of a message, also those deep in its structure that no list of attachments names. */
export function calendarParts(email: { bodyStructure?: unknown; attachments?: unknown }): CalendarPart[] {
  const found = new Map<string, CalendarPart>()
  let visited = 0
  const walk = (part: unknown, depth: number): void => {
    if (!object(part) || ++visited > MOST_PARTS || depth > DEEPEST) return
    if (isCalendarPart(part)) found.set(part.partId, part)
    if (Array.isArray(part.subParts)) for (const inner of part.subParts) walk(inner, depth + 1)
  }
  walk(email.bodyStructure, 0)
  if (Array.isArray(email.attachments)) for (const part of email.attachments) walk(part, 0)
  return [...found.values()]
}

function isCalendarPart(part: MailFilePart): part is CalendarPart {
  const type = typeof part.type === 'string' ? part.type.replace(/;.*/s, '').trim().toLowerCase() : ''
  const name = typeof part.name === 'string' ? part.name.trim() : ''
  return (
    (type === 'text/calendar' || /\.ics$/i.test(name)) && text(part.partId, LONGEST_ID) && text(part.blobId, LONGEST_ID)
  )
}
