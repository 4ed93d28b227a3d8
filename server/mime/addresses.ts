import { decodeWords } from './charset.ts'
import { QUOTED, stripComments } from './structured.ts'

export interface EmailAddress {
  name: string | null
  email: string
}

/** An address with what stands around it. */
interface Mention extends EmailAddress {
  comment: string | null
}

interface AddressGroup {
  /** Null for addresses outside any group. */
  name: string | null
  addresses: Mention[]
}

const MOST_ADDRESSES = 2_000
/** Words and signs: a stranger's header can have a million that are no address. */
const MOST_TOKENS = 20_000

export function parseAddresses(raw: string): EmailAddress[] {
  return parseGroups(raw).flatMap(({ addresses }) => addresses.map(({ name, email }) => ({ name, email })))
}

/** Some programs leave commas and brackets within an encoded word: it is one piece all the same. */
const ATOM = /=\?[^?\s]+\?[bq]\?[^?\s]*\?=|[^\s"(<,:;]+/iy

type Token = { kind: 'atom' | 'quoted' | 'comment' | 'angle' | 'mark'; text: string }

/** Reads an address list leniently: what has no address in it is left out. */
export function parseGroups(raw: string): AddressGroup[] {
  const groups: AddressGroup[] = []
  let group: AddressGroup | undefined
  let pending: Token[] = []
  let count = 0
  let left = MOST_TOKENS
  const finish = () => {
    const address = pending.length > 0 && addressOf(pending)
    pending = []
    if (!address) return
    count++
    if (group) group.addresses.push(address)
    else if (groups.at(-1)?.name === null) groups.at(-1)!.addresses.push(address)
    else groups.push({ name: null, addresses: [address] })
  }
  for (const token of tokens(raw)) {
    if (token.kind !== 'mark') pending.push(token)
    else if (token.text === ':' && hasAddress(pending)) pending.push({ kind: 'atom', text: ':' })
    else if (token.text === ':' && !group) {
      group = { name: phrase(pending) ?? '', addresses: [] }
      groups.push(group)
      pending = []
    } else {
      finish()
      if (token.text === ';') group = undefined
    }
    if (count === MOST_ADDRESSES || --left === 0) return groups
  }
  finish()
  return groups
}

/** A colon after an address belongs to it, as in "[IPv6:…]"; any other ends the name of a group. */
function hasAddress(found: Token[]): boolean {
  const token = found.at(-1)
  return token !== undefined && (token.kind === 'angle' || (token.kind === 'atom' && /[@:]/.test(token.text)))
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
    else if (character === '<') yield { kind: 'angle', text: until('>') }
    else if (',:;'.includes(character)) {
      at++
      yield { kind: 'mark', text: character }
    } else {
      ATOM.lastIndex = at
      const [atom] = ATOM.exec(text)!
      at += atom.length
      yield { kind: 'atom', text: atom }
    }
  }
}

function phrase(found: Token[]): string | null {
  const words = found.filter((token) => token.kind === 'atom' || token.kind === 'quoted').map((token) => token.text)
  return decoded(words.join(' '))
}

const decoded = (text: string) => decodeWords(text).replace(/\s+/g, ' ').trim().normalize('NFC') || null

function addressOf(found: Token[]): Mention | undefined {
  const comment = decoded(found.find((token) => token.kind === 'comment')?.text ?? '')
  const angle = found.findLast((token) => token.kind === 'angle')
  const words = found.filter((token) => token.kind !== 'comment')
  const written = words.map((token) =>
    token.kind === 'quoted' ? `"${token.text.replace(/["\\]/g, '\\$&')}"` : token.text,
  )
  const email = plainAddress(angle ? angle.text.replace(/^\s*@[^:]*:/, '') : written.join(''))
  return email === '' ? undefined : { name: angle ? phrase(found) : null, email, comment }
}

/** The address without comments, spaces and needless quotes. Those that it needs stay: it would be another's without. */
function plainAddress(text: string): string {
  const parts = stripComments(text).replace(QUOTED, (whole, content: string) =>
    /^[^\s"\\<>(),;:@]+$/.test(content) ? content : whole.replace(/\s/g, '\0'),
  )
  return parts.replace(/\s+/g, '').replaceAll('\0', ' ')
}
