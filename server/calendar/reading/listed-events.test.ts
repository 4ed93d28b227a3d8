import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { repairedDates } from './listed-events.ts'

test('a day of an all-day series keeps its name when a guest has answered for it alone', async () => {
  const [ben, cleo] = ['ben', 'cleo'].map((name) => ({ calendarAddress: `mailto:${name}@tavro.test` }))
  const series = {
    ...{ id: 's', '@type': 'Event', uid: 'u', title: 'Home office', start: '2032-05-03T00:00:00', duration: 'P1D' },
    ...{ showWithoutTime: true, recurrenceRule: { frequency: 'weekly', count: 2 }, participants: { ben, cleo } },
  }
  const day = '2032-05-10T00:00:00'
  const answer = { key: { ...ben, participationStatus: 'declined' } }
  // As Stalwart lists it: the series itself has no exception.
  const row = { id: 'd', baseEventId: 's', uid: 'u', start: day, recurrenceId: day, participants: answer }
  const sources = new Map([['s', series]])
  const list = await repairedDates({ rows: [row], sources, properties: [], timeZone: 'UTC', isStalwart: true })
  expect(list).toMatchObject([
    {
      ...{ id: 'd', baseEventId: 's', title: 'Home office', start: day, duration: 'P1D', showWithoutTime: true },
      participants: { ben: { participationStatus: 'declined' }, cleo },
    },
  ])
})

const newYork = 'America/New_York'
const date = '2032-05-10T10:00:00'
const rowAt = (start: string, utcStart: string, more: JsonObject = {}) => ({
  ...{ id: start, baseEventId: 's', title: 'Call', start, recurrenceId: start, utcStart, timeZone: newYork, ...more },
})
const inUtc = '2032-05-10T14:00:00'
const early = rowAt(date, `${inUtc}Z`)

test.each([
  [
    'that was moved to where it is in UTC',
    { sequence: 1 },
    [early, rowAt(inUtc, '2032-05-10T18:00:00Z', { sequence: 1 })],
    [inUtc, newYork],
  ],
  ['that is no regular one and was moved there', {}, [early, rowAt(inUtc, '2032-05-10T18:00:00Z')], [inUtc, newYork]],
  ['that keeps its time and tells it in UTC', {}, [early], [date, newYork]],
  [
    'that keeps its time and tells that and its name in UTC',
    {},
    [rowAt(inUtc, `${inUtc}Z`, { timeZone: 'Etc/UTC' })],
    [inUtc, 'Etc/UTC'],
  ],
])('a changed date %s is listed once, by its own name', async (_, version, rows, [start, timeZone]) => {
  const exception = { title: 'Call', start: inUtc, duration: 'PT1H', locations: { a: { name: 'Hall' } }, ...version }
  const series = {
    ...{ id: 's', '@type': 'Event', title: 'Call', start: '2032-05-03T10:00:00', duration: 'PT1H', timeZone: newYork },
    ...{ recurrenceRule: { frequency: 'weekly' }, recurrenceOverrides: { [date]: exception } },
  }
  const properties = ['start', 'title', 'duration', 'locations']
  const sources = new Map([['s', series]])
  const list = await repairedDates({ rows, sources, properties, timeZone: 'UTC', isStalwart: true })
  expect(list).toMatchObject([{ start, timeZone, recurrenceId: date, locations: { a: { name: 'Hall' } } }])
  expect(list).toHaveLength(1)
})

test.each([
  ['without a zone', null, { title: 'Visit' }, {}],
  ['that counts its own version', newYork, { title: 'Call', sequence: 1 }, {}],
  [
    'that counts its own version',
    newYork,
    { title: 'Call', sequence: 1 },
    { [date]: { start: date, title: 'Call', duration: 'PT1H' } },
  ],
])('a date %s that was moved to the time of another one hides neither', async (_, timeZone, own, others) => {
  const changed = { start: date, duration: 'PT1H', ...own }
  const series = {
    ...{ id: 's', '@type': 'Event', title: 'Call', start: '2032-05-03T10:00:00', duration: 'PT1H', timeZone },
    ...{ recurrenceRule: { frequency: 'weekly' }, recurrenceOverrides: { ...others, '2032-05-17T10:00:00': changed } },
  }
  const sources = new Map([['s', series]])
  const rows = [rowAt(date, `${inUtc}Z`, { duration: 'PT1H', ...own }), { ...early, duration: 'PT1H' }]
  const listed = { sources, properties: ['start', 'title', 'duration'], timeZone: newYork, isStalwart: true }
  for (const order of [rows, rows.toReversed()]) {
    const list = await repairedDates({ rows: order, ...listed })
    const found = list.map(({ recurrenceId, title }) => `${recurrenceId} ${title}`).sort()
    expect(found).toEqual([`${date} Call`, `2032-05-17T10:00:00 ${own.title}`])
  }
})

test('a day that its file has named leaves the day there to which it was moved', async () => {
  const [day, next] = ['2032-05-04T00:00:00', '2032-05-05T00:00:00']
  const series = {
    ...{ id: 's', '@type': 'Event', title: 'Shift', start: '2032-05-03T00:00:00', showWithoutTime: true },
    ...{ recurrenceRule: { frequency: 'daily' }, recurrenceOverrides: { [day]: { title: 'Swapped', start: next } } },
  }
  const row = { baseEventId: 's', start: next, duration: 'P1D', timeZone: 'Etc/UTC' }
  const rows = [
    { ...row, id: 'a', title: 'Swapped', recurrenceId: day },
    { ...row, id: 'b', title: 'Shift', recurrenceId: next },
  ]
  const listed = { sources: new Map([['s', series]]), properties: ['title', 'duration'], timeZone: 'UTC' }
  expect(await repairedDates({ rows, ...listed, isStalwart: true })).toMatchObject([
    { title: 'Swapped', recurrenceId: day },
    { title: 'Shift', recurrenceId: next },
  ])
})
