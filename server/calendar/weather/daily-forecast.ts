/*
 * Turns the list of day and night periods that the weather service sends into one record for each
 * date. Each period is checked by itself, and an unusable one is dropped without affecting the
 * rest. The whole forecast only fails if the list is missing or too long, or if nothing usable
 * remains.
 */
import type { WeatherDay } from '../../../shared/calendar/weather.ts'
import { isObject, type JsonObject } from '../../../shared/lib/json.ts'
import { Failure } from '../../lib/failure.ts'

const MAX_PERIODS = 32
const MAX_SKY_LENGTH = 250
const MIN_FAHRENHEIT = -150
const MAX_FAHRENHEIT = 160

export const weatherUnavailable = () =>
  new Failure(503, 'WEATHER_UNAVAILABLE', 'Weather is temporarily unavailable. Try again later.')

interface Period {
  date: string
  daytime: boolean
  temperatureF: number
  sky: string
}

/** Returns the forecast for each local date: that of the day, with the low of the night. */
export function dailyForecast(periods: unknown): Record<string, WeatherDay> {
  if (!Array.isArray(periods) || periods.length > MAX_PERIODS) throw weatherUnavailable()
  const dates = Map.groupBy(periods.flatMap(readPeriod), ({ date }) => date)
  if (dates.size === 0) throw weatherUnavailable()
  return Object.fromEntries(Array.from(dates, ([date, periodsOfDay]) => [date, dayOf(periodsOfDay)]))
}

function dayOf(periods: Period[]): WeatherDay {
  // A date may have only a night, for example if the forecast starts in the evening. Then the
  // night provides the temperature, and the low is null.
  const { temperatureF, daytime, sky } = periods.find((period) => period.daytime) ?? periods[0]!
  const night = daytime ? periods.find((period) => !period.daytime) : undefined
  return { temperatureF, lowF: night?.temperatureF ?? null, daytime, sky }
}

function readPeriod(period: unknown): Period[] {
  if (!isObject(period)) return []
  const { startTime, isDaytime: daytime, shortForecast } = period
  const isTime =
    typeof startTime === 'string' && /^\d{4}-\d\d-\d\dT/.test(startTime) && !Number.isNaN(Date.parse(startTime))
  const temperatureF = fahrenheit(period)
  if (!isTime || typeof daytime !== 'boolean' || temperatureF === undefined) return []
  const sky = typeof shortForecast === 'string' ? shortForecast.slice(0, MAX_SKY_LENGTH) : ''
  // The date is cut from the text and not converted, so "2031-03-03T23:30:00-05:00" stays on March
  // 3, although it is March 4 in UTC.
  return [{ date: startTime.slice(0, 10), daytime, temperatureF, sky }]
}

/** The service sends a number and a unit, or an object with both ("wmoUnit:degC"). */
function fahrenheit({ temperature, temperatureUnit }: JsonObject): number | undefined {
  const hasUnitCode = isObject(temperature)
  const value = hasUnitCode ? temperature.value : temperature
  // "wmoUnit:degC" is reduced to "degC" and then to "C".
  const unit = hasUnitCode ? String(temperature.unitCode).split(':').at(-1)?.replace('deg', '') : temperatureUnit
  if (typeof value !== 'number' || (unit !== 'F' && unit !== 'C')) return undefined
  // 25 °C gives 25 * 9 / 5 + 32 = 77 °F. The range is checked after the conversion, so it applies
  // to both units.
  const degrees = unit === 'F' ? value : (value * 9) / 5 + 32
  return degrees >= MIN_FAHRENHEIT && degrees <= MAX_FAHRENHEIT ? degrees : undefined
}
