/*
 * Checks that a reopened calendar follows the device to a new time zone, but keeps a zone that the
 * user selected.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import type { CalendarSource } from '../api/calendar-source.ts'
import { testWorkspace } from '../workspace/test-workspace.ts'
import { Calendar } from './calendar-store.ts'

test('shows the new time zone of the device if another mailbox was open during the journey', () => {
  onTestFinished(() => void vi.unstubAllEnvs())
  const accounts = [{ id: 'a', name: 'Personal', readOnly: false }]
  const source: Partial<CalendarSource> = { accounts, primaryAccountId: 'a', calendars: async () => [] }
  const workspace = testWorkspace({ calendar: source as CalendarSource })
  // Each calendar is started in the same workspace, so it continues with the selection that the
  // previous one saved.
  const openIn = (zone: string) => {
    vi.stubEnv('TZ', zone)
    const calendar = new Calendar(workspace)
    onTestFinished(calendar.start())
    return calendar
  }
  openIn('Europe/Warsaw')
  const calendar = openIn('Europe/Lisbon')
  // The saved zone equalled the old device zone, so it moves along.
  expect(calendar.state.selection.zone).toBe('Europe/Lisbon')
  calendar.select({ zone: 'Asia/Tokyo' })
  // Tokyo differed from the device zone, so it counts as the user's choice and stays.
  expect(openIn('Europe/Warsaw').state.selection.zone).toBe('Asia/Tokyo')
})
