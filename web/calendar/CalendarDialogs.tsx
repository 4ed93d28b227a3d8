import { CalendarExportDialog } from '../events/CalendarExportDialog.tsx'
import { EventDialog } from '../events/EventDialog.tsx'
import { useStore } from '../lib/use-store.ts'
import { isAddedCalendarId, isBirthdayEvent, isSubscribedEvent } from './added-calendars.ts'
import { BirthdayEventDialog } from './birthdays/BirthdayEventDialog.tsx'
import { BirthdaysDialog } from './birthdays/BirthdaysDialog.tsx'
import type { CalendarDialog } from './calendar-dialog.ts'
import { EventEditor } from './editor/EventEditor.tsx'
import { EventRemindersDialog } from './editor/EventRemindersDialog.tsx'
import { SubscribedEventDialog } from './feeds/SubscribedEventDialog.tsx'
import { SubscriptionsDialog } from './feeds/SubscriptionsDialog.tsx'
import { CalendarManagerDialog } from './manager/CalendarManagerDialog.tsx'
import { TaskDetailDialog } from './tasks/TaskDetailDialog.tsx'
import { TaskEditorDialog } from './tasks/TaskEditorDialog.tsx'
import { CalendarImportDialog } from './transfer/CalendarImportDialog.tsx'
import { useCalendar } from './use-calendar.ts'

/** What lies over the calendar: one dialog at a time. */
export function CalendarDialogs() {
  const dialog = useStore(useCalendar(), (state) => state.dialog)
  return dialog && <OpenDialog {...dialog} />
}

function OpenDialog(dialog: CalendarDialog) {
  const calendar = useCalendar()
  const { accountId: account, zone, date, calendarId } = useStore(calendar, ({ place }) => place)
  const calendars = useStore(calendar, (state) => state.calendars)
  const { source } = calendar
  if (!source) return null
  const shared = { source, account, calendars, onClose: calendar.close }
  const place = { ...shared, zone, navigationScope: calendar.scope }
  switch (dialog.kind) {
    case 'event': {
      const { event } = dialog
      if (isSubscribedEvent(event)) return <SubscribedEventDialog event={event} zone={zone} onClose={calendar.close} />
      if (isBirthdayEvent(event)) return <BirthdayEventDialog {...event} onClose={calendar.close} />
      return (
        <EventDialog
          key={keyOf(account, event)}
          {...shared}
          timeZone={zone}
          navigationScope={calendar.scope}
          event={event}
          reminderTarget={dialog.reminder}
          initialAction={dialog.action}
          onEdit={calendar.mayEdit(event) ? () => calendar.openDialog({ kind: 'edit-event', event }) : undefined}
          onReminders={
            calendar.mayRemind(event)
              ? () => calendar.openDialog({ kind: 'event-reminders', event, inDetails: true })
              : undefined
          }
        />
      )
    }
    case 'edit-event':
      return (
        <EventEditor
          key={keyOf(account, dialog.event)}
          {...place}
          event={dialog.event}
          timeChange={dialog.timeChange}
          date={dialog.date ?? date}
          initialMinutes={dialog.minutes}
          initialDuration={dialog.duration}
          initialCalendar={calendarId}
          onSaved={(_, deleted) =>
            deleted ? calendar.saved('Event deleted.') : calendar.saved('Event saved.', dialog.timeChange)
          }
        />
      )
    case 'task': {
      const { task } = dialog
      return (
        <TaskDetailDialog
          key={JSON.stringify([keyOf(account, task), task.due, task.start])}
          {...place}
          task={task}
          reminderTarget={dialog.reminder}
          onChanged={() => calendar.saved('Task status saved.')}
          onEdit={(reference) => calendar.openDialog({ kind: 'edit-task', task: reference })}
        />
      )
    }
    case 'edit-task': {
      const { task } = dialog
      return (
        <TaskEditorDialog
          key={JSON.stringify([account, task?.id, task?.uid, task && 'occurrence' in task && task.occurrence])}
          {...place}
          task={task}
          date={date}
          initialCalendar={calendarId}
          onSaved={(deleted) => calendar.saved(deleted ? 'Task deleted.' : 'Task saved.')}
        />
      )
    }
    case 'import':
      return <CalendarImportDialog {...shared} zone={zone} calendarId={calendarId} onChanged={calendar.refresh} />
    case 'export':
      return (
        <CalendarExportDialog
          {...shared}
          calendars={calendars.filter(({ id }) => !isAddedCalendarId(id))}
          calendarId={calendarId}
        />
      )
    case 'event-reminders': {
      const { event, inDetails } = dialog
      return (
        <EventRemindersDialog
          key={keyOf(account, event)}
          source={source}
          account={account}
          event={event}
          onClose={inDetails ? () => calendar.open(event) : calendar.close}
          onSaved={() => calendar.saved('Reminders saved.')}
        />
      )
    }
    case 'manage-calendars':
      return (
        <CalendarManagerDialog
          source={source}
          account={account}
          onClose={calendar.close}
          onChanged={calendar.calendarChanged}
        />
      )
    case 'subscriptions':
      return source.feeds ? (
        <SubscriptionsDialog
          key={account}
          api={source.feeds}
          account={account}
          onClose={calendar.close}
          onChanged={calendar.refresh}
        />
      ) : null
    case 'birthdays': {
      const { contacts } = calendar.birthdays
      return contacts ? (
        <BirthdaysDialog contacts={contacts} initialYear={Number(date.slice(0, 4))} onClose={calendar.close} />
      ) : null
    }
    default:
      return null
  }
}

/** Nothing of one event's dialog may reach another's. */
function keyOf(account: string, item?: { id: string; uid: string; recurrenceId?: string | null }): string {
  return JSON.stringify([account, item?.id, item?.uid, item?.recurrenceId])
}
