/*
 * Checks how days are grouped around the end of a month, with each row written as its kind, first
 * day and last day.
 */
import { expect, test } from 'vitest'
import { type AgendaDay, agendaRows } from './agenda-rows.ts'

test('combines days without events, but not across months, states or required days', () => {
  const day = (date: string, overrides: Partial<AgendaDay> = {}): AgendaDay => ({
    day: date,
    state: 'ready',
    hasItems: false,
    ...overrides,
  })
  const days = [
    day('2024-04-28'),
    day('2024-04-29'),
    day('2024-04-30', { hasItems: true }),
    day('2024-05-01'),
    day('2024-05-02'),
    day('2024-05-03'),
    day('2024-05-04', { state: 'loading' }),
  ]
  // May 2 has no events, but as a required day it splits the quiet run into May 1 and May 3.
  const rows = agendaRows(days, new Set(['2024-05-02']))
  expect(rows.map(({ kind, day: first, end }) => `${kind} ${first.slice(5)} ${end.slice(5)}`)).toEqual([
    'month 04-28 04-28',
    'quiet 04-28 04-29',
    'day 04-30 04-30',
    'month 05-01 05-01',
    'quiet 05-01 05-01',
    'day 05-02 05-02',
    'quiet 05-03 05-03',
    'unknown 05-04 05-04',
  ])
})
