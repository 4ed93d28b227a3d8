import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { CalendarWeather, weatherPlace } from './calendar-weather.ts'
import { dailyForecast } from './daily-forecast.ts'

const FORECAST = 'https://api.weather.gov/gridpoints/OKX/33,35/forecast'
const period = (startTime: string, isDaytime: boolean, temperature: unknown, more: JsonObject = {}) => ({
  ...{ startTime, isDaytime, temperature, temperatureUnit: 'F', shortForecast: 'Sunny', ...more },
})
const periods = [period('2031-03-03T06:00:00-05:00', true, 50), period('2031-03-03T18:00:00-05:00', false, 30)]

/** The weather service with its answers by path, and what it was asked. */
function service(forecast = FORECAST) {
  const asked: string[] = []
  const state = { now: 1_000_000, status: 200 }
  const callers = new Set<string | null>()
  const fetcher = async (url: string, { headers }: RequestInit) => {
    asked.push(url)
    callers.add(new Headers(headers).get('user-agent'))
    const near = { properties: { city: 'New York', state: 'NY' } }
    const point = { forecast, relativeLocation: near, timeZone: 'America/New_York' }
    const properties = url.includes('/points/') ? point : { periods }
    return state.status === 200 ? Response.json({ properties }) : new Response('', { status: state.status })
  }
  const config = { publicUrl: 'https://mail.example/tavro/' }
  return { asked, callers, state, weather: new CalendarWeather({ fetcher, now: () => state.now, config }) }
}
const place = { latitude: 40.71284, longitude: -74.00601 }

test('a place is asked for once, roughly, and again after three hours', async () => {
  const { asked, callers, state, weather } = service()
  const [report, same] = await Promise.all([weather.report(place), weather.report(place)])
  expect(report).toEqual({
    days: { '2031-03-03': { temperatureF: 50, lowF: 30, daytime: true, sky: 'Sunny' } },
    ...{ place: 'New York, NY', timeZone: 'America/New_York', fetchedAt: 1_000_000, stale: false },
  })
  expect(same).toEqual(report)
  await weather.report(place)
  expect(asked).toEqual(['https://api.weather.gov/points/40.71,-74.01', FORECAST])
  expect([...callers]).toEqual(['TavroMail/1.0 (https://mail.example/tavro/)'])
  state.now += 3 * 3_600_000
  expect(await weather.report(place)).toMatchObject({ fetchedAt: state.now })
})

test('after a failure the last report serves for a day, and the service is left alone for a while', async () => {
  const { asked, state, weather } = service()
  await weather.report(place)
  state.now += 3 * 3_600_000
  state.status = 500
  expect(await weather.report(place)).toMatchObject({ stale: true })
  expect(await weather.report(place)).toMatchObject({ stale: true })
  expect(asked).toHaveLength(3)
  state.now += 21 * 3_600_000
  await expect(weather.report(place)).rejects.toMatchObject({ code: 'WEATHER_UNAVAILABLE' })
  state.status = 404
  await expect(weather.report({ latitude: 1, longitude: 1 })).rejects.toMatchObject({ code: 'WEATHER_COVERAGE' })
})

test.each([
  'https://elsewhere.test/gridpoints/OKX/33,35/forecast',
  `${FORECAST}?a=b`,
  'https://a@api.weather.gov/gridpoints/OKX/33,35/forecast',
  'https://api.weather.gov/alerts',
])('the forecast is never fetched from %s', async (forecast) => {
  const { asked, weather } = service(forecast)
  await expect(weather.report(place)).rejects.toMatchObject({ code: 'WEATHER_UNAVAILABLE' })
  expect(asked).toHaveLength(1)
})

test('days are those of the place, in Fahrenheit; what makes no sense is left out', () => {
  const celsius = { value: 25, unitCode: 'wmoUnit:degC' }
  const days = dailyForecast([
    period('2031-03-03T23:30:00-05:00', false, celsius),
    period('2031-03-04T06:00:00-05:00', true, 900),
    period('tomorrow', true, 50),
  ])
  expect(days).toEqual({ '2031-03-03': { temperatureF: 77, lowF: null, daytime: false, sky: 'Sunny' } })
  expect(() => dailyForecast([])).toThrow('unavailable')
  expect(() => weatherPlace({ latitude: 90.5, longitude: 0 })).toThrow('location')
  expect(() => weatherPlace({ latitude: '40', longitude: 0 })).toThrow('location')
})
