import { isUtf8 } from 'node:buffer'
import { decodeText, decodeTransfer } from '../../server/mime/charset.ts'

/** A property of a vCard of any version. */
export interface VcardLine {
  /** In lower case. */
  name: string
  group: string | undefined
  /** By name in lower case. Older vCards have parameters without a value, which are empty texts here. */
  parameters: Map<string, string[]>
  /** The value with its escapes, but without its transfer encoding. */
  value: string
}

/** Types that vCard 2.1 writes without "TYPE=". */
const BARE_TYPES = [
  'home',
  'work',
  'voice',
  'fax',
  'cell',
  'pager',
  'video',
  'text',
  'msg',
  'car',
  'modem',
  'isdn',
  'bbs',
]
const TRANSFER_ENCODINGS: Record<string, string> = {
  'quoted-printable': 'quoted-printable',
  b: 'base64',
  base64: 'base64',
}

/** Returns the properties of the first vCard in a file, without BEGIN and END. Returns undefined if there is none. */
export function readFirstVcard(bytes: Buffer): VcardLine[] | undefined {
  const lines = unfoldLines(bytes.toString('latin1'))
  const start = lines.findIndex((line) => /^begin:vcard\s*$/i.test(line))
  if (start < 0) return undefined
  const length = lines.slice(start).findIndex((line) => /^end:vcard\s*$/i.test(line))
  if (length < 0) return undefined
  return lines.slice(start + 1, start + length).flatMap((line) => parseLine(line) ?? [])
}

/**
 * Joins continued lines. They continue after a line break and a space, or after a final "=" if they are
 * quoted-printable.
 */
function unfoldLines(text: string): string[] {
  const lines: string[] = []
  let isContinued = false
  for (const line of text.split(/\r*\n/)) {
    const last = lines.length - 1
    if (isContinued) lines[last] += line
    else if (/^[ \t]/.test(line) && last >= 0)
      // Stalwart keeps the line break in JSCOMPS, and loses the component that contains it.
      lines[last] += (/jscomps="[^"]*$/i.test(lines[last]!) ? '\n' : '') + line.slice(1)
    else lines.push(line)
    isContinued = /^[^:]*quoted-printable[^:]*:/i.test(lines.at(-1)!) && lines.at(-1)!.endsWith('=')
    if (isContinued) lines[lines.length - 1] = lines.at(-1)!.slice(0, -1)
  }
  return lines
}

function parseLine(line: string): VcardLine | undefined {
  const [head] = /^(?:[^":]|"[^"]*")*(?=:)/.exec(line) ?? []
  if (head === undefined) return undefined
  const [fullName = '', ...parameterTexts] = head.match(/(?:[^";]|"[^"]*")+/g) ?? []
  const [, group, name = ''] = /^(?:([\w-]+)\.)?(.+)$/.exec(fullName) ?? []
  const parameters = new Map<string, string[]>()
  const add = (key: string, values: string[]) => parameters.set(key, [...(parameters.get(key) ?? []), ...values])
  for (const parameter of parameterTexts) {
    const [, key, value] = /^([^=]+)=(.*)$/s.exec(parameter) ?? []
    const bare = parameter.toLowerCase()
    if (key !== undefined) add(key.toLowerCase(), splitValues(utf8(value!), key.toLowerCase()))
    else if (BARE_TYPES.includes(bare)) add('type', [bare])
    else if (bare in TRANSFER_ENCODINGS) add('encoding', [bare])
    else add(bare, [''])
  }
  const encoding = TRANSFER_ENCODINGS[parameters.get('encoding')?.[0]?.toLowerCase() ?? '']
  const charset = parameters.get('charset')?.[0] ?? 'utf-8'
  parameters.delete('charset')
  const value = line.slice(head.length + 1)
  if (encoding === 'quoted-printable') {
    parameters.delete('encoding')
    const bytes = decodeTransfer(Buffer.from(value, 'latin1'), encoding)
    const isBroken = charset.toLowerCase() === 'utf-8' && !isUtf8(bytes)
    const decoded = isBroken ? withoutBrokenParts(bytes) : decodeText(bytes, charset).text
    return { name: name.toLowerCase(), group, parameters, value: decoded }
  }
  return { name: name.toLowerCase(), group, parameters, value: encoding ? value.replace(/\s/g, '') : utf8(value) }
}

/**
 * Invalid UTF-8 is handled like on Stalwart: one text becomes a data URI, and of several parts the invalid ones are
 * dropped.
 */
function withoutBrokenParts(bytes: Buffer): string {
  const texts = bytes.toString('latin1').split(';')
  if (texts.length === 1) return `data:\\;base64,${bytes.toString('base64')}`
  return texts.map((part) => (isUtf8(Buffer.from(part, 'latin1')) ? utf8(part) : '')).join(';')
}

function splitValues(text: string, name: string): string[] {
  // Several types may be in one quoted text, separated by commas.
  const parts = text.match(/(?:[^",]|"[^"]*")+/g) ?? ['']
  const plain = parts.map((part) => part.replaceAll('"', ''))
  return name === 'type' ? plain.flatMap((part) => part.split(',')) : plain
}

const utf8 = (latin: string) => decodeText(Buffer.from(latin, 'latin1'), 'utf-8').text

export function unescapeText(text: string): string {
  return text.replace(/\\([\s\S])/g, (_, character: string) => (character.toLowerCase() === 'n' ? '\n' : character))
}

/** Splits a text at separators that aren't escaped. */
export function splitParts(text: string, separator: ';' | ','): string[] {
  const result = ['']
  for (const [piece] of text.matchAll(/\\[\s\S]|[\s\S]/g)) {
    if (piece === separator) result.push('')
    else result[result.length - 1] += piece
  }
  return result
}
