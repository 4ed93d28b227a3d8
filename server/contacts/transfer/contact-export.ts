/*
 * Turns contacts into vCard or JSON text, one page per call. Each call settles which ids belong to
 * the page, reads their cards in one snapshot, then converts them one by one with their media
 * embedded. Nothing is kept between calls, so the caller has to send the returned position and
 * states back with the same options until the next position is null. A contact that can't be
 * converted is only reported by name, while other failures end the page.
 */
import type { ContactExportOptions, ContactExportPage } from '../../../shared/contacts/contact-files.ts'
import { isNonEmptyString, isObject, isWholeNumber, type JsonObject } from '../../../shared/lib/json.ts'
import { type Check, listOf, optional, record } from '../../../shared/lib/record.ts'
import { downloadBlob } from '../../jmap/download-blob.ts'
import { isId } from '../../jmap/ids.ts'
import { type PageStart, pageCursor, readFromCursor } from '../../jmap/paged-read.ts'
import { orderByIds } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { decodeAddressText } from '../cards/card-details.ts'
import { contactFingerprint } from '../cards/contact-fingerprint.ts'
import { contactSnapshot } from '../cards/contact-snapshot.ts'
import { contactSummary } from '../cards/contact-summary.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import { listFilter } from '../lists/contact-list.ts'
import { checkTree } from './contact-file.ts'
import { contactVCard } from './contact-vcard.ts'

const PAGE_SIZE = 10
const MAX_POSITION = 10_000_000
/**
 * The error message in `exportPage` repeats this number.
 */
const MAX_SELECTED = 200
const MAX_FILE_BYTES = 2 * 1024 * 1024
const MAX_MEDIA_BYTES = 8 * 1024 * 1024
/** When a page reaches this size, the next contact is left for the next page. */
const MAX_PAGE_LENGTH = 4 * 1024 * 1024
const MEDIA_TYPE = /^[a-z0-9.+-]+\/[a-z0-9.+-]+$/i

const isState: Check<string | undefined> = optional((value): value is string => isNonEmptyString(value))
const isExportOptions = record<ContactExportOptions>({
  format: (value): value is ContactExportOptions['format'] => value === 'vcard' || value === 'json',
  id: optional(isId),
  bookId: optional(isId),
  ids: optional(listOf(isId, MAX_SELECTED)),
  position: optional((value): value is number => isWholeNumber(value, 0, MAX_POSITION)),
  queryState: isState,
  state: isState,
})

interface ExportList {
  ids: string[]
  /** Whether the user has selected the contacts individually. If so, the export fails if one is missing. */
  isSelection: boolean
  queryState: string
  /**
   * Whether no ids follow this page. The export still continues if the size limit cuts the page
   * short.
   */
  isLast: boolean
}

/** Returns the next contacts of an export as text. The page combines them into a file. */
export async function exportPage(contacts: ContactsJmap, options: unknown): Promise<ContactExportPage> {
  if (!isExportOptions(options)) throw invalidExport('Choose a contact or address book to export.')
  const { format, id, ids: selectedIds, bookId, position = 0, queryState, state } = options
  if (id !== undefined && bookId !== undefined) throw invalidExport('Choose a contact or address book to export.')
  // An empty selection is refused here, as are duplicates: three ids with one repeated give a set
  // of size 2.
  const isDistinct =
    selectedIds === undefined || (selectedIds.length > 0 && new Set(selectedIds).size === selectedIds.length)
  if (!isDistinct || (selectedIds && (id ?? bookId) !== undefined))
    throw invalidExport('Choose up to 200 distinct contacts from one account.')
  if (position > 0 && !(state && queryState))
    throw changed('Restart the export to read one consistent contact snapshot.')
  if (bookId !== undefined && !(await contacts.books()).some((book) => book.id === bookId))
    throw new Failure(404, 'BOOK_GONE', 'This address book is no longer available.')

  const list = await listContactsToExport(contacts, options, position)
  const snapshot = await contactSnapshot(contacts, list.ids)
  const cards = orderByIds(list.ids, snapshot.list)
  // In an address book, a contact deleted since the ids were read is simply skipped.
  if (list.isSelection && cards.length !== list.ids.length)
    throw changed('Selected contacts changed or are no longer accessible. Restart the export.')

  // `processedCount` counts cards, but positions count ids, and the two differ when a card is
  // missing. If the third of ten ids is gone and four cards were processed, `cards[4]` is the
  // sixth id, so the page covers five ids.
  const { texts, processedCount, leftOut } = await exportTexts(contacts, cards, format)
  // Contacts that were deleted meanwhile count as exported.
  const pageLength = processedCount < cards.length ? list.ids.indexOf(cards[processedCount]!.id) : list.ids.length
  // Each JSON page is a complete array, `[]` if every contact was left out. The cursor covers only
  // the processed ids, so that it agrees with `nextPosition`: five of ten ids from position 20
  // give 25, even on the last page of the list.
  return {
    text: format === 'json' ? `[${texts.join()}]` : texts.join(''),
    count: texts.length,
    leftOut,
    queryState: list.isSelection ? list.queryState : pageCursor(list.ids.slice(0, pageLength), position),
    state: snapshot.state,
    nextPosition: list.isLast && pageLength === list.ids.length ? null : position + pageLength,
  }
}

