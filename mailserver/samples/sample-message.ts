/*
 * Turns the short description of a message into the MIME source that a mailbox would hold.
 * toSeedMessage is the entry for an account: it derives the keywords and the arrival time and lets
 * composeMessage write the source, with delivery headers only if the owner is not the sender.
 * Dates are computed from "when" and a given "now", so all parts of a message must receive the
 * same "now" for headers, quotes and forwarded messages to agree. Replies refer to their originals
 * as objects, and the functions for threads and quotes follow these references back to the first
 * message.
 */
import {
  type Entity,
  type File,
  fileEntity,
  fold,
  headerText,
  multipart,
  render,
  type TransferEncoding,
  textEntity,
} from '../../server/mime/write.ts'
import { escapeHtml } from '../escape-html.ts'
import type { SeedMessage } from '../seed.ts'
import type { Person } from './people.ts'

/** Describes a message. `composeMessage` creates its source. */
export interface SampleMessage {
  /** Identifies the message within the samples. It is part of the Message-ID. */
  id: string
  from: Person
  to: Person[]
  cc?: Person[]
  replyTo?: Person
  subject: string
  /** How long ago the message was sent ("35m", "3h"), or how many days ago and at what time ("2d 09:15"). */
  when: string
  /** The folder in Mira's account. Defaults to the Inbox. */
  folder?: string
  /**
   * Has no effect in the sender's own copy, which counts as read.
   */
  unread?: boolean
  starred?: boolean
  /** The people who have replied to it. */
  answeredBy?: Person[]
  draft?: boolean
  /** The message that this one replies to. It is quoted below the text. */
  inReplyTo?: SampleMessage
  /**
   * An empty string still gives a text part, whereas undefined leaves it out.
   */
  text?: string
  /**
   * Replaces the HTML generated from the text, including the quote of the original.
   */
  html?: string
  /** An invitation or a similar calendar object, in addition to the text. */
  calendar?: { method: string; source(now: Date): string }
  charset?: string
  encoding?: TransferEncoding
  files?: File[]
  /** A message that is attached as a file. */
  forwards?: SampleMessage
  /** Additional headers, such as those of a mailing list. */
  headers?: Record<string, string>
  /** The receiving server's authentication results. By default all checks pass. */
  authentication?: string
}

/**
 * Must express the same offset as the milliseconds below. It is fixed, without daylight saving
 * time.
 */
const UTC_OFFSET = '+0100'
const UTC_OFFSET_MS = 3_600_000
const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

function sentAt({ when }: SampleMessage, now: Date): Date {
  // Without a match all parts are undefined, which leads to the error below. So does a number of
  // days without a time.
  const [, count, unit, hours, minutes] = /^(\d+)([mhd])(?: (\d\d):(\d\d))?$/.exec(when) ?? []
  const second = now.getTime() - now.getMilliseconds()
  if (unit === 'm') return new Date(second - Number(count) * MINUTE)
  if (unit === 'h') return new Date(second - Number(count) * 60 * MINUTE)
  if (!hours) throw new Error(`"${when}" is no time`)
  // Midnight in local time. For 09:30 UTC on 4 March this is 23:00 UTC on 3 March, so "2d 09:15"
  // gives 08:15 UTC on 2 March.
  const today = Math.floor((now.getTime() + UTC_OFFSET_MS) / DAY) * DAY - UTC_OFFSET_MS
  return new Date(today - Number(count) * DAY + (Number(hours) * 60 + Number(minutes)) * MINUTE)
}

/**
 * Depends on the id and the sender's domain only, so a reply can name its original without
 * composing it.
 */
function messageId({ id, from }: SampleMessage): string {
  return `<${id}@${from.address.split('@')[1]}>`
}

/** Returns a message as it is in the mailbox of its sender or of a recipient. */
export function toSeedMessage(message: SampleMessage, owner: Person, folder: string, now: Date): SeedMessage {
  const isOwn = message.from === owner
  const keywords = [
    ...(message.unread && !isOwn ? [] : ['$seen']),
    ...(message.starred ? ['$flagged'] : []),
    ...(message.answeredBy?.includes(owner) ? ['$answered'] : []),
    ...(message.draft ? ['$draft'] : []),
  ]
  const source = composeMessage(message, now, isOwn ? undefined : owner)
  return { mailboxes: [folder], keywords, receivedAt: sentAt(message, now), source }
}

/** Composes a message. For a recipient it has the headers of its delivery. */
export function composeMessage(message: SampleMessage, now: Date, recipient?: Person): Buffer {
  const entity = composeBody(message, now)
  // Delivery headers come first, as servers add theirs on top. An empty subject would leave a
  // space after the colon, hence trimEnd.
  const headers = [
    ...(recipient ? deliveryHeaders(message, recipient, now) : []),
    `Date: ${formatDate(sentAt(message, now))}`,
    addressHeader('From', [message.from], message.charset),
    ...(message.replyTo ? [addressHeader('Reply-To', [message.replyTo])] : []),
    ...(message.to.length ? [addressHeader('To', message.to)] : []),
    ...(message.cc ? [addressHeader('Cc', message.cc)] : []),
    fold(`Subject: ${headerText(message.subject, message.charset)}`.trimEnd()),
    `Message-ID: ${messageId(message)}`,
    ...threadHeaders(message),
    ...Object.entries(message.headers ?? {}).map(([name, value]) => fold(`${name}: ${value}`)),
    'MIME-Version: 1.0',
  ]
  // latin1 writes one byte per character, so all other characters must be encoded by now.
  return Buffer.from(render({ headers: [...headers, ...entity.headers], body: entity.body }), 'latin1')
}

