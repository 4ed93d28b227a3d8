import type {
  ContactFileFormat,
  ContactImportRecord,
  ContactPreviewItem,
} from '../../../shared/contacts/contact-files.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { retryAfterRateLimit } from '../../api/rate-limit.ts'
import type { ReviewedRow, RunContext } from '../../api/write-sequentially.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { type FileRange, findContactRanges } from './contact-ranges.ts'
import { readContactText } from './read-contact-text.ts'

export type Transfer = ContactsSource['transfer']

/** A contact in the file. It can't be imported if `item` is undefined. */
export interface ImportRow extends ReviewedRow {
  item?: Omit<Extract<ContactPreviewItem, { uid: string }>, 'card'>
  /**
   * The card to import, or the vCard that has to be converted first. Browsers store blobs outside the memory of the
   * page, which thousands of photos would fill.
   */
  card?: Blob
  content?: Blob
  /** Whether an earlier contact in the file has the same uid. An address book can't contain both. */
  duplicate?: true
  /** The properties that the mail server has rejected. */
  leftOut?: string[]
}

const CHUNK_SIZE = 100
const BATCH_SIZE = 10
/** In characters. Only a single contact may be larger. */
const MAX_REQUEST_LENGTH = 524_288

/** Reads a contact file in chunks, because it can be larger than what a mail server converts in an hour. */
export class ContactFileReader {
  readonly format: ContactFileFormat
  readonly count: number
  /** Replaced after signing in again. */
  transfer: Transfer
  readonly #accountId: string
  readonly #bookId: string
  readonly #file: Blob
  readonly #ranges: FileRange[]
  readonly #uids = new Set<string>()
  #readCount = 0

  private constructor(transfer: Transfer, accountId: string, bookId: string, file: File, ranges: FileRange[]) {
    this.transfer = transfer
    this.#accountId = accountId
    this.#bookId = bookId
    this.#file = file
    this.#ranges = ranges
    this.format = detectFormat(file)
    this.count = ranges.length
  }

  static async open(transfer: Transfer, accountId: string, bookId: string, file: File, stop: AbortSignal) {
    const ranges = await findContactRanges(file, detectFormat(file), stop)
    if (ranges.length === 0) throw new Error('This file has no contacts.')
    return new ContactFileReader(transfer, accountId, bookId, file, ranges)
  }

  /** The number of contacts that have not been read yet. */
  get remaining(): number {
    return this.count - this.#readCount
  }

  /** Reads the next chunk and previews its contacts on the server. If that fails, the next call repeats the chunk. */
  async next(context: RunContext<ImportRow>): Promise<ImportRow[]> {
    const { stop, setStatus } = context
    const chunk = this.#ranges.slice(this.#readCount, this.#readCount + CHUNK_SIZE)
    const rows: ImportRow[] = []
    for (const records of toBatches(await this.#readRecords(chunk, stop), BATCH_SIZE, recordLength)) {
      const from = this.#readCount + rows.length
      const status = `Previewing ${from + 1}–${Math.min(from + records.length, this.count)} of ${this.count} contacts...`
      setStatus(status)
      const preview = () => this.transfer.preview(this.#accountId, this.#bookId, records, stop)
      const { items } = await retryAfterRateLimit(context, status, preview)
      rows.push(...items.map((item, index) => toRow(item, records[index]!)))
    }
    this.#readCount += chunk.length
    return rows.map((row) => this.#markDuplicate(row))
  }

  async #readRecords(chunk: FileRange[], stop: AbortSignal): Promise<ContactImportRecord[]> {
    const texts: (string | Error)[] = []
    for (const range of chunk) {
      stop.throwIfAborted()
      const text = readContactText(this.#file, range, this.format).catch((error: Error) => {
        // The browser reads the content of the file only now.
        if (error instanceof DOMException) throw new Error('This file has changed. Choose it again.')
        return error
      })
      texts.push(await text)
    }
    const records: ContactImportRecord[] = []
    for (const batch of toBatches(texts, CHUNK_SIZE, textLength)) {
      const validTexts = batch.filter((each) => typeof each === 'string')
      if (validTexts.length < batch.length) {
        records.push({ error: errorMessage(batch[0], 'This contact could not be previewed.') })
        continue
      }
      const content = this.format === 'json' ? `[${validTexts.join()}]` : validTexts.join('')
      records.push(...(await this.transfer.prepare(this.#accountId, this.format, content, stop)).records)
    }
    return records
  }

  /** Only the first contact with a uid is selected. */
  #markDuplicate(row: ImportRow): ImportRow {
    const uid = row.item?.uid
    if (uid === undefined) return row
    if (this.#uids.has(uid)) return { ...row, selected: false, duplicate: true }
    this.#uids.add(uid)
    return row
  }
}

/** Selects or deselects a contact. Others with the same uid are deselected. */
export function withSelected(rows: ImportRow[], changedRow: ImportRow, selected: boolean): ImportRow[] {
  const isOther = ({ item }: ImportRow) => selected && item !== undefined && item.uid === changedRow.item?.uid
  return rows.map((row) => {
    if (row === changedRow) return { ...row, selected }
    return isOther(row) ? { ...row, selected: false } : row
  })
}

function toRow(item: ContactPreviewItem, record: ContactImportRecord): ImportRow {
  if (item.error !== undefined) return { selected: false, status: 'blocked', error: item.error }
  const { card, ...summary } = item
  const content = card
    ? { card: new Blob([JSON.stringify(card)]) }
    : { content: new Blob(['content' in record ? record.content : '']) }
  return { item: summary, ...content, selected: !item.existing && !item.elsewhere, status: 'ready' }
}

function detectFormat({ name }: File): ContactFileFormat {
  // Large mail services and Thunderbird export CSV unless people choose another format.
  const [, otherFormat] = /\.(csv|ldif)$/i.exec(name) ?? []
  if (otherFormat) {
    const description = otherFormat.toLowerCase() === 'csv' ? 'a table (CSV)' : 'an LDIF file'
    throw new Error(`This is ${description}. Export your contacts as vCard (.vcf) instead, then choose that file.`)
  }
  return /\.json$/i.test(name) ? 'json' : 'vcard'
}

/**
 * Splits a list into batches with a maximum number of items and a maximum length. An item that is too long gets its own
 * batch.
 */
function toBatches<Item>(items: Item[], maxCount: number, sizeOf: (item: Item) => number): Item[][] {
  const lists: Item[][] = []
  let remainingLength = 0
  for (const item of items) {
    const size = sizeOf(item)
    const last = lists.at(-1)
    if (last && last.length < maxCount && size <= remainingLength) last.push(item)
    else {
      lists.push([item])
      remainingLength = MAX_REQUEST_LENGTH
    }
    remainingLength -= size
  }
  return lists
}

/** Errors get their own batch, because they are not sent. */
function textLength(read: string | Error): number {
  return typeof read === 'string' ? read.length : Number.POSITIVE_INFINITY
}

function recordLength(record: ContactImportRecord): number {
  if ('error' in record) return 0
  return 'content' in record ? record.content.length : JSON.stringify(record.card).length
}
