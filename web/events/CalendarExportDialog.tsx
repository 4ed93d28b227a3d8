/*
 * Shows a dialog that requests a calendar, or one event, as text from the calendar source and
 * saves it as a file. The form values select what is exported and in which format. `download`
 * turns them into options and runs the request as a task, which supplies the busy state, the error
 * and the signal for cancelling. An error takes the place of the status line, which otherwise
 * shows the progress or the number of exported entries.
 */
import { useId, useState } from 'react'
import type { CalendarItem, EventSummary } from '../../shared/calendar/calendar.ts'
import type { CalendarExportOptions } from '../../shared/calendar/calendar-files.ts'
import type { CalendarSource } from '../api/calendar-source.ts'
import { downloadBlob } from '../lib/start-download.ts'
import { Alert } from '../ui/Alert.tsx'
import { Dialog } from '../ui/Dialog.tsx'
import { Field } from '../ui/Field.tsx'
import { Form } from '../ui/Form.tsx'
import { NamedOptions } from '../ui/NamedOptions.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { useForm } from '../ui/use-form.ts'
import { useTask } from '../ui/use-task.ts'

interface CalendarExportDialogProps {
  source: CalendarSource
  account: string
  /**
   * May include calendars that the user can't read. The dialog leaves them out of its list.
   */
  calendars: CalendarItem[]
  /** The calendar that is selected first. */
  calendarId?: string
  /** An event or task to export instead of a calendar. */
  event?: Pick<EventSummary, 'id' | 'uid' | 'recurrenceId' | 'title'>
  onClose(): void
}

interface ExportForm {
  /**
   * Not used if an event is exported, just as `scope` is not used for a whole calendar.
   */
  calendarId: string
  format: 'ics' | 'json'
  scope: 'series' | 'occurrence'
}

/**
 * Keyed by the values of `format`, so a new format needs a hint here too.
 */
const FORMAT_HINTS = {
  ics: 'For other calendar apps. Includes repeat rules, exceptions, participants and explicit reminders. Some app-specific fields and settings may not transfer.',
  json: 'Keeps complete event and task data, including extra fields, settings and embedded attachments.',
}

/** Downloads a calendar or a single entry as a file. Closing the dialog cancels the download. */
export function CalendarExportDialog(props: CalendarExportDialogProps) {
  const { source, account, calendars, calendarId = '', event, onClose } = props
  const readable = calendars.filter(({ myRights }) => myRights.mayReadItems)
  // The requested calendar may be missing or unreadable. The first readable one is selected then,
  // so that the form doesn't start with a value that its list lacks.
  const first = readable.find(({ id }) => id === calendarId) ?? readable[0]
  // Without a readable calendar the id is empty, which disables the download button unless there
  // is an event. The scope starts as the whole series, and the choice is shown only for an event
  // with a `recurrenceId`.
  const form = useForm<ExportForm>({ calendarId: first?.id ?? '', format: 'ics', scope: 'series' })
  const { busy, error, run, cancel } = useTask()
  const [status, setStatus] = useState('')
  // The submit button is in the footer of the dialog, outside the form element. The id connects
  // the two, so the button and the Enter key both end up in `download`.
  const formId = useId()
  const { format, scope } = form.values

  const download = () => {
    // Clears the result of an earlier download. Otherwise "Download ready" would show again after
    // this one is cancelled.
    setStatus('')
    return run(async (signal) => {
      // With an event, its uid and `recurrenceId` are sent along with the id, and `scope` decides
      // between the series and the one occurrence. Without an event, the calendar id is all that
      // limits the export.
      const options: CalendarExportOptions = event
        ? { format, id: event.id, uid: event.uid, recurrenceId: event.recurrenceId, scope }
        : { format, calendarId: form.values.calendarId }
      const { text, type, filename, count } = await source.export(account, options, signal)
      // The response may arrive just as the user cancels. This check keeps a cancelled export from
      // still saving a file.
      signal.throwIfAborted()
      downloadBlob(filename, new Blob([text], { type }))
      // Set after the download has been started, so a failure before that shows the error and no
      // success message. A count of 1 gives "1 entry", 0 and others "entries".
      setStatus(`Download ready: ${count} ${count === 1 ? 'entry' : 'entries'}.`)
    }, 'The calendar file could not be prepared.')
  }
  return (
    <Dialog
      area="TAKE YOUR CALENDAR WITH YOU"
      title={event ? 'Download event' : 'Export calendar'}
      closeLabel="Close calendar export"
      onClose={onClose}
      footer={
        <>
          {busy ? (
            <button type="button" onClick={cancel}>
              Cancel download
            </button>
          ) : (
            <button type="button" onClick={onClose}>
              Done
            </button>
          )}
          <button
            type="submit"
            form={formId}
            className="primary"
            aria-busy={busy}
            disabled={busy || !(event || form.values.calendarId)}
          >
            {busy ? 'Preparing...' : 'Download file'}
          </button>
        </>
      }
    >
      <Form id={formId} onSubmit={download}>
        <fieldset className="form" disabled={busy}>
          {event ? (
            <strong dir="auto">{event.title}</strong>
          ) : (
            <Field label="Calendar">
              <select aria-label="Calendar to export" {...form.text('calendarId')}>
                {readable.length === 0 && <option value="">No readable calendars</option>}
                <NamedOptions items={readable} />
              </select>
            </Field>
          )}
          {event?.recurrenceId && (
            <Field label="Include">
              <select aria-label="Calendar export scope" {...form.text('scope')}>
                <option value="series">Whole series, including exceptions</option>
                <option value="occurrence">Only this occurrence</option>
              </select>
            </Field>
          )}
          {!event && (
            <p className="note">
              Includes events and tasks across all dates in this calendar. The current search and date filters do not
              limit the download.
            </p>
          )}
          <Field label="File format">
            <select aria-label="Calendar export format" {...form.text('format')}>
              <option value="ics">Calendar file (.ics)</option>
              <option value="json">Full backup (.json)</option>
            </select>
          </Field>
          <p className="note">{FORMAT_HINTS[format]}</p>
          <p className="note">
            Downloads do not change your calendar or send invitations. Up to 5,000 entries and 16 MiB per file.
          </p>
        </fieldset>
      </Form>
      {error ? (
        <Alert>{error}</Alert>
      ) : (
        <StatusLine busy={busy}>{busy ? 'Preparing your calendar file...' : status}</StatusLine>
      )}
    </Dialog>
  )
}
