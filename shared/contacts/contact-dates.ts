import { asObject, isNonEmptyString } from '../lib/json.ts'

export const anniversaryKinds = [
  { kind: 'birth', label: 'Birthday' },
  { kind: 'wedding', label: 'Wedding anniversary' },
  { kind: 'death', label: 'Date of death' },
] as const

/** A date of a contact as its editor row: what is not known is empty. */
export interface ContactAnniversary {
  id: string
  kind: string
  dateType: 'partial' | 'timestamp' | 'unknown'
  year: string
  month: string
  day: string
  utc: string
}

/** What phones store as the year of a date without one. */
export const NO_YEAR = 1604
const TIMESTAMP = /^(\d{4})-(\d\d)-(\d\d)T(\d\d):(\d\d):(\d\d)(?:\.\d{1,9})?Z$/
const PART = /^\d{0,4}$/

/** The editor row of a stored anniversary. */
export function anniversaryInput(id: string, stored: unknown): ContactAnniversary {
  const { kind, date } = asObject(stored)
  const { '@type': type = 'PartialDate', year, month, day, utc } = asObject(date)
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

/** What is wrong with a row, or an empty text. */
export function anniversaryError({ dateType, year, month, day, utc }: ContactAnniversary): string {
  if (dateType === 'timestamp') return timestampError(utc)
  if (dateType !== 'partial') return 'This date format can be kept unchanged or removed.'
  if (![year, month, day].every((part) => typeof part === 'string' && PART.test(part)))
    return 'Use whole numbers for the year, month and day.'
  if (!year && !month && !day) return 'Enter a year or a month and day, or remove this date.'
  const isRealMonth = !month || (Number(month) >= 1 && Number(month) <= 12)
  const isRealDay = !day || (month && Number(day) >= 1 && Number(day) <= daysOf(Number(year || 2000), Number(month)))
  if (!isRealMonth || !isRealDay)
    return 'Choose a valid month and day. February 29 is allowed when the year is unknown.'
  return month && !day && !year ? 'Add a day or a year for this month.' : ''
}

function timestampError(utc: string): string {
  const parts = TIMESTAMP.exec(utc)?.slice(1).map(Number)
  if (!parts) return 'Enter a complete UTC timestamp, such as 2020-06-15T14:30:00Z.'
  const [year, month, day, hour, minute, second] = parts as [number, number, number, number, number, number]
  const isReal =
    month >= 1 && month <= 12 && day >= 1 && day <= daysOf(year, month) && hour < 24 && minute < 60 && second < 60
  return isReal ? '' : 'Enter a valid UTC date and time.'
}

function daysOf(year: number, month: number): number {
  const isLeap = (year % 4 === 0 && year % 100 !== 0) || year % 400 === 0
  return month === 2 ? (isLeap ? 29 : 28) : [4, 6, 9, 11].includes(month) ? 30 : 31
}

/** A date as it is shown to people. */
export function anniversaryText(row: ContactAnniversary, locale = 'en-US'): string {
  const { dateType, year, month, day, utc } = row
  if (dateType === 'timestamp') return utc
  if (dateType !== 'partial') return 'Date stored in an unrecognized format'
  if (anniversaryError(row)) return [year, month, day].filter((part) => isNonEmptyString(part)).join('-') || 'Date unavailable'
  if (!month) return year
  const date = new Date(0)
  // Years below 100 stand for themselves here, and not for the last century.
  date.setUTCFullYear(Number(year || 2000), Number(month) - 1, Number(day || 1))
  const isYearZero = year !== '' && Number(year) === 0
  const shown = date.toLocaleDateString(locale, {
    timeZone: 'UTC',
    month: 'long',
    ...(day ? { day: 'numeric' } : {}),
    ...(year && !isYearZero ? { year: 'numeric' } : {}),
  })
  return isYearZero ? `${shown}, 0` : shown
}
