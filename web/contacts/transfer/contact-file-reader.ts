import type {
  ContactFileFormat,
  ContactImportRecord,
  ContactPreviewItem,
} from '../../../shared/contacts/contact-files.ts'
import { retryAfterRateLimit } from '../../api/rate-limit.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import type { ReviewedRow, RunContext } from '../../api/write-sequentially.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { contactPieces, type Piece } from './contact-ranges.ts'
import { contactText } from './read-contact-text.ts'

export type Transfer = ContactsSource['transfer']

/** One contact of the file; without `item` it cannot be imported. */
export interface ImportRow extends ReviewedRow {
  item?: Omit<Extract<ContactPreviewItem, { uid: string }>, 'card'>
  /**
   * The card that is sent, or the vCard that is read for it first. The browser keeps them outside of the page: thousands
   * of photos fill a memory.
   */
  card?: Blob
  content?: Blob
  /** An earlier contact of the file has the same uid: no address book takes both. */
  duplicate?: true
  /** What the mail server would not keep of it. */
  leftOut?: string[]
}

const PORTION = 100
const BATCH = 10
/** The characters that one request has, unless a single contact has more. */
const LARGEST_REQUEST = 524_288

/** The contacts of a file, looked at in portions: an address book can be larger than what a mail server reads in an hour. */
export class ContactFileReader {
  readonly format: ContactFileFormat
  readonly count: number
  readonly #transfer: Transfer
  readonly #accountId: string
  readonly #bookId: string
  readonly #file: Blob
  readonly #pieces: Piece[]
  readonly #uids = new Set<string>()
  #read = 0

  private constructor(transfer: Transfer, accountId: string, bookId: string, file: File, pieces: Piece[]) {
    this.#transfer = transfer
    this.#accountId = accountId
    this.#bookId = bookId
    this.#file = file
    this.#pieces = pieces
    this.format = formatOf(file)
    this.count = pieces.length
  }

  static async open(transfer: Transfer, accountId: string, bookId: string, file: File, stop: AbortSignal) {
    const pieces = await contactPieces(file, formatOf(file), stop)
    if (pieces.length === 0) throw new Error('This file has no contacts.')
    return new ContactFileReader(transfer, accountId, bookId, file, pieces)
  }

  /** How many contacts nobody has looked at yet. */
  get left(): number {
    return this.count - this.#read
  }

  /** The next contacts, as the server sees them. One that was stopped begins anew with the next call. */
  async next(context: RunContext<ImportRow>): Promise<ImportRow[]> {
    const { stop, setStatus } = context
    const portion = this.#pieces.slice(this.#read, this.#read + PORTION)
    const rows: ImportRow[] = []
    for (const records of batches(await this.#records(portion, stop), BATCH, sizeOfRecord)) {
      const from = this.#read + rows.length
      const status = `Previewing ${from + 1}–${Math.min(from + records.length, this.count)} of ${this.count} contacts...`
      setStatus(status)
      const preview = () => this.#transfer.preview(this.#accountId, this.#bookId, records, stop)
      const { items } = await retryAfterRateLimit(context, status, preview)
      rows.push(...items.map((item, index) => rowOf(item, records[index]!)))
    }
    this.#read += portion.length
    return rows.map((row) => this.#once(row))
  }

  async #records(portion: Piece[], stop: AbortSignal): Promise<ContactImportRecord[]> {
    const read: (string | Error)[] = []
    for (const piece of portion) {
      stop.throwIfAborted()
      const text = contactText(this.#file, piece, this.format).catch((error: Error) => {
        // The browser reads the file only now.
        if (error instanceof DOMException) throw new Error('This file has changed. Choose it again.')
        return error
      })
      read.push(await text)
    }
    const records: ContactImportRecord[] = []
    for (const batch of batches(read, PORTION, sizeOfText)) {
      const texts = batch.filter((each) => typeof each === 'string')
      if (texts.length < batch.length) {
        records.push({ error: errorMessage(batch[0], 'This contact could not be previewed.') })
        continue
      }
      const content = this.format === 'json' ? `[${texts.join()}]` : texts.join('')
      records.push(...(await this.#transfer.prepare(this.#accountId, this.format, content, stop)).records)
    }
    return records
  }

  /** Each uid is taken once, unless the user prefers a later one. */
  #once(row: ImportRow): ImportRow {
    const uid = row.item?.uid
    if (uid === undefined) return row
    if (this.#uids.has(uid)) return { ...row, selected: false, duplicate: true }
    this.#uids.add(uid)
    return row
  }
}

/** Takes a contact in or out; of those with one uid the last chosen. */
export function withSelected(rows: ImportRow[], chosen: ImportRow, selected: boolean): ImportRow[] {
  const isOther = ({ item }: ImportRow) => selected && item !== undefined && item.uid === chosen.item?.uid
  return rows.map((row) => {
    if (row === chosen) return { ...row, selected }
    return isOther(row) ? { ...row, selected: false } : row
  })
}

function rowOf(item: ContactPreviewItem, record: ContactImportRecord): ImportRow {
  if (item.error !== undefined) return { selected: false, status: 'blocked', error: item.error }
  const { card, ...shown } = item
  const sent = card
    ? { card: new Blob([JSON.stringify(card)]) }
    : { content: new Blob(['content' in record ? record.content : '']) }
  return { item: shown, ...sent, selected: !item.existing && !item.elsewhere, status: 'ready' }
}

function formatOf({ name }: File): ContactFileFormat {
  // What large mail services suggest first.
  if (/\.csv$/i.test(name))
    throw new Error('This is a table (CSV). Export your contacts as vCard (.vcf) instead, then choose that file.')
  return /\.json$/i.test(name) ? 'json' : 'vcard'
}

/** Lists of so many at most that are also small enough together; what is too large stands alone. */
function batches<Item>(items: Item[], most: number, sizeOf: (item: Item) => number): Item[][] {
  const lists: Item[][] = []
  let room = 0
  for (const item of items) {
    const size = sizeOf(item)
    const last = lists.at(-1)
    if (last && last.length < most && size <= room) last.push(item)
    else {
      lists.push([item])
      room = LARGEST_REQUEST
    }
    room -= size
  }
  return lists
}

/** What cannot be read is no part of a request. */
function sizeOfText(read: string | Error): number {
  return typeof read === 'string' ? read.length : Number.POSITIVE_INFINITY
}

function sizeOfRecord(record: ContactImportRecord): number {
  if ('error' in record) return 0
  return 'content' in record ? record.content.length : JSON.stringify(record.card).length
}
