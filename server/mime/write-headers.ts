import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { encodedWords, fold, foldParts, headerText, isPlain } from './write.ts'

type Write = (name: string, value: never) => string

const raw: Write = (name, value: unknown) => `${name}:${requireString(value)}`

/** Functions that write a value in one of the forms of RFC 8621 (section 4.1.2). */
const writers: Record<string, Write> = {
  '': raw,
  asRaw: raw,
  asText: (name, value: unknown) => fold(`${name}: ${headerText(requireString(value))}`),
  asAddresses: (name, value: JsonObject[]) => foldParts(`${name}:`, joinWithCommas(value.map(addressParts))),
  asGroupedAddresses: (name, value: JsonObject[]) => foldParts(`${name}:`, joinWithCommas(value.map(groupParts))),
  asMessageIds: (name, value: string[]) => fold(`${name}: ${value.map((id) => `<${id}>`).join(' ')}`),
  asDate: (name, value: string) => `${name}: ${dateHeader(value)}`,
  asURLs: (name, value: string[]) => fold(`${name}: ${value.map((url) => `<${url}>`).join(', ')}`),
}

function requireString(value: unknown): string {
  if (typeof value !== 'string') throw new TypeError('Expected a string.')
  return value
}

/** Returns the header line for a value in one of these forms, or undefined if the value is invalid. */
export function writeHeader(name: string, form: string, value: unknown): string | undefined {
  const write = Object.hasOwn(writers, form) ? writers[form] : undefined
  if (!write || !/^[!-9;-~]+$/.test(name)) return undefined
  try {
    const field = write(name, value as never)
    // A line break in raw text must not start another header.
    return /[\r\n](?![ \t\n])/.test(field) ? undefined : toByteString(field)
  } catch {
    return undefined
  }
}

/**
 * Encodes text as UTF-8, with one character per byte. Messages are composed in this form and converted to bytes at the
 * end.
 */
export function toByteString(text: string): string {
  return Buffer.from(text).toString('latin1')
}

/** Converts a time with its UTC offset to the format of mail headers. */
export function dateHeader(time: string): string {
  const offset = /[+-]\d\d:\d\d$/.exec(time)?.[0] ?? '+00:00'
  const local = new Date(time.replace(offset, 'Z'))
  if (Number.isNaN(local.getTime())) throw new RangeError(`"${time}" is no time`)
  return local.toUTCString().replace('GMT', offset.replace(':', ''))
}

/** Returns parts that must not be split. A name stays on the same line as its address, unless it has to be encoded. */
function addressParts({ name, email }: JsonObject): string[] {
  if (typeof email !== 'string' || /[\r\n<>]/.test(email)) throw new TypeError('Invalid email address.')
  if (typeof name !== 'string' || name === '') return [email]
  const words = quoteName(name)
  return words.length > 1 ? [...words, `<${email}>`] : [`${words[0]} <${email}>`]
}

function groupParts({ name, addresses }: JsonObject): string[] {
  const members = joinWithCommas((addresses as JsonObject[]).filter(isObject).map(addressParts))
  return typeof name === 'string' ? [...appendToLast(quoteName(name), ':'), ...appendToLast(members, ';')] : members
}

function joinWithCommas(entries: string[][]): string[] {
  return entries.flatMap((parts, index) => (index < entries.length - 1 ? appendToLast(parts, ',') : parts))
}

function appendToLast(parts: string[], suffix: string): string[] {
  return [...parts.slice(0, -1), (parts.at(-1) ?? '') + suffix]
}

/**
 * Quotes or encodes the name for an address. Long names are encoded, since no line may have more than 998 characters.
 */
function quoteName(name: string): string[] {
  if (!isPlain(name) || name.length > 900) return encodedWords(name)
  const isBare = /^[\w !#$%&'*+/=?^`{|}~-]*$/.test(name) && name === name.trim()
  return [isBare ? name : `"${name.replace(/["\\]/g, '\\$&')}"`]
}
