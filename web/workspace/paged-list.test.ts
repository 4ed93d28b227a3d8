/*
 * Runs a paged list against a small fake server whose ids a test can replace between requests, and
 * which can fail or grow on demand. Opening a list starts its first request at once, but the rows
 * arrive with the following promise flush, so tests flush before they load more, refresh or
 * compare.
 */
import { expect, onTestFinished, test } from 'vitest'
import { ApiError } from '../api/request.ts'
import { flushPromises, TestClock, testEnvironment } from '../lib/test-clock.ts'
import type { ListPage } from './merge-first-page.ts'
import { PagedList } from './paged-list.ts'

/**
 * Has to match the unexported PAGE_SIZE of the list, which the expected row counts build on.
 */
const PAGE = 50

/** Opens a list on a server that can fail. */
function openList(count: number) {
  const ids = Array.from({ length: count }, (_, index) => `${index}`)
  const server = { ids, requests: 0, fails: false, isBusy: false }
  const clock = new TestClock()
  const list = new PagedList(testEnvironment(clock), { errorMessages: { first: 'No list.', more: 'No more.' } })
  onTestFinished(list.start())
  const listing = (name: string) => ({
    name,
    async page({
      position = 0,
      queryState,
    }: {
      position?: number
      queryState?: string
    }): Promise<ListPage<{ id: string }>> {
      server.requests++
      if (server.fails) throw new Error('')
      // The length changes before the state is computed, so a query state from an earlier response
      // is rejected.
      if (server.isBusy) server.ids = [`new ${server.requests}`, ...server.ids]
      const state = JSON.stringify(server.ids.length)
      // A request without a query state is accepted, which lets the list fall back to an
      // overlapping page after a rejection.
      if (queryState !== undefined && queryState !== state) throw new ApiError(409, 'REFRESH_REQUIRED', 'Changed.')
      const end = position + PAGE
      const items = server.ids.slice(position, end).map((id) => ({ id }))
      return { items, queryState: state, total: server.ids.length, nextPosition: end < server.ids.length ? end : null }
    },
  })
  list.open(listing('inbox'))
  return { server, clock, list, listing, length: () => list.state.rows.length }
}

test('keeps the rows if a page fails, and can load it again', async () => {
  const { server, list, length } = openList(200)
  await flushPromises()
  await list.loadMore()
  server.fails = true
  await list.loadMore()
  expect([length(), list.state.error, list.state.loadingMore]).toEqual([100, 'No more.', false])
  server.fails = false
  // The failed promise was dropped from the prefetched pages, so this sends a new request.
  await list.loadMore()
  expect([length(), list.state.error]).toEqual([150, ''])
})

test('uses prefetched pages unless the list has changed', async () => {
  const { server, list, length } = openList(400)
  await flushPromises()
  await list.prefetch()
  server.fails = true
  // Three pages is the prefetch limit: 50 + 3 × 50 = 200 rows without a working server.
  for (let page = 0; page < 3; page++) await list.loadMore()
  expect([length(), list.state.error]).toEqual([200, ''])

  server.fails = false
  await list.prefetch()
  server.ids = server.ids.filter((id) => id !== '3')
  await list.refresh()
  server.requests = 0
  // The refresh left 199 rows and a new query state, so the pages prefetched for position 200 no
  // longer match.
  await list.loadMore()
  expect([length(), server.requests > 0]).toEqual([249, true])
  expect(new Set(list.state.rows.map(({ id }) => id)).size).toBe(249)
})

test('keeps the rows if more than a page of new ones arrived, and loads at most 500', async () => {
  const { server, list } = openList(200)
  await flushPromises()
  await list.loadMore()
  const newIds = (count: number, name: string) => Array.from({ length: count }, (_, index) => `${name} ${index}`)
  server.ids = [...newIds(120, 'night'), ...server.ids]
  await list.refresh()
  // The third page reaches old rows: 150 loaded rows plus the 70 old ones below them make 220.
  expect(list.state.rows.map(({ id }) => id)).toEqual(server.ids.slice(0, 220))
  server.ids = [...newIds(2000, 'holidays'), ...server.ids]
  await list.refresh()
  expect(list.state.rows.map(({ id }) => id)).toEqual(server.ids.slice(0, 500))
})

test('keeps the end of a very long list when something changes further up', async () => {
  const { server, list, length } = openList(3000)
  await flushPromises()
  while (length() < 2600) await list.loadMore()
  server.ids = server.ids.filter((id) => !['70', '2500'].includes(id))
  await list.refresh()
  // Two removals that the first page can't explain made the list stale, so this reloads 2050 rows
  // and keeps the 549 after them.
  await list.loadMore()
  expect(length()).toBeGreaterThan(2500)
  while (list.state.position?.nextPosition) await list.loadMore()
  expect(new Set(list.state.rows.map(({ id }) => id)).size).toBe(length())
})

test('continues a list although new items arrive with each request', async () => {
  const { server, list } = openList(400)
  const before = [...server.ids]
  await flushPromises()
  server.isBusy = true
  // A failed page leaves the position as it was, so without the error check a lasting failure
  // would loop forever.
  while (list.state.position?.nextPosition && !list.state.error) await list.loadMore()
  const seen = list.state.rows.map(({ id }) => id)
  expect([list.state.error, before.filter((id) => !seen.includes(id)), new Set(seen).size]).toEqual([
    '',
    [],
    seen.length,
  ])
  // The rows must not be loaded again for each new item.
  expect(server.requests).toBeLessThan(40)
})

test('shows a known list immediately, then updates it', async () => {
  const { server, list, listing } = openList(60)
  await flushPromises()
  // Closing the inbox is what remembers its first page.
  list.open(listing('archive'))
  await flushPromises()
  server.ids = ['new', ...server.ids]
  list.open(listing('inbox'))
  expect([list.state.rows[0]?.id, list.state.rows.length, list.state.loading]).toEqual(['0', PAGE, true])
  await flushPromises()
  expect([list.state.rows[0]?.id, list.state.loading]).toEqual(['new', false])
})

test('keeps the previous rows while the user types, until there are new results', async () => {
  const { clock, list, listing, length } = openList(60)
  await flushPromises()
  list.open(listing('a'), 250)
  expect([length(), list.state.outdated]).toEqual([PAGE, true])
  await clock.advance(100)
  expect(list.state.outdated).toBe(true)
  // The clock stands at 100 of 250 ms, so the new rows can't come from the timer.
  list.openNow()
  await flushPromises()
  expect([length(), list.state.outdated]).toEqual([PAGE, false])
})
