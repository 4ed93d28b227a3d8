/*
 * Checks that occurrences ending in the skipped hour are found, alone or as exceptions of a
 * series, and that far-off years are handled quickly.
 */
import { expect, test } from 'vitest'
import { timeGaps } from '../local-time.ts'
import { unlistedOccurrences } from './unlisted-occurrences.ts'

const event = {
  id: 'e',
  '@type': 'Event',
  start: '2026-03-28T20:00:00',
  timeZone: 'Europe/Berlin',
  duration: 'PT6H30M',
}
const [from, to] = ['2026-03-02T00:00:00', '2026-04-30T00:00:00']

test('finds a party until half past two, also if other occurrences were changed', () => {
  expect(unlistedOccurrences(event, from, to)).toEqual([event])
  const { start, duration } = event
  // The exception needs its own duration here, since one without it is taken for a mere reply and
  // not returned.
  const changed = { '2026-03-27T20:00:00': { start, duration }, [start]: { excluded: true } }
  const series = { ...event, recurrenceRule: { frequency: 'daily' }, start: '2026-03-01T20:00:00' }
  expect(unlistedOccurrences({ ...series, recurrenceOverrides: changed }, from, to)).toMatchObject([
    { id: 'e.2026-03-27T20:00:00', start: '2026-03-28T20:00:00' },
  ])
})

test('an endless event or a window at the end of time takes no long calculation', () => {
  const began = performance.now()
  // Months count from 0, so this spans 30 April 2026 to 30 December of the year. Such a duration
  // exceeds the limit of one year, so no gaps are calculated.
  const days = (year: number) => Math.round((Date.UTC(year, 11, 30) - Date.UTC(2026, 3, 30)) / 86_400_000)
  for (const year of [4000, 9999])
    expect(unlistedOccurrences({ ...event, duration: `P${days(year)}D` }, from, to)).toEqual([])
  expect(timeGaps('Europe/Berlin', '9999-12-01T00:00:00', '9999-12-31T00:00:00')).toEqual([])
  expect(performance.now() - began).toBeLessThan(1000)
})
