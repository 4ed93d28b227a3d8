import { formatLocalTime, localTime } from '../local-time.ts'

/**
 * Returns the last day of an all-day series whose rule ends at a time in UTC. Exchange writes the midnight with which
 * that day begins in some zone, and Google the last second of the day.
 */
export function lastDay(utcEnd: string): string {
  const end = localTime(utcEnd)
  const lastSeconds = end.second === 59 ? 1 : 0
  const midnight = end.add({ seconds: lastSeconds }).round('day')
  return formatLocalTime(midnight.subtract({ days: lastSeconds }))
}
