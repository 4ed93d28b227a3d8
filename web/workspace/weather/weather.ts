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
  /** The last forecast for the location, unless it is too old. */
  forecast: WeatherReport | null
  locating: boolean
  busy: boolean
  error: string
  /** Incremented to check the age of the forecast. */
  checkCount: number
}

const CHECK_INTERVAL_MS = 600_000
const MAX_FRESH_AGE_MS = 10_800_000
const MAX_AGE_MS = 86_400_000
const INITIAL_STATE = { forecast: null, locating: false, busy: false, error: '' }

/** The weather at the user's location, for the calendar and for the sky in the message reader. */
export class Weather extends Store<WeatherState> {
  readonly #account: Account
  readonly #locate: () => Promise<WeatherPlace>
  /** The number of the current location request. Incrementing it cancels the request. */
  #locateRequest = 0

  constructor(account: Account, environment: Environment, locate = locateDevice) {
    super({ ...INITIAL_STATE, location: null, checkCount: 0 }, account)
    this.#account = account
    this.#locate = locate
    this.effect(
      () => [this.#key],
      (key) => this.#watchStoredLocation(key),
    )
    this.effect(
      () => [],
      () => pollWhileVisible(environment, CHECK_INTERVAL_MS, () => this.set({ checkCount: this.state.checkCount + 1 })),
    )
    this.effect(
      () => [this.#source, this.state.location?.latitude, this.state.location?.longitude, this.state.checkCount],
      () => this.#update(),
    )
  }

  /** Whether weather can be turned on. */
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
    return this.state.forecast?.days[date]
  }

  /** Requests the location of the device. */
  locate = async (): Promise<void> => {
    const request = ++this.#locateRequest
    const isCurrent = () => request === this.#locateRequest
    this.set({ locating: true, error: '' })
    try {
      const location = await this.#locate()
      if (isCurrent()) this.#save({ ...location, unit: this.unit })
    } catch (error) {
      if (isCurrent()) this.set({ error: errorMessage(error, '') })
    }
    if (isCurrent()) this.set({ locating: false })
  }

  /** Loads a new forecast, even if the current one is recent. */
  retry = (): void => {
    const { forecast, checkCount } = this.state
    this.set({ forecast: forecast && { ...forecast, stale: true }, checkCount: checkCount + 1 })
  }

  /** Turns weather off and deletes the location. */
  remove = (): void => {
    this.#locateRequest++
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

  /** Follows changes in other tabs: turning weather off applies to all of them. */
  #watchStoredLocation(key: string): (() => void) | undefined {
    this.#locateRequest++
    this.set({ ...INITIAL_STATE, location: key ? validateWeatherLocation(key) : null })
    return key ? onStoredLocationChange(key, () => this.#setLocation(validateWeatherLocation(key))) : undefined
  }

  #setLocation(location: WeatherLocation | null): void {
    const { location: previous, forecast } = this.state
    const isSamePlace = location?.latitude === previous?.latitude && location?.longitude === previous?.longitude
    this.set({ location, forecast: isSamePlace ? forecast : null })
  }

  #save(location: WeatherLocation | null): void {
    const error = 'This browser could not save the weather preference. It will apply only until you close this page.'
    this.#setLocation(location)
    if (!storeWeatherLocation(this.#key, location)) this.set({ error })
  }

  #update(): (() => void) | undefined {
    const { location, forecast } = this.state
    if (!this.#source || !location) return undefined
    const report = forecast && withAge(forecast, Date.now())
    this.set({ forecast: report })
    if (report && !report.stale) return undefined
    const source = this.#source
    const { latitude, longitude } = location
    this.set({ busy: true, error: '' })
    const cancel = this.request(
      (signal) => source.weather({ latitude, longitude }, signal),
      (report) => this.set({ busy: false, forecast: withAge(report, Date.now()) }),
      (error) => this.set({ busy: false, error: errorMessage(error, 'Weather could not load.') }),
    )
    return () => {
      cancel()
      this.set({ busy: false })
    }
  }
}

/** Returns the report, marked as stale if it is a few hours old. Returns null if it is too old to be shown. */
function withAge(report: WeatherReport, now: number): WeatherReport | null {
  const age = now - report.fetchedAt
  if (age >= MAX_AGE_MS) return null
  return age >= MAX_FRESH_AGE_MS && !report.stale ? { ...report, stale: true } : report
}
