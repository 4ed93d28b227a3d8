/*
 * Writes the iCalendar text of a meeting request. The date is counted from the time at which the
 * samples are created, so createInvitation returns a function that writes the text later rather
 * than the text itself. The zone is spelled out in the text, and start and end refer to it by its
 * TZID.
 */
import type { Person } from './people.ts'
import type { SampleMessage } from './sample-message.ts'

interface Meeting {
  uid: string
  summary: string
  place: string
  organizer: Person
  guests: Person[]
  /**
   * Whole days after the current UTC date; 0 is today.
   */
  inDays: number
  /** The local time, such as "10:00". */
  at: string
  minutes: number
  rule?: string
}

/** Creates an invitation (RFC 6047) to a meeting after the day for which the samples are created. */
export function createInvitation(meeting: Meeting): NonNullable<SampleMessage['calendar']> {
  return { method: 'REQUEST', source: (now) => writeRequest(meeting, now) }
}

function writeRequest(meeting: Meeting, now: Date): string {
  const [hours, minutes] = meeting.at.split(':').map(Number) as [number, number]
  // Date.UTC carries days past the end of a month into the next one, so day 30 plus 5 needs no
  // special case.
  const day = Date.UTC(now.getUTCFullYear(), now.getUTCMonth(), now.getUTCDate() + meeting.inDays)
  // The local time is treated as if it were UTC, just for the arithmetic. "10:00" adds 600 minutes
  // and comes out as T100000, which TZID then marks as Stockholm time.
  const start = day + (hours * 60 + minutes) * 60_000
  const lines = [
    'BEGIN:VCALENDAR',
    'PRODID:-//Fernhill Studio//Calendar//EN',
    'VERSION:2.0',
    'METHOD:REQUEST',
    'BEGIN:VTIMEZONE',
    'TZID:Europe/Stockholm',
    ...writeZonePeriod('STANDARD', '+0200', '+0100', 'CET', 10),
    ...writeZonePeriod('DAYLIGHT', '+0100', '+0200', 'CEST', 3),
    'END:VTIMEZONE',
    'BEGIN:VEVENT',
    `UID:${meeting.uid}`,
    `DTSTAMP:${toTimestamp(now.getTime())}Z`,
    `DTSTART;TZID=Europe/Stockholm:${toTimestamp(start)}`,
    `DTEND;TZID=Europe/Stockholm:${toTimestamp(start + meeting.minutes * 60_000)}`,
    ...(meeting.rule ? [`RRULE:${meeting.rule}`] : []),
    `SUMMARY:${escapeText(meeting.summary)}`,
    `LOCATION:${escapeText(meeting.place)}`,
    `ORGANIZER;CN=${meeting.organizer.name}:mailto:${meeting.organizer.address}`,
    ...meeting.guests.map(
      ({ name, address }) =>
        `ATTENDEE;CUTYPE=INDIVIDUAL;ROLE=REQ-PARTICIPANT;PARTSTAT=NEEDS-ACTION;RSVP=TRUE;CN=${name}:mailto:${address}`,
    ),
    'SEQUENCE:0',
    'STATUS:CONFIRMED',
    'END:VEVENT',
    'END:VCALENDAR',
  ]
  // Folds long lines, as iCalendar limits their length: a break and a space follow every 72
  // characters if more text comes. A line of exactly 72 stays whole, and one of 150 becomes 72, 72
  // and 6.
  return lines.map((line) => line.replace(/.{72}(?=.)/g, '$&\r\n ')).join('\r\n')
}

function writeZonePeriod(kind: string, from: string, to: string, name: string, month: number): string[] {
  return [
    `BEGIN:${kind}`,
    `DTSTART:1970${String(month).padStart(2, '0')}25T${kind === 'STANDARD' ? '03' : '02'}0000`,
    `RRULE:FREQ=YEARLY;BYMONTH=${month};BYDAY=-1SU`,
    `TZOFFSETFROM:${from}`,
    `TZOFFSETTO:${to}`,
    `TZNAME:${name}`,
    `END:${kind}`,
  ]
}

function toTimestamp(time: number): string {
  // Cuts off milliseconds and the Z, then removes dashes and colons. The caller appends a Z where
  // UTC is meant, as for DTSTAMP.
  return new Date(time).toISOString().slice(0, 19).replace(/[-:]/g, '')
}

function escapeText(text: string): string {
  // One pass handles the backslash with the other characters, so the backslashes it adds aren't
  // escaped again: "a, b" becomes "a\, b".
  return text.replace(/[\\,;]/g, '\\$&')
}
