import { decodeWords } from './charset.ts'
import { QUOTED, stripComments } from './structured.ts'

export interface EmailAddress {
  name: string | null
  email: string
}

/** An address with its comment. */
interface CommentedAddress extends EmailAddress {
  comment: string | null
}

interface AddressGroup {
  /** Null for addresses outside any group. */
  name: string | null
  addresses: CommentedAddress[]
}

const MAX_ADDRESSES = 2_000
/** Words and punctuation marks. A hostile header can contain a million of them without an address. */
const MAX_TOKENS = 20_000

export function parseAddresses(raw: string): EmailAddress[] {
  return parseGroups(raw).flatMap(({ addresses }) => addresses.map(({ name, email }) => ({ name, email })))
}

/** An encoded word is a single atom, even if it contains commas or brackets, as some programs write it. */
const ATOM = /=\?[^?\s]+\?[bq]\?[^?\s]*\?=|[^\s"(<,:;]+/iy

type Token = { kind: 'atom' | 'quoted' | 'comment' | 'angle' | 'mark'; text: string }

/** Parses an address list leniently. Entries without an address are ignored. */
export function parseGroups(raw: string): AddressGroup[] {
  const groups: AddressGroup[] = []
  let group: AddressGroup | undefined
  let pending: Token[] = []
  let count = 0
  let remainingTokens = MAX_TOKENS
  const finish = () => {
    const address = pending.length > 0 && parseAddress(pending)
    pending = []
    if (!address) return
    count++
    if (group) group.addresses.push(address)
    else if (groups.at(-1)?.name === null) groups.at(-1)!.addresses.push(address)
    else groups.push({ name: null, addresses: [address] })
  }
  for (const token of tokenize(raw)) {
    if (token.kind !== 'mark') pending.push(token)
    else if (token.text === ':' && hasAddress(pending)) pending.push({ kind: 'atom', text: ':' })
    else if (token.text === ':' && !group) {
      group = { name: decodePhrase(pending) ?? '', addresses: [] }
      groups.push(group)
      pending = []
    } else {
      finish()
      if (token.text === ';') group = undefined
    }
    if (count === MAX_ADDRESSES || --remainingTokens === 0) return groups
  }
  finish()
  return groups
}

/** Whether the text before a colon is an address, as in "[IPv6:…]". Otherwise it is the name of a group. */
function hasAddress(tokens: Token[]): boolean {
  const token = tokens.at(-1)
  return token !== undefined && (token.kind === 'angle' || (token.kind === 'atom' && /[@:]/.test(token.text)))
}

function* tokenize(raw: string): Generator<Token> {
  const text = raw.replace(/\r?\n/g, '')
  let index = 0
  const readUntil = (close: string, open?: string) => {
    const start = ++index
    for (let depth = 1; index < text.length; index++) {
      if (text[index] === '\\') index++
      else if (text[index] === close && --depth === 0) break
      else if (text[index] === open) depth++
    }
    return text.slice(start, index++)
  }
  while (index < text.length) {
    const character = text[index]!
    if (/\s/.test(character)) index++
    else if (character === '"') yield { kind: 'quoted', text: readUntil('"').replace(/\\(.)/g, '$1') }
    else if (character === '(') yield { kind: 'comment', text: readUntil(')', '(').replace(/\\(.)/g, '$1') }
    else if (character === '<') yield { kind: 'angle', text: readUntil('>') }
    else if (',:;'.includes(character)) {
      index++
      yield { kind: 'mark', text: character }
    } else {
      ATOM.lastIndex = index
      const [atom] = ATOM.exec(text)!
      index += atom.length
      yield { kind: 'atom', text: atom }
    }
  }
}

function decodePhrase(tokens: Token[]): string | null {
  const words = tokens.filter((token) => token.kind === 'atom' || token.kind === 'quoted').map((token) => token.text)
  return decode(words.join(' '))
}

const decode = (text: string) => decodeWords(text).replace(/\s+/g, ' ').trim().normalize('NFC') || null

function parseAddress(tokens: Token[]): CommentedAddress | undefined {
  const comment = decode(tokens.find((token) => token.kind === 'comment')?.text ?? '')
  const angle = tokens.findLast((token) => token.kind === 'angle')
  const words = tokens.filter((token) => token.kind !== 'comment')
  const texts = words.map((token) =>
    token.kind === 'quoted' ? `"${token.text.replace(/["\\]/g, '\\$&')}"` : token.text,
  )
  const email = normalizeAddress(angle ? angle.text.replace(/^\s*@[^:]*:/, '') : texts.join(''))
  return email === '' ? undefined : { name: angle ? decodePhrase(tokens) : null, email, comment }
}

/**
 * Removes comments, spaces and unnecessary quotes from an address. Necessary quotes stay, since without them it would
 * be somebody else's address.
 */
function normalizeAddress(text: string): string {
  const parts = stripComments(text).replace(QUOTED, (match, content: string) =>
    /^[^\s"\\<>(),;:@]+$/.test(content) ? content : match.replace(/\s/g, '\0'),
  )
  return parts.replace(/\s+/g, '').replaceAll('\0', ' ')
}
