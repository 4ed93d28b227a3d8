/*
 * Runs the reminder watcher against a fake event stream and a mocked clock, and counts what it
 * broadcasts to the page. Notifications are off, so broadcasts are the only visible result.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { onReminderBroadcast } from '../../api/reminder-notices.ts'
import { readNotificationPrefs } from './preferences.ts'
import { watchCalendarReminders } from './watch-calendar-reminders.ts'

afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

test('shows a reminder that is sent again after an interruption only once, unless it is due at another time', async () => {
  const stream = Object.assign(new EventTarget(), { close: () => {} })
  // A regular function, since an arrow function can't be called with `new`. The returned object
  // replaces the new instance.
  const openStream = vi.fn(function open() {
    return stream
  })
  vi.stubGlobal('EventSource', openStream)
  const item = { title: 'Flight', location: '' }
  vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json({ kind: 'event', item }))
  const shown: unknown[] = []
  const unsubscribe = onReminderBroadcast((broadcast) => shown.push(broadcast))
  const controller = new AbortController()
  const watching = watchCalendarReminders({
    scope: 'ada',
    accounts: ['a'],
    connection: { connectionId: 'default', connectionVersion: 'v' },
    prefs: () => ({ ...readNotificationPrefs('ada'), sound: false }),
    show: false,
    signal: controller.signal,
    report: () => {},
  })
  await vi.waitFor(() => expect(openStream).toHaveBeenCalled())
  const now = Date.now()
  const clock = vi.spyOn(Date, 'now')
  // Each call moves the clock, so that the later reminders fall outside the duplicate window of
  // two minutes.
  const send = (minutes: number, time: number) => {
    clock.mockReturnValue(now + minutes * 60_000)
    const notice = { accountId: 'a', id: 'e', uid: 'flight', recurrenceId: null, alertId: '1', time }
    stream.dispatchEvent(new MessageEvent('calendarAlert', { data: JSON.stringify(notice) }))
  }
  send(0, now)
  await vi.waitFor(() => expect(shown).toHaveLength(1))
  // Dropped because its due time is already known. The next one is due a millisecond later and
  // counts as new.
  send(10, now)
  send(20, now + 1)
  await vi.waitFor(() => expect(shown).toHaveLength(2))
  controller.abort()
  // Waits for the queue, so a late third broadcast would be noticed below.
  await watching
  unsubscribe()
  expect(shown).toHaveLength(2)
})
