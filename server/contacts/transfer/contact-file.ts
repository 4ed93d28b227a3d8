import type { ContactImportRecord } from '../../../shared/contact-files.ts'
import { type JsonObject, object } from '../../../shared/json.ts'
import { Failure } from '../../jmap/failure.ts'
import { singleLine } from '../cards/card-rows.ts'
import { isPreservedRow } from './preserved-rows.ts'

const CONTACT_FILE_LIMIT = 10_485_760
const CONTACT_CARD_LIMIT = 524_288
const MOST_RECORDS = 200
const DEEPEST = 30
const MOST_VALUES = 100_000
/** They would reach into the objects of this program. */
const RESERVED = ['__proto__', 'prototype', 'constructor']

/** Takes a file of contacts apart. */
export function prepareContactFile(format: unknown, text: unknown): { records: ContactImportRecord[] } {
  if ((format !== 'vcard' && format !== 'json') || typeof text !== 'string' || sizeOf(text) > CONTACT_FILE_LIMIT)
    throw invalidFile('Choose a UTF-8 vCard or JSContact JSON file up to 10 MiB.')
  const records = format === 'json' ? jsonRecords(text) : vcardTexts(text).map((content) => ({ content }))
  if (records.length === 0 || records.length > MOST_RECORDS)
    throw invalidFile('Import between 1 and 200 contacts per file. Split larger files first.')
  const sizes = records.map((record) => sizeOf('content' in record ? record.content : JSON.stringify(record.card)))
  if (sizes.some((size) => size > CONTACT_CARD_LIMIT)) throw invalidFile('A contact exceeds the 512 KiB import limit.')
  return { records }
}

/** The vCards of a text, each from its first line to its last. */
function vcardTexts(text: string): string[] {
  const cards: string[] = []
  let open: string[] | undefined
  for (const line of text.replace(/^\uFEFF/, '').split(/\r\n|[\r\n]/)) {
    const isStart = /^BEGIN:VCARD$/i.test(line)
    const isEnd = /^END:VCARD$/i.test(line)
    if (isStart && open) throw invalidFile('A nested vCard boundary is invalid.')
    if (isEnd && !open) throw invalidFile('A vCard ends without a matching start.')
    if (isStart) open = []
    if (open) open.push(line)
    else if (line.trim() !== '') throw invalidFile('Unexpected text outside a vCard.')
    if (!isEnd || !open) continue
    if (!open.some((each) => /^VERSION:[34]\.0$/i.test(each)))
      throw invalidFile('Import supports vCard 3.0 and 4.0 in UTF-8.')
    cards.push(`${open.join('\r\n')}\r\n`)
    open = undefined
  }
  if (open) throw invalidFile('The last vCard is incomplete.')
  return cards
}

function jsonRecords(text: string): { card: unknown }[] {
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    throw invalidFile('The file is not valid JSON.')
  }
  checkTree(value)
  return [value].flat().map((card: unknown) => ({ card }))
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

/** A card from outside in the form in which it can be written. */
export function portableInput(value: unknown, { assignUid = false } = {}): JsonObject & { uid: string } {
  checkTree(value)
  if (!object(value) || sizeOf(JSON.stringify(value)) > CONTACT_CARD_LIMIT)
    throw invalidFile('Invalid or oversized contact data.')
  const { id: _, addressBookIds: _books, ...card } = value
  if (card.vCard !== undefined && !isPreservedVcard(card.vCard))
    throw invalidFile('Invalid preserved vCard properties.')
  if (card['@type'] !== 'Card' || card.version !== '1.0')
    throw invalidFile('This server imports JSContact Card version 1.0. Use vCard for other versions.')
  const uid = card.uid || (assignUid ? `urn:uuid:${crypto.randomUUID()}` : undefined)
  if (!singleLine(uid, 2048)) throw invalidFile('The contact needs a valid stable UID.')
  if (hasBlob(card))
    throw invalidFile(
      'This file contains server-local media. Export a portable contact file with embedded media first.',
    )
  return { ...card, uid }
}

export function invalidFile(message: string): Failure {
  return new Failure(400, 'INVALID_CONTACT_FILE', message)
}

function isPreservedVcard(value: unknown): boolean {
  if (!object(value)) return false
  const { properties } = value
  return properties === undefined || (Array.isArray(properties) && properties.every(isPreservedRow))
}

function hasBlob(value: unknown): boolean {
  if (typeof value !== 'object' || value === null) return false
  return Object.hasOwn(value, 'blobId') || Object.values(value).some(hasBlob)
}

const sizeOf = (text: string) => Buffer.byteLength(text)
