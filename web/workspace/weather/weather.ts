import type { WeatherDay, WeatherPlace, WeatherReport } from '../../../shared/calendar/weather.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import type { Environment } from '../../lib/environment.ts'
import { errorMessage } from '../../lib/error-message.ts'
import { pollWhileVisible } from '../../lib/poll-while-visible.ts'
import { Store } from '../../lib/store.ts'
import type { Account } from '../account.ts'
import {
  locateDevice,
  onStoredLocationChange,
  storeWeatherLocation,
  type TemperatureUnit,
  validateWeatherLocation,
  type WeatherLocation,
} from './weather-location.ts'

interface WeatherState {
  location: WeatherLocation | null
  /** The last forecast for that place, unless it has become too old. */
  data: WeatherReport | null
  locating: boolean
  busy: boolean
  error: string
  /** Rises when it is time to see whether the forecast is still good. */
  looks: number
}

const LOOK_INTERVAL = 600_000
const FRESH = 10_800_000
const LONGEST_SHOWN = 86_400_000
const NOTHING = { data: null, locating: false, busy: false, error: '' }

/** The weather at a place that the user chose, for the calendar and for the reader's sky. */
export class Weather extends Store<WeatherState> {
  readonly #account: Account
  readonly #locate: () => Promise<WeatherPlace>
  /** Of the device's position that is waited for; another one ends the wait. */
  #request = 0

  constructor(account: Account, environment: Environment, locate = locateDevice) {
    super({ ...NOTHING, location: null, looks: 0 }, account)
    this.#account = account
    this.#locate = locate
    this.effect(
      () => [this.#key],
      (key) => this.#followStored(key),
    )
    this.effect(
      () => [],
      () => pollWhileVisible(environment, LOOK_INTERVAL, () => this.set({ looks: this.state.looks + 1 })),
    )
    this.effect(
      () => [this.#source, this.state.location?.latitude, this.state.location?.longitude, this.state.looks],
      () => this.#look(),
    )
  }

  /** Somebody can turn weather on. */
  get available(): boolean {
    return this.#source !== undefined
  }

  get enabled(): boolean {
    return this.state.location !== null
  }

  get unit(): TemperatureUnit {
    return this.state.location?.unit ?? 'F'
  }

  day(date: string): WeatherDay | undefined {
    return this.state.data?.days[date]
  }

  /** Asks the device where it is. */
  locate = async (): Promise<void> => {
    const request = ++this.#request
    const isWanted = () => request === this.#request
    this.set({ locating: true, error: '' })
    try {
      const place = await this.#locate()
      if (isWanted()) this.#save({ ...place, unit: this.unit })
    } catch (error) {
      if (isWanted()) this.set({ error: errorMessage(error, '') })
    }
    if (isWanted()) this.set({ locating: false })
  }

  /** Asks for a new forecast, however good the old one is. */
  retry = (): void => {
    const { data, looks } = this.state
    this.set({ data: data && { ...data, stale: true }, looks: looks + 1 })
  }

  /** Turns weather off and forgets the place. */
  remove = (): void => {
    this.#request++
    this.set({ locating: false, error: '' })
    this.#save(null)
  }

  changeUnit(unit: TemperatureUnit): void {
    const { location } = this.state
    if (location) this.#save({ ...location, unit })
  }

  get #source(): CalendarSource | undefined {
    const { calendar } = this.#account.state.source
    return calendar?.accounts.length ? calendar : undefined
  }

  get #key(): string {
    return this.#source ? `tavro-calendar-weather-v1:${this.#source.weatherScope}` : ''
  }

  /** Who turns weather off in one tab wants it off in all. */
  #followStored(key: string): (() => void) | undefined {
    this.#request++
    this.set({ ...NOTHING, location: key ? validateWeatherLocation(key) : null })
    return key ? onStoredLocationChange(key, () => this.#choose(validateWeatherLocation(key))) : undefined
  }

  #choose(location: WeatherLocation | null): void {
    const { location: before, data } = this.state
    const isSamePlace = location?.latitude === before?.latitude && location?.longitude === before?.longitude
    this.set({ location, data: isSamePlace ? data : null })
  }

  #save(location: WeatherLocation | null): void {
    const error = 'This browser could not save the weather preference. It will apply only until you close this page.'
    this.#choose(location)
    if (!storeWeatherLocation(this.#key, location)) this.set({ error })
  }

  #look(): (() => void) | undefined {
    const { location, data } = this.state
    if (!this.#source || !location) return undefined
    const shown = data && aged(data, Date.now())
    this.set({ data: shown })
    if (shown && !shown.stale) return undefined
    const source = this.#source
    const { latitude, longitude } = location
    this.set({ busy: true, error: '' })
    const end = this.request(
      (signal) => source.weather({ latitude, longitude }, signal),
      (report) => this.set({ busy: false, data: aged(report, Date.now()) }),
      (error) => this.set({ busy: false, error: errorMessage(error, 'Weather could not load.') }),
    )
    return () => {
      end()
      this.set({ busy: false })
    }
  }
}

/** The report as it may be shown now, if at all. */
function aged(report: WeatherReport, now: number): WeatherReport | null {
  const age = now - report.fetchedAt
  if (age >= LONGEST_SHOWN) return null
  return age >= FRESH && !report.stale ? { ...report, stale: true } : report
}
