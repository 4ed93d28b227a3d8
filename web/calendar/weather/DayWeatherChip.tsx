/*
 * Renders the weather of one date as an emoji with one or two temperatures, or nothing if the
 * store has no forecast for it. Screen readers get a single label in words instead of the symbols.
 */
import { useStore } from '../../lib/use-store.ts'
import { useWorkspace } from '../../workspace/use-workspace.ts'
import { formatTemperature, weatherEmoji } from '../../workspace/weather/weather-text.ts'
import './weather.css'

/** A short forecast for a day, if there is one. */
export function DayWeatherChip({ date }: { date: string }) {
  const { weather } = useWorkspace()
  const day = useStore(weather, () => weather.day(date))
  const unit = useStore(weather, () => weather.unit)
  if (!day) return null
  const { sky, daytime, temperatureF, lowF } = day
  // Only null is skipped, so a low of 0 is still formatted. A missing low becomes false, which
  // leaves it out of both the label and the text.
  const [temperature, low] = [temperatureF, lowF].map((value) => value !== null && formatTemperature(value, unit))
  const label = `${sky}, ${daytime ? 'high' : 'tonight'} ${temperature} ${unit}`
  return (
    <span role="img" aria-label={low ? `${label}, low ${low} ${unit}` : label} className="weather-chip">
      <span aria-hidden="true">{weatherEmoji(sky, daytime)}</span> {temperature}
      {low && ` / ${low}`}
    </span>
  )
}
