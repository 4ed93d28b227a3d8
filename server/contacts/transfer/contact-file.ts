import type { ContactImportRecord } from '../../../shared/contacts/contact-files.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { isSingleLine } from '../cards/card-entries.ts'
import { isPreservedProperty } from './preserved-properties.ts'

/** The page sends a file in chunks. If one is larger than this, it consists of a single contact that is too large. */
const MAX_CHUNK_BYTES = 1_048_576
const CONTACT_CARD_LIMIT = 524_288
const MAX_RECORDS = 200
/** A chunk with lines of normal length has far fewer. */
const MAX_LINES = 60_000
const MAX_DEPTH = 30
const MAX_VALUES = 100_000
/** In JavaScript, these names could change the behavior of objects. */
const RESERVED_NAMES = ['__proto__', 'prototype', 'constructor']

/** Returns the vCard in the form in which it is sent to the mail server. */
export function validateVcard(text: string): string {
  const { records } = prepareContactFile('vcard', text)
  const [record] = records
  if (record && 'error' in record) throw invalidFile(record.error)
  if (records.length !== 1 || !record || !('content' in record)) throw invalidFile('Preview one card per record.')
  return record.content
}

/** Splits a chunk of a contact file into contacts. An invalid contact doesn't affect the others. */
export function prepareContactFile(format: unknown, text: unknown): { records: ContactImportRecord[] } {
  if ((format !== 'vcard' && format !== 'json') || typeof text !== 'string' || sizeOf(text) > MAX_CHUNK_BYTES)
    throw invalidFile('Choose a UTF-8 vCard or JSContact JSON file.')
  const records = format === 'json' ? jsonRecords(text) : vcardRecords(text)
  if (records.length === 0) throw invalidFile('This file has no contacts.')
  if (records.length > MAX_RECORDS) throw invalidFile('Read up to 200 contacts at a time.')
  return { records: records.map(checkSize) }
}

function checkSize(record: ContactImportRecord): ContactImportRecord {
  if ('error' in record) return record
  const isTooLarge = sizeOf('content' in record ? record.content : JSON.stringify(record.card)) > CONTACT_CARD_LIMIT
  return isTooLarge ? { error: 'A contact exceeds the 512 KiB import limit.' } : record
}

/**
 * Some phones end lines with two CR characters. If files were joined without a line break, a vCard may begin right
 * after the end of the previous one.
 */
const LINE_END = /\r{0,2}\n|\r|(?<=^END:VCARD)(?=BEGIN:VCARD)/im

function vcardRecords(text: string): ContactImportRecord[] {
  const lines = text.replace(/^\uFEFF/, '').split(LINE_END, MAX_LINES + 1)
  if (lines.length > MAX_LINES) throw invalidFile('This file has too many lines.')
  const records: ContactImportRecord[] = []
  let currentLines: string[] | undefined
  let isOutside = false
  for (const line of lines) {
    const isStart = /^BEGIN:VCARD$/i.test(line)
    const isEnd = /^END:VCARD$/i.test(line)
    if (isStart && currentLines) records.push({ error: 'A nested vCard boundary is invalid.' })
    if (isStart) currentLines = []
    if (currentLines) currentLines.push(line)
    else if (isEnd) records.push({ error: 'A vCard ends without a matching start.' })
    else if (line.trim() !== '' && !isOutside) records.push({ error: 'Unexpected text outside a vCard.' })
    isOutside = !currentLines && line.trim() !== ''
    if (!isEnd || !currentLines) continue
    // Thunderbird converts contacts from vCard 2.1, which many phones write, to 4.0 and leaves out the version.
    if (!currentLines.some((each) => /^VERSION:/i.test(each))) currentLines.splice(1, 0, 'VERSION:4.0')
    const isKnownVersion = currentLines.some((each) => /^VERSION:(2\.1|3\.0|4\.0)$/i.test(each))
    records.push(
      isKnownVersion
        ? { content: `${currentLines.join('\r\n')}\r\n` }
        : { error: 'Import supports vCard 2.1, 3.0 and 4.0 in UTF-8.' },
    )
    currentLines = undefined
  }
  if (currentLines) records.push({ error: 'The last vCard is incomplete.' })
  return records
}

