/*
 * Passes hand-written rows and their series to `correctOccurrences`, in the form in which Stalwart
 * lists them. Each row points to its series through `baseEventId`, which is the key in
 * `seriesById`. The tests check that an occurrence gets back what it inherits, that it is listed
 * once, and that it has the recurrenceId of the date it replaces, even if another occurrence has
 * the same start.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { correctOccurrences } from './listed-events.ts'

test('an occurrence of an all-day series keeps its title after a reply to it alone', async () => {
  const [ben, cleo] = ['ben', 'cleo'].map((name) => ({ calendarAddress: `mailto:${name}@tavro.test` }))
  const series = {
    ...{ id: 's', '@type': 'Event', uid: 'u', title: 'Home office', start: '2032-05-03T00:00:00', duration: 'P1D' },
    ...{ showWithoutTime: true, recurrenceRule: { frequency: 'weekly', count: 2 }, participants: { ben, cleo } },
  }
  const day = '2032-05-10T00:00:00'
  // The reply is stored under another key than in the series, but the result must have it under
  // `ben`. So the guest has to be recognized by the address.
  const answer = { key: { ...ben, participationStatus: 'declined' } }
  // As Stalwart returns it: the series itself has no exception.
  const row = { id: 'd', baseEventId: 's', uid: 'u', start: day, recurrenceId: day, participants: answer }
  // The row has no title although the series has one. This is how `correctEvent` notices such a
  // reply, and it then uses the participants of the row as the exception.
  const seriesById = new Map([['s', series]])
  const list = await correctOccurrences({
    rows: [row],
    seriesById,
    properties: [],
    timeZone: 'UTC',
    isStalwart: true,
  })
  expect(list).toMatchObject([
    {
      ...{ id: 'd', baseEventId: 's', title: 'Home office', start: day, duration: 'P1D', showWithoutTime: true },
      participants: { ben: { participationStatus: 'declined' }, cleo },
    },
  ])
})

const newYork = 'America/New_York'
const date = '2032-05-10T10:00:00'
/**
 * The recurrenceId is set to the start, which is wrong for an occurrence that was moved. The tests
 * below expect it to be corrected.
 */
const rowAt = (start: string, utcStart: string, more: JsonObject = {}) => ({
  ...{ id: start, baseEventId: 's', title: 'Call', start, recurrenceId: start, utcStart, timeZone: newYork, ...more },
})
/**
 * New York is four hours behind UTC in May, so this is 10:00 there if read as UTC. Without a Z it
 * can also be a local time in New York, which is 18:00 in UTC.
 */
const inUtc = '2032-05-10T14:00:00'
const early = rowAt(date, `${inUtc}Z`)

// Each row has the members that distinguish the exception, the listed rows, and the expected start
// and zone. The exception's start of 14:00 doesn't say which zone it is in, so the listed rows
// have to decide it. In the last case, 15:00 in Berlin is 13:00 in UTC and 09:00 in New York.
test.each([
  [
    'that was moved to where it is in UTC',
    { sequence: 1 },
    [early, rowAt(inUtc, '2032-05-10T18:00:00Z', { sequence: 1 })],
    [inUtc, newYork],
  ],
  [
    'that does not follow from the rule and was moved there',
    {},
    [early, rowAt(inUtc, '2032-05-10T18:00:00Z')],
    [inUtc, newYork],
  ],
  ['that keeps its time, written in UTC', {}, [early], [date, newYork]],
  [
    'that keeps its time, with start and recurrenceId in UTC',
    {},
    [rowAt(inUtc, `${inUtc}Z`, { timeZone: 'Etc/UTC' })],
    [inUtc, 'Etc/UTC'],
  ],
  [
    'that was moved in Berlin',
    { start: '2032-05-11T15:00:00' },
    [rowAt('2032-05-11T09:00:00', '2032-05-11T13:00:00Z')],
    ['2032-05-11T09:00:00', newYork],
  ],
])('a changed occurrence %s is listed once, with its own recurrenceId', async (_, version, rows, [start, timeZone]) => {
  // `version` comes last so that it can replace the start. Only the exception has a location, so
  // finding the hall in the result proves that the exception was applied.
  const exception = { title: 'Call', start: inUtc, duration: 'PT1H', locations: { a: { name: 'Hall' } }, ...version }
  const series = {
    ...{ id: 's', '@type': 'Event', title: 'Call', start: '2032-05-03T10:00:00', duration: 'PT1H', timeZone: newYork },
    ...{ recurrenceRule: { frequency: 'weekly' }, recurrenceOverrides: { [date]: exception } },
  }
  // Title and duration are the same in the series and the exception, and locations aren't among
  // the members that `isReplaced` compares. That leaves the start and the sequence to tell the
  // rows apart.
  const properties = ['start', 'title', 'duration', 'locations']
  const seriesById = new Map([['s', series]])
  const list = await correctOccurrences({ rows, seriesById, properties, timeZone: 'UTC', isStalwart: true })
  expect(list).toMatchObject([{ start, timeZone, recurrenceId: date, locations: { a: { name: 'Hall' } } }])
  expect(list).toHaveLength(1)
})

