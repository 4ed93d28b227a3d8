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
  /** What the subject begins with. */
  word: string
  now: number
}

/** The message that tells somebody of an event (RFC 6047), for people and for calendars. */
export function invitationMail({ from, to, content, method, word, now }: Invitation): Buffer {
  const calendar = icalendarOf(content, method, now)
  const when = whenOf(content)
  const text = `${content.title}\n\n${when}\n\n${content.description ?? ''}\n`
  const boundary = (level: string) => `=_${crypto.randomUUID()}_${level}`
  const logoId = `logo.${Math.floor(now / 1000)}@${from.login.split('@')[1]}`
  const page = `<p><img src="cid:${logoId}" alt=""></p>\n<p>${escapeHtml(text).replaceAll('\n', '<br>\n')}</p>\n`
  const texts = [
    textEntity('text/plain', text),
    textEntity('text/html', page),
    textEntity(`text/calendar; method=${method}`, calendar),
  ]
  const shown = multipart(
    'related',
    [multipart('alternative', texts, boundary('texts')), logo(logoId)],
    boundary('body'),
  )
  const file = fileEntity({ name: 'event.ics', type: 'application/ics', content: calendar })
  const { headers, body } = multipart('mixed', [shown, file], boundary('all'))
  const own = [
    `Date: ${dateHeader(new Date(now).toISOString())}`,
    fold(`From: ${headerText(from.displayName)} <${from.login}>`),
    fold(`To: ${to.join(', ')}`),
    fold(`Subject: ${headerText(`${word}: ${content.title} @ ${when}`)}`),
    `Message-ID: <${crypto.randomUUID()}@${from.login.split('@')[1]}>`,
    'MIME-Version: 1.0',
  ]
  return Buffer.from(render({ headers: [...own, ...headers], body }), 'latin1')
}

/** "Thursday May 1, 2031 10:00am (Europe/Berlin)" */
function whenOf({ start, timeZone, showWithoutTime }: JsonObject): string {
  const time = Temporal.PlainDateTime.from(String(start))
  const weekday = time.toLocaleString('en-US', { weekday: 'long' })
  const date = `${weekday} ${time.toLocaleString('en-US', { month: 'long', day: 'numeric', year: 'numeric' })}`
  if (showWithoutTime) return date
  const clock = time.toLocaleString('en-US', { hour: 'numeric', minute: '2-digit' }).replace(/\s/, '').toLowerCase()
  return `${date} ${clock}${timeZone ? ` (${timeZone})` : ''}`
}

/** The server's own picture, which the page shows. */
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
