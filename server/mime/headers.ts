import { decodeWords } from './charset.ts'

export interface Address {
  name: string | null
  email: string
}

interface AddressGroup {
  name: string | null
  addresses: Address[]
}

export function asText(raw: string): string {
  return decodeWords(raw.replace(/\r?\n(?=[ \t])/g, '').trim()).normalize('NFC')
}

export function asMessageIds(raw: string): string[] | null {
  const ids = [...withoutComments(raw).matchAll(/<\s*([^<>\s]+)\s*>/g)].map(([, id]) => id!)
  return ids.length > 0 ? ids : null
}

export function asUrls(raw: string): string[] | null {
  const urls = [...withoutComments(raw).matchAll(/<([^<>]*)>/g)].map(([, url]) => url!.replace(/\s+/g, ''))
  return urls.length > 0 ? urls : null
}

const months = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']
const zones: Record<string, string> = { EST: '-0500', EDT: '-0400', CST: '-0600', CDT: '-0500', MST: '-0700' }
const dateForm = /(\d{1,2})\s+([a-z]{3})[a-z]*\s+(\d{2,4})\s+(\d{1,2}):(\d{2})(?::(\d{2}))?\s*([+-]\d{4}|[a-z]+)?/i

/** A date as RFC 3339 writes it, in the sender's own offset. */
export function asDate(raw: string): string | null {
  const [, day, month, year, hour, minute, second = '00', zone = ''] = dateForm.exec(withoutComments(raw)) ?? []
  const monthNumber = months.indexOf((month ?? '').toLowerCase()) + 1
  if (!day || !year || !hour || monthNumber === 0) return null
  const fullYear = year.length > 2 ? year : Number(year) < 50 ? `20${year}` : `19${year}`
  const offset = zones[zone.toUpperCase()] ?? (/^[+-]/.test(zone) ? zone : '+0000')
  const suffix = offset.endsWith('0000') ? 'Z' : `${offset.slice(0, 3)}:${offset.slice(3)}`
  const two = (value: string | number) => String(value).padStart(2, '0')
  const text = `${fullYear}-${two(monthNumber)}-${two(day)}T${two(hour)}:${minute}:${second}${suffix}`
  return Number.isNaN(Date.parse(text)) ? null : text
}

export function asAddresses(raw: string): Address[] {
  return asGroupedAddresses(raw).flatMap((group) => group.addresses)
}

type Token = { kind: 'atom' | 'quoted' | 'comment' | 'angle' | 'mark'; text: string }

/** Reads an address list leniently: what has no address in it is left out. */
export function asGroupedAddresses(raw: string): AddressGroup[] {
  const groups: AddressGroup[] = []
  let group: AddressGroup | undefined
  let pending: Token[] = []
  const finish = () => {
    const address = addressOf(pending)
    pending = []
    if (!address) return
    if (group) group.addresses.push(address)
    else if (groups.at(-1)?.name === null) groups.at(-1)!.addresses.push(address)
    else groups.push({ name: null, addresses: [address] })
  }
  for (const token of tokens(raw)) {
    if (token.kind !== 'mark') pending.push(token)
    else if (token.text === ':' && !group) {
      group = { name: phrase(pending) ?? '', addresses: [] }
      groups.push(group)
      pending = []
    } else {
      finish()
      if (token.text === ';') group = undefined
    }
  }
  finish()
  return groups
}

function* tokens(raw: string): Generator<Token> {
  const text = raw.replace(/\r?\n/g, '')
  let at = 0
  const until = (close: string, open?: string) => {
    const start = ++at
    for (let depth = 1; at < text.length; at++) {
      if (text[at] === '\\') at++
      else if (text[at] === close && --depth === 0) break
      else if (text[at] === open) depth++
    }
    return text.slice(start, at++)
  }
  while (at < text.length) {
    const character = text[at]!
    if (/\s/.test(character)) at++
    else if (character === '"') yield { kind: 'quoted', text: until('"').replace(/\\(.)/g, '$1') }
    else if (character === '(') yield { kind: 'comment', text: until(')', '(').replace(/\\(.)/g, '$1') }
    else if (character === '<') yield { kind: 'angle', text: until('>').trim() }
    else if (',:;'.includes(character)) {
      at++
      yield { kind: 'mark', text: character }
    } else {
      const [atom] = /^[^\s"(<,:;]+/.exec(text.slice(at)) ?? [character]
      at += atom.length
      yield { kind: 'atom', text: atom }
    }
  }
}

function phrase(found: Token[]): string | null {
  const words = found.filter((token) => token.kind === 'atom' || token.kind === 'quoted').map((token) => token.text)
  return decodeWords(words.join(' ')).trim().normalize('NFC') || null
}

function addressOf(found: Token[]): Address | undefined {
  const comment = found.find((token) => token.kind === 'comment')
  const angle = found.find((token) => token.kind === 'angle')
  if (angle) {
    const name = phrase(found) ?? (comment ? decodeWords(comment.text).trim() || null : null)
    return { name, email: angle.text.replace(/^@[^:]*:/, '') }
  }
  const words = found.filter((token) => token.kind !== 'comment')
  if (words.length === 0) return undefined
  const email = words.map((token) => (token.kind === 'quoted' ? `"${token.text}"` : token.text)).join('')
  return { name: comment ? decodeWords(comment.text).trim() || null : null, email }
}

function withoutComments(raw: string): string {
  return raw.replace(/\r?\n/g, '').replace(/\((?:\\.|[^()\\])*\)/g, ' ')
}
