import type { ContactImportResult, ContactPreviewItem } from '../../../shared/contact-files.ts'
import { text } from '../../../shared/json.ts'
import { afterLimit, type Limited } from '../../api/after-limit.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { isSignInOver } from '../../api/request.ts'
import { messageOf } from '../../lib/message-of.ts'
import { readTextFile } from '../../lib/read-text-file.ts'

type PreviewedContact = Extract<ContactPreviewItem, { card: unknown }>

/** One contact of the file; without `item` it cannot be imported. */
export interface ImportRow {
  item?: PreviewedContact
  selected: boolean
  /** An earlier contact of the file has the same uid. */
  duplicate?: true
  status: 'ready' | 'imported' | 'failed'
  error?: string
  /** What the mail server would not keep of it. */
  leftOut?: string[]
}

/** What a run tells while it goes on. */
interface Telling extends Limited {
  show(rows: ImportRow[]): void
}

type Transfer = ContactsSource['transfer']

const LARGEST_FILE = 10_485_760
const BATCH = 10

export function isImportable({ item, selected, status, duplicate }: ImportRow): boolean {
  return item !== undefined && selected && status !== 'imported' && !duplicate
}

/** Reads a file and looks at its contacts; nothing is written. */
export async function previewFile(transfer: Transfer, accountId: string, file: File, telling: Telling): Promise<void> {
  const { stop, tell, show } = telling
  tell('Reading contact file...')
  const content = await readTextFile(file, {
    bytes: LARGEST_FILE,
    tooLarge: 'Choose a file up to 10 MiB, with at most 200 contacts.',
    malformed: 'Save the contact file as UTF-8 before importing it.',
  })
  const format = /\.json$/i.test(file.name) ? 'json' : 'vcard'
  const { records } = await transfer.prepare(accountId, format, content, stop)
  const rows: ImportRow[] = []
  for (let from = 0; from < records.length; from += BATCH) {
    const to = Math.min(from + BATCH, records.length)
    const status = `Previewing ${from + 1}–${to} of ${records.length} contacts...`
    tell(status)
    const { items } = await afterLimit(telling, status, () =>
      transfer.preview(accountId, records.slice(from, to), stop),
    )
    for (const item of items) rows.push(rowOf(item, rows))
    show([...rows])
  }
  tell(`${rows.length} contacts reviewed. Nothing has been imported yet.`)
}

function rowOf(item: ContactPreviewItem, before: ImportRow[]): ImportRow {
  if (item.error !== undefined) return { selected: false, status: 'ready', error: item.error }
  const { uid } = item.card
  const duplicate = text(uid) && before.some((row) => row.item?.card.uid === uid)
  return { item, selected: !item.existing && !duplicate, status: 'ready', ...(duplicate && { duplicate: true }) }
}

/**
 * Writes the selected contacts one by one. A contact whose answer was lost is sent again just as it was, and the server
 * knows by its operation whether it is there already.
 */
export async function importRows(
  transfer: Transfer,
  accountId: string,
  bookId: string,
  before: ImportRow[],
  telling: Telling,
): Promise<void> {
  const { stop, tell, show } = telling
  const rows = [...before]
  const chosen = rows.filter(isImportable)
  for (const [index, row] of chosen.entries()) {
    if (stop.aborted) break
    const { item } = row
    const status = `Importing ${index + 1} of ${chosen.length}: ${item!.name}`
    tell(status)
    let over = false
    const outcome = await afterLimit(telling, status, () => importOne(transfer, accountId, bookId, item!)).then(
      ({ leftOut }): ImportRow => ({ item, selected: false, status: 'imported', leftOut }),
      (error): ImportRow => {
        // Nothing of it was written when the run was stopped while the mail server wanted a rest.
        if (error === stop.reason) return row
        over = isSignInOver(error)
        const reason = messageOf(error, 'Import could not be confirmed. Retry this entry.')
        return { ...row, status: 'failed', error: reason }
      },
    )
    rows[rows.indexOf(row)] = outcome
    show([...rows])
    if (over) break
  }
  const count = (status: ImportRow['status']) => rows.filter((row) => row.status === status).length
  const failed = count('failed') ? `, ${count('failed')} need attention` : ''
  const left = rows.some((row) => isImportable(row) && row.status === 'ready')
  tell(`${count('imported')} imported${failed}.${left ? ' Stopped. Remaining contacts are still selected.' : ''}`)
}

function importOne(
  transfer: Transfer,
  accountId: string,
  bookId: string,
  { card, operationId, existing }: PreviewedContact,
): Promise<ContactImportResult> {
  const found = existing ? { mode: 'replace' as const, existing } : { mode: 'create' as const }
  return transfer.import(accountId, { card, operationId, bookId, ...found })
}
