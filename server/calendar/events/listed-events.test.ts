/*
 * Checks how a listed date of a series is completed from the series it belongs to: the row brings
 * only a start and one guest's answer, and title, duration and the other guest must come from the
 * source.
 */
import { expect, test } from 'vitest'
import { repairedDates } from './listed-events.ts'

test('a day of an all-day series keeps its name when a guest has answered for it alone', async () => {
  const [ben, cleo] = ['ben', 'cleo'].map((name) => ({ calendarAddress: `mailto:${name}@tavro.test` }))
  const series = {
    ...{ id: 's', '@type': 'Event', uid: 'u', title: 'Home office', start: '2032-05-03T00:00:00', duration: 'P1D' },
    ...{ showWithoutTime: true, recurrenceRule: { frequency: 'weekly', count: 2 }, participants: { ben, cleo } },
  }
  // The weekly rule starts on 3 May and counts two, so this is its second and last date.
  const day = '2032-05-10T00:00:00'
  // The row's participant has another key than `ben`, so only the address links the answer to him.
  const answer = { key: { ...ben, participationStatus: 'declined' } }
  // As the main peer lists it: the series itself has no exception.
  const row = { id: 'd', baseEventId: 's', uid: 'u', start: day, recurrenceId: day, participants: answer }
  const sources = new Map([['s', series]])
  const list = await repairedDates({ rows: [row], sources, properties: [], timeZone: 'UTC', standsAlone: true })
  expect(list).toMatchObject([
    {
      ...{ id: 'd', baseEventId: 's', title: 'Home office', start: day, duration: 'P1D', showWithoutTime: true },
      participants: { ben: { participationStatus: 'declined' }, cleo },
    },
  ])
})
