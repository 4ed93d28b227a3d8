/*
 * Renders the weather of one date in one of three ways: an invitation while weather is off, the
 * forecast if the date has one, or a sentence that tells why there is none. DayWeatherHero chooses
 * between them and passes the weather object on, so its parts read the same state and don't
 * subscribe themselves. Without support for weather, nothing is rendered.
 */
import type { WeatherDay } from '../../../shared/calendar/weather.ts'
import { useCalendarWeather } from '../../workspace/weather/use-calendar-weather.ts'
import type { Weather } from '../../workspace/weather/weather.ts'
import { formatTemperature, weatherEmoji } from '../../workspace/weather/weather-text.ts'
import './weather.css'

/** The forecast for a day, or a button that enables forecasts. */
export function DayWeatherHero({ date }: { date: string }) {
  const weather = useCalendarWeather()
  const day = weather.day(date)
  if (!weather.available) return null
  return (
    <div role="group" aria-label="Day weather" className="weather-hero">
      {!weather.enabled ? (
        <WeatherInvitation weather={weather} />
      ) : day ? (
        <Forecast weather={weather} day={day} />
      ) : (
        <p>{unavailableText(weather.state)}</p>
      )}
    </div>
  )
}

/**
 * The temperatures belong to the day, but the place and the stale mark belong to the whole
 * forecast, so they are the same for each date. The low is compared with null, because 0 is a
 * valid temperature.
 */
function Forecast({ weather: { unit, state }, day }: { weather: Weather; day: WeatherDay }) {
  const { temperatureF, lowF, daytime, sky } = day
  return (
    <>
      <span aria-hidden="true" className="weather-glyph">
        {weatherEmoji(sky, daytime)}
      </span>
      <p>
        <strong>
          {formatTemperature(temperatureF, unit)}
          <small>{unit}</small>
        </strong>
        <span>
          {daytime ? 'High' : 'Tonight'}
          {lowF !== null && ` · Low ${formatTemperature(lowF, unit)}`}
        </span>
      </p>
      <p>
        <span>{sky}</span>
        <small>{state.forecast?.place}</small>
        {state.forecast?.stale && <small>Saved forecast · update unavailable</small>}
      </p>
    </>
  )
}

/**
 * An error has to be displayed here as well, since unavailableText is only used once weather is
 * enabled. Its alert role makes screen readers announce a failed attempt.
 */
function WeatherInvitation({ weather: { state, locate } }: { weather: Weather }) {
  return (
    <>
      <p>
        <span>Your day, with the forecast</span>
        <small>Add local weather using your approximate location for NWS forecasts.</small>
        {state.error && <small role="alert">{state.error}</small>}
      </p>
      <button type="button" disabled={state.locating} aria-busy={state.locating} onClick={locate}>
        {state.locating ? 'Locating...' : 'Enable weather'}
      </button>
    </>
  )
}

/**
 * Loading comes first, so an error that is still set doesn't hide that a new attempt is running.
 */
function unavailableText({ busy, error }: Weather['state']): string {
  if (busy) return 'Loading forecast...'
  return error ? 'Weather unavailable. Open Calendars & filters for details.' : 'No forecast for this date.'
}
