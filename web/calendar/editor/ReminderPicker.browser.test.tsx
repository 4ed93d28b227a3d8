/*
 * Checks the sentence that tells when the app itself shows reminders, once for the user's own
 * account and once for an account shared by someone else.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { NotificationsContext } from '../../ui/notifications-entry.ts'
import { ReminderPicker } from './ReminderPicker.tsx'

test.each([
  ['own', 'Tavro itself shows them only while it is open.'],
  ['shared', 'Tavro itself shows them only if you turn on notifications for this calendar.'],
])('says when Tavro shows the reminders of a calendar of the %s account on Stalwart', async (account, text) => {
  // The account "shared" is neither the primary one nor a group account, which sets it apart from
  // "own". The cast allows a source with only these properties.
  const source = {
    legacyCalendarAlerts: true,
    primaryAccountId: 'own',
    groupAccounts: [] as string[],
  } as CalendarSource
  // The picker shows the sentence only if showsReminders returns exactly false.
  const entry = { open() {}, sharingPending: false, showsReminders: () => false }
  const page = await render(
    <NotificationsContext value={entry}>
      <ReminderPicker source={source} account={account} value={{ mode: 'none' }} onChange={() => {}} />
    </NotificationsContext>,
  )
  await expect.element(page.getByText(text)).toBeVisible()
})
