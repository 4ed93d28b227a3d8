import { decodeWords, utf8OrLatin1 } from './charset.ts'
import { stripComments, unfold } from './structured.ts'

export interface HeaderField {
  /** As written. */
  name: string
  /** All between the colon and the line's end, folds included. */
  raw: string
}

const MOST_FIELDS = 2_001
/** Bytes of them that are read. Megabytes, which take long, are written by nobody with good will. */
export const MOST_HEADERS = 1_048_576

/** The fields of a header block, in order. What is no field is left out, with the lines that continue it. */
export function parseHeaders(block: Uint8Array | string): HeaderField[] {
  const read = block.slice(0, MOST_HEADERS)
  const text = typeof read === 'string' ? read : utf8OrLatin1(read)
  const fields: HeaderField[] = []
  let open: HeaderField | undefined
  for (const line of text.split(/\r?\n/)) {
    if (line === '') {
      if (open) break
    } else if (/^[ \t]/.test(line)) {
      if (open) open.raw += `\r\n${line}`
    } else {
      const colon = line.indexOf(':')
      const name = line.slice(0, Math.max(0, colon)).trimEnd()
      open = name === '' || /\s/.test(name) ? undefined : { name, raw: line.slice(colon + 1) }
      if (open && fields.push(open) === MOST_FIELDS) break
    }
  }
  return fields
}

export function headerValues(fields: readonly HeaderField[], name: string): string[] {
  const wanted = name.toLowerCase()
  return fields.filter((field) => field.name.toLowerCase() === wanted).map(({ raw }) => raw)
}

export function last(fields: readonly HeaderField[], name: string): string | undefined {
  const wanted = name.toLowerCase()
  return fields.findLast((field) => field.name.toLowerCase() === wanted)?.raw
}

export function asText(raw: string): string {
  return decodeWords(unfold(raw).trim()).trim().normalize('NFC')
}

export function asMessageIds(raw: string): string[] | null {
  const ids = stripComments(unfold(raw)).matchAll(/<\s*([^<>\s]+)\s*>/g)
  return listed(Array.from(ids, ([, id]) => id!))
}

export function asUrls(raw: string): string[] | null {
  const urls = unfold(raw).matchAll(/<([^<>]*)>/g)
  return listed(Array.from(urls, ([, url]) => url!.replace(/\s+/g, '')))
}

const listed = (found: string[]) => (found.length > 0 ? found : null)

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']
const ZONES: Record<string, string> = {
  EDT: '-0400',
  EST: '-0500',
  CDT: '-0500',
  CST: '-0600',
  MDT: '-0600',
  MST: '-0700',
  PDT: '-0700',
  PST: '-0800',
}
const DATE = /(\d{1,2})\s+([a-z]{3})[a-z]*\s+(\d{2,4})\s+(\d{1,2}):(\d{2})(?::(\d{2}))?\s*([+-]\d{4}|[a-z]+)?/i

/** A date as RFC 3339 writes it, in the sender's own offset. */
export function asLocalDate(raw: string): string | null {
  const [, day, month, year, hour, minute, second = '00', zone = ''] = DATE.exec(stripComments(unfold(raw))) ?? []
  const monthNumber = MONTHS.indexOf((month ?? '').toLowerCase()) + 1
  if (!day || !year || !hour || monthNumber === 0) return null
  const fullYear = year.length > 2 ? year : Number(year) < 50 ? `20${year}` : `19${year}`
  const offset = ZONES[zone.toUpperCase()] ?? (/^[+-]/.test(zone) ? zone : '+0000')
  const suffix = offset.endsWith('0000') ? 'Z' : `${offset.slice(0, 3)}:${offset.slice(3)}`
  const two = (value: string | number) => String(value).padStart(2, '0')
  const text = `${fullYear}-${two(monthNumber)}-${two(day)}T${two(hour)}:${minute}:${second}${suffix}`
  return Number.isNaN(Date.parse(text)) ? null : text
}

/** The same moment in UTC. */
export function asDate(raw: string): string | null {
  const local = asLocalDate(raw)
  return local && `${new Date(local).toISOString().slice(0, 19)}Z`
}
