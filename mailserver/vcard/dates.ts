import type { JsonObject } from '../../shared/lib/json.ts'

const PATTERN =
  /^(\d{4}|--)(?:-?(\d\d)(?:-?(\d\d))?)?(?:T(\d\d):?(\d\d)(?::?(\d\d)(?:\.\d+)?)?(Z|[+-]\d\d(?::?\d\d)?)?)?$/i

/** Parses a point in time. Returns undefined if the text isn't one. */
export function parseTime(text: string): string | undefined {
  const [, year, month, day, hour, minute, second = '00', zone = 'Z'] = PATTERN.exec(text.trim()) ?? []
  if (hour === undefined || !month || !day) return undefined
  const offset = /^[+-]\d\d$/.test(zone) ? `${zone}:00` : zone.replace(/^([+-]\d\d)(\d\d)$/, '$1:$2')
  const time = new Date(`${year}-${month}-${day}T${hour}:${minute}:${second}${offset.toUpperCase()}`)
  return Number.isNaN(time.getTime()) ? undefined : time.toISOString().replace('.000', '')
}

/** Parses a date, of which some parts may be missing, or a point in time. */
export function parseDate(text: string): JsonObject | undefined {
  const utc = parseTime(text)
  if (utc !== undefined) return { '@type': 'Timestamp', utc }
  const [whole, year, month, day] = PATTERN.exec(text.trim()) ?? []
  if (whole === undefined) return undefined
  return {
    '@type': 'PartialDate',
    ...(year === '--' ? {} : { year: Number(year) }),
    ...(month ? { month: Number(month) } : {}),
    ...(day ? { day: Number(day) } : {}),
  }
}

/** Converts an offset to the time zone that always has it. In the names of these zones the sign is reversed. */
export function parseZone(text: string): string {
  const [, sign, hours] = /^([+-])(\d\d):?00$/.exec(text) ?? []
  return sign ? `Etc/GMT${sign === '+' ? '-' : '+'}${Number(hours)}` : text
}
