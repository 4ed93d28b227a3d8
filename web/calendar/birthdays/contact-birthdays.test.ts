/*
 * Runs the real calendar store against a fake contacts server to test how birthdays are loaded,
 * merged into the event list and refreshed. The server counts its requests, and the test changes
 * its `state` to simulate edited contacts, or sets `isStuck` to make it repeat a page. The steps
 * build on each other, because each refresh is compared with the birthdays loaded before it.
 */
import { expect, test, vi } from 'vitest'
import type { BirthdayPage } from '../../../shared/contacts/birthdays.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { testWorkspace } from '../../workspace/test-workspace.ts'
import { Calendar } from '../calendar-store.ts'
import { BIRTHDAYS_CALENDAR_ID, emptyPage } from '../virtual-calendars.ts'

/**
 * With 100 contacts per page, a batch of 2500 takes 25 requests.
 */
const PAGE = 100
const YEAR = { after: '2027-01-01T00:00:00', before: '2028-01-01T00:00:00' }

/** A calendar, and this many contacts who were all born in January. */
function start(total: number) {
  // `state` is also returned as `queryState`, so changing it makes the loaded birthdays count as
  // outdated.
  const server = { state: '1', requestCount: 0, isStuck: false }
  const birthdays = async (_: string, { position = 0 }): Promise<BirthdayPage> => {
    server.requestCount++
    const end = Math.min(position + PAGE, total)
    const items = Array.from({ length: end - position }, (_, index) => {
      const contactId = `${position + index}`
      const day = 1 + (index % 31)
      return { contactId, uid: contactId, name: `Ann ${contactId}`, dateId: 'd', year: 2000, month: 1, day }
    })
    // A stuck server names the requested position as the next one. Otherwise null marks the last
    // page.
    const nextPosition = server.isStuck ? position : end < total ? end : null
    const { state } = server
    return { items, scanned: items.length, total, state, queryState: state, nextPosition } as BirthdayPage
  }
  const accounts = [{ id: 'a', name: 'Personal', readOnly: false }]
  const list = async () => emptyPage()
  const calendar = new Calendar(
    testWorkspace({
      calendar: { accounts, primaryAccountId: 'a', calendars: async () => [], list } as unknown as CalendarSource,
      contacts: { accounts, primaryAccountId: 'a', birthdays } as unknown as ContactsSource,
    }),
  )
  calendar.start()
  // Reads `calendar.source` at each call and covers 2027 unless `range` overrides it. The calendar
  // server itself has no events, so all results are birthdays.
  const listEvents = vi.fn(async (range = {}) => (await calendar.source!.list('a', { ...YEAR, ...range })).items)
  const waitUntilLoaded = () => vi.waitFor(() => expect(calendar.birthdays.list.state.busy).toBe(false))
  return { calendar, server, listEvents, waitUntilLoaded }
}

test('birthdays appear in a virtual calendar, and more of them without a new source', async () => {
  // 250 contacts more than one batch, so the first load stops early and `loadMore` has something
  // left to load.
  const { calendar, server, listEvents, waitUntilLoaded } = start(2750)
  const { source } = calendar
  expect(await listEvents()).toEqual([])
  calendar.birthdays.update({ enabled: true })
  await waitUntilLoaded()
  await vi.waitFor(() => expect(calendar.state.calendars).toMatchObject([{ id: BIRTHDAYS_CALENDAR_ID }]))
  expect(await listEvents()).toHaveLength(2500)
  expect(await listEvents({ calendarId: 'work' })).toEqual([])
  expect(await listEvents({ calendarId: BIRTHDAYS_CALENDAR_ID, query: ' ann 2499 ' })).toMatchObject([
    { title: "Ann 2499's birthday", birthday: { age: 27 } },
  ])
  calendar.birthdays.list.loadMore()
  await waitUntilLoaded()
  expect([(await listEvents()).length, calendar.source === source]).toEqual([2750, true])

  // Unchanged contacts aren't loaded again.
  const { requestCount } = server
  const { reloadCount } = calendar.state
  calendar.refresh()
  await waitUntilLoaded()
  // One request for the first page is enough to see that `state` is the same. `reloadCount` grows
  // by one for the refresh itself, and not again, because the list hasn't changed.
  expect([server.requestCount, calendar.state.reloadCount]).toEqual([requestCount + 1, reloadCount + 1])
  server.state = '2'
  calendar.refresh()
  await waitUntilLoaded()
  // 29 requests in total: the one above and 28 for the full reload, of which 27 pages hold 100
  // contacts and the last holds 50.
  expect([server.requestCount, (await listEvents()).length]).toEqual([requestCount + 29, 2750])
  server.state = '3'
  // The first page now has 0 as its next position, which is no progress. The reload fails, and the
  // 2750 old birthdays stay because a refresh replaces them only when it succeeds.
  server.isStuck = true
  calendar.refresh()
  await waitUntilLoaded()
  expect(calendar.birthdays.list.state.error).toBe('The server repeated a contact page. Refresh the calendar.')
  expect(await listEvents()).toHaveLength(2750)
})
