import { isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import type { MailFilePart, MailFileSource } from '../../../shared/mail/mail.ts'
import { batches } from '../../jmap/ids.ts'
import { perUser } from '../../jmap/per-sign-in.ts'
import { objectIn, objectsIn } from '../../jmap/responses.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { Failure } from '../../lib/failure.ts'
import { hasAttachments, IMAGE_PROPERTIES } from './message-record.ts'
import type { ReadOnlyJmap } from './read-only-jmap.ts'
import { isTooLarge } from './read-summaries.ts'

/**
 * The highest part number that Stalwart supports in stored messages. For each part beyond it, Stalwart returns all
 * parts of the message again. That fills its memory until it crashes for all users. `Email/parse` numbers all parts
 * correctly.
 */
const MAX_PART_NUMBER = 65_535
/**
 * In bytes. A message of this size can't have too many parts, since each begins with a line of at least two hyphens.
 */
const MAX_SAFE_SIZE = 3 * MAX_PART_NUMBER
/** In bytes. A message of this size certainly has attachments, and takes long to parse. */
const MIN_LARGE_SIZE = 2_000_000
/** The number of messages that mail servers accept in one `Email/parse` call. */
const PARSE_BATCH_SIZE = 10
const PART_LISTS = ['attachments', 'htmlBody']

interface PartsInfo {
  hasAttachment: boolean
  hasTooManyParts: boolean
}

type Row = JsonObject & { id: string; hasAttachment: boolean }

/** The contents of a message never change, so entries don't become outdated. */
const partsCache = perUser(() => new ExpiringCache<PartsInfo>({ maxSize: 50_000 }))

/** Corrects `hasAttachment` in rows from Stalwart. They need the `PART_COUNT_PROPERTIES`, which are removed. */
export async function correctAttachmentFlags(mail: ReadOnlyJmap, rows: JsonObject[]): Promise<JsonObject[]> {
  const unknownRows = rows.filter((row) => !isLarge(row))
  // If this fails, show the rows as they are.
  await inspectParts(mail, unknownRows).catch(() => {})
  return rows.map(({ size, blobId: _, ...row }) => ({
    ...row,
    hasAttachment: isLarge({ size }) || (cachedInfo(mail, row.id)?.hasAttachment ?? row.hasAttachment),
  }))
}

export const PART_COUNT_PROPERTIES = ['size', 'blobId']

/** Whether a message was already checked and doesn't have too many parts. */
export function isKnownSafe(mail: ReadOnlyJmap, id: string): boolean {
  return cachedInfo(mail, id)?.hasTooManyParts === false
}

/** Throws if reading the parts of a message would crash Stalwart. */
export async function checkPartCount(mail: ReadOnlyJmap, id: string): Promise<void> {
  const properties = ['id', 'hasAttachment', ...PART_COUNT_PROPERTIES]
  const row = objectIn(await mail.call('Email/get', { ids: [id], properties }), id)
  if (!row || isWholeNumber(row.size, 0, MAX_SAFE_SIZE)) return
  await inspectParts(mail, [row]).catch((error: unknown) => {
    // The operator of the mail server may have disabled `Email/parse`. Users still want to read their mail.
    if (!(error instanceof Failure && error.code === 'PERMISSION_DENIED')) throw error
  })
  if (cachedInfo(mail, id)?.hasTooManyParts)
    throw new Failure(413, 'TOO_MANY_PARTS', 'This message has too many parts to be read.')
}

async function inspectParts(mail: ReadOnlyJmap, rows: JsonObject[]): Promise<void> {
  const newRows = (rows as Row[]).filter(({ id }) => !cachedInfo(mail, id))
  const safeRows = newRows.filter(({ size }) => isWholeNumber(size, 0, MAX_SAFE_SIZE))
  const largeRows = newRows.filter((row) => !safeRows.includes(row))
  await Promise.all([
    safeRows.length > 0 && readParts(mail, safeRows),
    ...batches(largeRows, largeRows.length > 1 ? PARSE_BATCH_SIZE : 1).map((batch) => parseMessages(mail, batch)),
  ])
}

async function readParts(mail: ReadOnlyJmap, rows: Row[]): Promise<void> {
  const ids = rows.map(({ id }) => id)
  const response = await mail.call('Email/get', {
    ids,
    properties: ['id', ...PART_LISTS],
    bodyProperties: IMAGE_PROPERTIES,
  })
  for (const lists of objectsIn<JsonObject>(response, 'Invalid message files.')) {
    const row = rows.find(({ id }) => id === lists.id)
    if (row) rememberParts(mail, row, lists)
  }
}

async function parseMessages(mail: ReadOnlyJmap, rows: Row[]): Promise<void> {
  const blobIds = rows.map(({ blobId }) => blobId)
  const args = { blobIds, properties: PART_LISTS, bodyProperties: ['partId', ...IMAGE_PROPERTIES] }
  const response = await mail.call('Email/parse', args).catch((error: unknown) => {
    if (!isTooLarge(error)) throw error
    return undefined
  })
  if (!response && rows.length > 1) {
    // Parse them one by one to find out which are too large. Otherwise all would be parsed again for each list.
    for (const row of rows) await parseMessages(mail, [row])
    return
  }
  const { parsed } = response ?? {}
  for (const row of rows) {
    const lists = isObject(parsed) ? parsed[String(row.blobId)] : undefined
    if (isObject(lists) || !response) rememberParts(mail, row, lists)
  }
}

/** `lists` is undefined if the response was too large. */
function rememberParts(mail: ReadOnlyJmap, row: Row, lists: unknown): void {
  const { attachments = [], htmlBody = [] } = (lists ?? {}) as MailFileSource
  const hasHighNumber = ({ partId }: MailFilePart) => Number(partId ?? 0) > MAX_PART_NUMBER
  const hasTooManyParts = !isObject(lists) || [...attachments, ...htmlBody].some(hasHighNumber)
  partsCache(mail.connection.session).set(cacheKey(mail, row.id), {
    hasAttachment: hasAttachments({ hasAttachment: row.hasAttachment, attachments, htmlBody }),
    hasTooManyParts,
  })
}

function cachedInfo(mail: ReadOnlyJmap, id: unknown): PartsInfo | undefined {
  return partsCache(mail.connection.session).get(cacheKey(mail, id))
}

function cacheKey({ connection, account }: ReadOnlyJmap, id: unknown): string {
  return JSON.stringify([connection.server.sessionUrl, account.id, id])
}

function isLarge({ size }: JsonObject): boolean {
  return isWholeNumber(size, MIN_LARGE_SIZE)
}
