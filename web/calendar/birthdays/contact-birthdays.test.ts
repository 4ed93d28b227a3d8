import { expect, test, vi } from 'vitest'
import type { BirthdayPage } from '../../../shared/contacts/birthdays.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { testWorkspace } from '../../workspace/test-workspace.ts'
import { BIRTHDAYS_CALENDAR_ID, emptyPage } from '../added-calendars.ts'
import { Calendar } from '../calendar-store.ts'

const PAGE = 100
const YEAR = { after: '2027-01-01T00:00:00', before: '2028-01-01T00:00:00' }

/** A calendar beside this many contacts, who are all born on a day of January. */
function start(total: number) {
  const server = { state: '1', asked: 0, stuck: false }
  const birthdays = async (_: string, { position = 0 }): Promise<BirthdayPage> => {
    server.asked++
    const end = Math.min(position + PAGE, total)
    const items = Array.from({ length: end - position }, (_, index) => {
      const contactId = `${position + index}`
      const day = 1 + (index % 31)
      return { contactId, uid: contactId, name: `Ann ${contactId}`, dateId: 'd', year: 2000, month: 1, day }
    })
    const nextPosition = server.stuck ? position : end < total ? end : null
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
  const found = vi.fn(async (wanted = {}) => (await calendar.source!.list('a', { ...YEAR, ...wanted })).items)
  const settled = () => vi.waitFor(() => expect(calendar.birthdays.list.state.busy).toBe(false))
  return { calendar, server, found, settled }
}

test('birthdays are a calendar of their own, which grows without another source', async () => {
  const { calendar, server, found, settled } = start(2750)
  const { source } = calendar
  expect(await found()).toEqual([])
  calendar.birthdays.show({ enabled: true })
  await settled()
  await vi.waitFor(() => expect(calendar.state.calendars).toMatchObject([{ id: BIRTHDAYS_CALENDAR_ID }]))
  expect(await found()).toHaveLength(2500)
  expect(await found({ calendarId: 'work' })).toEqual([])
  expect(await found({ calendarId: BIRTHDAYS_CALENDAR_ID, query: ' ann 2499 ' })).toMatchObject([
    { title: "Ann 2499's birthday", birthday: { age: 27 } },
  ])
  calendar.birthdays.list.more()
  await settled()
  expect([(await found()).length, calendar.source === source]).toEqual([2750, true])

  // Contacts that nobody changed are not read again.
  const { asked } = server
  const { refreshes } = calendar.state
  calendar.refresh()
  await settled()
  expect([server.asked, calendar.state.refreshes]).toEqual([asked + 1, refreshes + 1])
  server.state = '2'
  calendar.refresh()
  await settled()
  expect([server.asked, (await found()).length]).toEqual([asked + 29, 2750])
  server.state = '3'
  server.stuck = true
  calendar.refresh()
  await settled()
  expect(calendar.birthdays.list.state.error).toBe('The server repeated a contact page. Refresh the calendar.')
  expect(await found()).toHaveLength(2750)
})
