import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { encodedWords, fold, foldPieces, headerText, isPlain } from './write.ts'

type Write = (name: string, value: never) => string

const raw: Write = (name, value: unknown) => `${name}:${string(value)}`

/** Writes a value that a client gives in one of the parsed forms. */
const forms: Record<string, Write> = {
  '': raw,
  asRaw: raw,
  asText: (name, value: unknown) => fold(`${name}: ${headerText(string(value))}`),
  asAddresses: (name, value: JsonObject[]) => foldPieces(`${name}:`, listed(value.map(address))),
  asGroupedAddresses: (name, value: JsonObject[]) => foldPieces(`${name}:`, listed(value.map(group))),
  asMessageIds: (name, value: string[]) => fold(`${name}: ${value.map((id) => `<${id}>`).join(' ')}`),
  asDate: (name, value: string) => `${name}: ${dateHeader(value)}`,
  asURLs: (name, value: string[]) => fold(`${name}: ${value.map((url) => `<${url}>`).join(', ')}`),
}

function string(value: unknown): string {
  if (typeof value !== 'string') throw new TypeError('A text is needed.')
  return value
}

/** A header line, or undefined when the value does not have the form. */
export function writeHeader(name: string, form: string, value: unknown): string | undefined {
  const write = Object.hasOwn(forms, form) ? forms[form] : undefined
  if (!write || !/^[!-9;-~]+$/.test(name)) return undefined
  try {
    const field = write(name, value as never)
    // Whoever writes raw text must not start a header of the own with it.
    return /[\r\n](?![ \t\n])/.test(field) ? undefined : octets(field)
  } catch {
    return undefined
  }
}

/** Text as UTF-8, one character for each octet: messages are put together so and turned into bytes once. */
export function octets(text: string): string {
  return Buffer.from(text).toString('latin1')
}

/** A time with its offset, as mail writes it. */
export function dateHeader(time: string): string {
  const offset = /[+-]\d\d:\d\d$/.exec(time)?.[0] ?? '+00:00'
  const local = new Date(time.replace(offset, 'Z'))
  if (Number.isNaN(local.getTime())) throw new RangeError(`"${time}" is no time`)
  return local.toUTCString().replace('GMT', offset.replace(':', ''))
}

/** In pieces that are not to be broken: a name stays with its address, unless it has to be encoded. */
function address({ name, email }: JsonObject): string[] {
  if (typeof email !== 'string' || /[\r\n<>]/.test(email)) throw new TypeError('An address needs an email.')
  if (typeof name !== 'string' || name === '') return [email]
  const words = phrase(name)
  return words.length > 1 ? [...words, `<${email}>`] : [`${words[0]} <${email}>`]
}

function group({ name, addresses }: JsonObject): string[] {
  const members = listed((addresses as JsonObject[]).filter(isObject).map(address))
  return typeof name === 'string' ? [...ending(phrase(name), ':'), ...ending(members, ';')] : members
}

function listed(entries: string[][]): string[] {
  return entries.flatMap((pieces, index) => (index < entries.length - 1 ? ending(pieces, ',') : pieces))
}

function ending(pieces: string[], sign: string): string[] {
  return [...pieces.slice(0, -1), (pieces.at(-1) ?? '') + sign]
}

/** A name as it can stand before an address. No line may be longer than a thousand characters. */
function phrase(name: string): string[] {
  if (!isPlain(name) || name.length > 900) return encodedWords(name)
  const isBare = /^[\w !#$%&'*+/=?^`{|}~-]*$/.test(name) && name === name.trim()
  return [isBare ? name : `"${name.replace(/["\\]/g, '\\$&')}"`]
}
