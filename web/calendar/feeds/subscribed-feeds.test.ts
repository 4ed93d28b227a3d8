/*
 * Tests how subscribed events are merged into the user's own calendar when hosts are slow, fail or
 * are busy. `start` wraps a fake mail server with `withSubscribedFeeds`, and each request to a
 * host stays open until the test answers it. Time passes only through the test clock, so the tests
 * advance it by the delays of the code: 750 ms for a turn in the queue, 1500 ms for the wait for
 * all feeds, and 250 ms for collecting late events. Requests are numbered in the order in which
 * they were sent, which makes the indexes part of what is tested.
 */
import { expect, test } from 'vitest'
import type { EventPage } from '../../../shared/calendar/calendar.ts'
import type { FeedEvents, FeedSubscription } from '../../../shared/calendar/calendar-feeds.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { ApiError } from '../../api/request.ts'
import { flushPromises, TestClock } from '../../lib/test-clock.ts'
import { emptyPage, newFeedRecord } from '../virtual-calendars.ts'
import { type FeedNotice, withSubscribedFeeds } from './subscribed-feeds.ts'

/**
 * Tests that need a separate request change `before`, because responses are kept per range.
 */
const WEEK = { after: '2031-03-03T00:00:00', before: '2031-03-10T00:00:00', timeZone: 'Europe/Berlin' }

interface TestRequest {
  id: string
  force: boolean
  respond(titles: string[], more?: object): Promise<void>
  reject(error: Error): void
}

/** A calendar with one event and these subscriptions. The test decides when their hosts respond. */
function start(
  names: string[],
  changes: Partial<FeedSubscription> = {},
  { cachedTitles = [] as string[], isDue = true } = {},
) {
  const clock = new TestClock()
  // The name is also the id, so the calendar of Tides is selected with `tavro:feed:Tides`.
  const feeds = names.map((name) => ({ ...newFeedRecord(), ...changes, id: name, name }))
  // Holds only requests to hosts. Those for the saved copy are answered at once and never appear
  // here.
  const requests: TestRequest[] = []
  // Read at the time of each call, so a test can change it between two calls.
  const state = {
    refreshCount: 0,
    lateEvents: 0,
    notices: [] as FeedNotice[],
    isServerDown: false,
    isCacheBroken: false,
  }
  const list = async () => {
    if (state.isServerDown) throw new Error('The connection was lost.')
    return { items: feeds }
  }
  const events = (_: string, { id, force, kept: cachedOnly }: TestRequest & { kept: boolean }) =>
    new Promise<FeedEvents>((resolve, reject) => {
      const event = (title: string) => ({ id: title, title, description: '', location: '' })
      // Without cached titles, `lastSuccessAt` is 0. A copy that is due is then ignored, as if
      // nothing had ever been saved.
      const cachedResponse = {
        events: cachedTitles.map(event),
        skippedTasks: 0,
        stale: false,
        lastSuccessAt: cachedTitles.length,
      }
      if (cachedOnly && state.isCacheBroken) return reject(new Error('Its events cannot be read.'))
      if (cachedOnly) return resolve({ ...cachedResponse, isDue } as unknown as FeedEvents)
      const respond = (titles: string[], overrides = {}) => {
        resolve({
          events: titles.map(event),
          skippedTasks: 0,
          stale: false,
          lastSuccessAt: 1,
          ...overrides,
        } as unknown as FeedEvents)
        // Lets the response reach the merged calendar before the test goes on.
        return flushPromises()
      }
      requests.push({ id, force, respond, reject })
    })
  const ownEvents = { ...emptyPage(), items: [{ id: 'own', title: 'Own' }] } as EventPage
  const mailServer = {
    accounts: [{ id: 'a' }],
    // Ignores the range, the query and the position, so "Own" appears in each result that includes
    // the user's own calendar.
    list: async () => ownEvents,
    feeds: { list, events },
  }
  const source = withSubscribedFeeds(mailServer as unknown as CalendarSource, {
    clock,
    refreshCount: () => state.refreshCount,
    setNotices: (_, notices) => Object.assign(state, { notices }),
    onLateEvents: () => state.lateEvents++,
  })
  const titles = async (range = {}, signal?: AbortSignal) => {
    const { items } = await source.list('a', { ...WEEK, ...range }, signal)
    return items.map(({ title }) => title)
  }
  return {
    clock,
    requests,
    state,
    titles,
    messages: () => state.notices.map(({ name, message }) => `${name}: ${message}`),
  }
}

