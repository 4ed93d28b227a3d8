/*
 * Turns parsed header fields into values, either for one property requested by name or for the
 * fixed set in an envelope. Both paths pick the raw text of a field by name, using the last one if
 * it is repeated, and hand it to a parser for the wanted form. A field that is absent gives null.
 */
import { type EmailAddress, parseAddresses } from './addresses.ts'
import { asDate, asMessageIds, asText, asUrls, type HeaderField, headerValues, last } from './headers.ts'

const parsers: Record<string, (raw: string) => unknown> = {
  asRaw: (raw) => raw,
  asText,
  asAddresses: parseAddresses,
  asMessageIds,
  asDate,
  asURLs: asUrls,
}

/**
 * Returns the value of a property such as "header:Subject:asText" or "header:Received:all", or undefined if the
 * property is invalid.
 */
export function headerProperty(fields: readonly HeaderField[], property: string): unknown {
  // For "header:Received:asText:all", the rest is ["asText", "all"], which leaves asText as the
  // form. Without a form, the raw text is returned.
  const [prefix, name, ...rest] = property.split(':')
  const isAll = rest.at(-1) === 'all'
  const [form = 'asRaw', ...more] = isAll ? rest.slice(0, -1) : rest
  // Own keys are checked so that a form such as "constructor" isn't found on the prototype.
  if (prefix !== 'header' || !name || more.length > 0 || !Object.hasOwn(parsers, form)) return undefined
  const parse = parsers[form]!
  // Gives an empty array, not null, if no field has this name.
  if (isAll) return headerValues(fields, name).map(parse)
  const raw = last(fields, name)
  return raw === undefined ? null : parse(raw)
}

/** The properties of an Email that come from its header fields. */
export interface Envelope {
  messageId: string[] | null
  inReplyTo: string[] | null
  references: string[] | null
  sender: EmailAddress[] | null
  from: EmailAddress[] | null
  to: EmailAddress[] | null
  cc: EmailAddress[] | null
  bcc: EmailAddress[] | null
  replyTo: EmailAddress[] | null
  subject: string | null
  sentAt: string | null
}

export function envelopeProperties(fields: readonly HeaderField[]): Envelope {
  const read = <T>(name: string, form: (raw: string) => T) => {
    const raw = last(fields, name)
    return raw === undefined ? null : form(raw)
  }
  return {
    messageId: read('Message-ID', asMessageIds),
    inReplyTo: read('In-Reply-To', asMessageIds),
    references: read('References', asMessageIds),
    sender: read('Sender', parseAddresses),
    from: read('From', parseAddresses),
    to: read('To', parseAddresses),
    cc: read('Cc', parseAddresses),
    bcc: read('Bcc', parseAddresses),
    replyTo: read('Reply-To', parseAddresses),
    subject: read('Subject', asText),
    sentAt: read('Date', asDate),
  }
}
