/*
 * Takes a calendar file through two phases, a review that writes nothing and an import of the
 * selected entries. One reviewed run holds the rows for both: the review fills them, ImportList
 * changes their selection, and the import sends them with the calendar and reminder choice from
 * the form. The form is locked once the import has started, but the import button works again
 * after a stopped run, so that the remaining entries can be sent.
 */
import { useState } from 'react'
import type { CalendarItem } from '../../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { isSelected } from '../../api/write-sequentially.ts'
import { defaultCalendarId, isCalendarWritable } from '../../events/calendar-rights.ts'
import { CheckField, Field } from '../../ui/Field.tsx'
import { FileButton } from '../../ui/FileButton.tsx'
import { NamedOptions } from '../../ui/NamedOptions.tsx'
import { RunDialog } from '../../ui/RunDialog.tsx'
import { useForm } from '../../ui/use-form.ts'
import { useReviewedRun } from '../../ui/use-reviewed-run.ts'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { ImportList } from './ImportList.tsx'
import { type ImportRow, importSelectedEntries, reviewImportFile } from './import-run.ts'
import './calendar-import.css'

interface CalendarImportDialogProps {
  source: CalendarSource
  account: string
  calendars: CalendarItem[]
  /** The selected calendar. Empty if all calendars are shown. */
  calendarId: string
  /** The displayed time zone. */
  zone: string
  onClose(): void
  /** Called when entries may have been imported. */
  onChanged(): void
}

/** Imports events and tasks from a file. The user first reviews and selects the entries. */
export function CalendarImportDialog(props: CalendarImportDialogProps) {
  const { source, account, calendars, calendarId, zone, onClose, onChanged } = props
  const { clock } = useWorkspace().environment
  // If defaultCalendarId finds no calendar, the form holds none, and the import button stays
  // disabled until one is chosen.
  const form = useForm({ calendarId: defaultCalendarId(calendars, calendarId) ?? '', reminders: true })
  const [fileName, setFileName] = useState('')
  // Keeps the rows between runs, so a second import goes on from the statuses that the first one
  // left behind.
  const run = useReviewedRun<ImportRow>(clock, 'Preview cancelled.')
  // Once the import has started, the file and the calendar can't be changed, even if it takes several runs.
  const { rows, busy, hasStarted, selectedCount } = run

  // Uses only the first file and needs at least one in the list. The name is set before the review
  // begins, so it is shown while the file is being read and also if the review fails.
  const review = ([file]: File[]) => {
    setFileName(file!.name)
    return run.review((context) => reviewImportFile(source, account, file!, context), 'The file could not be reviewed.')
  }
  // Reports a change without looking at the outcome. A run that stopped halfway has already
  // imported earlier entries, and even the entry that failed may have reached the account before
  // its response was lost.
  const start = async () => {
    await run.write(
      (context) => importSelectedEntries(source, account, form.values, rows, context),
      'Entries could not be imported.',
    )
    onChanged()
  }
  return (
    <RunDialog
      area="BRING YOUR SCHEDULE TOGETHER"
      title="Import calendar"
      closeLabel="Close calendar import"
      className={rows.length > 0 ? 'calendar-import reviewed' : 'calendar-import'}
      run={run}
      stopLabel={hasStarted ? 'Stop after current entry' : 'Stop preview'}
      stoppingStatus="Stopping after the current entry is checked..."
      progressLabel={hasStarted ? 'Calendar import progress' : 'Calendar review progress'}
      discardPrompt={run.hasUnconfirmed ? DISCARD_PROMPT : undefined}
      onClose={onClose}
      actions={
        <button
          type="button"
          className="primary"
          aria-busy={busy && hasStarted}
          disabled={busy || !form.values.calendarId || selectedCount === 0}
          onClick={start}
        >
          {busy && hasStarted
            ? 'Importing...'
            : `Import ${selectedCount || ''} ${selectedCount === 1 ? 'entry' : 'entries'}`}
        </button>
      }
    >
      <div className="form">
        <p>Review an ICS calendar or JSON backup before adding events and tasks. Up to 5,000 entries and 16 MiB.</p>
        <fieldset className="form" disabled={busy || hasStarted}>
          <Field label="Calendar">
            <DestinationSelect calendars={calendars} {...form.text('calendarId')} />
          </Field>
          <div className="calendar-import-file">
            <FileButton label="Calendar file to import" accept={ACCEPTED_TYPES} onFiles={review}>
              Choose file
            </FileButton>
            <strong>{fileName}</strong>
          </div>
          <CheckField label="Keep display reminders from the file" {...form.checkbox('reminders')} />
        </fieldset>
        <p className="note">
          Import never sends invitations or replies. Email alarms and calendar default reminders stay off.{' '}
          {form.values.reminders
            ? 'Explicit display reminders will be kept.'
            : 'Imported entries will have no reminders.'}
        </p>
        <ReplacementNote count={rows.filter((row) => isSelected(row) && row.existing).length} />
      </div>
      {rows.length > 0 && (
        // A new key returns to the first page, which shows why the import has stopped.
        <ImportList key={String(run.hasUnconfirmed)} rows={rows} zone={zone} disabled={busy} onChange={run.setRows} />
      )}
    </RunDialog>
  )
}

/**
 * Passed to the dialog only while the run has unconfirmed entries. The constants can stand below
 * the component because it reads them when it renders, after the whole module has been evaluated.
 */
const DISCARD_PROMPT = {
  label: 'Unconfirmed entries',
  question:
    'Some entries could not be confirmed. Keep the original file and review your calendar before starting another import.',
  keep: 'Keep reviewing',
  leave: 'Close and review calendar',
}
/**
 * Lists extensions as well as media types, because a system may not know the type of a calendar
 * file. This only guides the file picker: reviewImportFile decides between JSON and ICS by the
 * file name alone.
 */
const ACCEPTED_TYPES = '.ics,.json,text/calendar,application/json,application/jscalendar+json'

/**
 * Takes its props from what the form's text method returns for a calendarId field, so the select
 * stays in step with useForm without repeating its types.
 */
interface DestinationSelectProps extends ReturnType<ReturnType<typeof useForm<{ calendarId: string }>>['text']> {
  calendars: CalendarItem[]
}

/**
 * Offers only calendars that can be written to. If there are none, a single option says so, as the
 * list would otherwise be blank. The remaining props are the form binding and go straight to the
 * select.
 */
function DestinationSelect({ calendars, ...select }: DestinationSelectProps) {
  const writable = calendars.filter(isCalendarWritable)
  return (
    <select aria-label="Import destination calendar" {...select}>
      {writable.length === 0 && <option value="">No writable calendars</option>}
      <NamedOptions items={writable} />
    </select>
  )
}

/**
 * The count covers selected rows with an existing entry, the same condition that makes the import
 * send a replacement instead of a new entry. With three new and two existing entries selected, it
 * is 2.
 */
function ReplacementNote({ count }: { count: number }) {
  if (count === 0) return null
  return (
    <p className="note">
      {count} existing {count === 1 ? 'entry' : 'entries'} will be replaced, including their reminders. Current calendar
      memberships are kept.
    </p>
  )
}
