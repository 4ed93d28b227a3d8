import { afterEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { PublicSession } from '../../../shared/accounts/session.ts'
import { broadcastReminder, type DueReminder } from '../../api/reminder-notices.ts'
import { ConnectionNotifier } from './connection-notifier.ts'
import { DueReminders } from './DueReminders.tsx'

afterEach(() => vi.unstubAllGlobals())

/** Signs in somebody who sees Anna's calendar. */
function notifierOf(scope: string): ConnectionNotifier {
  const session = { accounts: [], calendarAccounts: [{ id: 'anna' }], primaryCalendarAccountId: scope }
  const notifier = new ConnectionNotifier(session as unknown as PublicSession, () => {})
  notifier.set({ scope })
  return notifier
}

test('shows a reminder once if the owner of a shared calendar is signed in as well', async () => {
  const item = { title: 'Flight', start: '2032-05-04T10:00:00', due: '', timeZone: null }
  const about = { kind: 'task', item } as unknown as DueReminder['about']
  vi.stubGlobal('fetch', async () => Response.json({ ...about, active: true, canChange: true }))
  const page = await render(<DueReminders signedIn={['ben', 'anna'].map(notifierOf)} />)
  const reminder = { accountId: 'anna', id: 'e', uid: 'flight', recurrenceId: null, alertId: '1' }
  const notices = ['anna', 'ben'].map((scope) => ({ kind: 'calendar' as const, scope, ...reminder }))
  for (const notice of notices) broadcastReminder({ due: { notice, about } })
  const cards = page.getByRole('article')
  await expect.element(cards).toBeVisible()
  expect(cards.elements()).toHaveLength(1)
  await page.getByRole('button', { name: 'Close reminder: Flight' }).click()
  await expect.element(cards).not.toBeInTheDocument()
})
