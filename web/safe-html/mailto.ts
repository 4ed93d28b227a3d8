/**
 * Splits a mailto link into the fields of a new message, and returns null as soon as one check
 * fails, so callers get no partial result. The raw link is checked first, then split and decoded,
 * and the decoded values are checked again, because percent encoding can hide control characters.
 */
export interface MailtoFields {
  to: string
  cc: string
  bcc: string
  subject: string
  body: string
}

const HEADERS = ['to', 'cc', 'bcc', 'subject', 'body'] as const
type Header = (typeof HEADERS)[number]

const MAX_LINK_LENGTH = 16_384
const MAX_PARAMETERS = 20
const MAX_ADDRESSES = 100
const MAX_ADDRESS_LENGTH = 320
const MAX_SUBJECT_LENGTH = 998

const CONTROL = /\p{Cc}/u
/**
 * The domain needs a dot. Commas are excluded, because the addresses are later joined with them.
 */
const ADDRESS = /^[^\s<>@,;]+@[^\s<>@,;.]+(?:\.[^\s<>@,;.]+)+$/

/** Returns the fields for a new message from a mailto link, or null if any part of it is suspicious. */
export function parseMailtoUrl(link: string): MailtoFields | null {
  if (!/^mailto:/i.test(link) || link.length > MAX_LINK_LENGTH) return null
  if (link.includes('#') || CONTROL.test(link)) return null
  const values = readValues(link.slice('mailto:'.length))
  if (!values || values.subject.length > 1 || values.body.length > 1) return null

  const to = addressList(values.to)
  const cc = addressList(values.cc)
  const bcc = addressList(values.bcc)
  const recipients = [...to, ...cc, ...bcc]
  if (recipients.length > MAX_ADDRESSES || !recipients.every(isAddress)) return null

  const subject = values.subject[0] ?? ''
  const body = values.body[0] ?? ''
  // The body may contain tabs and line breaks. In the subject, a decoded line break could begin
  // another header.
  if (subject.length > MAX_SUBJECT_LENGTH || CONTROL.test(subject) || CONTROL.test(body.replace(/[\t\n\r]/g, '')))
    return null
  return {
    to: to.join(', '),
    cc: cc.join(', '),
    bcc: bcc.join(', '),
    subject,
    body: body.replace(/\r\n?/g, '\n'),
  }
}

function readValues(rest: string): Record<Header, string[]> | null {
  const queryStart = rest.indexOf('?')
  const address = queryStart < 0 ? rest : rest.slice(0, queryStart)
  // Split before decoding, so that "%26" stays an "&" within its value.
  const pairs = queryStart < 0 ? [] : rest.slice(queryStart + 1).split('&')
  if (pairs.length > MAX_PARAMETERS) return null
  const values: Record<Header, string[]> = { to: [], cc: [], bcc: [], subject: [], body: [] }
  try {
    values.to.push(decodeURIComponent(address))
    for (const pair of pairs) {
      const equals = pair.indexOf('=')
      if (equals < 0) return null
      const name = decodeURIComponent(pair.slice(0, equals)).toLowerCase()
      const value = decodeURIComponent(pair.slice(equals + 1))
      if (isHeader(name)) values[name].push(value)
    }
  } catch {
    return null
  }
  return values
}

function isHeader(name: string): name is Header {
  return HEADERS.some((header) => header === name)
}

function addressList(values: string[]): string[] {
  // One value can hold several addresses. The empty path of "mailto:?to=…" is filtered out here.
  const addresses = values.join(',').split(',')
  return [...new Set(addresses.map((address) => address.trim()).filter(Boolean))]
}

function isAddress(address: string): boolean {
  return address.length <= MAX_ADDRESS_LENGTH && ADDRESS.test(address) && !CONTROL.test(address)
}
