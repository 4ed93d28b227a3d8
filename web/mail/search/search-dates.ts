/** The instant at which a date of the search form begins here. The end date is searched through, so it gives the next. */
export function searchDateToIso(date: string, end = false): string | undefined {
  if (!date) return undefined
  const day = new Date(`${date}T00:00:00`)
  if (Number.isNaN(day.getTime())) throw new Error('Choose valid search dates.')
  if (end) day.setDate(day.getDate() + 1)
  return day.toISOString()
}

/** The date of the search form that an instant stands for. */
export function isoToSearchDate(iso: string | undefined, end = false): string {
  const day = new Date(iso ?? '')
  if (Number.isNaN(day.getTime())) return ''
  if (end) day.setDate(day.getDate() - 1)
  const two = (part: number) => String(part).padStart(2, '0')
  return `${day.getFullYear()}-${two(day.getMonth() + 1)}-${two(day.getDate())}`
}
