/*
 * Turns letters described as plain objects into mail source and seed records. seedMessage picks
 * the keywords and decides whether the copy was sent or received; composeLetter then gathers the
 * headers, while content builds the MIME body. Times depend on the now that is passed in, so dates
 * agree between a message and quotes of it only if both are made with the same value. Letters are
 * linked through answers, from which the thread headers and both forms of quote are derived.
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

/** A message as the samples tell it; `composeLetter` makes it mail. */
export interface Letter {
  /** Names the message within the samples; its Message-ID comes from it. */
  id: string
  /**
   * Compared by object identity in seedMessage, so use the shared Person object and not a copy of
   * it.
   */
  from: Person
  to: Person[]
  cc?: Person[]
  replyTo?: Person
  subject: string
  /** How long ago ("35m", "3h"), or days ago and the time on the clock ("2d 09:15"). */
  when: string
  /** The folder where Mira keeps it, if not the Inbox. */
  folder?: string
  /**
   * Has no effect on the sender's own copy, which is marked as seen regardless.
   */
  unread?: boolean
  starred?: boolean
  /** Who has answered it. */
  answeredBy?: Person[]
  draft?: boolean
  /** The message that this one answers; it is quoted below the text. */
  answers?: Letter
  /**
   * The new words alone, as content adds the quote. An empty string still makes a text part;
   * undefined makes none.
   */
  text?: string
  /**
   * Used as it stands, without an added quote. If it is missing, the page is made from text when
   * the sender writes HTML.
   */
  html?: string
  /** A calendar object to act upon, beside the text. */
  calendar?: { method: string; source(now: Date): string }
  charset?: string
  encoding?: TransferEncoding
  files?: File[]
  /** A message that goes along whole, as a file. */
  forwards?: Letter
  /** Further headers, such as those of a mailing list. */
  headers?: Record<string, string>
  /** What the receiving server says about the sender: that all is well, unless told otherwise. */
  authentication?: string
}

const ZONE = '+0100'
const ZONE_MILLISECONDS = 3_600_000
const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

/**
 * Minutes and hours count back from now, cut to whole seconds; days count back from midnight in
 * the fixed zone. A day count without a clock time, or a string of another form, leaves hours
 * undefined and throws.
 */
function sentAt({ when }: Letter, now: Date): Date {
  const [, count, unit, hours, minutes] = /^(\d+)([mhd])(?: (\d\d):(\d\d))?$/.exec(when) ?? []
  const second = now.getTime() - now.getMilliseconds()
  if (unit === 'm') return new Date(second - Number(count) * MINUTE)
  if (unit === 'h') return new Date(second - Number(count) * 60 * MINUTE)
  if (!hours) throw new Error(`"${when}" is no time`)
  // Shifting by the zone before rounding finds the local midnight instead of the UTC one. If now
  // is 23:30 UTC, it is 00:30 in the zone and today began at 23:00 UTC; "1d 09:15" is then a day
  // less plus 555 minutes, 08:15 UTC.
  const today = Math.floor((now.getTime() + ZONE_MILLISECONDS) / DAY) * DAY - ZONE_MILLISECONDS
  return new Date(today - Number(count) * DAY + (Number(hours) * 60 + Number(minutes)) * MINUTE)
}

/**
 * Depends on the id and the sender's domain alone, so a reply can name an earlier message without
 * composing it. Two letters from one domain must not share an id.
 */
function messageId({ id, from }: Letter): string {
  return `<${id}@${from.address.split('@')[1]}>`
}

/** The letter as it lies in the mailbox of one of the people concerned. */
export function seedMessage(letter: Letter, owner: Person, folder: string, now: Date): SeedMessage {
  const isOwn = letter.from === owner
  const keywords = [
    ...(letter.unread && !isOwn ? [] : ['$seen']),
    ...(letter.starred ? ['$flagged'] : []),
    ...(letter.answeredBy?.includes(owner) ? ['$answered'] : []),
    ...(letter.draft ? ['$draft'] : []),
  ]
  const source = composeLetter(letter, now, isOwn ? undefined : owner)
  return { mailboxes: [folder], keywords, receivedAt: sentAt(letter, now), source }
}

/** The source of a letter, with the headers of its delivery when it came to somebody. */
export function composeLetter(letter: Letter, now: Date, receiver?: Person): Buffer {
  const entity = content(letter, now)
  const headers = [
    ...(receiver ? deliveryHeaders(letter, receiver, now) : []),
    `Date: ${mailDate(sentAt(letter, now))}`,
    addresses('From', [letter.from], letter.charset),
    ...(letter.replyTo ? [addresses('Reply-To', [letter.replyTo])] : []),
    ...(letter.to.length ? [addresses('To', letter.to)] : []),
    ...(letter.cc ? [addresses('Cc', letter.cc)] : []),
    fold(`Subject: ${headerText(letter.subject, letter.charset)}`.trimEnd()),
    `Message-ID: ${messageId(letter)}`,
    ...threadHeaders(letter),
    ...Object.entries(letter.headers ?? {}).map(([name, value]) => fold(`${name}: ${value}`)),
    'MIME-Version: 1.0',
  ]
  // latin1 writes one byte per character and keeps just the low byte of those above U+00FF, so
  // text must be encoded by the time render returns.
  return Buffer.from(render({ headers: [...headers, ...entity.headers], body: entity.body }), 'latin1')
}