test('a host that does not respond delays other events only briefly and only once, and is reported', async () => {
  const { clock, requests, state, titles, messages } = start(['Tides', 'Moon'])
  const pendingTitles = titles()
  // Tides is contacted at 0 ms and Moon at 750 ms, when the turn of Tides ends. At 1500 ms the
  // calendar stops waiting for both.
  await clock.advance(1500)
  expect(await pendingTitles).toEqual(['Own'])
  expect(messages()).toEqual(['Tides', 'Moon'].map((name) => expect.stringContaining(`${name}: Still loading.`)))
  expect(requests.map(({ id }) => id)).toEqual(['Tides', 'Moon'])
  // Resolves without advancing the clock: both feeds now count as slow, so only their saved copies
  // are awaited.
  expect(await titles({ before: '2031-03-11T00:00:00' })).toEqual(['Own'])

  await requests[0]!.respond(['Low'])
  await requests[1]!.respond(['Full'])
  await clock.advance(250)
  // Both responses arrived within 250 ms, so they cause one reload instead of two.
  expect(state.lateEvents).toBe(1)
  expect(await titles()).toEqual(['Own', 'Low', 'Full'])
  expect(messages()).toEqual([])

  // The previous events stay while the host doesn't respond.
  state.refreshCount++
  // The new request takes over the result of the previous one, which is shown once the 1500 ms are
  // over.
  const again = titles()
  await clock.advance(1500)
  expect(await again).toEqual(['Own', 'Low', 'Full'])
})

test('keeps responses until the next refresh, retries while the server is busy, and reports errors', async () => {
  const { clock, requests, state, titles, messages } = start(['Tides'])
  const pendingTitles = titles()
  await clock.advance(0)
  requests[0]!.reject(new ApiError(429, 'FEED_BUSY', 'Busy.'))
  // The first retry comes after 250 ms, as a second request.
  await clock.advance(250)
  await requests[1]!.respond(['Low', 'High'], { skippedTasks: 2 })
  expect(await pendingTitles).toEqual(['Own', 'Low', 'High'])
  // The query filters the kept response and isn't part of its key, so no request is needed.
  expect(await titles({ query: ' LOW ' })).toEqual(['Own', 'Low'])
  // Subscribed events are added to the first page only. Otherwise they would be repeated on each
  // further page.
  expect(await titles({ position: 50 })).toEqual(['Own'])
  expect([requests.length, messages()]).toEqual([2, ['Tides: 2 tasks in this feed are not shown as calendar events.']])
  // The host isn't contacted again until a refresh is due, even if its calendar is selected.
  expect(await titles({ calendarId: 'tavro:feed:Tides' })).toEqual(['Low', 'High'])
  expect(requests.map(({ force }) => force)).toEqual([false, false])

  state.refreshCount++
  const refreshed = titles()
  await clock.advance(0)
  requests[2]!.reject(new Error('The connection was lost.'))
  expect(await refreshed).toEqual(['Own', 'Low', 'High'])
  // An error replaces the other notices of a feed, so the skipped tasks aren't mentioned here.
  expect(messages()).toEqual(['Tides: The connection was lost.'])

  state.refreshCount++
  state.isServerDown = true
  const withoutList = titles()
  await clock.advance(0)
  // Although the list failed to load, Tides is still requested, because the previous subscriptions
  // are used.
  await requests[3]!.respond(['Low'])
  expect(await withoutList).toEqual(['Own', 'Low'])
  expect(messages()).toEqual(['Subscriptions: The connection was lost.'])
})

test('a host that was slow and then failed delays neither the calendar nor other feeds again', async () => {
  const { clock, requests, titles } = start(['Tides', 'Moon'])
  const pendingTitles = titles()
  await clock.advance(750)
  await requests[1]!.respond(['Full'])
  await clock.advance(750)
  expect(await pendingTitles).toEqual(['Own', 'Full'])
  // A failure doesn't remove Tides from the slow feeds. Only a successful response that isn't
  // stale does.
  requests[0]!.reject(new Error('The connection was lost.'))
  await flushPromises()
  const otherDays = titles({ before: '2031-03-11T00:00:00' })
  await clock.advance(0)
  // Request 2 went to Tides again and is still open. As a slow feed it gets a turn of 0 ms, so
  // Moon follows at once.
  await requests[3]!.respond(['Full', 'New'])
  expect(await otherDays).toEqual(['Own', 'Full', 'New'])
})

