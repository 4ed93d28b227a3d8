/*
 * Tests the weather cache and the conversion of forecasts without a network or a real clock. Each
 * test of the cache creates its own fake service, moves time by changing `state.now`, and makes
 * requests fail by changing `state.status`. The list of recorded requests shows whether an answer
 * came from the cache.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { CalendarWeather, weatherPlace } from './calendar-weather.ts'
import { dailyForecast } from './daily-forecast.ts'

const FORECAST = 'https://api.weather.gov/gridpoints/OKX/33,35/forecast'
/**
 * `more` comes last, so it can replace any of the default members.
 */
const period = (startTime: string, isDaytime: boolean, temperature: unknown, more: JsonObject = {}) => ({
  ...{ startTime, isDaytime, temperature, temperatureUnit: 'F', shortForecast: 'Sunny', ...more },
})
const periods = [period('2031-03-03T06:00:00-05:00', true, 50), period('2031-03-03T18:00:00-05:00', false, 30)]

/** A fake weather service that records its requests. */
function service(forecast = FORECAST) {
  const requests: string[] = []
  const state = { now: 1_000_000, status: 200 }
  const userAgents = new Set<string | null>()
  const fetcher = async (url: string, { headers }: RequestInit) => {
    requests.push(url)
    userAgents.add(new Headers(headers).get('user-agent'))
    const nearestTown = { properties: { city: 'New York', state: 'NY' } }
    const point = { forecast, relativeLocation: nearestTown, timeZone: 'America/New_York' }
    // Both resources are served by one function: an address with "/points/" gets the place and the
    // forecast address, any other gets the periods.
    const properties = url.includes('/points/') ? point : { periods }
    return state.status === 200 ? Response.json({ properties }) : new Response('', { status: state.status })
  }
  const config = { publicUrl: 'https://mail.example/tavro/' }
  return { requests, userAgents, state, weather: new CalendarWeather({ fetcher, now: () => state.now, config }) }
}
const place = { latitude: 40.71284, longitude: -74.00601 }

test('downloads the forecast for a rounded location once, and again after three hours', async () => {
  const { requests, userAgents, state, weather } = service()
  // Both calls start before the first download ends, so they share it.
  const [report, second] = await Promise.all([weather.report(place), weather.report(place)])
  expect(report).toEqual({
    days: { '2031-03-03': { temperatureF: 50, lowF: 30, daytime: true, sky: 'Sunny' } },
    ...{ place: 'New York, NY', timeZone: 'America/New_York', fetchedAt: 1_000_000, stale: false },
  })
  expect(second).toEqual(report)
  await weather.report(place)
  // Three reports took only two requests: one for the point and one for its forecast.
  expect(requests).toEqual(['https://api.weather.gov/points/40.71,-74.01', FORECAST])
  expect([...userAgents]).toEqual(['TavroMail/1.0 (https://mail.example/tavro/)'])
  // At exactly three hours a report no longer counts as fresh.
  state.now += 3 * 3_600_000
  expect(await weather.report(place)).toMatchObject({ fetchedAt: state.now })
})

test('returns the last report for a day if the service fails, and waits before it tries again', async () => {
  const { requests, state, weather } = service()
  await weather.report(place)
  state.now += 3 * 3_600_000
  state.status = 500
  expect(await weather.report(place)).toMatchObject({ stale: true })
  expect(await weather.report(place)).toMatchObject({ stale: true })
  // The first two requests filled the cache. The third is the failed refresh, which stops at the
  // point. The second stale report came without a request, because the wait had begun.
  expect(requests).toHaveLength(3)
  // The report is now 3 + 21 = 24 hours old, which is just too old to be returned. The wait is
  // over as well, so the service is asked again and fails.
  state.now += 21 * 3_600_000
  await expect(weather.report(place)).rejects.toMatchObject({ code: 'WEATHER_UNAVAILABLE' })
  state.status = 404
  // This place has no entry yet, so neither an old report nor a wait hides the new status.
  await expect(weather.report({ latitude: 1, longitude: 1 })).rejects.toMatchObject({ code: 'WEATHER_COVERAGE' })
})

// Another host, a query, credentials, and a path that isn't a forecast.
test.each([
  'https://elsewhere.test/gridpoints/OKX/33,35/forecast',
  `${FORECAST}?a=b`,
  'https://a@api.weather.gov/gridpoints/OKX/33,35/forecast',
  'https://api.weather.gov/alerts',
])('does not fetch a forecast from %s', async (forecast) => {
  const { requests, weather } = service(forecast)
  await expect(weather.report(place)).rejects.toMatchObject({ code: 'WEATHER_UNAVAILABLE' })
  // Only the point was requested, so the address was rejected before it reached the fetcher.
  expect(requests).toHaveLength(1)
})

test('groups periods by local date, converts to Fahrenheit, and skips invalid ones', () => {
  const celsius = { value: 25, unitCode: 'wmoUnit:degC' }
  const days = dailyForecast([
    period('2031-03-03T23:30:00-05:00', false, celsius),
    period('2031-03-04T06:00:00-05:00', true, 900),
    period('tomorrow', true, 50),
  ])
  // 900 °F is out of range and "tomorrow" isn't a time, so March 4 is missing entirely. The
  // remaining night has no day, so its 77 °F is the temperature and not the low.
  expect(days).toEqual({ '2031-03-03': { temperatureF: 77, lowF: null, daytime: false, sky: 'Sunny' } })
  expect(() => dailyForecast([])).toThrow('unavailable')
  expect(() => weatherPlace({ latitude: 90.5, longitude: 0 })).toThrow('location')
  expect(() => weatherPlace({ latitude: '40', longitude: 0 })).toThrow('location')
})
