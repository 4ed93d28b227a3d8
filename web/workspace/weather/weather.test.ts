/*
 * Tests the weather store together with its stored location, and the text helpers. `start` builds
 * a store on a fake service that records requests and can be made to fail. Time has two parts, the
 * faked `Date` for the age of a forecast and a `TestClock` for the periodic checks, and `pass`
 * moves both.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import type { WeatherPlace, WeatherReport } from '../../../shared/calendar/weather.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { flushPromises, TestClock, testEnvironment } from '../../lib/test-clock.ts'
import { testWorkspace } from '../test-workspace.ts'
import { Weather } from './weather.ts'
import { formatTemperature, weatherEmoji } from './weather-text.ts'

const KEY = 'tavro-calendar-weather-v1:mira'
const HOUR = 3_600_000
const stored = new Map<string, string>()

beforeEach(() => {
  stored.clear()
  // The store listens for `storage` events on `window`, so a bare event target is enough to
  // imitate another tab.
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  })
  // Only `Date` is faked; promises and real timers keep working.
  vi.useFakeTimers({ toFake: ['Date'] })
})

async function start(locate: () => Promise<WeatherPlace> = async () => ({ latitude: 47.61, longitude: -122.33 })) {
  const clock = new TestClock()
  const service = { requests: [] as WeatherPlace[], failing: false }
  const weather = async (place: WeatherPlace): Promise<WeatherReport> => {
    service.requests.push(place)
    if (service.failing) throw new Error('No forecast today.')
    const day = { temperatureF: 50, lowF: null, daytime: true, sky: 'Sunny' }
    return { days: { '2031-03-03': day }, place: 'Seattle', timeZone: 'UTC', fetchedAt: Date.now(), stale: false }
  }
  // The account list must not be empty, or the store sees no source. The scope "mira" completes
  // the storage key in `KEY`.
  const calendar = { accounts: [{ id: 'a' }], weatherScope: 'mira', weather } as unknown as CalendarSource
  const { account } = testWorkspace({ calendar })
  const store = new Weather(account, testEnvironment(clock), locate)
  store.start()
  await flushPromises()
  const pass = async (time: number) => {
    // The date must move first: the check that the clock then triggers compares `fetchedAt` with
    // `Date.now()`.
    vi.setSystemTime(Date.now() + time)
    await clock.advance(600_000)
  }
  return { store, service, pass }
}

test('requests a new forecast when the old one is outdated, keeps that one if this fails, and drops it after a day', async () => {
  // The lowercase unit is not "C", so it is read as "F", and the coordinates are rounded to two
  // decimals before the request.
  stored.set(KEY, JSON.stringify({ latitude: 47.6062, longitude: -122.3321, unit: 'c' }))
  const { store, service, pass } = await start()
  expect(service.requests).toEqual([{ latitude: 47.61, longitude: -122.33 }])
  expect([store.unit, store.day('2031-03-03')?.sky]).toEqual(['F', 'Sunny'])
  // Two hours is below the three-hour limit, so the check sends no request. The next step reaches
  // four hours and does.
  await pass(2 * HOUR)
  expect(service.requests).toHaveLength(1)
  service.failing = true
  await pass(2 * HOUR)
  expect(service.requests).toHaveLength(2)
  expect(store.state).toMatchObject({ forecast: { stale: true }, error: 'No forecast today.', busy: false })
  // The forecast is now 25 hours old, past the limit of 24, and the service still fails, so
  // nothing replaces it.
  await pass(21 * HOUR)
  expect(store.state.forecast).toBeNull()
})

test('stores a location only if the device returns one and the user has not turned weather off meanwhile', async () => {
  const device = Promise.withResolvers<WeatherPlace>()
  const { store, service } = await start(() => device.promise)
  const located = store.locate()
  // Removing raises the request number, so the position that arrives afterwards is ignored.
  store.remove()
  device.resolve({ latitude: 1, longitude: 2 })
  await located
  expect([store.enabled, store.state.locating, service.requests]).toEqual([false, false, []])
  await store.locate()
  // Changing the unit keeps the coordinates, so the forecast stays valid and the total remains one
  // request.
  store.changeUnit('C')
  await flushPromises()
  expect(JSON.parse(stored.get(KEY)!)).toEqual({ latitude: 1, longitude: 2, unit: 'C' })
  expect(service.requests).toHaveLength(1)

  // Turned off in another tab.
  stored.clear()
  // The key has to match, because the listener skips events for other keys. It then reads the
  // emptied storage and gets null.
  window.dispatchEvent(Object.assign(new Event('storage'), { key: KEY }))
  expect([store.enabled, store.state.forecast]).toEqual([false, null])
})

test.each([
  ['Partly Cloudy', true, '\u{1F324}\uFE0F'],
  ['Partly Cloudy', false, '\u2601\uFE0F'],
  ['Chance Rain Showers', true, '\u{1F327}\uFE0F'],
  ['Clear', false, '\u{1F319}'],
  ['Hot', true, '\u{1F321}\uFE0F'],
])('%s (daytime: %s) is shown as %s', (sky, daytime, emoji) => expect(weatherEmoji(sky, daytime)).toBe(emoji))

test('rounds temperatures in the displayed unit', () => {
  // 31.9 °F is about -0.06 °C, which must appear as a plain zero.
  expect([formatTemperature(50, 'C'), formatTemperature(32.5, 'F'), formatTemperature(31.9, 'C')]).toEqual([
    '10°',
    '33°',
    '0°',
  ])
})
