import type { WeatherDay } from '../../../shared/calendar/weather.ts'
import { type JsonObject, object } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'

const MOST_PERIODS = 32
const LONGEST_SKY = 250
const COLDEST = -150
const HOTTEST = 160

export const weatherUnavailable = () =>
  new Failure(503, 'WEATHER_UNAVAILABLE', 'Weather is temporarily unavailable. Try again later.')

interface Period {
  date: string
  daytime: boolean
  temperatureF: number
  sky: string
}

/** One entry for each day, as the place counts days: the day's forecast, with the lowest of its night. */
export function dailyForecast(periods: unknown): Record<string, WeatherDay> {
  if (!Array.isArray(periods) || periods.length > MOST_PERIODS) throw weatherUnavailable()
  const dates = Map.groupBy(periods.flatMap(readPeriod), ({ date }) => date)
  if (dates.size === 0) throw weatherUnavailable()
  return Object.fromEntries(Array.from(dates, ([date, all]) => [date, dayOf(all)]))
}

function dayOf(periods: Period[]): WeatherDay {
  const { temperatureF, daytime, sky } = periods.find((period) => period.daytime) ?? periods[0]!
  const night = daytime ? periods.find((period) => !period.daytime) : undefined
  return { temperatureF, lowF: night?.temperatureF ?? null, daytime, sky }
}

function readPeriod(period: unknown): Period[] {
  if (!object(period)) return []
  const { startTime, isDaytime: daytime, shortForecast } = period
  const isTime =
    typeof startTime === 'string' && /^\d{4}-\d\d-\d\dT/.test(startTime) && !Number.isNaN(Date.parse(startTime))
  const temperatureF = fahrenheit(period)
  if (!isTime || typeof daytime !== 'boolean' || temperatureF === undefined) return []
  const sky = typeof shortForecast === 'string' ? shortForecast.slice(0, LONGEST_SKY) : ''
  return [{ date: startTime.slice(0, 10), daytime, temperatureF, sky }]
}

/** Written as a number with a unit beside it, or as both in one ("wmoUnit:degC"). */
function fahrenheit({ temperature, temperatureUnit }: JsonObject): number | undefined {
  const isPair = object(temperature)
  const value = isPair ? temperature.value : temperature
  const unit = isPair ? String(temperature.unitCode).split(':').at(-1)?.replace('deg', '') : temperatureUnit
  if (typeof value !== 'number' || (unit !== 'F' && unit !== 'C')) return undefined
  const degrees = unit === 'F' ? value : (value * 9) / 5 + 32
  return degrees >= COLDEST && degrees <= HOTTEST ? degrees : undefined
}