function content(letter: Letter, now: Date): Entity {
  const { charset, encoding, calendar, files = [] } = letter
  // Nested multiparts need different boundaries: the level separates them within a letter, the id
  // separates a forwarded letter from its carrier.
  const boundary = (level: string) => `=_${letter.id}_${level}`
  const text = letter.text === undefined ? undefined : letter.text + plainQuote(letter, now)
  const html = letter.html ?? (letter.from.writes === 'html' ? htmlFromText(letter, now) : undefined)

  // Mail programs show the last alternative they understand, so the order runs from plain text
  // through HTML to the calendar object.
  const alternatives: Entity[] = []
  if (text !== undefined) alternatives.push(textEntity('text/plain', `${text}\n`, charset, encoding))
  if (html !== undefined) {
    const pictures = files.filter((file) => file.contentId).map(fileEntity)
    const page = textEntity('text/html', `${html}\n`, charset, encoding)
    alternatives.push(multipart('related', [page, ...pictures], boundary('related')))
  }
  if (calendar) {
    alternatives.push(textEntity(`text/calendar; method=${calendar.method}`, calendar.source(now), 'utf-8', encoding))
  }
  // filter returns a new array, so pushing the forwarded letter below does not change
  // letter.files.
  const attached = files.filter((file) => !file.contentId)
  if (letter.forwards) {
    const { forwards } = letter
    attached.push({ name: `${forwards.subject}.eml`, type: 'message/rfc822', content: composeLetter(forwards, now) })
  }
  const body = multipart('alternative', alternatives, boundary('body'))
  return multipart('mixed', [body, ...attached.map(fileEntity)], boundary('mixed'))
}

function addresses(header: string, people: Person[], charset?: string): string {
  const named = people.map(({ name, address }) => {
    if (!name) return address
    return `${/^[ -~]*[",.:;<>@()][ -~]*$/.test(name) ? `"${name}"` : headerText(name, charset)} <${address}>`
  })
  return fold(`${header}: ${named.join(', ')}`)
}

function threadHeaders(letter: Letter): string[] {
  const earlier: string[] = []
  // Walks back to the start of the thread and puts the oldest first. If C answers B and B answers
  // A, the list is A, B: In-Reply-To names B, and References names both. The chain must not loop.
  for (let message = letter.answers; message; message = message.answers) earlier.unshift(messageId(message))
  if (earlier.length === 0) return []
  return [`In-Reply-To: ${earlier.at(-1)}`, `References: ${earlier.join('\r\n ')}`]
}

function deliveryHeaders(letter: Letter, receiver: Person, now: Date): string[] {
  const domain = letter.from.address.split('@')[1]
  const verdict =
    letter.authentication ??
    `dkim=pass header.d=${domain} header.s=mail; spf=pass smtp.mailfrom=${letter.from.address}; ` +
      `dmarc=pass (policy=quarantine) header.from=${domain}`
  return [
    `Return-Path: <${letter.from.address}>`,
    `Delivered-To: ${receiver.address}`,
    `Received: from mail.${domain} (mail.${domain} [192.0.2.25])\r\n by mx.tavro.test with ESMTPS id ${letter.id}` +
      `\r\n for <${receiver.address}>; ${mailDate(sentAt(letter, now))}`,
    fold(`Authentication-Results: mx.tavro.test; ${verdict}`),
  ]
}

function mailDate(date: Date): string {
  // Moves the clock by an hour so that the UTC fields read as zone time, then swaps the label:
  // 08:15 GMT becomes 09:15 +0100.
  return new Date(date.getTime() + ZONE_MILLISECONDS).toUTCString().replace('GMT', ZONE)
}

function attribution({ from, ...letter }: Letter, now: Date): string {
  const date = new Date(sentAt({ from, ...letter }, now).getTime() + ZONE_MILLISECONDS)
  // The weekday keeps its comma from toUTCString, and Number drops a leading zero: "Tue, 05 Mar"
  // turns into "On Tue, 5 Mar".
  const [weekday, day, month, year, time] = date.toUTCString().split(' ')
  return `On ${weekday} ${Number(day)} ${month} ${year} at ${time!.slice(0, 5)}, ${from.name} <${from.address}> wrote:`
}

function plainQuote({ answers }: Letter, now: Date): string {
  if (!answers) return ''
  // Deepens existing quotes first, then marks the fresh lines: "> old" becomes ">> old" and "new"
  // becomes "> new". In the other order, fresh lines would be marked twice.
  const quoted = `${answers.text}${plainQuote(answers, now)}`.replace(/^(?=>)/gm, '>').replace(/^(?!>)/gm, '> ')
  return `\n\n${attribution(answers, now)}\n${quoted}`
}

function htmlFromText(letter: Letter, now: Date): string | undefined {
  if (letter.text === undefined) return undefined
  // An empty div has no height, so a blank line needs a br to stay visible.
  const lines = letter.text.split('\n').map((line) => `<div>${line ? escapeHtml(line) : '<br>'}</div>`)
  return `<div dir="auto">${lines.join('')}</div>${htmlQuote(letter, now)}`
}

/**
 * Goes back through the thread by way of htmlFromText, which calls this again. An answered letter
 * with its own html is inserted unchanged, and the recursion ends there.
 */
function htmlQuote({ answers }: Letter, now: Date): string {
  if (!answers) return ''
  return [
    '<br><div class="gmail_quote">',
    `<div dir="ltr" class="gmail_attr">${escapeHtml(attribution(answers, now))}<br></div>`,
    '<blockquote class="gmail_quote" style="margin:0px 0px 0px 0.8ex;border-left:1px solid rgb(204,204,204);padding-left:1ex">',
    answers.html ?? htmlFromText(answers, now),
    '</blockquote></div>',
  ].join('\n')
}
