import { useStore } from '../../lib/use-store.ts'
import { useWorkspace } from '../use-workspace.ts'
import type { Weather } from './weather.ts'

/** Returns the weather and renders the component again whenever it changes. */
export function useCalendarWeather(): Weather {
  const { weather } = useWorkspace()
  useStore(weather, (state) => state)
  return weather
}
