export interface WeatherDay {
  temperatureF: number
  /** The low of the night, if the forecast is for the day. */
  lowF: number | null
  daytime: boolean
  sky: string
}

export interface WeatherReport {
  /** By local date, "2031-03-03". */
  days: Record<string, WeatherDay>
  place: string
  timeZone: string
  /** In milliseconds since 1970. */
  fetchedAt: number
  /** A newer forecast could not be loaded. */
  stale: boolean
}

export interface WeatherPlace {
  latitude: number
  longitude: number
}
