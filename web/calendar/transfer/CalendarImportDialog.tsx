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
  /** The one that is shown, if it is only one. */
  calendarId: string
  /** On whose clock events are shown. */
  zone: string
  onClose(): void
  /** Something may have been written. */
  onChanged(): void
}

/** Brings events and tasks in from a file: first they are looked at, then the chosen ones are written one by one. */
export function CalendarImportDialog(props: CalendarImportDialogProps) {
  const { source, account, calendars, calendarId, zone, onClose, onChanged } = props
  const { clock } = useWorkspace().environment
  const form = useForm({ calendarId: defaultCalendarId(calendars, calendarId) ?? '', reminders: true })
  const [fileName, setFileName] = useState('')
  const run = useReviewedRun<ImportRow>(clock, 'Preview cancelled.')
  // One file goes into one calendar, over as many runs as it takes.
  const { rows, busy, hasStarted, selectedCount } = run

  const review = ([file]: File[]) => {
    setFileName(file!.name)
    return run.review((context) => reviewImportFile(source, account, file!, context), 'The file could not be reviewed.')
  }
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
      discardPrompt={run.hasUnconfirmed ? LOSS : undefined}
      onClose={onClose}
      actions={
        <button
          type="button"
          className="primary"
          aria-busy={busy && hasStarted}
          disabled={busy || !form.values.calendarId || selectedCount === 0}
          onClick={start}
        >
          {busy && hasStarted ? 'Importing...' : `Import ${selectedCount || ''} ${selectedCount === 1 ? 'entry' : 'entries'}`}
        </button>
      }
    >
      <div className="form">
        <p>Review an ICS calendar or JSON backup before adding events and tasks. Up to 5,000 entries and 16 MiB.</p>
        <fieldset className="form" disabled={busy || hasStarted}>
          <Field label="Calendar">
            <Destinations calendars={calendars} {...form.text('calendarId')} />
          </Field>
          <div className="calendar-import-file">
            <FileButton label="Calendar file to import" accept={ACCEPTED} onFiles={review}>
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
        // On its first page stands why an import has stopped.
        <ImportList key={String(run.hasUnconfirmed)} rows={rows} zone={zone} disabled={busy} onChange={run.setRows} />
      )}
    </RunDialog>
  )
}

const LOSS = {
  label: 'Unconfirmed entries',
  question:
    'Some entries could not be confirmed. Keep the original file and review your calendar before starting another import.',
  keep: 'Keep reviewing',
  leave: 'Close and review calendar',
}
const ACCEPTED = '.ics,.json,text/calendar,application/json,application/jscalendar+json'

interface DestinationsProps extends ReturnType<ReturnType<typeof useForm<{ calendarId: string }>>['text']> {
  calendars: CalendarItem[]
}

function Destinations({ calendars, ...select }: DestinationsProps) {
  const writable = calendars.filter(isCalendarWritable)
  return (
    <select aria-label="Import destination calendar" {...select}>
      {writable.length === 0 && <option value="">No writable calendars</option>}
      <NamedOptions items={writable} />
    </select>
  )
}

function ReplacementNote({ count }: { count: number }) {
  if (count === 0) return null
  return (
    <p className="note">
      {count} existing {count === 1 ? 'entry' : 'entries'} will be replaced, including their reminders. Current calendar
      memberships are kept.
    </p>
  )
}
