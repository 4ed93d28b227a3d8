export interface WeatherDay {
  temperatureF: number
  /** The night's, beside the day's own. */
  lowF: number | null
  daytime: boolean
  sky: string
}

export interface WeatherReport {
  /** By the day at the place, "2031-03-03". */
  days: Record<string, WeatherDay>
  place: string
  timeZone: string
  /** In milliseconds. */
  fetchedAt: number
  /** A newer one could not be had. */
  stale: boolean
}

export interface WeatherPlace {
  latitude: number
  longitude: number
}