function composeBody(message: SampleMessage, now: Date): Entity {
  const { charset, encoding, calendar, files = [] } = message
  // The level keeps nested multiparts apart, and the id does so for a forwarded message inside
  // another one.
  const boundary = (level: string) => `=_${message.id}_${level}`
  const text = message.text === undefined ? undefined : message.text + quoteAsText(message, now)
  const html = message.html ?? (message.from.format === 'html' ? textToHtml(message, now) : undefined)

  // From the simplest to the richest form, since mail programs prefer the last one that they can
  // show.
  const alternatives: Entity[] = []
  if (text !== undefined) alternatives.push(textEntity('text/plain', `${text}\n`, charset, encoding))
  if (html !== undefined) {
    // Pictures with a content id travel next to the page that shows them. They need an HTML part,
    // as the attachments below leave them out.
    const pictures = files.filter((file) => file.contentId).map(fileEntity)
    const page = textEntity('text/html', `${html}\n`, charset, encoding)
    alternatives.push(multipart('related', [page, ...pictures], boundary('related')))
  }
  if (calendar) {
    alternatives.push(textEntity(`text/calendar; method=${calendar.method}`, calendar.source(now), 'utf-8', encoding))
  }
  // filter returns a new array, so the push below does not change the message, which may be
  // composed again for another account.
  const attachments = files.filter((file) => !file.contentId)
  if (message.forwards) {
    const { forwards } = message
    attachments.push({
      name: `${forwards.subject}.eml`,
      type: 'message/rfc822',
      content: composeMessage(forwards, now),
    })
  }
  const body = multipart('alternative', alternatives, boundary('body'))
  return multipart('mixed', [body, ...attachments.map(fileEntity)], boundary('mixed'))
}

function addressHeader(header: string, people: Person[], charset?: string): string {
  const mailboxes = people.map(({ name, address }) => {
    if (!name) return address
    // ASCII names with special characters are quoted, so "Holt, Freya" does not read as two
    // addresses. The others go through headerText.
    return `${/^[ -~]*[",.:;<>@()][ -~]*$/.test(name) ? `"${name}"` : headerText(name, charset)} <${address}>`
  })
  return fold(`${header}: ${mailboxes.join(', ')}`)
}

function threadHeaders(message: SampleMessage): string[] {
  const references: string[] = []
  // Walks from the nearest original to the first and prepends each, so heron-3 lists heron-1, then
  // heron-2, and replies to the last.
  for (let ancestor = message.inReplyTo; ancestor; ancestor = ancestor.inReplyTo)
    references.unshift(messageId(ancestor))
  if (references.length === 0) return []
  return [`In-Reply-To: ${references.at(-1)}`, `References: ${references.join('\r\n ')}`]
}

function deliveryHeaders(message: SampleMessage, recipient: Person, now: Date): string[] {
  const domain = message.from.address.split('@')[1]
  const authentication =
    message.authentication ??
    `dkim=pass header.d=${domain} header.s=mail; spf=pass smtp.mailfrom=${message.from.address}; ` +
      `dmarc=pass (policy=quarantine) header.from=${domain}`
  return [
    `Return-Path: <${message.from.address}>`,
    `Delivered-To: ${recipient.address}`,
    `Received: from mail.${domain} (mail.${domain} [192.0.2.25])\r\n by mx.tavro.test with ESMTPS id ${message.id}` +
      `\r\n for <${recipient.address}>; ${formatDate(sentAt(message, now))}`,
    fold(`Authentication-Results: mx.tavro.test; ${authentication}`),
  ]
}

/**
 * Shifts the time and prints it as if it were UTC: 09:30 UTC becomes "10:30:00 +0100".
 */
function formatDate(date: Date): string {
  return new Date(date.getTime() + UTC_OFFSET_MS).toUTCString().replace('GMT', UTC_OFFSET)
}

function attribution({ from, ...message }: SampleMessage, now: Date): string {
  const date = new Date(sentAt({ from, ...message }, now).getTime() + UTC_OFFSET_MS)
  const [weekday, day, month, year, time] = date.toUTCString().split(' ')
  return `On ${weekday} ${Number(day)} ${month} ${year} at ${time!.slice(0, 5)}, ${from.name} <${from.address}> wrote:`
}

function quoteAsText({ inReplyTo }: SampleMessage, now: Date): string {
  if (!inReplyTo) return ''
  // Deepens existing quotes first: "> old" becomes ">> old", then "new" becomes "> new". In
  // reverse order, new lines would get two marks.
  const quoted = `${inReplyTo.text}${quoteAsText(inReplyTo, now)}`.replace(/^(?=>)/gm, '>').replace(/^(?!>)/gm, '> ')
  return `\n\n${attribution(inReplyTo, now)}\n${quoted}`
}

function textToHtml(message: SampleMessage, now: Date): string | undefined {
  if (message.text === undefined) return undefined
  const lines = message.text.split('\n').map((line) => `<div>${line ? escapeHtml(line) : '<br>'}</div>`)
  return `<div dir="auto">${lines.join('')}</div>${quoteAsHtml(message, now)}`
}

function quoteAsHtml({ inReplyTo }: SampleMessage, now: Date): string {
  if (!inReplyTo) return ''
  // An original with its own html is quoted as it is. Otherwise textToHtml calls back here for the
  // older messages, nesting one blockquote in another.
  return [
    '<br><div class="gmail_quote">',
    `<div dir="ltr" class="gmail_attr">${escapeHtml(attribution(inReplyTo, now))}<br></div>`,
    '<blockquote class="gmail_quote" style="margin:0px 0px 0px 0.8ex;border-left:1px solid rgb(204,204,204);padding-left:1ex">',
    inReplyTo.html ?? textToHtml(inReplyTo, now),
    '</blockquote></div>',
  ].join('\n')
}
