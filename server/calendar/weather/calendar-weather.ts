/*
 * Answers a request for the weather at a location from memory where possible, and otherwise with
 * two requests to the service: the first turns the coordinates into a forecast address and a town
 * name, the second reads the forecast periods from that address. The rounded coordinates serve as
 * both cache key and request path, so nearby locations share an entry. An entry holds the last
 * report, the last error, the time of the next try and the running download, and these decide
 * whether a caller gets a fresh report, an old one marked as stale, or an error.
 */
import type { WeatherPlace, WeatherReport } from '../../../shared/calendar/weather.ts'
import { isNonEmptyString, isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { type Fetcher, readBody } from '../../jmap/protocol.ts'
import { Failure } from '../../lib/failure.ts'
import { dailyForecast, weatherUnavailable } from './daily-forecast.ts'

/** The National Weather Service of the United States. */
const SERVICE = 'https://api.weather.gov'
/**
 * The patterns are anchored at both ends: "/gridpoints/OKX/33,35/forecast" matches, "/alerts"
 * doesn't.
 */
const PATHS = [/^\/points\/-?[\d.]+,-?[\d.]+$/, /^\/gridpoints\/[A-Z]{3}\/\d+,\d+\/forecast$/]
const MAX_RESPONSE_BYTES = 2_000_000
const TIMEOUT_MS = 10_000

/**
 * A report younger than three hours is returned without a request. Between three and 24 hours it
 * is only used after a failed download, and marked as stale.
 */
const REFRESH_INTERVAL_MS = 3 * 3_600_000
const MAX_AGE_MS = 24 * 3_600_000
const RETRY_DELAY_MS = 10 * 60_000
const MAX_DOWNLOADS = 4
const MAX_PLACES = 256

interface CachedPlace {
  report?: Omit<WeatherReport, 'stale'>
  error?: Failure
  /** When to try again after a failure. */
  retryAt: number
  /**
   * Set while a download runs. Such an entry must not be evicted, and counts towards
   * MAX_DOWNLOADS.
   */
  pending?: Promise<WeatherReport>
}

/** Rounds a location to about a kilometer, so that the weather service does not learn in which street someone lives. */
export function weatherPlace(value: unknown): WeatherPlace {
  const { latitude, longitude } = objectOf(value)
  // NaN is a number by type, but fails the comparison, so it is rejected too.
  const isWithin = (degrees: unknown, max: number): degrees is number =>
    typeof degrees === 'number' && Math.abs(degrees) <= max
  if (!isWithin(latitude, 90) || !isWithin(longitude, 180))
    throw new Failure(400, 'WEATHER_LOCATION', 'Choose a valid weather location.')
  // Two decimals: 40.71284 becomes 40.71, and -74.00601 becomes -74.01.
  const rounded = (degrees: number) => Math.round(degrees * 100) / 100
  return { latitude: rounded(latitude), longitude: rounded(longitude) }
}

/** Downloads forecasts, and caches them by location for all users. */
export class CalendarWeather {
  readonly #fetcher: Fetcher
  readonly #now: () => number
  /**
   * The service wants a contact for complaints before it blocks a client, so this has the address of the installation.
   */
  readonly #userAgent: string
  readonly #places = new Map<string, CachedPlace>()

  constructor({ fetcher, now, config }: { fetcher: Fetcher; now: () => number; config: { publicUrl: string } }) {
    this.#fetcher = fetcher
    this.#now = now
    this.#userAgent = `TavroMail/1.0 (${config.publicUrl})`
  }

  async report(place: unknown): Promise<WeatherReport> {
    const { latitude, longitude } = weatherPlace(place)
    const key = `${latitude},${longitude}`
    const cached = this.#places.get(key)
    // Callers that arrive during a download share its promise, and so its result or its error.
    if (cached?.pending) return cached.pending
    const now = this.#now()
    if (cached?.report && now - cached.report.fetchedAt < REFRESH_INTERVAL_MS) return { ...cached.report, stale: false }
    // Within ten minutes after a failure, the service isn't asked again: the caller gets the stale
    // report or the stored error.
    if (cached && now < cached.retryAt) return this.#fallback(cached)

    const downloads = [...this.#places.values()].filter(({ pending }) => pending).length
    // Checked before an entry is created, so that a refused request doesn't evict another place.
    if (downloads >= MAX_DOWNLOADS) throw weatherUnavailable()
    const entry = cached ?? this.#newEntry(key)
    // There is no await between the check for a pending download and this line, so two callers
    // can't both start one. The refresh awaits at least once before its finally block clears the
    // field, so the clearing comes after this assignment.
    entry.pending = this.#refresh(key, entry)
    return entry.pending
  }

  #newEntry(key: string): CachedPlace {
    if (this.#places.size >= MAX_PLACES) {
      // A Map keeps the order of insertion, so this finds the place that was added first, not the
      // one used least recently. A refresh reuses its entry and doesn't move it to the end.
      const [oldest] = [...this.#places].find(([, { pending }]) => !pending) ?? []
      if (oldest === undefined) throw weatherUnavailable()
      this.#places.delete(oldest)
    }
    const entry: CachedPlace = { retryAt: 0 }
    this.#places.set(key, entry)
    return entry
  }

  async #refresh(key: string, entry: CachedPlace): Promise<WeatherReport> {
    try {
      entry.report = await this.#download(key)
      entry.retryAt = 0
      return { ...entry.report, stale: false }
    } catch (error) {
      // Failures keep their code, such as the one for a location without coverage. Others, such as
      // a timeout or invalid JSON, become the general error.
      entry.error = error instanceof Failure ? error : weatherUnavailable()
      entry.retryAt = this.#now() + RETRY_DELAY_MS
      // If there is no usable report, this throws, which rejects the promise for everyone who
      // waits for it.
      return this.#fallback(entry)
    } finally {
      entry.pending = undefined
    }
  }

  /** Returns the last report, unless it is too old. */
  #fallback({ report, error }: CachedPlace): WeatherReport {
    if (report && this.#now() - report.fetchedAt < MAX_AGE_MS) return { ...report, stale: true }
    throw error ?? weatherUnavailable()
  }

  async #download(key: string): Promise<Omit<WeatherReport, 'stale'>> {
    const { forecast, relativeLocation, timeZone } = await this.#fetchProperties(`${SERVICE}/points/${key}`)
    if (!isNonEmptyString(forecast)) throw weatherUnavailable()
    // This address comes from the response of the service, so it has to pass the same check as the
    // first one.
    const { periods } = await this.#fetchProperties(forecast)
    const nearestTown = objectOf(objectOf(relativeLocation).properties)
    const names = [nearestTown.city, nearestTown.state].filter((name) => isNonEmptyString(name))
    return {
      days: dailyForecast(periods),
      place: names.join(', ').slice(0, 150) || 'Selected location',
      timeZone: isNonEmptyString(timeZone) ? timeZone.slice(0, 100) : '',
      fetchedAt: this.#now(),
    }
  }

  /** Fetches only these two resources of the weather service, whatever URLs its responses contain. */
  async #fetchProperties(address: string): Promise<JsonObject> {
    const url = URL.parse(address)
    // An address that can't be parsed gives null and fails here as well. Comparing the whole href
    // rules out another host, credentials, a port, a query or a fragment.
    if (url?.href !== `${SERVICE}${url?.pathname}` || !PATHS.some((path) => path.test(url.pathname)))
      throw weatherUnavailable()
    // A redirect isn't followed. Its response isn't ok, so it ends as an error below.
    const response = await this.#fetcher(url.href, {
      headers: { 'user-agent': this.#userAgent, accept: 'application/geo+json, application/json' },
      redirect: 'manual',
      signal: AbortSignal.timeout(TIMEOUT_MS),
    })
    if (!response.ok) {
      // The body isn't needed. An error while cancelling it must not replace the one thrown next.
      response.body?.cancel().catch(() => {})
      throw response.status === 404 ? notCovered() : weatherUnavailable()
    }
    const bytes = await readBody(response, MAX_RESPONSE_BYTES).catch(() => {
      throw weatherUnavailable()
    })
    const content: unknown = JSON.parse(bytes.toString('utf8'))
    if (!isObject(content) || !isObject(content.properties)) throw weatherUnavailable()
    return content.properties
  }
}

const notCovered = () =>
  new Failure(
    422,
    'WEATHER_COVERAGE',
    'The National Weather Service does not cover this location. Calendar weather currently supports U.S. forecast areas.',
  )
