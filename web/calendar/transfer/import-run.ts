import type { CalendarImportRecord, ExistingEntry } from '../../../shared/calendar/calendar-files.ts'
import { retryAfterRateLimit } from '../../api/rate-limit.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { isSelected, type ReviewedRow, type RunContext, type WriteSteps, writeSequentially } from '../../api/write-sequentially.ts'
import { pluralize } from '../../lib/pluralize.ts'
import { readTextFile } from '../../lib/read-text-file.ts'

/** One event or task of the file. */
export interface ImportRow extends ReviewedRow {
  record: CalendarImportRecord
  /** What the account has of the same identity. */
  existing?: ExistingEntry | null
}

type PreparedRecord = Extract<CalendarImportRecord, { entry: unknown }>
type Context = RunContext<ImportRow>
type Transfer = Pick<CalendarSource, 'prepareImport' | 'previewImport' | 'importEntry'>

interface ImportOptions {
  calendarId: string
  /** Keeps the reminders of the file. */
  reminders: boolean
}

const LARGEST_FILE = 16_777_216
const BATCH = 10

export function isNew({ existing, status }: ImportRow): boolean {
  return status === 'ready' && !existing
}

/** Reads a file and looks for its entries in the account; nothing is written. */
export async function reviewImportFile(source: Transfer, account: string, file: File, context: Context): Promise<void> {
  const { stop, setStatus, setRows, setProgress } = context
  setStatus('Reading calendar file...')
  const content = await readTextFile(file, {
    maxBytes: LARGEST_FILE,
    tooLarge: 'Choose a calendar file up to 16 MiB.',
    malformed: 'Save the calendar file as UTF-8 before importing it.',
  })
  const format = /\.json$/i.test(file.name) ? 'json' : 'ics'
  const { records, skipped } = await source.prepareImport(account, format, content, stop)
  const total = records.length
  const rows: ImportRow[] = []
  while (rows.length < total) {
    const batch = records.slice(rows.length, rows.length + BATCH)
    const done = rows.length + batch.length
    const status = `Checking ${done} of ${total} entries...`
    setStatus(status)
    rows.push(...(await retryAfterRateLimit(context, status, () => reviewed(source, account, batch, stop))))
    stop.throwIfAborted()
    setProgress?.({ done, total })
  }
  setRows(withFirst('blocked', rows))
  const leftOut = skipped ? ` ${pluralize(skipped, 'journal or other entry', 'journal or other entries')} left out.` : ''
  setStatus(`${pluralize(total, 'entry', 'entries')} reviewed. Nothing has been imported yet.${leftOut}`)
}

/** What went wrong comes first: nobody looks for it among thousands. */
function withFirst(wanted: ImportRow['status'], rows: ImportRow[]): ImportRow[] {
  return rows.toSorted((a, b) => Number(b.status === wanted) - Number(a.status === wanted))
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
    const row: ImportRow = { record, status: 'error' in review ? 'blocked' : 'ready', ...review }
    return { ...row, selected: isNew(row) }
  })
}

/** Writes the selected entries one by one, up to the first that fails. */
export async function importSelectedEntries(
  source: Transfer,
  account: string,
  { calendarId, reminders }: ImportOptions,
  before: ImportRow[],
  context: Context,
): Promise<void> {
  const steps: WriteSteps<ImportRow> = {
    status: ({ record }, { done, total }) => `Importing ${done} of ${total}: ${record.title}`,
    async send({ record, existing }) {
      const { entry } = record as PreparedRecord
      const mode = existing ? 'replace' : 'create'
      await source.importEntry(account, { entry, calendarId, mode, reminders, existing })
    },
    fallbackError: 'Import could not be confirmed. Retry this entry to check it.',
    stopsRun: () => true,
  }
  const rows = await writeSequentially(before, steps, context)
  const imported = rows.filter(({ status }) => status === 'done').length
  const isStopped = rows.some(isSelected)
  context.setRows(withFirst('unconfirmed', rows))
  context.setStatus(`${imported} imported.${isStopped ? ' Stopped. Remaining entries are still selected.' : ''}`)
}
