/** Returns a part of a time, as the tests "date" and "currentdate" compare it (RFC 5260). */
export function datePart(time: string, zone: string, part: string): string | undefined {
  const moment = Temporal.Instant.from(time).toZonedDateTimeISO(zone)
  // Without its zone, the time prints no offset or zone name of its own. The case "iso8601"
  // appends the offset itself.
  const local = moment.toPlainDateTime()
  const two = (value: number) => String(value).padStart(2, '0')
  switch (part.toLowerCase()) {
    case 'year':
      return String(local.year).padStart(4, '0')
    case 'month':
    case 'day':
    case 'hour':
    case 'minute':
    case 'second':
      // For example, March gives "03".
      return two(local[part.toLowerCase() as 'month' | 'day' | 'hour' | 'minute' | 'second'])
    case 'date':
      return local.toPlainDate().toString()
    case 'time':
      return local.toPlainTime().toString({ smallestUnit: 'second' })
    case 'iso8601':
      return `${local.toString({ smallestUnit: 'second' })}${moment.offset}`
    case 'zone':
      return moment.offset.replace(':', '')
    case 'weekday':
      // Temporal counts Monday as 1 and Sunday as 7. The remainder turns Sunday into 0 and leaves
      // the other days unchanged.
      return String(local.dayOfWeek % 7)
    default:
      // An unknown part makes the calling test false rather than failing the script.
      return undefined
  }
}
