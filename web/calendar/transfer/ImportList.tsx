import { useState } from 'react'
import { isSelected, isPending } from '../../api/write-sequentially.ts'
import { showInView } from '../../ui/show-in-view.ts'
import { inZone, isUtc } from '../editor/event-times.ts'
import { type ImportRow, isNew } from './import-run.ts'

interface ImportListProps {
  rows: ImportRow[]
  /** On whose clock events are shown. */
  zone: string
  disabled: boolean
  onChange(rows: ImportRow[]): void
}

const PAGE = 50

/** The entries of the file, to choose among. */
export function ImportList({ rows, zone, disabled, onChange }: ImportListProps) {
  const [first, setFirst] = useState(0)
  const last = Math.min(first + PAGE, rows.length)
  const select = (isSelected: (row: ImportRow) => boolean) =>
    onChange(rows.map((row) => ({ ...row, selected: isSelected(row) })))
  return (
    <section className="calendar-import-review" aria-label="Entries of the file">
      <header>
        <button type="button" disabled={disabled} onClick={() => select(isNew)}>
          Select new entries
        </button>
        <button type="button" disabled={disabled} onClick={() => select(() => false)}>
          Select none
        </button>
        <span>{rows.filter(isSelected).length} selected</span>
      </header>
      <ul>
        {rows.slice(first, last).map((row, index) => (
          <ImportEntry
            // biome-ignore lint/suspicious/noArrayIndexKey: the entries of a file keep their places
            key={first + index}
            row={row}
            zone={zone}
            disabled={disabled}
            onSelect={(selected) => onChange(rows.with(first + index, { ...row, selected }))}
          />
        ))}
      </ul>
      {rows.length > PAGE && (
        <nav aria-label="Import review pages">
          <button type="button" disabled={disabled || first === 0} onClick={() => setFirst(first - PAGE)}>
            Previous
          </button>
          <span>
            {first + 1}-{last} of {rows.length}
          </span>
          <button type="button" disabled={disabled || last === rows.length} onClick={() => setFirst(first + PAGE)}>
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
          <strong>{record.title}</strong>
          {'entry' in record && (
            <small>
              {[record.kind, formatImportDate(record, zone), record.recurring && 'Repeats'].filter(Boolean).join(' · ')}
            </small>
          )}
          <small className="calendar-import-state">{stateOf(row)}</small>
          {error && <small role="alert">{error}</small>}
        </span>
      </label>
    </li>
  )
}

function stateOf({ status, existing, error }: ImportRow): string {
  if (status === 'done') return 'Imported'
  if (existing) return `Already in your calendar: ${existing.title}. Select to replace its contents.`
  return error ? 'Needs attention' : 'New entry'
}

type ReadableRecord = Extract<ImportRow['record'], { entry: unknown }>

/** The time as the file has it. What other programs wrote in UTC is told on the clock that it will be shown on. */
function formatImportDate({ start, entry: { timeZone, showWithoutTime } }: ReadableRecord, clock: string): string {
  if (!start) return 'No date'
  if (showWithoutTime === true) return `${localTimeText(start, { dateStyle: 'medium' })} · All day`
  const [shown, zone] = isUtc(timeZone) ? [clock, 'UTC'] : [timeZone, null]
  const time = localTimeText(start, { dateStyle: 'medium', timeStyle: 'short' }, zone, clock)
  return `${time} · ${typeof shown === 'string' ? shown.replaceAll('_', ' ') : 'Floating time'}`
}

function localTimeText(start: string, style: Intl.DateTimeFormatOptions, zone: string | null = null, clock = 'UTC') {
  try {
    return inZone(start, zone, clock).toLocaleString(undefined, style)
  } catch {
    return start
  }
}
