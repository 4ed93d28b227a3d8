import { type JsonObject, isObject, isWholeNumber } from '../../../shared/lib/json.ts'
import type { MailFilePart, MailFileSource } from '../../../shared/mail/mail.ts'
import { objectIn, objectsIn } from '../../jmap/responses.ts'
import { batches } from '../../jmap/ids.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { perUser } from '../../jmap/per-sign-in.ts'
import { Failure } from '../../lib/failure.ts'
import { hasFiles } from './message-record.ts'
import type { ReadOnlyJmap } from './read-only-jmap.ts'
import { isTooLarge } from './summaries.ts'

/**
 * Stalwart counts the parts of a stored letter no further. Of one with more it tells all parts for each that is beyond,
 * which fills its memory: then it ends, for everybody on it. What it parses anew it counts rightly.
 */
const MOST_PARTS = 65_535
/** In bytes: each part has a line of two hyphens at least. */
const FEW_PARTS = 3 * MOST_PARTS
/** A letter of so many bytes surely brings something, and takes long to be parsed. */
const LARGE = 2_000_000
/** As many as mail servers parse at once. */
const MOST_PARSED = 10
const LISTS = ['attachments', 'htmlBody']
const FACTS = ['type', 'disposition', 'cid']

interface Letter {
  hasAttachment: boolean
  isEndless: boolean
}

type Row = JsonObject & { id: string; hasAttachment: boolean }

/** A letter never changes. */
const letters = perUser(() => new ExpiringCache<Letter>({ maxSize: 50_000 }))

/** Says of rows of Stalwart, which have `ROW_FACTS`, whether they bring files. */
export async function withFiles(mail: ReadOnlyJmap, rows: JsonObject[]): Promise<JsonObject[]> {
  const open = rows.filter((row) => !isLarge(row))
  // The rows are worth showing all the same.
  await look(mail, open).catch(() => {})
  return rows.map(({ size, blobId: _, ...row }) => ({
    ...row,
    hasAttachment: isLarge({ size }) || (known(mail, row.id)?.hasAttachment ?? row.hasAttachment),
  }))
}

export const ROW_FACTS = ['size', 'blobId']

/** Whether a letter of Stalwart is known to have an end. */
export function isCounted(mail: ReadOnlyJmap, id: string): boolean {
  return known(mail, id)?.isEndless === false
}

/** Refuses a letter over which Stalwart would end. */
export async function countParts(mail: ReadOnlyJmap, id: string): Promise<void> {
  const properties = ['id', 'hasAttachment', ...ROW_FACTS]
  const row = objectIn(await mail.call('Email/get', { ids: [id], properties }), id)
  if (!row || isWholeNumber(row.size, 0, FEW_PARTS)) return
  await look(mail, [row]).catch((error: unknown) => {
    // An operator may let nobody have letters parsed, and people still want to read theirs.
    if (!(error instanceof Failure && error.code === 'PERMISSION_DENIED')) throw error
  })
  if (known(mail, id)?.isEndless)
    throw new Failure(413, 'TOO_MANY_PARTS', 'This message has too many parts to be read.')
}

async function look(mail: ReadOnlyJmap, rows: JsonObject[]): Promise<void> {
  const fresh = (rows as Row[]).filter(({ id }) => !known(mail, id))
  const few = fresh.filter(({ size }) => isWholeNumber(size, 0, FEW_PARTS))
  const others = fresh.filter((row) => !few.includes(row))
  await Promise.all([
    few.length > 0 && read(mail, few),
    ...batches(others, others.length > 1 ? MOST_PARSED : 1).map((batch) => parse(mail, batch)),
  ])
}

async function read(mail: ReadOnlyJmap, rows: Row[]): Promise<void> {
  const ids = rows.map(({ id }) => id)
  const answer = await mail.call('Email/get', { ids, properties: ['id', ...LISTS], bodyProperties: FACTS })
  for (const lists of objectsIn<JsonObject>(answer, 'Invalid message files.')) {
    const row = rows.find(({ id }) => id === lists.id)
    if (row) note(mail, row, lists)
  }
}

async function parse(mail: ReadOnlyJmap, rows: Row[]): Promise<void> {
  const blobIds = rows.map(({ blobId }) => blobId)
  const args = { blobIds, properties: LISTS, bodyProperties: ['partId', ...FACTS] }
  const answer = await mail.call('Email/parse', args).catch((error: unknown) => {
    if (!isTooLarge(error)) throw error
    return undefined
  })
  if (!answer && rows.length > 1) {
    // Alone each is told, or known to be too much. Else all would be parsed again for every list.
    for (const row of rows) await parse(mail, [row])
    return
  }
  const { parsed } = answer ?? {}
  for (const row of rows) {
    const lists = isObject(parsed) ? parsed[String(row.blobId)] : undefined
    if (isObject(lists) || !answer) note(mail, row, lists)
  }
}

/** Without lists a letter was too much. */
function note(mail: ReadOnlyJmap, row: Row, lists: unknown): void {
  const { attachments = [], htmlBody = [] } = (lists ?? {}) as MailFileSource
  const isBeyond = ({ partId }: MailFilePart) => Number(partId ?? 0) > MOST_PARTS
  const isEndless = !isObject(lists) || [...attachments, ...htmlBody].some(isBeyond)
  letters(mail.connection.session).set(keyOf(mail, row.id), {
    hasAttachment: hasFiles({ hasAttachment: row.hasAttachment, attachments, htmlBody }),
    isEndless,
  })
}

function known(mail: ReadOnlyJmap, id: unknown): Letter | undefined {
  return letters(mail.connection.session).get(keyOf(mail, id))
}

function keyOf({ connection, account }: ReadOnlyJmap, id: unknown): string {
  return JSON.stringify([connection.server.sessionUrl, account.id, id])
}

function isLarge({ size }: JsonObject): boolean {
  return isWholeNumber(size, LARGE)
}
