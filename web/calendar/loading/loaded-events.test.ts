/*
 * Tests `LoadedEvents` together with a real `Calendar`, on top of a simulated server whose size
 * and failures can change during a test. `start` connects these parts, starts the calendar before
 * the events, and returns handles to both. A test typically waits for the first load, changes the
 * server, triggers another load, and then compares the number of events and the error.
 */
import { expect, test, vi } from 'vitest'
import type { EventPage, EventRange, EventSummary } from '../../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import type { LiveSource } from '../../api/source.ts'
import { testWorkspace } from '../../workspace/test-workspace.ts'
import { Calendar } from '../calendar-store.ts'
import { agendaWindow } from './event-windows.ts'
import { LoadedEvents } from './loaded-events.ts'

const PAGE = 50

/** A calendar with `total` events, 50 per page. */
function start({ total, maxBatches }: { total: number; maxBatches?: number }) {
  // Read anew by every request, so a test can change it between two loads.
  const server = { total, isFailing: false }
  // The account and the dates are ignored, so each window receives the same ids.
  const list = async (_: string, { position = 0 }: EventRange): Promise<EventPage> => {
    if (server.isFailing) throw new Error('The connection was lost.')
    const end = Math.min(position + PAGE, server.total)
    const items = Array.from({ length: end - position }, (_, index) => ({ id: `${position + index}` }) as EventSummary)
    const nextPosition = end < server.total ? end : null
    // `queryState` is the end of the page, '50' and then '100', so successive pages don't look
    // like repeated ones.
    return { items, tasks: [], scanned: items.length, queryState: `${end}`, total: null, nextPosition }
  }
  const source: Partial<CalendarSource> = {
    accounts: [{ id: 'a', name: 'Personal', readOnly: false }],
    primaryAccountId: 'a',
    calendars: async () => {
      if (server.isFailing) throw new Error('The connection was lost.')
      return []
    },
    list,
  }
  const listeners = new Set<() => void>()
  // Stands in for the event of returning to the page: it collects the callbacks, and
  // `returnToPage` runs them.
  const onReturn = (run: () => void) => {
    listeners.add(run)
    return () => void listeners.delete(run)
  }
  const returnToPage = () => {
    for (const run of listeners) run()
  }
  const calendar = new Calendar(testWorkspace({ calendar: source as CalendarSource }, undefined, { onReturn }))
  calendar.start()
  const events = new LoadedEvents(calendar, [agendaWindow('2024-05-06')], 'Events could not load.', maxBatches)
  events.start()
  // Counts the first window only, also when a test shows several.
  const count = () => events.state.windows[0]!.page?.items.length ?? 0
  // This passes at once if nothing is loading, so the load to wait for must have begun before.
  const waitUntilLoaded = () => vi.waitFor(() => expect(events.state.loading).toBe(false))
  /** The same mailbox with another calendar account. */
  const changeSession = (id: string) => {
    const { account } = calendar.workspace
    const accounts = [{ id, name: 'Personal', readOnly: false }]
    // The copy shares `list` and thus the same `server`. Only the accounts differ.
    const again = { ...source, accounts, primaryAccountId: id } as CalendarSource
    account.connect({ ...account.state.source, calendar: again } as LiveSource)
  }
  return { calendar, events, server, count, waitUntilLoaded, changeSession, returnToPage }
}

test('keeps the old events until a refresh has loaded as many, and if it fails', async () => {
  const { calendar, events, server, count, waitUntilLoaded } = start({ total: 300 })
  await waitUntilLoaded()
  // Two pages of 50 fill one batch of 100. Asking for more adds another.
  expect(count()).toBe(100)
  events.loadMore()
  await waitUntilLoaded()
  expect(count()).toBe(200)

  // Collects every count that subscribers see during both refreshes. If the new pages were shown
  // as they arrive, 50 or 100 would be in the set next to 200.
  const counts = new Set<number>()
  events.subscribe(() => counts.add(count()))
  calendar.refresh()
  await waitUntilLoaded()
  server.isFailing = true
  calendar.refresh()
  await waitUntilLoaded()
  expect([[...counts], events.state.error]).toEqual([[200], 'The connection was lost.'])
})

test.each([
  ['before', true],
  ['after', false],
])('a refresh %s going to other days also reloads the days that stay visible', async (_, isFirst) => {
  const { calendar, events, server, count, waitUntilLoaded } = start({ total: 20 })
  await waitUntilLoaded()
  server.total = 30
  if (isFirst) calendar.refresh()
  events.showWhenLoaded([agendaWindow('2024-05-06'), agendaWindow('2024-06-06')])
  if (!isFirst) calendar.refresh()
  await waitUntilLoaded()
  // In both orders the first window, loaded with 20 events before, must end up with the 30 that
  // the server has now.
  expect([events.state.windows.length, count()]).toEqual([2, 30])
})

test('opening the calendar again shows what others have changed, and no error without a connection', async () => {
  const { calendar, events, server, count, waitUntilLoaded, returnToPage } = start({ total: 20 })
  const { navigation } = calendar.workspace
  await waitUntilLoaded()
  server.total = 30
  navigation.show('calendar')
  // Waits for the count itself, because `loading` is already false after the first load and might
  // not show that another one is due.
  await vi.waitFor(() => expect(count()).toBe(30))

  server.isFailing = true
  returnToPage()
  navigation.show('mail')
  navigation.show('calendar')
  // Nothing is expected to change here, so there is no state to wait for. The pause gives an
  // unwanted error time to appear.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect([count(), events.state.error, calendar.state.calendarsError]).toEqual([30, '', ''])
})

test('a new session loads what failed before, from an account that it can access', async () => {
  const { calendar, events, server, count, waitUntilLoaded, changeSession } = start({ total: 20 })
  server.isFailing = true
  calendar.refresh()
  await waitUntilLoaded()
  expect(events.state.error).toBe('The connection was lost.')
  // The server has to work again before the session changes, because the new session is what
  // triggers the load.
  server.isFailing = false
  changeSession('b')
  await waitUntilLoaded()
  // The new session offers only account 'b', so the selection has to move there, and the old error
  // has to go.
  expect([calendar.state.selection.accountId, events.state.error, count()]).toEqual(['b', '', 20])
})

test('only selecting the same account again reloads the events, since another one has a new view', () => {
  const { calendar } = start({ total: 20 })
  // `map` runs in order: the first call switches to 'b' and leaves the count at 0, the second
  // selects it again and raises it to 1.
  const reloadCounts = ['b', 'b'].map((id) => {
    calendar.selectAccount(id)
    return calendar.state.reloadCount
  })
  expect(reloadCounts).toEqual([0, 1])
})

test('a view with several batches loads them automatically, up to its limit', async () => {
  const busyWeek = start({ total: 250, maxBatches: 5 })
  const overfullWeek = start({ total: 2000, maxBatches: 5 })
  await Promise.all([busyWeek.waitUntilLoaded(), overfullWeek.waitUntilLoaded()])
  // Five batches of 100 allow 500 events. The busy week is complete after 250, in its third batch,
  // while the overfull one stops at 500 of 2000.
  expect([busyWeek.count(), busyWeek.events.isComplete, overfullWeek.count()]).toEqual([250, true, 500])
})
