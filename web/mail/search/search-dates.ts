/**
 * Converts a date of the search form to the time when it starts in the local time zone. An end date is included in the
 * search, so it is converted to the start of the next day.
 */
export function searchDateToIso(date: string, end = false): string | undefined {
  if (!date) return undefined
  const day = new Date(`${date}T00:00:00`)
  if (Number.isNaN(day.getTime())) throw new Error('Choose valid search dates.')
  if (end) day.setDate(day.getDate() + 1)
  return day.toISOString()
}

/** Converts a time back to a date of the search form. */
export function isoToSearchDate(iso: string | undefined, end = false): string {
  const day = new Date(iso ?? '')
  if (Number.isNaN(day.getTime())) return ''
  if (end) day.setDate(day.getDate() - 1)
  const padded = (part: number) => String(part).padStart(2, '0')
  return `${day.getFullYear()}-${padded(day.getMonth() + 1)}-${padded(day.getDate())}`
}
