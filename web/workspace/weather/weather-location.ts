import type { WeatherPlace } from '../../../shared/calendar/weather.ts'
import { readStoredObject, writeStored } from '../../lib/browser-storage.ts'
import { isDesktopShell } from '../../lib/desktop-shell.ts'

export type TemperatureUnit = 'C' | 'F'

/** Where somebody wants to know the weather, to about a kilometre. */
export interface WeatherLocation extends WeatherPlace {
  unit: TemperatureUnit
}

/** What this browser keeps for a mailbox identity. */
export function validateWeatherLocation(key: string): WeatherLocation | null {
  const { latitude, longitude, unit } = readStoredObject(key)
  if (!isAngle(latitude, 90) || !isAngle(longitude, 180)) return null
  return { ...rounded({ latitude, longitude }), unit: unit === 'C' ? 'C' : 'F' }
}

/** False when the browser refuses. */
export function storeWeatherLocation(key: string, location: WeatherLocation | null): boolean {
  return writeStored(key, location && JSON.stringify(location))
}

/** Tells when another tab has chosen a place, or none; the result ends it. */
export function onStoredLocationChange(key: string, run: () => void): () => void {
  const stored = (notice: StorageEvent) => {
    if (notice.key === null || notice.key === key) run()
  }
  window.addEventListener('storage', stored)
  return () => window.removeEventListener('storage', stored)
}

/** Where the device is. Fails with what to tell the user. */
export async function locateDevice(): Promise<WeatherPlace> {
  if (!isSecureContext || !navigator.geolocation)
    throw new Error('Open Tavro over HTTPS to use your location for weather.')
  const options = { enableHighAccuracy: false, timeout: 12_000, maximumAge: 3_600_000 }
  const { coords } = await new Promise<GeolocationPosition>((found, fail) =>
    navigator.geolocation.getCurrentPosition(
      found,
      ({ code, PERMISSION_DENIED }) => {
        // The desktop application asks at every try.
        const enabling = isDesktopShell()
          ? 'Try again and allow it'
          : 'Enable location access in your browser and try again'
        const message =
          code === PERMISSION_DENIED
            ? `Location access was declined. No new location was saved. ${enabling}.`
            : 'Your location could not be found. Try again when location is available.'
        fail(new Error(message))
      },
      options,
    ),
  )
  return rounded(coords)
}

function rounded({ latitude, longitude }: WeatherPlace): WeatherPlace {
  return { latitude: Math.round(latitude * 100) / 100, longitude: Math.round(longitude * 100) / 100 }
}

function isAngle(value: unknown, most: number): value is number {
  return Number.isFinite(value) && Math.abs(value as number) <= most
}
