/*
 * Turns a calendar file into rows for review and later writes the selected ones to the account.
 * The review has the source parse the file, looks up the records in batches and publishes the rows
 * through the context. The import gets those rows back with the user's selection and hands them to
 * writeSequentially. The status of a row links the two phases: it decides what is selected at
 * first, what is listed first and what a further run still has to send.
 */
import type { CalendarImportRecord, ExistingEntry } from '../../../shared/calendar/calendar-files.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { retryAfterRateLimit } from '../../api/rate-limit.ts'
import {
  isSelected,
  type ReviewedRow,
  type RunContext,
  type WriteSteps,
  writeSequentially,
} from '../../api/write-sequentially.ts'
import { pluralize } from '../../lib/pluralize.ts'
import { readTextFile } from '../../lib/read-text-file.ts'

/** An event or a task in the file. */
export interface ImportRow extends ReviewedRow {
  record: CalendarImportRecord
  /** The entry with the same UID that is already in the account. */
  existing?: ExistingEntry | null
}

type PreparedRecord = Extract<CalendarImportRecord, { entry: unknown }>
type Context = RunContext<ImportRow>
/**
 * Names just the three methods used here, so a caller can pass any object that has them.
 */
type Transfer = Pick<CalendarSource, 'prepareImport' | 'previewImport' | 'importEntry'>

interface ImportOptions {
  calendarId: string
  /** Whether to keep the reminders in the file. */
  reminders: boolean
}

/**
 * Equals 16 × 1024 × 1024 bytes, the 16 MiB named in the error message.
 */
const MAX_FILE_BYTES = 16_777_216
const BATCH_SIZE = 10

/**
 * Serves both as the initial selection and for the button that selects new entries. Existing
 * entries are left out, so replacing one takes a deliberate choice.
 */
export function isNew({ existing, status }: ImportRow): boolean {
  return status === 'ready' && !existing
}

/** Reads a file and checks which of its entries are already in the account. Doesn't write anything. */
export async function reviewImportFile(source: Transfer, account: string, file: File, context: Context): Promise<void> {
  const { stop, setStatus, setRows, setProgress } = context
  setStatus('Reading calendar file...')
  const content = await readTextFile(file, {
    maxBytes: MAX_FILE_BYTES,
    tooLarge: 'Choose a calendar file up to 16 MiB.',
    malformed: 'Save the calendar file as UTF-8 before importing it.',
  })
  // Only the extension counts, in upper or lower case. A file with any other name is treated as
  // ICS.
  const format = /\.json$/i.test(file.name) ? 'json' : 'ics'
  const { records: unsorted, skipped } = await source.prepareImport(account, format, content, stop)
  // Stalwart returns the entries of a file in no particular order.
  const records = unsorted.toSorted((a, b) => startOf(a).localeCompare(startOf(b)))
  const total = records.length
  const rows: ImportRow[] = []
  // The number of finished rows is also the position in the records: 25 records are done in steps
  // of 10, 20 and 25. This works because reviewBatch returns exactly one row per record.
  while (rows.length < total) {
    const batch = records.slice(rows.length, rows.length + BATCH_SIZE)
    const done = rows.length + batch.length
    const status = `Checking ${done} of ${total} entries...`
    setStatus(status)
    // Rows are added only after the call has succeeded, so a retried batch isn't added twice.
    rows.push(...(await retryAfterRateLimit(context, status, () => reviewBatch(source, account, batch, stop))))
    // Throws before the rows are published, so a stopped review doesn't leave a partial list.
    stop.throwIfAborted()
    setProgress?.({ done, total })
  }
  setRows(sortFirst('blocked', rows))
  const skippedText = skipped
    ? ` ${pluralize(skipped, 'journal or other entry', 'journal or other entries')} left out.`
    : ''
  setStatus(`${pluralize(total, 'entry', 'entries')} reviewed. Nothing has been imported yet.${skippedText}`)
}

/**
 * Records that couldn't be read have no start and sort before those with one.
 */
const startOf = (record: CalendarImportRecord) => ('entry' in record ? record.start : '')

/** Shows problems first, because nobody would find them among thousands of entries. */
function sortFirst(status: ImportRow['status'], rows: ImportRow[]): ImportRow[] {
  // The sort is stable, so rows keep their order by start within both groups.
  return rows.toSorted((a, b) => Number(b.status === status) - Number(a.status === status))
}

/**
 * Only readable records are sent, and the answers are then dealt out in the same order. For a
 * broken record followed by two readable ones, two entries are sent, and the first answer belongs
 * to the second record.
 */
async function reviewBatch(
  source: Transfer,
  account: string,
  records: CalendarImportRecord[],
  stop: AbortSignal,
): Promise<ImportRow[]> {
  const entries = records.flatMap((record) => ('entry' in record ? [record.entry] : []))
  const { items } = entries.length > 0 ? await source.previewImport(account, entries, stop) : { items: [] }
  // Answers are matched by position, so a shorter list would attach an existing entry to the wrong
  // record.
  if (items.length !== entries.length) throw new Error('The review was incomplete. Choose the file again.')
  const reviews = items.values()
  return records.map((record) => {
    const review = 'entry' in record ? reviews.next().value! : { error: record.error }
    // The presence of the error key blocks a row, whatever its text.
    const row: ImportRow = { record, status: 'error' in review ? 'blocked' : 'ready', ...review }
    return { ...row, selected: isNew(row) }
  })
}

/** Imports the selected entries one by one, and stops at the first failure. */
export async function importSelectedEntries(
  source: Transfer,
  account: string,
  { calendarId, reminders }: ImportOptions,
  rows: ImportRow[],
  context: Context,
): Promise<void> {
  const steps: WriteSteps<ImportRow> = {
    status: ({ record }, { done, total }) => `Importing ${done} of ${total}: ${record.title}`,
    async send({ record, existing }) {
      // The cast holds as long as blocked rows, which include those without an entry, aren't sent.
      const { entry } = record as PreparedRecord
      const mode = existing ? 'replace' : 'create'
      await source.importEntry(account, { entry, calendarId, mode, reminders, existing })
    },
    fallbackError: 'Import could not be confirmed. Retry this entry to check it.',
    // Any failure ends the run, so later entries stay selected for the next one.
    stopsRun: () => true,
  }
  const result = await writeSequentially(rows, steps, context)
  // Counts finished rows from earlier runs too, as they stay in the list.
  const imported = result.filter(({ status }) => status === 'done').length
  const isStopped = result.some(isSelected)
  context.setRows(sortFirst('unconfirmed', result))
  context.setStatus(`${imported} imported.${isStopped ? ' Stopped. Remaining entries are still selected.' : ''}`)
}
