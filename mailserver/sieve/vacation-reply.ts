/*
 * Decides whether an incoming message gets an automatic answer, and builds that answer as raw
 * bytes. Both steps take the same message and reply settings. composeReply doesn't repeat the
 * checks of shouldReply, so a caller has to ask first.
 */
import { randomUUID } from 'node:crypto'
import { asText, type HeaderField, last } from '../../server/mime/headers.ts'
import { fold, headerText, render, textEntity } from '../../server/mime/write.ts'
import { dateHeader, toByteString } from '../../server/mime/write-headers.ts'
import { asAddresses } from '../store/parsed-message.ts'
import type { VacationReply } from './run-script.ts'
import type { IncomingMail } from './scope.ts'

/**
 * Whether a message gets an automatic reply. It must be addressed to the user, and not come from a mailing list or a
 * program.
 */
export function shouldReply({ parsed, from }: IncomingMail, { addresses }: VacationReply): boolean {
  const { headers } = parsed.root
  const userAddresses = addresses.map((address) => address.toLowerCase())
  const recipients = ['To', 'Cc'].flatMap((name) => asAddresses(last(headers, name) ?? ''))
  const isAutomated = headers.some(({ name }) => /^(list-.*|x-auto-response-suppress)$/i.test(name))
  const isBulk = last(headers, 'Precedence')?.trim().toLowerCase() === 'bulk'
  // Without a sender there is nobody to answer, and composeReply would write `To: <>`. A user who
  // was reached only through Bcc gets no reply either, because recipients holds just To and Cc.
  return (
    from !== '' &&
    !isAutomated &&
    !isBulk &&
    recipients.some(({ email }) => userAddresses.includes(email.toLowerCase()))
  )
}

export function composeReply({ parsed, from, to }: IncomingMail, reply: VacationReply, now: number): Buffer {
  const { headers } = parsed.root
  const subject = reply.subject ?? `Auto: ${asText(last(headers, 'Subject') ?? '')}`
  const lines = [
    fold(`From: ${headerText(reply.from ?? to)}`),
    `To: <${from}>`,
    // Like Stalwart, without encoding it.
    `Subject: ${toByteString(subject)}`,
    `Date: ${dateHeader(new Date(now).toISOString())}`,
    `Message-ID: <${randomUUID()}@${to.replace(/^.*@/, '')}>`,
    ...threadHeaders(headers),
    'Auto-Submitted: auto-replied',
    'MIME-Version: 1.0',
  ]
  // The text of a MIME reply begins with its own headers, so a single CRLF joins it to the lines
  // above. A blank line here would end the headers too early.
  if (reply.isMime) return Buffer.from(`${lines.join('\r\n')}\r\n${toByteString(reply.text)}`, 'latin1')
  const text = textEntity('text/plain', reply.text)
  return Buffer.from(render({ headers: [...lines, ...text.headers], body: text.body }), 'latin1')
}

/**
 * Without a Message-ID neither header is written. Otherwise the id goes after the earlier
 * references: `<1@x>` and then `<2@x>` give `References: <1@x> <2@x>`.
 */
function threadHeaders(headers: readonly HeaderField[]): string[] {
  const id = last(headers, 'Message-ID')?.trim()
  if (!id) return []
  const references = last(headers, 'References')?.replace(/\s+/g, ' ').trim()
  return [`In-Reply-To: ${id}`, fold(`References: ${references ? `${references} ${id}` : id}`)]
}
