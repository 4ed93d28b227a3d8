import type { Letter } from './letter.ts'
import type { Person } from './people.ts'

interface Meeting {
  uid: string
  summary: string
  place: string
  organizer: Person
  guests: Person[]
  inDays: number
  /** The time on the clock, "10:00". */
  at: string
  minutes: number
  repeats?: string
}

/** An invitation (RFC 6047) whose time lies ahead of the day that the samples are made for. */
export function invitation(meeting: Meeting): NonNullable<Letter['calendar']> {
  return { method: 'REQUEST', source: (now) => requestSource(meeting, now) }
}

function requestSource(meeting: Meeting, now: Date): string {
  const [hours, minutes] = meeting.at.split(':').map(Number) as [number, number]
  const day = Date.UTC(now.getUTCFullYear(), now.getUTCMonth(), now.getUTCDate() + meeting.inDays)
  const start = day + (hours * 60 + minutes) * 60_000
  const lines = [
    'BEGIN:VCALENDAR',
    'PRODID:-//Fernhill Studio//Calendar//EN',
    'VERSION:2.0',
    'METHOD:REQUEST',
    'BEGIN:VTIMEZONE',
    'TZID:Europe/Stockholm',
    ...zonePeriod('STANDARD', '+0200', '+0100', 'CET', 10),
    ...zonePeriod('DAYLIGHT', '+0100', '+0200', 'CEST', 3),
    'END:VTIMEZONE',
    'BEGIN:VEVENT',
    `UID:${meeting.uid}`,
    `DTSTAMP:${stamp(now.getTime())}Z`,
    `DTSTART;TZID=Europe/Stockholm:${stamp(start)}`,
    `DTEND;TZID=Europe/Stockholm:${stamp(start + meeting.minutes * 60_000)}`,
    ...(meeting.repeats ? [`RRULE:${meeting.repeats}`] : []),
    `SUMMARY:${escaped(meeting.summary)}`,
    `LOCATION:${escaped(meeting.place)}`,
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
  return lines.map((line) => line.replace(/.{72}(?=.)/g, '$&\r\n ')).join('\r\n')
}

function zonePeriod(kind: string, from: string, to: string, name: string, month: number): string[] {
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

function stamp(time: number): string {
  return new Date(time).toISOString().slice(0, 19).replace(/[-:]/g, '')
}

function escaped(text: string): string {
  return text.replace(/[\\,;]/g, '\\$&')
}
