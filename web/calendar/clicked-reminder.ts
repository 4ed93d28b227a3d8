/*
 * Opens the event or task behind a clicked reminder. An effect waits until a reminder is pending
 * and no dialog is open, then starts a request that loads the item. The request ends either in a
 * function that shows the item or in a message in `reminderError`.
 */
import type { CalendarSource } from '../api/calendar-source.ts'
import { fetchCalendarAlertDetail } from '../api/reminder-detail.ts'
import type { ClickedReminder } from '../api/reminder-notices.ts'
import { errorMessage } from '../lib/error-message.ts'
import type { Calendar } from './calendar-store.ts'

/** Shows the event or task of a clicked reminder as soon as no dialog is open. */
export function openClickedReminder(calendar: Calendar): void {
  calendar.effect(
    () => {
      const { pendingReminder, dialog } = calendar.state
      // The callback ignores the connection version. It is listed so that a changed connection
      // also counts as a change.
      return [pendingReminder, calendar.source?.connectionVersion, dialog === null]
    },
    (reminder, _, isFree) => (reminder && isFree ? open(calendar, reminder) : undefined),
  )
}

function open(calendar: Calendar, reminder: ClickedReminder): (() => void) | undefined {
  const { source } = calendar
  if (!source) return undefined
  // Clears the message of an earlier failed attempt before the new one starts.
  calendar.set({ reminderError: '' })
  return calendar.request(
    (signal) => load(calendar, source, reminder, signal),
    (show) => show(),
    (error) => calendar.set({ reminderError: errorMessage(error, 'The reminder could not open.') }),
  )
}

/** Returns a function that shows the event or task. */
async function load(
  calendar: Calendar,
  source: CalendarSource,
  reminder: ClickedReminder,
  signal: AbortSignal,
): Promise<() => void> {
  const { accountId } = reminder
  const { zone } = calendar.state.selection
  const { accounts, connectionId, connectionVersion } = source
  // Checked before the fetch, so a reminder for a removed account fails without a request.
  if (!accounts.some(({ id }) => id === accountId)) throw new Error('This calendar account is no longer available.')
  const detail = await fetchCalendarAlertDetail(reminder, 'open', signal, connectionId, connectionVersion, zone)
  if (!detail.item) throw new Error('This reminder no longer points to an available event.')
  // The reminder is dismissed only when the caller runs this function, so a failed load does not
  // dismiss it.
  return () =>
    calendar.batch(() => {
      calendar.dismissReminder()
      if (detail.kind === 'task')
        calendar.showItem(accountId, 'tasks', detail.item, { kind: 'task', task: detail.item, reminder })
      else calendar.showItem(accountId, 'today', detail.item, { kind: 'event', event: detail.item, reminder })
    })
}
