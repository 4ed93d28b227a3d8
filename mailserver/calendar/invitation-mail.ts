/*
 * Turns an event into a complete mail message, as bytes that are ready to send. The calendar data
 * is written once and used twice: as an alternative to the readable texts, and as an attached
 * file. The parts are nested from the inside out, with the texts next to the logo, and the file
 * around both.
 */
import { type Entity, fileEntity, fold, headerText, multipart, render, textEntity } from '../../server/mime/write.ts'
import { dateHeader } from '../../server/mime/write-headers.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { escapeHtml } from '../escape-html.ts'
import type { Account } from '../store/account.ts'
import { icalendarOf } from './write-icalendar.ts'

interface Invitation {
  from: Account
  to: string[]
  content: JsonObject
  method: 'REQUEST' | 'CANCEL' | 'REPLY'
  subjectPrefix: string
  /**
   * In milliseconds, as the division by 1000 below shows.
   */
  now: number
}

/** Composes the message that informs somebody of an event (RFC 6047), for people and for calendar programs. */
export function invitationMail({ from, to, content, method, subjectPrefix, now }: Invitation): Buffer {
  const calendar = icalendarOf(content, method, now)
  const eventTime = describeTime(content)
  const text = `${content.title}\n\n${eventTime}\n\n${content.description ?? ''}\n`
  const boundary = (level: string) => `=_${crypto.randomUUID()}_${level}`
  // The HTML text and the `Content-ID` of the logo need the same id, or the image isn't found.
  const logoId = `logo.${Math.floor(now / 1000)}@${from.login.split('@')[1]}`
  // Escaping comes first, as it would otherwise turn the added line breaks into visible text.
  const html = `<p><img src="cid:${logoId}" alt=""></p>\n<p>${escapeHtml(text).replaceAll('\n', '<br>\n')}</p>\n`
  // Mail programs prefer the last alternative that they understand, so the calendar data comes
  // after the texts.
  const texts = [
    textEntity('text/plain', text),
    textEntity('text/html', html),
    textEntity(`text/calendar; method=${method}`, calendar),
  ]
  const visiblePart = multipart(
    'related',
    [multipart('alternative', texts, boundary('texts')), logo(logoId)],
    boundary('body'),
  )
  const file = fileEntity({ name: 'event.ics', type: 'application/ics', content: calendar })
  const { headers, body } = multipart('mixed', [visiblePart, file], boundary('all'))
  const messageHeaders = [
    `Date: ${dateHeader(new Date(now).toISOString())}`,
    fold(`From: ${headerText(from.displayName)} <${from.login}>`),
    fold(`To: ${to.join(', ')}`),
    fold(`Subject: ${headerText(`${subjectPrefix}: ${content.title} @ ${eventTime}`)}`),
    `Message-ID: <${crypto.randomUUID()}@${from.login.split('@')[1]}>`,
    'MIME-Version: 1.0',
  ]
  // Writes one byte per character, so characters above U+00FF have to be encoded by now.
  return Buffer.from(render({ headers: [...messageHeaders, ...headers], body }), 'latin1')
}

/** Returns a time like "Thursday May 1, 2031 10:00am (Europe/Berlin)". */
function describeTime({ start, timeZone, showWithoutTime }: JsonObject): string {
  // Throws if the event has no valid start, so no message is composed then.
  const time = Temporal.PlainDateTime.from(String(start))
  const weekday = time.toLocaleString('en-US', { weekday: 'long' })
  const date = `${weekday} ${time.toLocaleString('en-US', { month: 'long', day: 'numeric', year: 'numeric' })}`
  if (showWithoutTime) return date
  // Turns "10:00 AM" into "10:00am". The pattern also matches the narrow no-break space that some
  // versions of the locale data put there.
  const timeOfDay = time.toLocaleString('en-US', { hour: 'numeric', minute: '2-digit' }).replace(/\s/, '').toLowerCase()
  return `${date} ${timeOfDay}${timeZone ? ` (${timeZone})` : ''}`
}

/** The server's logo, which the HTML text shows. */
function logo(id: string): Entity {
  return {
    headers: [
      'Content-Type: image/png',
      'Content-Disposition: inline',
      `Content-ID: <${id}>`,
      'Content-Transfer-Encoding: base64',
    ],
    body: `${BLUE_DOT}\r\n`,
  }
}
const BLUE_DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPj/HwADBwIAMCbHYQAAAABJRU5ErkJggg=='
