import { useStore } from '../../lib/use-store.ts'
import { useWorkspace } from '../use-workspace.ts'
import type { Weather } from './weather.ts'

/** Renders again whenever something about the weather changes. */
export function useCalendarWeather(): Weather {
  const { weather } = useWorkspace()
  useStore(weather, (state) => state)
  return weather
}
