import type { WeatherPlace } from '../../../shared/calendar/weather.ts'
import { readStoredObject, writeStored } from '../../lib/browser-storage.ts'
import { isDesktopShell } from '../../lib/desktop-shell.ts'

export type TemperatureUnit = 'C' | 'F'

/** The location for the forecast, rounded to about one kilometer. */
export interface WeatherLocation extends WeatherPlace {
  unit: TemperatureUnit
}

/** Reads the stored location of a mailbox. Returns null if it is missing or invalid. */
export function validateWeatherLocation(key: string): WeatherLocation | null {
  const { latitude, longitude, unit } = readStoredObject(key)
  if (!isAngle(latitude, 90) || !isAngle(longitude, 180)) return null
  return { ...rounded({ latitude, longitude }), unit: unit === 'C' ? 'C' : 'F' }
}

/** Returns false if the browser doesn't allow storage. */
export function storeWeatherLocation(key: string, location: WeatherLocation | null): boolean {
  return writeStored(key, location && JSON.stringify(location))
}

/** Calls the listener when another tab has changed or removed the location. The returned function unsubscribes it. */
export function onStoredLocationChange(key: string, listener: () => void): () => void {
  const onStorage = (event: StorageEvent) => {
    if (event.key === null || event.key === key) listener()
  }
  window.addEventListener('storage', onStorage)
  return () => window.removeEventListener('storage', onStorage)
}

/** Returns the location of the device. Errors have a message for the user. */
export async function locateDevice(): Promise<WeatherPlace> {
  if (!isSecureContext || !navigator.geolocation)
    throw new Error('Open Tavro over HTTPS to use your location for weather.')
  const options = { enableHighAccuracy: false, timeout: 12_000, maximumAge: 3_600_000 }
  const { coords } = await new Promise<GeolocationPosition>((resolve, reject) =>
    navigator.geolocation.getCurrentPosition(
      resolve,
      ({ code, PERMISSION_DENIED }) => {
        // The desktop application asks for permission each time.
        const advice = isDesktopShell()
          ? 'Try again and allow it'
          : 'Enable location access in your browser and try again'
        const message =
          code === PERMISSION_DENIED
            ? `Location access was declined. No new location was saved. ${advice}.`
            : 'Your location could not be found. Try again when location is available.'
        reject(new Error(message))
      },
      options,
    ),
  )
  return rounded(coords)
}

function rounded({ latitude, longitude }: WeatherPlace): WeatherPlace {
  return { latitude: Math.round(latitude * 100) / 100, longitude: Math.round(longitude * 100) / 100 }
}

function isAngle(value: unknown, max: number): value is number {
  return Number.isFinite(value) && Math.abs(value as number) <= max
}
