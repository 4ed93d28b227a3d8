/*
 * Splits a header block into fields and converts their raw text to strings, message IDs, URLs or
 * dates. Parsing keeps folded lines as they are, so each converter unfolds the text itself before
 * it reads it. Lookups ignore the case of names.
 */
import { decodeWords, utf8OrLatin1 } from './charset.ts'
import { stripComments, unfold } from './structured.ts'

export interface HeaderField {
  name: string
  /** Everything after the colon, including folded lines. */
  raw: string
}

const MAX_FIELDS = 2_001
/** Only hostile messages have longer headers, which would take long to parse. */
export const MAX_HEADER_BYTES = 1_048_576

/** Parses a header block. Invalid fields are ignored, together with their folded lines. */
export function parseHeaders(block: Uint8Array | string): HeaderField[] {
  const limited = block.slice(0, MAX_HEADER_BYTES)
  const text = typeof limited === 'string' ? limited : utf8OrLatin1(limited)
  const fields: HeaderField[] = []
  let current: HeaderField | undefined
  for (const line of text.split(/\r?\n/)) {
    // Empty lines before the first field are skipped, not taken as the end of the block.
    if (line === '') {
      if (current) break
    } else if (/^[ \t]/.test(line)) {
      if (current) current.raw += `\r\n${line}`
    } else {
      const colon = line.indexOf(':')
      const name = line.slice(0, Math.max(0, colon)).trimEnd()
      // A line without a colon gets an empty name and counts as invalid. Its folded lines are then
      // dropped, since there is no current field to extend.
      current = name === '' || /\s/.test(name) ? undefined : { name, raw: line.slice(colon + 1) }
      if (current && fields.push(current) === MAX_FIELDS) break
    }
  }
  return fields
}

export function headerValues(fields: readonly HeaderField[], name: string): string[] {
  const lowerName = name.toLowerCase()
  return fields.filter((field) => field.name.toLowerCase() === lowerName).map(({ raw }) => raw)
}

export function last(fields: readonly HeaderField[], name: string): string | undefined {
  const lowerName = name.toLowerCase()
  return fields.findLast((field) => field.name.toLowerCase() === lowerName)?.raw
}

/**
 * Trims again after decoding, since encoded words can contain spaces at their ends. NFC makes
 * composed and decomposed accents equal.
 */
export function asText(raw: string): string {
  return decodeWords(unfold(raw).trim()).trim().normalize('NFC')
}

/**
 * Comments go first, so that an ID inside one isn't returned. Text without angle brackets gives
 * null.
 */
export function asMessageIds(raw: string): string[] | null {
  const ids = stripComments(unfold(raw)).matchAll(/<\s*([^<>\s]+)\s*>/g)
  return nullIfEmpty(Array.from(ids, ([, id]) => id!))
}

/**
 * Folding can split a long URL, so white space within the brackets is removed.
 */
export function asUrls(raw: string): string[] | null {
  const urls = unfold(raw).matchAll(/<([^<>]*)>/g)
  return nullIfEmpty(Array.from(urls, ([, url]) => url!.replace(/\s+/g, '')))
}

const nullIfEmpty = (values: string[]) => (values.length > 0 ? values : null)

const MONTHS = ['jan', 'feb', 'mar', 'apr', 'may', 'jun', 'jul', 'aug', 'sep', 'oct', 'nov', 'dec']
const UTC_OFFSETS: Record<string, string> = {
  EDT: '-0400',
  EST: '-0500',
  CDT: '-0500',
  CST: '-0600',
  MDT: '-0600',
  MST: '-0700',
  PDT: '-0700',
  PST: '-0800',
}
/**
 * Not anchored, so a weekday before the day is skipped.
 */
const DATE = /(\d{1,2})\s+([a-z]{3})[a-z]*\s+(\d{2,4})\s+(\d{1,2}):(\d{2})(?::(\d{2}))?\s*([+-]\d{4}|[a-z]+)?/i

/** Converts a date to the format of RFC 3339, with the sender's UTC offset. */
export function asLocalDate(raw: string): string | null {
  const [, day, month, year, hour, minute, second = '00', zone = ''] = DATE.exec(stripComments(unfold(raw))) ?? []
  const monthNumber = MONTHS.indexOf((month ?? '').toLowerCase()) + 1
  if (!day || !year || !hour || monthNumber === 0) return null
  const fullYear = year.length > 2 ? year : Number(year) < 50 ? `20${year}` : `19${year}`
  const offset = UTC_OFFSETS[zone.toUpperCase()] ?? (/^[+-]/.test(zone) ? zone : '+0000')
  const suffix = offset.endsWith('0000') ? 'Z' : `${offset.slice(0, 3)}:${offset.slice(3)}`
  const twoDigits = (value: string | number) => String(value).padStart(2, '0')
  const text = `${fullYear}-${twoDigits(monthNumber)}-${twoDigits(day)}T${twoDigits(hour)}:${minute}:${second}${suffix}`
  // The pattern checks digits but not ranges, so an hour such as 25 is rejected here.
  return Number.isNaN(Date.parse(text)) ? null : text
}

/** Converts a date to UTC. */
export function asDate(raw: string): string | null {
  // The example above becomes 2003-07-01T13:05:00Z. Null passes through, and the slice drops the
  // milliseconds.
  const local = asLocalDate(raw)
  return local && `${new Date(local).toISOString().slice(0, 19)}Z`
}