async function listContactsToExport(
  contacts: ContactsJmap,
  { id, ids, bookId, queryState = '' }: ContactExportOptions,
  position: number,
): Promise<ExportList> {
  const limit = Math.min(contacts.connection.session.batchSize, PAGE_SIZE)
  // Counting as a selection makes a missing contact an error instead of an empty file.
  if (id !== undefined) return { ids: [id], isSelection: true, queryState: 'single', isLast: true }
  if (ids) {
    // Positions are indexes into the selection, so a different one on a later page would skip or
    // repeat contacts. The fingerprint covers all ids, not just this page.
    const selectionState = `selection:${contactFingerprint(ids)}`
    if (position > 0 && queryState !== selectionState) throw listChanged()
    const page = ids.slice(position, position + limit)
    return { ids: page, isSelection: true, queryState: selectionState, isLast: position + page.length >= ids.length }
  }
  // The list isn't sorted. If it was sorted by the last change, a contact that is changed during the export could move
  // to an earlier page and be missing.
  const filter = await listFilter(contacts, bookId ?? '', false)
  if (!filter) return { ids: [], isSelection: false, queryState, isLast: true }
  const read = (start: PageStart) => contacts.readPage({ filter, start, limit, properties: ['id'] })
  const page = await (position === 0 ? read({ position }) : readFromCursor(position, queryState, read, listChanged))
  // `exportPage` replaces this `queryState` by a new cursor, because only there is it known how
  // many ids were processed.
  return { ...page, isSelection: false, queryState }
}

function listChanged(): Failure {
  return changed('Contacts changed during export. Start the export again.')
}

/** Exports contacts until the page is full. Those that can't be exported are left out. */
async function exportTexts(contacts: ContactsJmap, cards: JsonObject[], format: ContactExportOptions['format']) {
  const texts: string[] = []
  const leftOut: string[] = []
  let size = 0
  for (const card of cards) {
    // Checked before a contact is converted, so the last one may exceed the limit. The first
    // always passes with size 0, which guarantees that the export advances.
    if (size >= MAX_PAGE_LENGTH) break
    const text = await exportText(contacts, card, format).catch((error: unknown) => {
      if (!isContactError(error)) throw error
      leftOut.push(contactSummary(card).name)
    })
    if (text === undefined) continue
    texts.push(text)
    size += text.length
  }
  // Each processed card is in exactly one of the two lists, so the sum is also the index of the
  // first unprocessed card.
  return { texts, leftOut, processedCount: texts.length + leftOut.length }
}

async function exportText(
  contacts: ContactsJmap,
  { id: _, addressBookIds: _books, ...card }: JsonObject,
  format: ContactExportOptions['format'],
): Promise<string> {
  // Must come before `embedMedia`, whose recursion has no depth limit of its own.
  checkTree(card)
  // Every contact gets a new budget, which all its media share.
  const portable = (await embedMedia(contacts, card, { left: MAX_MEDIA_BYTES })) as JsonObject
  if (format === 'vcard') return contactVCard(portable)
  return JSON.stringify(portable, (name, value) => {
    // The type is checked because a category may be called "full" as well.
    return name === 'full' && typeof value === 'string' ? decodeAddressText(value) : value
  })
}

/**
 * Whether an error concerns only one contact: it contains data that can't be exported, or a photo that is too large or
 * missing.
 */
function isContactError(error: unknown): boolean {
  // Other exceptions, such as a `TypeError` during conversion, are blamed on the contact's data.
  if (!(error instanceof Failure)) return true
  return [400, 413].includes(error.status) || error.code === 'RESPONSE_TOO_LARGE' || error.upstreamStatus === 404
}

/** Replaces references to files on the mail server by their content, because nobody else could open them. */
export async function embedMedia(contacts: ContactsJmap, value: unknown, budget: { left: number }): Promise<unknown> {
  if (Array.isArray(value)) {
    const items: unknown[] = []
    // One after the other, since each download reduces the budget that limits the next.
    for (const item of value) items.push(await embedMedia(contacts, item, budget))
    return items
  }
  if (!isObject(value)) return value
  const { blobId, ...others } = value
  // The new `uri` replaces an existing one.
  const stored =
    typeof blobId === 'string' ? { ...others, uri: await downloadAsDataUri(contacts, value, budget) } : value
  const members: [string, unknown][] = []
  for (const [name, member] of Object.entries(stored)) members.push([name, await embedMedia(contacts, member, budget)])
  return Object.fromEntries(members)
}

async function downloadAsDataUri(
  { connection, accountId }: ContactsJmap,
  medium: JsonObject,
  budget: { left: number },
) {
  // With status 502, this ends the page instead of leaving out every contact that has a photo.
  if (!connection.session.downloadUrl)
    throw new Failure(502, 'CONTACT_MEDIA_UNAVAILABLE', 'Embedded contact media cannot be downloaded from this server.')
  const { blobId, mediaType } = medium
  // Parameters would end up in the data URI, so `image/png; q=1` becomes the generic type, as does
  // a missing one.
  const type = MEDIA_TYPE.test(String(mediaType)) ? String(mediaType) : 'application/octet-stream'
  const blob = { accountId, blobId: String(blobId), type, name: 'contact-media' }
  // After 7 MiB of media, for example, the next file may have only 1 MiB.
  const bytes = await downloadBlob(connection, blob, { limit: Math.min(MAX_FILE_BYTES, budget.left) })
  budget.left -= bytes.length
  return `data:${type};base64,${bytes.toString('base64')}`
}

function invalidExport(message: string): Failure {
  return new Failure(400, 'INVALID_EXPORT', message)
}

function changed(message: string): Failure {
  return new Failure(409, 'EXPORT_CHANGED', message)
}
