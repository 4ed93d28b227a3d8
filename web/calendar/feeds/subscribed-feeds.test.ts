import { expect, test } from 'vitest'
import type { EventPage } from '../../../shared/calendar/calendar.ts'
import type { FeedEvents, FeedSubscription } from '../../../shared/calendar/calendar-feeds.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { ApiError } from '../../api/request.ts'
import { flushPromises, TestClock } from '../../lib/test-clock.ts'
import { emptyPage, newFeedRecord } from '../added-calendars.ts'
import { type FeedNotice, withSubscribedFeeds } from './subscribed-feeds.ts'

const WEEK = { after: '2031-03-03T00:00:00', before: '2031-03-10T00:00:00', timeZone: 'Europe/Berlin' }

interface Asked {
  id: string
  force: boolean
  answer(titles: string[], more?: object): Promise<void>
  fail(error: Error): void
}

/** A calendar with one event of its own and these subscriptions, whose hosts answer when the test says so. */
function start(names: string[], changes: Partial<FeedSubscription> = {}, { read = [] as string[], isDue = true } = {}) {
  const clock = new TestClock()
  const feeds = names.map((name) => ({ ...newFeedRecord(), ...changes, id: name, name }))
  const asked: Asked[] = []
  const state = { round: 0, arrivals: 0, notices: [] as FeedNotice[], isDown: false, isTorn: false }
  const list = async () => {
    if (state.isDown) throw new Error('The line is cut.')
    return { items: feeds }
  }
  const events = (_: string, { id, force, cachedOnly }: Asked & { cachedOnly: boolean }) =>
    new Promise<FeedEvents>((resolve, fail) => {
      const event = (title: string) => ({ id: title, title, description: '', location: '' })
      const before = { events: read.map(event), skippedTasks: 0, stale: false, lastSuccessAt: read.length }
      if (cachedOnly && state.isTorn) return fail(new Error('Its events cannot be read.'))
      if (cachedOnly) return resolve({ ...before, isDue } as unknown as FeedEvents)
      const answer = (titles: string[], more = {}) => {
        resolve({
          events: titles.map(event),
          skippedTasks: 0,
          stale: false,
          lastSuccessAt: 1,
          ...more,
        } as unknown as FeedEvents)
        return flushPromises()
      }
      asked.push({ id, force, answer, fail })
    })
  const own = { ...emptyPage(), items: [{ id: 'own', title: 'Own' }] } as EventPage
  const source = {
    accounts: [{ id: 'a' }],
    list: async () => own,
    feeds: { list, events },
  }
  const shown = withSubscribedFeeds(source as unknown as CalendarSource, {
    clock,
    round: () => state.round,
    tell: (_, notices) => Object.assign(state, { notices }),
    arrived: () => state.arrivals++,
  })
  const titles = async (wanted = {}, signal?: AbortSignal) => {
    const { items } = await shown.list('a', { ...WEEK, ...wanted }, signal)
    return items.map(({ title }) => title)
  }
  return {
    clock,
    asked,
    state,
    titles,
    messages: () => state.notices.map(({ name, message }) => `${name}: ${message}`),
  }
}

test('a silent host holds back the own events for a moment only, once, and is named', async () => {
  const { clock, asked, state, titles, messages } = start(['Tides', 'Moon'])
  const listed = titles()
  await clock.advance(1500)
  expect(await listed).toEqual(['Own'])
  expect(messages()).toEqual(['Tides', 'Moon'].map((name) => expect.stringContaining(`${name}: Still loading.`)))
  expect(asked.map(({ id }) => id)).toEqual(['Tides', 'Moon'])
  expect(await titles({ before: '2031-03-11T00:00:00' })).toEqual(['Own'])

  await asked[0]!.answer(['Low'])
  await asked[1]!.answer(['Full'])
  await clock.advance(250)
  expect(state.arrivals).toBe(1)
  expect(await titles()).toEqual(['Own', 'Low', 'Full'])
  expect(messages()).toEqual([])

  // What it said before stays while it is silent again.
  state.round++
  const again = titles()
  await clock.advance(1500)
  expect(await again).toEqual(['Own', 'Low', 'Full'])
})

