/*
 * Turns the dialog state of the calendar store into one mounted dialog. `CalendarDialogs`
 * subscribes to that state and spreads it as props into `OpenDialog`, which chooses the component
 * by `kind` and adds what the dialogs share, such as the source and the account. The dialogs
 * answer through callbacks that change the store: they close, open another dialog, or close with a
 * message after saving. The step from event details to the editor is therefore just a new dialog
 * state.
 */
import { CalendarExportDialog } from '../events/CalendarExportDialog.tsx'
import { EventDialog } from '../events/EventDialog.tsx'
import { useStore } from '../lib/use-store.ts'
import { BirthdayEventDialog } from './birthdays/BirthdayEventDialog.tsx'
import { BirthdaysDialog } from './birthdays/BirthdaysDialog.tsx'
import type { CalendarDialog } from './calendar-dialog.ts'
import { EventEditor } from './editor/EventEditor.tsx'
import { EventRemindersDialog } from './editor/EventRemindersDialog.tsx'
import type { EditorProps } from './editor/editor-props.ts'
import { SubscribedEventDialog } from './feeds/SubscribedEventDialog.tsx'
import { SubscriptionsDialog } from './feeds/SubscriptionsDialog.tsx'
import { CalendarManagerDialog } from './manager/CalendarManagerDialog.tsx'
import { TaskDetailDialog } from './tasks/TaskDetailDialog.tsx'
import { TaskEditorDialog } from './tasks/TaskEditorDialog.tsx'
import { CalendarImportDialog } from './transfer/CalendarImportDialog.tsx'
import { useCalendar } from './use-calendar.ts'
import { isBirthdayEvent, isSubscribedEvent, isVirtualCalendarId } from './virtual-calendars.ts'

/** Renders the open dialog. */
export function CalendarDialogs() {
  const dialog = useStore(useCalendar(), (state) => state.dialog)
  return dialog && <OpenDialog {...dialog} />
}

