/*
 * Checks how ranges of days are laid out and how their pages are loaded. The range tests compare
 * plain start dates. The loading tests run `loadEventWindow` against a list of prepared pages,
 * handed out in order whatever is requested, and compare the positions requested, the merged
 * result and the error.
 */
import { expect, test } from 'vitest'
import type { EventPage, EventRange, EventSummary } from '../../../shared/calendar/calendar.ts'
import {
  agendaWindow,
  type EventWindow,
  extendAgendaWindows,
  gridWindows,
  initialAgendaWindows,
  loadEventWindow,
  monthWindows,
} from './event-windows.ts'

const starts = (windows: EventWindow[]) => windows.map(({ after }) => after.slice(0, 10))

test('ranges adjoin, and extending the agenda removes those at the other end', () => {
  let windows = initialAgendaWindows('2024-05-17')
  expect(starts(windows)).toEqual(['2024-04-16', '2024-05-17', '2024-06-17'])
  // Three ranges and eleven more make 14, one above the limit, so the first is dropped. The
  // remaining 13 span 13 × 31 = 403 days from 17 May 2024.
  for (let times = 0; times < 11; times++) windows = extendAgendaWindows(windows, 1)
  expect([windows.length, windows[0]!.after, windows.at(-1)!.before]).toEqual([
    13,
    '2024-05-17T00:00:00',
    '2025-06-24T00:00:00',
  ])
  expect(starts(extendAgendaWindows(windows, -1))[0]).toBe('2024-04-16')
  expect(starts(monthWindows('2024-04-28'))).toEqual(['2024-04-07', '2024-05-19'])
  expect(starts(gridWindows('2024-05-17', 'three-day'))).toEqual(['2024-05-17', '2024-05-14', '2024-05-20'])
})

/**
 * With 60 scanned entries per page, two pages exceed the batch size of 100. The last id serves as
 * `queryState`, so two pages that end with the same id count as repeated.
 */
const page = (ids: string[], nextPosition: number | null, overrides: Partial<EventPage> = {}): EventPage => ({
  items: ids.map((id) => ({ id }) as EventSummary),
  tasks: [],
  scanned: 60,
  queryState: ids.at(-1) ?? '',
  total: null,
  nextPosition,
  ...overrides,
})

async function load(windows: EventWindow[], pages: EventPage[]) {
  const requests: EventRange[] = []
  const list = async (_: string, range: EventRange) => {
    requests.push(range)
    return pages.shift()!
  }
  let result = windows
  const finished = loadEventWindow({ list }, 'a', windows, {}, new AbortController().signal, (next) => {
    result = next
  })
  const error = await finished.then(
    () => '',
    ({ message }: Error) => message,
  )
  return { requests: requests.map(({ position, queryState }) => [position, queryState]), error, result }
}

test('loads a large range in batches and continues after the last page', async () => {
  const windows = initialAgendaWindows('2024-05-17').slice(0, 2)
  const { requests, result } = await load(windows, [page(['1', '2'], 10), page(['2', '3'], 20), page([], null)])
  // After 60 + 60 entries the first range pauses at position 20, and the second starts without a
  // position. Loading the result again continues only the first, since the second is complete.
  expect(requests).toEqual([
    [undefined, undefined],
    [10, '2'],
    [undefined, undefined],
  ])
  expect(result.map((window) => window.page?.items.map(({ id }) => id))).toEqual([['1', '2', '3'], []])
  expect((await load(result, [page(['4'], null)])).requests).toEqual([[20, '3']])
})

// The first case fails at the second page, whose `queryState` is again '1'. The second fails at
// once: a page that scans nothing but announces more would never use up the batch.
test.each([
  ['repeats a page', [page(['1'], 10), page(['1'], 10)], 'The server repeated an event page. Refresh this view.'],
  ['returns an empty page', [page([], 10, { scanned: 0 })], 'The server repeated an event page. Refresh this view.'],
])('stops if the server %s', async (_, pages, message) => {
  const { error } = await load([agendaWindow('2024-05-17')], pages)
  expect(error).toBe(message)
})