test('answers are kept until the next round, busy servers are asked again, and failures are told', async () => {
  const { clock, asked, state, titles, messages } = start(['Tides'])
  const listed = titles()
  await clock.advance(0)
  asked[0]!.fail(new ApiError(429, 'FEED_BUSY', 'Busy.'))
  await clock.advance(250)
  await asked[1]!.answer(['Low', 'High'], { skippedTasks: 2 })
  expect(await listed).toEqual(['Own', 'Low', 'High'])
  expect(await titles({ query: ' LOW ' })).toEqual(['Own', 'Low'])
  expect(await titles({ position: 50 })).toEqual(['Own'])
  expect([asked.length, messages()]).toEqual([2, ['Tides: 2 tasks in this feed are not shown as calendar events.']])
  // Its host is left alone until it is time, also when it is the chosen one.
  expect(await titles({ calendarId: 'tavro:feed:Tides' })).toEqual(['Low', 'High'])
  expect(asked.map(({ force }) => force)).toEqual([false, false])

  state.round++
  const refreshed = titles()
  await clock.advance(0)
  asked[2]!.fail(new Error('The line is cut.'))
  expect(await refreshed).toEqual(['Own', 'Low', 'High'])
  expect(messages()).toEqual(['Tides: The line is cut.'])

  state.round++
  state.isDown = true
  const unlisted = titles()
  await clock.advance(0)
  await asked[3]!.answer(['Low'])
  expect(await unlisted).toEqual(['Own', 'Low'])
  expect(messages()).toEqual(['Subscriptions: The line is cut.'])
})

test('nobody waits again for a host that was silent until it failed, nor stands behind it', async () => {
  const { clock, asked, titles } = start(['Tides', 'Moon'])
  const listed = titles()
  await clock.advance(750)
  await asked[1]!.answer(['Full'])
  await clock.advance(750)
  expect(await listed).toEqual(['Own', 'Full'])
  asked[0]!.fail(new Error('The line is cut.'))
  await flushPromises()
  const longer = titles({ before: '2031-03-11T00:00:00' })
  await clock.advance(0)
  await asked[3]!.answer(['Full', 'New'])
  expect(await longer).toEqual(['Own', 'Full', 'New'])
})

test('a slow host is asked for other days as soon as it has answered', async () => {
  const { clock, asked, titles } = start(['Tides'])
  const listed = Promise.all([titles(), titles({ before: '2031-03-11T00:00:00' })])
  await clock.advance(1500)
  await listed
  expect(asked).toHaveLength(1)
  await asked[0]!.answer(['Low'])
  expect(asked).toHaveLength(2)
})

test('what nobody waits for any more is not asked for, and costs nothing that was known', async () => {
  const { clock, asked, state, titles, messages } = start(['Tides', 'Moon'])
  const listed = titles()
  await clock.advance(0)
  await asked[0]!.answer(['Low'])
  await asked[1]!.answer(['Full'])
  expect(await listed).toEqual(['Own', 'Low', 'Full'])
  state.round++
  const left = new AbortController()
  const given = titles({}, left.signal).catch((error) => error.name)
  await clock.advance(0)
  left.abort()
  expect(await given).toBe('AbortError')
  await clock.advance(750)
  expect(asked.map(({ id }) => id)).toEqual(['Tides', 'Moon', 'Tides'])
  const again = titles()
  await clock.advance(1500)
  expect([await again, messages()]).toEqual([['Own', 'Low', 'Full'], []])
  expect(asked).toHaveLength(4)
})

test('what the server has kept of a calendar shows while its host is silent, and is enough until it is time', async () => {
  const silent = start(['Tides'], {}, { read: ['Low'] })
  const listed = silent.titles()
  await silent.clock.advance(1500)
  const isOld = 'Tides: Being refreshed. Showing the last saved events.'
  expect([await listed, silent.messages()]).toEqual([['Own', 'Low'], [isOld]])
  // Also on other days, without waiting again.
  expect(await silent.titles({ before: '2031-03-11T00:00:00' })).toEqual(['Own', 'Low'])
  await silent.asked[0]!.answer(['Low'], { stale: true })
  await silent.clock.advance(250)
  expect(silent.state.arrivals).toBe(1)
  expect([await silent.titles(), silent.messages()]).toEqual([
    ['Own', 'Low'],
    [expect.stringContaining('Refresh failed')],
  ])

  const fresh = start(['Tides'], {}, { read: ['Low'], isDue: false })
  expect([await fresh.titles(), fresh.asked]).toEqual([['Own', 'Low'], []])
})

test('where nothing can be made of what the server has kept, the host is asked all the same', async () => {
  const { clock, asked, state, titles, messages } = start(['Tides'])
  state.isTorn = true
  const listed = titles()
  await clock.advance(0)
  await asked[0]!.answer(['Low'])
  expect([await listed, messages()]).toEqual([['Own', 'Low'], []])
})

test('a hidden calendar is read only when it is chosen', async () => {
  const { clock, asked, titles, messages } = start(['Tides'], { visible: false })
  expect(await titles()).toEqual(['Own'])
  const chosen = titles({ calendarId: 'tavro:feed:Tides' })
  await clock.advance(0)
  await asked[0]!.answer(['Low'])
  expect([await chosen, asked[0]!.force]).toEqual([['Low'], true])
  expect(await titles({ calendarId: 'tavro:feed:Moon' })).toEqual([])
  expect(messages()).toEqual(['Subscriptions: This subscription was removed.'])
})
