import type { CalendarImportRecord, ExistingEntry } from '../../../shared/calendar-files.ts'
import { afterLimit } from '../../api/after-limit.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { type FileRow, type ImportTelling, importInTurn } from '../../api/import-in-turn.ts'
import { readTextFile } from '../../lib/read-text-file.ts'

/** One event or task of the file. */
export interface ImportRow extends FileRow {
  record: CalendarImportRecord
  /** What the account has of the same identity. */
  existing?: ExistingEntry | null
}

type PreparedRecord = Extract<CalendarImportRecord, { entry: unknown }>
type Telling = ImportTelling<ImportRow>
type Transfer = Pick<CalendarSource, 'prepareImport' | 'previewImport' | 'importEntry'>

interface ImportOptions {
  calendarId: string
  /** Keeps the reminders of the file. */
  reminders: boolean
}

const LARGEST_FILE = 16_777_216
const BATCH = 10

export function isNew({ record, existing, error, status }: ImportRow): boolean {
  return 'entry' in record && !existing && !error && status !== 'imported'
}

export function isChosen({ record, selected, status }: ImportRow): boolean {
  return 'entry' in record && selected && status !== 'imported'
}

/** Reads a file and looks for its entries in the account; nothing is written. */
export async function reviewImportFile(source: Transfer, account: string, file: File, telling: Telling): Promise<void> {
  const { stop, tell, show, advance } = telling
  tell('Reading calendar file...')
  const content = await readTextFile(file, {
    bytes: LARGEST_FILE,
    tooLarge: 'Choose a calendar file up to 16 MiB.',
    malformed: 'Save the calendar file as UTF-8 before importing it.',
  })
  const format = /\.json$/i.test(file.name) ? 'json' : 'ics'
  const { records } = await source.prepareImport(account, format, content, stop)
  const total = records.length
  const rows: ImportRow[] = []
  while (rows.length < total) {
    const batch = records.slice(rows.length, rows.length + BATCH)
    const done = rows.length + batch.length
    const status = `Checking ${done} of ${total} entries...`
    tell(status)
    rows.push(...(await afterLimit(telling, status, () => reviewed(source, account, batch, stop))))
    stop.throwIfAborted()
    advance?.({ done, total })
  }
  show(rows)
  tell(`${total} entries reviewed. Nothing has been imported yet.`)
}

async function reviewed(
  source: Transfer,
  account: string,
  records: CalendarImportRecord[],
  stop: AbortSignal,
): Promise<ImportRow[]> {
  const entries = records.flatMap((record) => ('entry' in record ? [record.entry] : []))
  const { items } = entries.length > 0 ? await source.previewImport(account, entries, stop) : { items: [] }
  if (items.length !== entries.length) throw new Error('The review was incomplete. Choose the file again.')
  const reviews = items.values()
  return records.map((record) => {
    const review = 'entry' in record ? reviews.next().value! : { error: record.error }
    const row: ImportRow = { record, selected: false, status: 'ready', ...review }
    return { ...row, selected: isNew(row) }
  })
}

/** Writes the selected entries one by one, up to the first that fails. */
export async function importSelectedEntries(
  source: Transfer,
  account: string,
  { calendarId, reminders }: ImportOptions,
  before: ImportRow[],
  telling: Telling,
): Promise<void> {
  const steps = {
    isChosen,
    nameOf: ({ record }: ImportRow) => record.title,
    async write({ record, existing }: ImportRow) {
      const { entry } = record as PreparedRecord
      const mode = existing ? 'replace' : 'create'
      await source.importEntry(account, { entry, calendarId, mode, reminders, existing })
      return {}
    },
    otherwise: 'Import could not be confirmed. Retry this entry to check it.',
    endsRun: () => true,
  }
  const rows = await importInTurn(before, steps, telling)
  const imported = rows.filter(({ status }) => status === 'imported').length
  const isStopped = rows.some(isChosen)
  telling.tell(`${imported} imported.${isStopped ? ' Stopped. Remaining entries are still selected.' : ''}`)
}