test('requests other days from a slow host as soon as it has responded', async () => {
  const { clock, requests, titles } = start(['Tides'])
  const pendingTitles = Promise.all([titles(), titles({ before: '2031-03-11T00:00:00' })])
  await clock.advance(1500)
  await pendingTitles
  // The second range waits for the first, since a feed is never requested twice at the same time.
  expect(requests).toHaveLength(1)
  await requests[0]!.respond(['Low'])
  expect(requests).toHaveLength(2)
})

test('skips aborted requests and keeps the previous events', async () => {
  const { clock, requests, state, titles, messages } = start(['Tides', 'Moon'])
  const pendingTitles = titles()
  await clock.advance(0)
  await requests[0]!.respond(['Low'])
  await requests[1]!.respond(['Full'])
  expect(await pendingTitles).toEqual(['Own', 'Low', 'Full'])
  state.refreshCount++
  const controller = new AbortController()
  const aborted = titles({}, controller.signal).catch((error) => error.name)
  await clock.advance(0)
  // Tides has already been contacted, while Moon is still waiting for its turn and is dropped from
  // the queue.
  controller.abort()
  expect(await aborted).toBe('AbortError')
  await clock.advance(750)
  expect(requests.map(({ id }) => id)).toEqual(['Tides', 'Moon', 'Tides'])
  const again = titles()
  await clock.advance(1500)
  expect([await again, messages()]).toEqual([['Own', 'Low', 'Full'], []])
  // The open request to Tides is shared, and only the canceled one to Moon is sent anew.
  expect(requests).toHaveLength(4)
})

test('shows saved events while the host does not respond, and contacts it only when a refresh is due', async () => {
  const slow = start(['Tides'], {}, { cachedTitles: ['Low'] })
  const pendingTitles = slow.titles()
  await slow.clock.advance(1500)
  const refreshing = 'Tides: Refreshing. Showing the last saved events.'
  expect([await pendingTitles, slow.messages()]).toEqual([['Own', 'Low'], [refreshing]])
  // The same goes for other days, without waiting again.
  expect(await slow.titles({ before: '2031-03-11T00:00:00' })).toEqual(['Own', 'Low'])
  await slow.requests[0]!.respond(['Low'], { stale: true })
  await slow.clock.advance(250)
  // The events are the same, but the change from refreshing to failed is visible too, so it causes
  // a reload.
  expect(slow.state.lateEvents).toBe(1)
  expect([await slow.titles(), slow.messages()]).toEqual([['Own', 'Low'], [expect.stringContaining('Refresh failed')]])

  // A saved copy that isn't due completes the request, so the host isn't contacted and the clock
  // needn't advance.
  const fresh = start(['Tides'], {}, { cachedTitles: ['Low'], isDue: false })
  expect([await fresh.titles(), fresh.requests]).toEqual([['Own', 'Low'], []])
})

test('contacts the host if the saved events cannot be read', async () => {
  const { clock, requests, state, titles, messages } = start(['Tides'])
  state.isCacheBroken = true
  const pendingTitles = titles()
  await clock.advance(0)
  await requests[0]!.respond(['Low'])
  // The unreadable copy leaves no notice, because the host's response replaces it.
  expect([await pendingTitles, messages()]).toEqual([['Own', 'Low'], []])
})

test('loads a hidden calendar only if it is selected', async () => {
  const { clock, requests, titles, messages } = start(['Tides'], { visible: false })
  expect(await titles()).toEqual(['Own'])
  const selected = titles({ calendarId: 'tavro:feed:Tides' })
  await clock.advance(0)
  await requests[0]!.respond(['Low'])
  // The server has to be forced to load a hidden feed. The user's own events are left out while a
  // subscribed calendar is selected.
  expect([await selected, requests[0]!.force]).toEqual([['Low'], true])
  // Moon was never subscribed, which looks the same as a removed subscription: no events, and a
  // notice.
  expect(await titles({ calendarId: 'tavro:feed:Moon' })).toEqual([])
  expect(messages()).toEqual(['Subscriptions: This subscription was removed.'])
})
