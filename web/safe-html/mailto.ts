export interface MailtoFields {
  to: string
  cc: string
  bcc: string
  subject: string
  body: string
}

const HEADERS = ['to', 'cc', 'bcc', 'subject', 'body'] as const
type Header = (typeof HEADERS)[number]

const LONGEST_LINK = 16_384
const MOST_PAIRS = 20
const MOST_ADDRESSES = 100
const LONGEST_ADDRESS = 320
const LONGEST_SUBJECT = 998

const CONTROL = /\p{Cc}/u
const ADDRESS = /^[^\s<>@,;]+@[^\s<>@,;.]+(?:\.[^\s<>@,;.]+)+$/

/** What a mailto link fills into a new message, or nothing when any part of it is not plainly sound. */
export function parseMailtoUrl(link: string): MailtoFields | null {
  if (!/^mailto:/i.test(link) || link.length > LONGEST_LINK) return null
  if (link.includes('#') || CONTROL.test(link)) return null
  const values = readValues(link.slice('mailto:'.length))
  if (!values || values.subject.length > 1 || values.body.length > 1) return null

  const to = addressList(values.to)
  const cc = addressList(values.cc)
  const bcc = addressList(values.bcc)
  const all = [...to, ...cc, ...bcc]
  if (all.length > MOST_ADDRESSES || !all.every(isAddress)) return null

  const subject = values.subject[0] ?? ''
  const body = values.body[0] ?? ''
  if (subject.length > LONGEST_SUBJECT || CONTROL.test(subject) || CONTROL.test(body.replace(/[\t\n\r]/g, '')))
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
  const mark = rest.indexOf('?')
  const address = mark < 0 ? rest : rest.slice(0, mark)
  const pairs = mark < 0 ? [] : rest.slice(mark + 1).split('&')
  if (pairs.length > MOST_PAIRS) return null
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
  const addresses = values.join(',').split(',')
  return [...new Set(addresses.map((address) => address.trim()).filter(Boolean))]
}

function isAddress(address: string): boolean {
  return address.length <= LONGEST_ADDRESS && ADDRESS.test(address) && !CONTROL.test(address)
}
