import type { ContactImportRecord } from '../../../shared/contacts/contact-files.ts'
import { type JsonObject, isObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'
import { singleLine } from '../cards/card-rows.ts'
import { isPreservedRow } from './preserved-rows.ts'

/** Pages send a file in portions; a larger one has a single contact that is too large. */
const LARGEST_PORTION = 1_048_576
const CONTACT_CARD_LIMIT = 524_288
const MOST_RECORDS = 200
/** A portion of full lines has far fewer. */
const MOST_LINES = 60_000
const DEEPEST = 30
const MOST_VALUES = 100_000
/** They would reach into the objects of this program. */
const RESERVED = ['__proto__', 'prototype', 'constructor']

/** The text of one vCard, as the mail server gets it. */
export function checkedVcard(text: string): string {
  const { records } = prepareContactFile('vcard', text)
  const [record] = records
  if (record && 'error' in record) throw invalidFile(record.error)
  if (records.length !== 1 || !record || !('content' in record)) throw invalidFile('Preview one card per record.')
  return record.content
}

/** Takes a portion of a contact file apart. What cannot be read keeps no other contact back. */
export function prepareContactFile(format: unknown, text: unknown): { records: ContactImportRecord[] } {
  if ((format !== 'vcard' && format !== 'json') || typeof text !== 'string' || sizeOf(text) > LARGEST_PORTION)
    throw invalidFile('Choose a UTF-8 vCard or JSContact JSON file.')
  const records = format === 'json' ? jsonRecords(text) : vcardRecords(text)
  if (records.length === 0) throw invalidFile('This file has no contacts.')
  if (records.length > MOST_RECORDS) throw invalidFile('Read up to 200 contacts at a time.')
  return { records: records.map(withinLimit) }
}

function withinLimit(record: ContactImportRecord): ContactImportRecord {
  if ('error' in record) return record
  const isLarge = sizeOf('content' in record ? record.content : JSON.stringify(record.card)) > CONTACT_CARD_LIMIT
  return isLarge ? { error: 'A contact exceeds the 512 KiB import limit.' } : record
}

/** Some phones end lines with two CRs. Where files were joined, a vCard can begin on the line that ended the one before. */
const LINE_END = /\r{0,2}\n|\r|(?<=^END:VCARD)(?=BEGIN:VCARD)/im

/** The vCards of a text, each from its first line to its last. */
function vcardRecords(text: string): ContactImportRecord[] {
  const lines = text.replace(/^\uFEFF/, '').split(LINE_END, MOST_LINES + 1)
  if (lines.length > MOST_LINES) throw invalidFile('This file has too many lines.')
  const records: ContactImportRecord[] = []
  let open: string[] | undefined
  let isOutside = false
  for (const line of lines) {
    const isStart = /^BEGIN:VCARD$/i.test(line)
    const isEnd = /^END:VCARD$/i.test(line)
    if (isStart && open) records.push({ error: 'A nested vCard boundary is invalid.' })
    if (isStart) open = []
    if (open) open.push(line)
    else if (isEnd) records.push({ error: 'A vCard ends without a matching start.' })
    else if (line.trim() !== '' && !isOutside) records.push({ error: 'Unexpected text outside a vCard.' })
    isOutside = !open && line.trim() !== ''
    if (!isEnd || !open) continue
    const isKnown = open.some((each) => /^VERSION:(2\.1|3\.0|4\.0)$/i.test(each))
    records.push(
      isKnown ? { content: `${open.join('\r\n')}\r\n` } : { error: 'Import supports vCard 2.1, 3.0 and 4.0 in UTF-8.' },
    )
    open = undefined
  }
  if (open) records.push({ error: 'The last vCard is incomplete.' })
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

/** Refuses what would take too long to go through, and names that mean something else here. */
export function checkTree(value: unknown): void {
  let visited = 0
  const visit = (inner: unknown, depth: number) => {
    if (depth > DEEPEST || ++visited > MOST_VALUES) throw invalidFile('This contact contains too much nested data.')
    if (typeof inner !== 'object' || inner === null) return
    if (!Array.isArray(inner) && Object.keys(inner).some((name) => RESERVED.includes(name)))
      throw invalidFile('The file contains an unsupported reserved field.')
    for (const each of Object.values(inner)) visit(each, depth + 1)
  }
  visit(value, 0)
}

/** A card from outside in the form in which it can be written; one without a uid gets the given one. */
export function portableInput(value: unknown, ownUid?: string): JsonObject & { uid: string } {
  checkTree(value)
  if (!isObject(value) || sizeOf(JSON.stringify(value)) > CONTACT_CARD_LIMIT)
    throw invalidFile('Invalid or oversized contact data.')
  const { id: _, addressBookIds: _books, ...card } = withPlainTexts(value)
  if (card.vCard !== undefined && !isPreservedVcard(card.vCard))
    throw invalidFile('Invalid preserved vCard properties.')
  if (card['@type'] !== 'Card' || card.version !== '1.0')
    throw invalidFile('This server imports JSContact Card version 1.0. Use vCard for other versions.')
  const uid = card.uid || ownUid
  checkUid(uid)
  if (hasBlob(card))
    throw invalidFile(
      'This file contains server-local media. Export a portable contact file with embedded media first.',
    )
  return { ...card, uid }
}

/**
 * Word ends lines with vertical tabs. No XML can hold them and some other signs, and one keeps some programs from reading the
 * whole address book.
 */
function withPlainTexts(card: JsonObject): JsonObject {
  const plain = JSON.stringify(card).replace(/[\uFFFE\uFFFF]|\\(?:u....|.)/g, (sign) => {
    if (sign === '\\f' || sign === '\\u000b') return '\\n'
    return /^\\[^bu]$/.test(sign) ? sign : ''
  })
  return JSON.parse(plain)
}

export function checkUid(uid: unknown): asserts uid is string {
  if (!uid || !singleLine(uid, 2048)) throw invalidFile('The contact needs a valid stable UID.')
}

/** What is told of a record that failed, unless the failure is about all of them. */
export function recordError(error: unknown): { error: string } {
  const isForAll =
    error instanceof Failure && (error.status === 401 || error.status === 429 || error.code === 'CONNECTION_FAILED')
  if (isForAll) throw error
  return { error: error instanceof Failure ? error.message : 'This contact could not be previewed.' }
}

export function invalidFile(message: string): Failure {
  return new Failure(400, 'INVALID_CONTACT_FILE', message)
}

function isPreservedVcard(value: unknown): boolean {
  if (!isObject(value)) return false
  const { properties } = value
  return properties === undefined || (Array.isArray(properties) && properties.every(isPreservedRow))
}

function hasBlob(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  return Object.hasOwn(value, 'blobId') || Object.values(value).some(hasBlob)
}

const sizeOf = (text: string) => Buffer.byteLength(text)
