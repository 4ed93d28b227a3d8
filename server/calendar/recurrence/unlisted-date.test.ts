/*
 * Checks that dates ending in the hour skipped in spring are found, for a single event and for a
 * series with exceptions, and that extreme years cost little time.
 */
import { expect, test } from 'vitest'
import { skippedTimes } from '../local-time.ts'
import { unlistedDates } from './unlisted-date.ts'

/**
 * 20:00 plus six and a half hours is 02:30 on 29 March, when clocks in Berlin go from 2:00 to
 * 3:00.
 */
const event = {
  id: 'e',
  '@type': 'Event',
  start: '2026-03-28T20:00:00',
  timeZone: 'Europe/Berlin',
  duration: 'PT6H30M',
}
const [from, to] = ['2026-03-02T00:00:00', '2026-04-30T00:00:00']

test('a party until half past two is found, also when others of its series were changed', () => {
  expect(unlistedDates(event, from, to)).toEqual([event])
  // The date moved from the 27th now ends in the gap, and the excluded 28th must not appear.
  const changed = { '2026-03-27T20:00:00': { start: '2026-03-28T20:00:00' }, '2026-03-28T20:00:00': { excluded: true } }
  const series = { ...event, recurrenceRule: { frequency: 'daily' }, start: '2026-03-01T20:00:00' }
  expect(unlistedDates({ ...series, recurrenceOverrides: changed }, from, to)).toMatchObject([
    { id: 'e.2026-03-27T20:00:00', start: '2026-03-28T20:00:00' },
  ])
})

test('nobody can hold others up with an event that goes on to the end of time, or by looking there', () => {
  const began = performance.now()
  const days = (year: number) => Math.round((Date.UTC(year, 11, 30) - Date.UTC(2026, 3, 30)) / 86_400_000)
  for (const year of [4000, 9999])
    expect(unlistedDates({ ...event, duration: `P${days(year)}D` }, from, to)).toEqual([])
  expect(skippedTimes('Europe/Berlin', '9999-12-01T00:00:00', '9999-12-31T00:00:00')).toEqual([])
  expect(performance.now() - began).toBeLessThan(1000)
})
