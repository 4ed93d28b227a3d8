/*
 * Shows the reviewed entries page by page, each with a check box, its date and its state. The only
 * state kept here is the position of the page. The rows belong to the parent, and each change of
 * selection is reported as a complete new array. The lower half turns a row into text, including
 * dates that come from the file and may be unreadable.
 */
import { useState } from 'react'
import { isPending, isSelected } from '../../api/write-sequentially.ts'
import { calendarForDates } from '../../lib/calendar-dates.ts'
import { isUtc, timeZoneName } from '../../lib/local-date-time.ts'
import { showInView } from '../../ui/show-in-view.ts'
import { convertToZone } from '../editor/event-times.ts'
import { type ImportRow, isNew } from './import-run.ts'

interface ImportListProps {
  rows: ImportRow[]
  /** The displayed time zone. */
  zone: string
  disabled: boolean
  /**
   * Receives all rows, not just those on the current page.
   */
  onChange(rows: ImportRow[]): void
}

const PAGE_SIZE = 50

/** The entries in the file, from which the user selects those to import. */
export function ImportList({ rows, zone, disabled, onChange }: ImportListProps) {
  // Zero-based index of the first row on the page. It moves in steps of PAGE_SIZE.
  const [first, setFirst] = useState(0)
  // With 120 rows and first at 100, last is 120 and the label reads 101-120 of 120.
  const last = Math.min(first + PAGE_SIZE, rows.length)
  // Applies to the entries on all pages. The parameter hides the imported isSelected inside this
  // function only; the count in the header uses the imported one.
  const selectRows = (isSelected: (row: ImportRow) => boolean) =>
    onChange(rows.map((row) => ({ ...row, selected: isSelected(row) })))
  return (
    <section className="calendar-import-review" aria-label="Entries in the file">
      <header>
        <button type="button" disabled={disabled} onClick={() => selectRows(isNew)}>
          Select new entries
        </button>
        <button type="button" disabled={disabled} onClick={() => selectRows(() => false)}>
          Select none
        </button>
        <span>{rows.filter(isSelected).length} selected</span>
      </header>
      <ul>
        {rows.slice(first, last).map((row, index) => (
          <ImportEntry
            // biome-ignore lint/suspicious/noArrayIndexKey: the order of the entries never changes
            key={first + index}
            row={row}
            zone={zone}
            disabled={disabled}
            onSelect={(selected) => onChange(rows.with(first + index, { ...row, selected }))}
          />
        ))}
      </ul>
      {rows.length > PAGE_SIZE && (
        <nav aria-label="Import review pages">
          <button type="button" disabled={disabled || first === 0} onClick={() => setFirst(first - PAGE_SIZE)}>
            Previous
          </button>
          <span>
            {first + 1}-{last} of {rows.length}
          </span>
          <button type="button" disabled={disabled || last === rows.length} onClick={() => setFirst(first + PAGE_SIZE)}>
            Next
          </button>
        </nav>
      )}
    </section>
  )
}

interface ImportEntryProps {
  row: ImportRow
  zone: string
  disabled: boolean
  onSelect(selected: boolean): void
}

/**
 * A status other than ready becomes the class name, and only pending rows can be toggled. A record
 * that couldn't be read has no entry, so it gets no line with kind and date.
 */
function ImportEntry({ row, zone, disabled, onSelect }: ImportEntryProps) {
  const { record, status, existing, error } = row
  return (
    <li className={status === 'ready' ? undefined : status} ref={status === 'unconfirmed' ? showInView : undefined}>
      <label>
        <input
          type="checkbox"
          aria-label={`${existing ? 'Replace' : 'Import'} ${record.title}`}
          checked={isSelected(row)}
          disabled={disabled || !isPending(row)}
          onChange={({ target }) => onSelect(target.checked)}
        />
        <span>
          <strong dir="auto">{record.title}</strong>
          {'entry' in record && (
            <small>
              {[record.kind, formatImportDate(record, zone), record.recurring && 'Repeats'].filter(Boolean).join(' · ')}
            </small>
          )}
          <small className="calendar-import-state">{statusText(row)}</small>
          {error && <small role="alert">{error}</small>}
        </span>
      </label>
    </li>
  )
}

/**
 * The order matters. A replaced entry still has its existing one, so done is checked first. An
 * existing entry that failed keeps the replacement text, as its error has a line of its own.
 */
function statusText({ status, existing, error }: ImportRow): string {
  if (status === 'done') return 'Imported'
  if (existing) return `Already in your calendar: ${existing.title}. Select to replace its contents.`
  return error ? 'Needs attention' : 'New entry'
}

/**
 * Selects the records that have an entry, matching the check in ImportEntry before the date is
 * formatted.
 */
type ReadableRecord = Extract<ImportRow['record'], { entry: unknown }>

/** Shows the time as it is in the file. Times in UTC are converted to the displayed time zone. */
function formatImportDate(
  { start, entry: { timeZone, showWithoutTime } }: ReadableRecord,
  displayZone: string,
): string {
  if (!start) return 'No date'
  // No source zone is passed, so an all-day date isn't shifted to another day.
  if (showWithoutTime === true) return `${localTimeText(start, { dateStyle: 'medium' })} · All day`
  // In the zone Europe/Berlin, 10:00 UTC in early March is shown as 11:00 with the displayed zone
  // as its label. An entry at 10:00 in another named zone stays at 10:00 and is labelled with that
  // zone.
  const [label, sourceZone] = isUtc(timeZone) ? [displayZone, 'UTC'] : [timeZone, null]
  const time = localTimeText(start, { dateStyle: 'medium', timeStyle: 'short' }, sourceZone, displayZone)
  // An entry without a named zone has no string here and is shown as floating.
  return `${time} · ${typeof label === 'string' ? timeZoneName(label).replaceAll('_', ' ') : 'Floating time'}`
}

function localTimeText(
  start: string,
  style: Intl.DateTimeFormatOptions,
  sourceZone: string | null = null,
  displayZone = 'UTC',
) {
  // The text comes from the file. If it can't be converted, it is shown as it is, because an
  // exception during rendering would take down the list along with the one bad entry.
  try {
    return convertToZone(start, sourceZone, displayZone).toLocaleString(undefined, {
      ...style,
      calendar: calendarForDates(),
    })
  } catch {
    return start
  }
}