test.each([
  ['without a zone', null, { title: 'Visit' }, {}],
  ['with its own sequence', newYork, { title: 'Call', sequence: 1 }, {}],
  [
    'with its own sequence',
    newYork,
    { title: 'Call', sequence: 1 },
    { [date]: { start: date, title: 'Call', duration: 'PT1H' } },
  ],
])('an occurrence %s that was moved to the time of another one is listed with it', async (_, timeZone, own, others) => {
  // The occurrence of 17 May now starts on 10 May at 10:00, when the series has another one.
  const changed = { start: date, duration: 'PT1H', ...own }
  const series = {
    ...{ id: 's', '@type': 'Event', title: 'Call', start: '2032-05-03T10:00:00', duration: 'PT1H', timeZone },
    ...{ recurrenceRule: { frequency: 'weekly' }, recurrenceOverrides: { ...others, '2032-05-17T10:00:00': changed } },
  }
  const seriesById = new Map([['s', series]])
  // Both rows have the same id, start and recurrenceId, so only the title or the sequence tells
  // them apart. If the recurrenceId weren't corrected, they would share a key and one would be
  // dropped as a repeat.
  const rows = [rowAt(date, `${inUtc}Z`, { duration: 'PT1H', ...own }), { ...early, duration: 'PT1H' }]
  const listed = { seriesById, properties: ['start', 'title', 'duration'], timeZone: newYork, isStalwart: true }
  // The result must not depend on which of the two rows the server lists first.
  for (const order of [rows, rows.toReversed()]) {
    const list = await correctOccurrences({ rows: order, ...listed })
    const occurrences = list.map(({ recurrenceId, title }) => `${recurrenceId} ${title}`).sort()
    expect(occurrences).toEqual([`${date} Call`, `2032-05-17T10:00:00 ${own.title}`])
  }
})

test('a day that was moved to another one is listed with it', async () => {
  const [day, next] = ['2032-05-04T00:00:00', '2032-05-05T00:00:00']
  const series = {
    ...{ id: 's', '@type': 'Event', title: 'Shift', start: '2032-05-03T00:00:00', showWithoutTime: true },
    ...{ recurrenceRule: { frequency: 'daily' }, recurrenceOverrides: { [day]: { title: 'Swapped', start: next } } },
  }
  // Both rows start on 5 May, but their recurrenceIds differ. As these are part of the key in
  // `correctOccurrences`, the second row isn't taken for a repeat of the first.
  const row = { baseEventId: 's', start: next, duration: 'P1D', timeZone: 'Etc/UTC' }
  const rows = [
    { ...row, id: 'a', title: 'Swapped', recurrenceId: day },
    { ...row, id: 'b', title: 'Shift', recurrenceId: next },
  ]
  const listed = { seriesById: new Map([['s', series]]), properties: ['title', 'duration'], timeZone: 'UTC' }
  expect(await correctOccurrences({ rows, ...listed, isStalwart: true })).toMatchObject([
    { title: 'Swapped', recurrenceId: day },
    { title: 'Shift', recurrenceId: next },
  ])
})
