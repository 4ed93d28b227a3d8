import { expect, test, vi } from 'vitest'
import type { EventPage, EventRange, EventSummary } from '../../../shared/calendar/calendar.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import type { LiveSource } from '../../api/source.ts'
import { testWorkspace } from '../../workspace/test-workspace.ts'
import { Calendar } from '../calendar-store.ts'
import { agendaWindow } from './event-windows.ts'
import { LoadedEvents } from './loaded-events.ts'

const PAGE = 50

/** A calendar with so many events, fifty on a page. */
function start({ total, portions }: { total: number; portions?: number }) {
  const server = { total, failing: false }
  const list = async (_: string, { position = 0 }: EventRange): Promise<EventPage> => {
    if (server.failing) throw new Error('The line is cut.')
    const end = Math.min(position + PAGE, server.total)
    const items = Array.from({ length: end - position }, (_, index) => ({ id: `${position + index}` }) as EventSummary)
    const nextPosition = end < server.total ? end : null
    return { items, tasks: [], scanned: items.length, queryState: `${end}`, total: null, nextPosition }
  }
  const source: Partial<CalendarSource> = {
    accounts: [{ id: 'a', name: 'Personal', readOnly: false }],
    primaryAccountId: 'a',
    calendars: async () => [],
    list,
  }
  const calendar = new Calendar(testWorkspace({ calendar: source as CalendarSource }))
  calendar.start()
  const events = new LoadedEvents(calendar, [agendaWindow('2024-05-06')], 'Events could not load.', portions)
  events.start()
  const count = () => events.state.windows[0]!.page?.items.length ?? 0
  const settled = () => vi.waitFor(() => expect(events.state.loading).toBe(false))
  /** The same mailbox, whose calendar account is another one. */
  const changeSession = (id: string) => {
    const { account } = calendar.workspace
    const accounts = [{ id, name: 'Personal', readOnly: false }]
    const again = { ...source, accounts, primaryAccountId: id } as CalendarSource
    account.connect({ ...account.state.source, calendar: again } as LiveSource)
  }
  return { calendar, events, server, count, settled, changeSession }
}

test('a refresh shows the old events until the new reach as far, and when it fails', async () => {
  const { calendar, events, server, count, settled } = start({ total: 300 })
  await settled()
  expect(count()).toBe(100)
  events.more()
  await settled()
  expect(count()).toBe(200)

  const seen = new Set<number>()
  events.subscribe(() => seen.add(count()))
  calendar.refresh()
  await settled()
  server.failing = true
  calendar.refresh()
  await settled()
  expect([[...seen], events.state.error]).toEqual([[200], 'The line is cut.'])
})

test.each([
  ['before', true],
  ['after', false],
])('a refresh that comes %s a step to other days reads also those that are known', async (_, isFirst) => {
  const { calendar, events, server, count, settled } = start({ total: 20 })
  await settled()
  server.total = 30
  if (isFirst) calendar.refresh()
  events.follow([agendaWindow('2024-05-06'), agendaWindow('2024-06-06')])
  if (!isFirst) calendar.refresh()
  await settled()
  expect([events.state.windows.length, count()]).toEqual([2, 30])
})

test('another session reads what the one before could not, in an account that it reaches', async () => {
  const { calendar, events, server, count, settled, changeSession } = start({ total: 20 })
  server.failing = true
  calendar.refresh()
  await settled()
  expect(events.state.error).toBe('The line is cut.')
  server.failing = false
  changeSession('b')
  await settled()
  expect([calendar.state.place.accountId, events.state.error, count()]).toEqual(['b', '', 20])
})

test('a view whose days must be whole reads on, but not for ever', async () => {
  const week = start({ total: 250, portions: 5 })
  const flood = start({ total: 2000, portions: 5 })
  await Promise.all([week.settled(), flood.settled()])
  expect([week.count(), week.events.complete, flood.count()]).toEqual([250, true, 500])
})