function jsonRecords(text: string): ContactImportRecord[] {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    throw invalidFile('The file is not valid JSON.')
  }
  return (Array.isArray(value) ? value : [value]).map((card: unknown) => {
    try {
      checkTree(card)
      return { card }
    } catch (error) {
      return { error: (error as Failure).message }
    }
  })
}

/** Rejects data that is too large or nested too deeply, and reserved names. */
export function checkTree(value: unknown): void {
  let visited = 0
  const visit = (nested: unknown, depth: number) => {
    if (depth > MAX_DEPTH || ++visited > MAX_VALUES) throw invalidFile('This contact contains too much nested data.')
    if (typeof nested !== 'object' || nested === null) return
    if (!Array.isArray(nested) && Object.keys(nested).some((name) => RESERVED_NAMES.includes(name)))
      throw invalidFile('The file contains an unsupported reserved field.')
    for (const each of Object.values(nested)) visit(each, depth + 1)
  }
  visit(value, 0)
}

/** Returns an imported card in the form in which it can be stored. */
export function portableInput(value: unknown, fallbackUid?: string): JsonObject & { uid: string } {
  checkTree(value)
  if (!isObject(value) || sizeOf(JSON.stringify(value)) > CONTACT_CARD_LIMIT)
    throw invalidFile('Invalid or oversized contact data.')
  const { id: _, addressBookIds: _books, ...card } = withoutControlCharacters(value)
  if (card.vCard !== undefined && !isPreservedVcard(card.vCard))
    throw invalidFile('Invalid preserved vCard properties.')
  if (card['@type'] !== 'Card' || card.version !== '1.0')
    throw invalidFile('This server imports JSContact Card version 1.0. Use vCard for other versions.')
  const uid = card.uid || fallbackUid
  checkUid(uid)
  if (hasBlob(card))
    throw invalidFile(
      'This file contains server-local media. Export a portable contact file with embedded media first.',
    )
  return { ...card, uid }
}

/**
 * Removes characters that are not allowed in XML, since a single one prevents some programs from reading the whole
 * address book. Vertical tabs become line breaks, because that's what they are in texts from Word. In line breaks from
 * Outlook, phones would show the carriage return as "r".
 */
function withoutControlCharacters(card: JsonObject): JsonObject {
  const cleaned = JSON.stringify(card).replace(/[\uFFFE\uFFFF]|\\r\\n|\\(?:u....|.)/g, (character) => {
    if (['\\f', '\\u000b', '\\r', '\\r\\n'].includes(character)) return '\\n'
    return /^\\[^bu]$/.test(character) ? character : ''
  })
  return JSON.parse(cleaned)
}

export function checkUid(uid: unknown): asserts uid is string {
  if (!uid || !isSingleLine(uid, 2048)) throw invalidFile('The contact needs a valid stable UID.')
}

/** Returns the error of a contact. Throws errors that affect all contacts. */
export function toErrorRecord(error: unknown): { error: string } {
  const affectsAllContacts =
    error instanceof Failure && (error.status === 401 || error.status === 429 || error.code === 'CONNECTION_FAILED')
  if (affectsAllContacts) throw error
  return { error: error instanceof Failure ? error.message : 'This contact could not be previewed.' }
}

export function invalidFile(message: string): Failure {
  return new Failure(400, 'INVALID_CONTACT_FILE', message)
}

function isPreservedVcard(value: unknown): boolean {
  if (!isObject(value)) return false
  const { properties } = value
  return properties === undefined || (Array.isArray(properties) && properties.every(isPreservedProperty))
}

function hasBlob(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  return Object.hasOwn(value, 'blobId') || Object.values(value).some(hasBlob)
}

const sizeOf = (text: string) => Buffer.byteLength(text)
