import { type JsonObject, object } from '../../shared/json.ts'
import { fold, headerText } from './write.ts'

type Write = (value: never) => string

/** Writes a value that a client gives in one of the parsed forms. */
const forms: Record<string, Write> = {
  '': (value: string) => value,
  asRaw: (value: string) => value,
  asText: (value: string) => headerText(value),
  asAddresses: (value: JsonObject[]) => value.map(address).join(', '),
  asGroupedAddresses: (value: JsonObject[]) => value.map(group).join(', '),
  asMessageIds: (value: string[]) => value.map((id) => `<${id}>`).join(' '),
  asDate: (value: string) => dateHeader(value),
  asURLs: (value: string[]) => value.map((url) => `<${url}>`).join(', '),
}

/** A header line, or undefined when the value does not have the form. */
export function writeHeader(name: string, form: string, value: unknown): string | undefined {
  const write = Object.hasOwn(forms, form) ? forms[form] : undefined
  if (!write || !/^[!-9;-~]+$/.test(name)) return undefined
  try {
    const text = write(value as never)
    // Whoever writes raw text must not start a header of the own with it.
    if (typeof text !== 'string' || /[\r\n](?![ \t\n])/.test(text)) return undefined
    return octets(form === '' || form === 'asRaw' ? `${name}:${text}` : fold(`${name}: ${text}`))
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

function address(given: JsonObject): string {
  const { name, email } = given
  if (typeof email !== 'string' || /[\r\n<>]/.test(email)) throw new TypeError('An address needs an email.')
  return typeof name === 'string' && name !== '' ? `${phrase(name)} <${email}>` : `<${email}>`
}

function group(given: JsonObject): string {
  const addresses = (given.addresses as JsonObject[]).filter(object).map(address).join(', ')
  return typeof given.name === 'string' ? `${phrase(given.name)}: ${addresses};` : addresses
}

function phrase(name: string): string {
  if (!/^[ -~]*$/.test(name)) return headerText(name)
  return /^[\w !#$%&'*+/=?^`{|}~-]*$/.test(name) ? name : `"${name.replace(/["\\]/g, '\\$&')}"`
}
