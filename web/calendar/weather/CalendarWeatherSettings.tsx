/*
 * Renders the settings section that turns forecasts on by finding the user's location, and off
 * again. The component keeps no state itself: it reads everything from useCalendarWeather and
 * hands the clicks to the methods of that object. Cancelling a search for the location and turning
 * weather off both go through remove. The unit and the status line from statusText appear only
 * while weather is enabled, but an error is displayed either way, with a retry only if weather is
 * enabled.
 */
import { Alert } from '../../ui/Alert.tsx'
import { Field } from '../../ui/Field.tsx'
import { StatusLine } from '../../ui/StatusLine.tsx'
import { useCalendarWeather } from '../../workspace/weather/use-calendar-weather.ts'
import type { TemperatureUnit } from '../../workspace/weather/weather-location.ts'
import './weather.css'

/** Turns the weather forecast on and off, and selects its location and unit. */
export function CalendarWeatherSettings() {
  const weather = useCalendarWeather()
  const { locating, busy, error } = weather.state
  const { available, enabled, unit } = weather
  // Without support for weather, the heading is left out too, so no empty section remains.
  if (!available) return null
  return (
    <section className="weather-settings" aria-labelledby="calendar-weather-title">
      <h3 id="calendar-weather-title">Calendar weather</h3>
      <p className="nav-note">
        U.S. forecasts from the National Weather Service. Your approximate location is saved in this browser and sent to
        NWS through Tavro. Location updates only when you choose.
      </p>
      <div className="button-row">
        <button type="button" disabled={locating} aria-busy={locating} onClick={weather.locate}>
          {locating ? 'Finding location...' : enabled ? 'Update location' : 'Use my location'}
        </button>
        {locating && (
          <button type="button" onClick={weather.remove}>
            Cancel location
          </button>
        )}
        {enabled && (
          <button type="button" onClick={weather.remove}>
            Turn weather off
          </button>
        )}
      </div>
      {enabled && (
        <>
          <Field label="Temperature">
            <select
              aria-label="Weather temperature unit"
              value={unit}
              onChange={({ target }) => weather.changeUnit(target.value as TemperatureUnit)}
            >
              <option value="F">Fahrenheit</option>
              <option value="C">Celsius</option>
            </select>
          </Field>
          <StatusLine busy={busy}>{statusText(weather.state)}</StatusLine>
        </>
      )}
      {error && (
        <Alert retryLabel="Retry weather" disabled={busy} onRetry={enabled ? weather.retry : undefined}>
          {error}
        </Alert>
      )}
    </section>
  )
}

function statusText({ forecast, busy }: ReturnType<typeof useCalendarWeather>['state']): string {
  // busy only matters while there is no forecast. One that is already loaded keeps its text during
  // a refresh.
  if (!forecast) return busy ? 'Loading forecast...' : 'No forecast loaded.'
  // Formatted in the language and time zone of the browser, which can differ from the time zone of
  // the forecast named beside it.
  const time = new Date(forecast.fetchedAt).toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' })
  const state = forecast.stale ? 'Saved forecast' : 'Updated'
  // Time zone names have underscores instead of spaces: America/New_York is displayed as
  // America/New York.
  return [forecast.place, forecast.timeZone.replaceAll('_', ' '), `${state} ${time}`].join(' · ')
}
