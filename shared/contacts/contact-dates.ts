/*
 * Converts the stored dates of a contact to editor rows, validates these rows and formats them for
 * display. `anniversaryInput` chooses the `dateType`, which decides how the other two functions
 * treat the row. `anniversaryText` calls `anniversaryError` first and formats only valid partial
 * dates.
 */
import { isNonEmptyString, objectOf } from '../lib/json.ts'

export const anniversaryKinds = [
  { kind: 'birth', label: 'Birthday' },
  { kind: 'wedding', label: 'Wedding anniversary' },
  { kind: 'death', label: 'Date of death' },
] as const

/** A date of a contact as a row of the editor. Unknown parts are empty. */
export interface ContactAnniversary {
  id: string
  kind: string
  dateType: 'partial' | 'timestamp' | 'unknown'
  year: string
  month: string
  day: string
  utc: string
}

/** Apple's programs store this year for dates without a year. */
export const NO_YEAR = 1604
/**
 * The fraction of a second is matched but not captured, so the groups are exactly the six numbers
 * that `timestampError` reads.
 */
const TIMESTAMP = /^(\d{4})-(\d\d)-(\d\d)T(\d\d):(\d\d):(\d\d)(?:\.\d{1,9})?Z$/
/**
 * Also matches an empty part, which stands for an unknown one. Signs and decimals are rejected.
 */
const DATE_PART = /^\d{0,4}$/

/** Converts a stored date to a row of the editor. */
export function anniversaryInput(id: string, stored: unknown): ContactAnniversary {
  const { kind, date } = objectOf(stored)
  const { '@type': type = 'PartialDate', year, month, day, utc } = objectOf(date)
  const number = (value: unknown) => (Number.isInteger(value) ? String(value) : '')
  return {
    id,
    kind: typeof kind === 'string' ? kind : '',
    dateType: type === 'Timestamp' ? 'timestamp' : type === 'PartialDate' ? 'partial' : 'unknown',
    year: year === NO_YEAR ? '' : number(year),
    month: number(month),
    day: number(day),
    utc: typeof utc === 'string' ? utc : '',
  }
}

/** Returns what is wrong with a row, or an empty string. */
export function anniversaryError({ dateType, year, month, day, utc }: ContactAnniversary): string {
  if (dateType === 'timestamp') return timestampError(utc)
  if (dateType !== 'partial') return 'This date format can be kept unchanged or removed.'
  if (![year, month, day].every((part) => typeof part === 'string' && DATE_PART.test(part)))
    return 'Use whole numbers for the year, month and day.'
  if (!year && !month && !day) return 'Enter a year or a month and day, or remove this date.'
  const isValidMonth = !month || (Number(month) >= 1 && Number(month) <= 12)
  // A day needs a month. Without a year, the leap year 2000 is used, so February 29 passes; with
  // 2023, the limit is 28.
  const isValidDay = !day || (month && Number(day) >= 1 && Number(day) <= daysOf(Number(year || 2000), Number(month)))
  if (!isValidMonth || !isValidDay)
    return 'Choose a valid month and day. February 29 is allowed when the year is unknown.'
  return month && !day && !year ? 'Add a day or a year for this month.' : ''
}

function timestampError(utc: string): string {
  // The pattern checks only the shape, so "2021-02-29T00:00:00Z" gets this far and fails the range
  // check below.
  const parts = TIMESTAMP.exec(utc)?.slice(1).map(Number)
  if (!parts) return 'Enter a complete UTC timestamp, such as 2020-06-15T14:30:00Z.'
  const [year, month, day, hour, minute, second] = parts as [number, number, number, number, number, number]
  const isValid =
    month >= 1 && month <= 12 && day >= 1 && day <= daysOf(year, month) && hour < 24 && minute < 60 && second < 60
  return isValid ? '' : 'Enter a valid UTC date and time.'
}

function daysOf(year: number, month: number): number {
  const isLeap = (year % 4 === 0 && year % 100 !== 0) || year % 400 === 0
  return month === 2 ? (isLeap ? 29 : 28) : [4, 6, 9, 11].includes(month) ? 30 : 31
}

/** Formats a date for display. */
export function anniversaryText(row: ContactAnniversary, locale = 'en-US'): string {
  const { dateType, year, month, day, utc } = row
  if (dateType === 'timestamp') return utc
  if (dateType !== 'partial') return 'Date stored in an unrecognized format'
  if (anniversaryError(row))
    return [year, month, day].filter((part) => isNonEmptyString(part)).join('-') || 'Date unavailable'
  // In a valid row, no month also means no day, so only the year is left.
  if (!month) return year
  // The parts are set and formatted in UTC, so the local time zone can't shift the day. The
  // substitutes for a missing year or day are left out of the text.
  const date = new Date(0)
  // Date.UTC adds 1900 to years below 100.
  date.setUTCFullYear(Number(year || 2000), Number(month) - 1, Number(day || 1))
  // Date formatting without an era shows year 0 as 1 (1 BC), so this year is left out there and
  // appended as "0".
  const isYearZero = year !== '' && Number(year) === 0
  const text = date.toLocaleDateString(locale, {
    timeZone: 'UTC',
    month: 'long',
    ...(day ? { day: 'numeric' } : {}),
    ...(year && !isYearZero ? { year: 'numeric' } : {}),
  })
  return isYearZero ? `${text}, 0` : text
}