function OpenDialog(dialog: CalendarDialog) {
  const calendar = useCalendar()
  const { accountId: account, zone, date, calendarId } = useStore(calendar, ({ selection }) => selection)
  const calendars = useStore(calendar, (state) => state.calendars)
  const { source } = calendar
  // Every dialog below works on the source. Without one nothing is rendered, even if the state
  // still holds a dialog.
  if (!source) return null
  const commonProps = { source, account, calendars, onClose: calendar.closeDialog }
  // `onSaved` is left out because each editor closes with its own message.
  const editorProps: Omit<EditorProps, 'onSaved'> & { navigationScope: string } = {
    ...commonProps,
    zone,
    navigationScope: calendar.scope,
  }
  switch (dialog.kind) {
    case 'event': {
      const { event } = dialog
      // Subscribed events and birthdays must be sorted out first. Otherwise they would fall
      // through to `EventDialog`, which is meant for the remaining events.
      if (isSubscribedEvent(event))
        return <SubscribedEventDialog event={event} zone={zone} onClose={calendar.closeDialog} />
      if (isBirthdayEvent(event)) return <BirthdayEventDialog {...event} onClose={calendar.closeDialog} />
      // A denied action is passed as an undefined callback. The reminders are opened with
      // `returnsToDetails`, so that closing them leads back to this dialog.
      return (
        <EventDialog
          key={dialogKey(account, event)}
          {...commonProps}
          zone={zone}
          navigationScope={calendar.scope}
          event={event}
          reminderTarget={dialog.reminder}
          initialAction={dialog.action}
          onEdit={calendar.canEdit(event) ? () => calendar.openDialog({ kind: 'edit-event', event }) : undefined}
          onReminders={
            calendar.canChangeReminders(event)
              ? () => calendar.openDialog({ kind: 'event-reminders', event, returnsToDetails: true })
              : undefined
          }
        />
      )
    }
    // A date in the dialog state wins over the selected date. The time change is handed to
    // `closeAfterSaving` only if the event was saved, since a deleted event has no new time.
    case 'edit-event':
      return (
        <EventEditor
          key={dialogKey(account, dialog.event)}
          {...editorProps}
          event={dialog.event}
          timeChange={dialog.timeChange}
          date={dialog.date ?? date}
          initialMinutes={dialog.minutes}
          initialDuration={dialog.duration}
          initialCalendar={calendarId}
          onSaved={(_, deleted) =>
            deleted
              ? calendar.closeAfterSaving('Event deleted.')
              : calendar.closeAfterSaving('Event saved.', dialog.timeChange)
          }
        />
      )
    // The key also holds the due and start dates. A task whose dates change gets a new dialog,
    // without state that belongs to the old dates.
    case 'task': {
      const { task } = dialog
      return (
        <TaskDetailDialog
          key={JSON.stringify([dialogKey(account, task), task.due, task.start])}
          {...editorProps}
          task={task}
          reminderTarget={dialog.reminder}
          onChanged={() => calendar.closeAfterSaving('Task status saved.')}
          onEdit={(reference) => calendar.openDialog({ kind: 'edit-task', task: reference })}
        />
      )
    }
    // Without a task, the last three parts of the key are undefined, which JSON writes as null in
    // an array: account "a" gives ["a",null,null,null]. For a task without an `occurrence` field,
    // the last part is false.
    case 'edit-task': {
      const { task } = dialog
      return (
        <TaskEditorDialog
          key={JSON.stringify([account, task?.id, task?.uid, task && 'occurrence' in task && task.occurrence])}
          {...editorProps}
          task={task}
          date={date}
          initialCalendar={calendarId}
          onSaved={(deleted) => calendar.closeAfterSaving(deleted ? 'Task deleted.' : 'Task saved.')}
        />
      )
    }
    case 'import':
      return <CalendarImportDialog {...commonProps} zone={zone} calendarId={calendarId} onChanged={calendar.refresh} />
    // The filtered list has to follow the spread props, because it replaces their `calendars`.
    // Virtual calendars are thus not offered for export.
    case 'export':
      return (
        <CalendarExportDialog
          {...commonProps}
          calendars={calendars.filter(({ id }) => !isVirtualCalendarId(id))}
          calendarId={calendarId}
        />
      )
    // If the dialog was opened from the event details, closing it opens them again. Saving closes
    // it in both cases.
    case 'event-reminders': {
      const { event, returnsToDetails } = dialog
      return (
        <EventRemindersDialog
          key={dialogKey(account, event)}
          source={source}
          account={account}
          event={event}
          onClose={returnsToDetails ? () => calendar.openEvent(event) : calendar.closeDialog}
          onSaved={() => calendar.closeAfterSaving('Reminders saved.')}
        />
      )
    }
    case 'manage-calendars':
      return (
        <CalendarManagerDialog
          source={source}
          account={account}
          onClose={calendar.closeDialog}
          onChanged={calendar.handleCalendarChange}
        />
      )
    // A source may have no feeds, and then nothing is rendered. The account as key gives another
    // account a new dialog.
    case 'subscriptions':
      return source.feeds ? (
        <SubscriptionsDialog
          key={account}
          api={source.feeds}
          account={account}
          onClose={calendar.closeDialog}
          onChanged={calendar.refresh}
        />
      ) : null
    // The dialog starts with the year of the selected date, so "2027-03-05" gives 2027. Nothing is
    // rendered while there are no contacts.
    case 'birthdays': {
      const { contacts } = calendar.birthdays
      return contacts ? (
        <BirthdaysDialog contacts={contacts} initialYear={Number(date.slice(0, 4))} onClose={calendar.closeDialog} />
      ) : null
    }
    default:
      return null
  }
}

/** Each event gets its own key, so that no state of one dialog is reused for another event. */
function dialogKey(account: string, item?: { id: string; uid: string; recurrenceId?: string | null }): string {
  // The recurrence ID tells occurrences with the same UID apart. JSON keeps the parts separate
  // whatever characters they contain, and writes missing ones as null: event "e1" with UID "u1" in
  // account "a" gives ["a","e1","u1",null].
  return JSON.stringify([account, item?.id, item?.uid, item?.recurrenceId])
}
