/*
 * Builds calendar mail for tests: one function writes the lines of an event, the other wraps such
 * lines in calendar files and delivers them to Anna as parts of one message.
 */
import { anna } from '../../../mailserver/test-people.ts'
import { type CalendarServer, zone } from '../testing.ts'

/**
 * Turns 2032-05-03T10:00:00 into 20320503T100000, the form of times in calendar files.
 */
const time = (value: string) => value.replace(/[-:]/g, '')

/** Returns the lines of an event in a calendar file. */
export function vevent(uid: string, lines: string[] = [], start = '2032-05-03T10:00:00'): string[] {
  // A DTSTART in `lines` replaces the default start and also drops the default duration of an
  // hour.
  return [
    'BEGIN:VEVENT',
    `UID:${uid}`,
    'DTSTAMP:20320101T000000Z',
    ...(lines.some((line) => line.startsWith('DTSTART'))
      ? []
      : [`DTSTART;TZID=${zone}:${time(start)}`, 'DURATION:PT1H']),
    ...(lines.some((line) => line.startsWith('SUMMARY')) ? [] : ['SUMMARY:Plans']),
    'ORGANIZER:mailto:ben@tavro.test',
    'ATTENDEE;PARTSTAT=ACCEPTED:mailto:ben@tavro.test',
    'ATTENDEE;PARTSTAT=NEEDS-ACTION;RSVP=TRUE:mailto:anna@tavro.test',
    ...lines,
    'END:VEVENT',
  ]
}

/** Delivers a message to Anna, with a calendar file for each list of lines. Returns its id. */
export function receiveFiles({ mail }: Pick<CalendarServer, 'mail'>, method: string, ...files: string[][]): string {
  // The first file stays without a name; the next ones are more1.ics and more2.ics.
  const parts = files.map((lines, index) =>
    [
      '--x',
      `Content-Type: text/calendar; charset=utf-8; method=${method}`,
      `Content-Disposition: attachment${index > 0 ? `; filename=more${index}.ics` : ''}`,
      '',
      'BEGIN:VCALENDAR',
      'VERSION:2.0',
      'PRODID:test',
      `METHOD:${method}`,
      ...lines,
      'END:VCALENDAR',
    ].join('\r\n'),
  )
  // The boundary x has to match the --x lines of the parts.
  const head = 'From: ben@tavro.test\r\nSubject: Plans\r\nContent-Type: multipart/mixed; boundary=x\r\n\r\n'
  return mail.deliver(anna.login, `${head}${parts.join('\r\n')}\r\n--x--\r\n`).id
}
