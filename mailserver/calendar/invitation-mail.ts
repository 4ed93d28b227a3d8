import { fileEntity, fold, headerText, multipart, render, textEntity } from '../../server/mime/write.ts'
import { dateHeader } from '../../server/mime/write-headers.ts'
import type { JsonObject } from '../../shared/json.ts'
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
  const zone = content.timeZone ? ` (${content.timeZone})` : ''
  const text = `${content.title}\n\n${String(content.start).replace('T', ' ')}${zone}\n\n${content.description ?? ''}\n`
  const boundary = (level: string) => `=_${crypto.randomUUID()}_${level}`
  const parts = [textEntity('text/plain', text), textEntity(`text/calendar; method=${method}`, calendar)]
  const file = fileEntity({ name: 'event.ics', type: 'application/ics', content: calendar })
  const { headers, body } = multipart(
    'mixed',
    [multipart('alternative', parts, boundary('body')), file],
    boundary('all'),
  )
  const own = [
    `Date: ${dateHeader(new Date(now).toISOString())}`,
    fold(`From: ${headerText(from.displayName)} <${from.login}>`),
    fold(`To: ${to.join(', ')}`),
    fold(
      `Subject: ${headerText(`${word}: ${content.title} @ ${String(content.start).slice(0, 16).replace('T', ' ')}${zone}`)}`,
    ),
    `Message-ID: <${crypto.randomUUID()}@${from.login.split('@')[1]}>`,
    'MIME-Version: 1.0',
  ]
  return Buffer.from(render({ headers: [...own, ...headers], body }), 'latin1')
}
