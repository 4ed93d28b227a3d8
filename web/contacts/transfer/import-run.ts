import type { ContactImportResult, ContactPreviewItem } from '../../../shared/contact-files.ts'
import { text } from '../../../shared/json.ts'
import { afterLimit } from '../../api/after-limit.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { isSignInOver } from '../../api/request.ts'
import { isChosen, type ReviewedRow, type RunTelling, type WriteSteps, writeInTurn } from '../../api/write-in-turn.ts'
import { readTextFile } from '../../lib/read-text-file.ts'

type PreviewedContact = Extract<ContactPreviewItem, { card: unknown }>

/** One contact of the file; without `item` it cannot be imported. */
export interface ImportRow extends ReviewedRow {
  item?: PreviewedContact
  /** An earlier contact of the file has the same uid. */
  duplicate?: true
  /** What the mail server would not keep of it. */
  leftOut?: string[]
}

type Telling = RunTelling<ImportRow>
type Transfer = ContactsSource['transfer']

const LARGEST_FILE = 10_485_760
const BATCH = 10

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
  if (item.error !== undefined) return { selected: false, status: 'blocked', error: item.error }
  const { uid } = item.card
  const duplicate = text(uid) && before.some((row) => row.item?.card.uid === uid)
  if (duplicate) return { item, selected: false, status: 'blocked', duplicate }
  return { item, selected: !item.existing, status: 'ready' }
}

/**
 * Writes the selected contacts one by one. The server knows by its operation whether one is there already whose answer
 * was lost.
 */
export async function importRows(
  transfer: Transfer,
  accountId: string,
  bookId: string,
  before: ImportRow[],
  telling: Telling,
): Promise<void> {
  const steps: WriteSteps<ImportRow> = {
    status: ({ item }, { done, total }) => `Importing ${done} of ${total}: ${item!.name}`,
    async send({ item }, _, change) {
      const { leftOut } = await importOne(transfer, accountId, bookId, item!)
      change({ leftOut })
    },
    otherwise: 'Import could not be confirmed. Retry this entry.',
    endsRun: isSignInOver,
  }
  const rows = await writeInTurn(before, steps, telling)
  const count = (status: ImportRow['status']) => rows.filter((row) => row.status === status).length
  const failed = count('open') ? `, ${count('open')} need attention` : ''
  const left = rows.some((row) => isChosen(row) && row.status === 'ready')
  telling.tell(`${count('done')} imported${failed}.${left ? ' Stopped. Remaining contacts are still selected.' : ''}`)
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
