import type { WeatherPlace, WeatherReport } from '../../../shared/calendar/weather.ts'
import { type JsonObject, object, text } from '../../../shared/lib/json.ts'
import { type Fetcher, readBody } from '../../jmap/protocol.ts'
import { Failure } from '../../lib/failure.ts'
import { dailyForecast, weatherUnavailable } from './daily-forecast.ts'

/** The National Weather Service of the United States. */
const SERVICE = 'https://api.weather.gov'
const PATHS = [/^\/points\/-?[\d.]+,-?[\d.]+$/, /^\/gridpoints\/[A-Z]{3}\/\d+,\d+\/forecast$/]
const LARGEST_ANSWER = 2_000_000
const TIMEOUT = 10_000

const FRESH = 3 * 3_600_000
const KEPT = 24 * 3_600_000
const PAUSE = 10 * 60_000
const MOST_DOWNLOADS = 4
const MOST_PLACES = 256

interface Entry {
  report?: Omit<WeatherReport, 'stale'>
  error?: Failure
  /** No other download before. */
  retryAt: number
  pending?: Promise<WeatherReport>
}

/** Rounded to about a kilometre: nobody else learns in which street somebody lives. */
export function weatherPlace(value: unknown): WeatherPlace {
  const { latitude, longitude } = object(value) ? value : {}
  const isWithin = (degrees: unknown, most: number): degrees is number =>
    typeof degrees === 'number' && Math.abs(degrees) <= most
  if (!isWithin(latitude, 90) || !isWithin(longitude, 180))
    throw new Failure(400, 'WEATHER_LOCATION', 'Choose a valid weather location.')
  const rounded = (degrees: number) => Math.round(degrees * 100) / 100
  return { latitude: rounded(latitude), longitude: rounded(longitude) }
}

/** Forecasts by place. Many pages and people ask, the weather service is asked rarely. */
export class CalendarWeather {
  readonly #fetcher: Fetcher
  readonly #now: () => number
  /** The service asks who is calling, to complain before it shuts somebody out: whoever runs this installation. */
  readonly #userAgent: string
  readonly #places = new Map<string, Entry>()

  constructor({ fetcher, now, config }: { fetcher: Fetcher; now: () => number; config: { publicUrl: string } }) {
    this.#fetcher = fetcher
    this.#now = now
    this.#userAgent = `TavroMail/1.0 (${config.publicUrl})`
  }

  async report(place: unknown): Promise<WeatherReport> {
    const { latitude, longitude } = weatherPlace(place)
    const key = `${latitude},${longitude}`
    const known = this.#places.get(key)
    if (known?.pending) return known.pending
    const now = this.#now()
    if (known?.report && now - known.report.fetchedAt < FRESH) return { ...known.report, stale: false }
    if (known && now < known.retryAt) return this.#fallback(known)

    const running = [...this.#places.values()].filter(({ pending }) => pending).length
    if (running >= MOST_DOWNLOADS) throw weatherUnavailable()
    const entry = known ?? this.#newEntry(key)
    entry.pending = this.#refresh(key, entry)
    return entry.pending
  }

  #newEntry(key: string): Entry {
    if (this.#places.size >= MOST_PLACES) {
      const [oldest] = [...this.#places].find(([, { pending }]) => !pending) ?? []
      if (oldest === undefined) throw weatherUnavailable()
      this.#places.delete(oldest)
    }
    const entry: Entry = { retryAt: 0 }
    this.#places.set(key, entry)
    return entry
  }

  async #refresh(key: string, entry: Entry): Promise<WeatherReport> {
    try {
      entry.report = await this.#download(key)
      entry.retryAt = 0
      return { ...entry.report, stale: false }
    } catch (error) {
      entry.error = error instanceof Failure ? error : weatherUnavailable()
      entry.retryAt = this.#now() + PAUSE
      return this.#fallback(entry)
    } finally {
      entry.pending = undefined
    }
  }

  /** What was known last, as long as it is of use. */
  #fallback({ report, error }: Entry): WeatherReport {
    if (report && this.#now() - report.fetchedAt < KEPT) return { ...report, stale: true }
    throw error ?? weatherUnavailable()
  }

  async #download(key: string): Promise<Omit<WeatherReport, 'stale'>> {
    const { forecast, relativeLocation, timeZone } = await this.#ask(`${SERVICE}/points/${key}`)
    if (!text(forecast)) throw weatherUnavailable()
    const { periods } = await this.#ask(forecast)
    const near = object(relativeLocation) && object(relativeLocation.properties) ? relativeLocation.properties : {}
    const names = [near.city, near.state].filter((name) => text(name))
    return {
      days: dailyForecast(periods),
      place: names.join(', ').slice(0, 150) || 'Selected location',
      timeZone: text(timeZone) ? timeZone.slice(0, 100) : '',
      fetchedAt: this.#now(),
    }
  }

  /** Asks the weather service only, and for these two things only, whatever its answers point to. */
  async #ask(address: string): Promise<JsonObject> {
    const url = URL.parse(address)
    if (url?.href !== `${SERVICE}${url?.pathname}` || !PATHS.some((path) => path.test(url.pathname)))
      throw weatherUnavailable()
    const response = await this.#fetcher(url.href, {
      headers: { 'user-agent': this.#userAgent, accept: 'application/geo+json, application/json' },
      redirect: 'manual',
      signal: AbortSignal.timeout(TIMEOUT),
    })
    if (!response.ok) {
      response.body?.cancel().catch(() => {})
      throw response.status === 404 ? notCovered() : weatherUnavailable()
    }
    const bytes = await readBody(response, LARGEST_ANSWER).catch(() => {
      throw weatherUnavailable()
    })
    const answer: unknown = JSON.parse(bytes.toString('utf8'))
    if (!object(answer) || !object(answer.properties)) throw weatherUnavailable()
    return answer.properties
  }
}

const notCovered = () =>
  new Failure(
    422,
    'WEATHER_COVERAGE',
    'The National Weather Service does not cover this location. Calendar weather currently supports U.S. forecast areas.',
  )
