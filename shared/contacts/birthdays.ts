/** A birthday that is stored with a contact. */
export interface ContactBirthday {
  contactId: string
  uid: string
  name: string
  /** The id of the date in the contact. */
  dateId: string
  year: number | null
  month: number
  day: number
  dateType: 'partial' | 'timestamp'
}

export interface BirthdayPage {
  items: ContactBirthday[]
  /** The number of birthdays without a month or a day, which are left out. */
  incomplete?: number
  /** The number of contacts on this page. */
  scanned: number
  total: number | null
  state: string
  queryState: string
  nextPosition: number | null
}

export interface BirthdayOccurrence extends ContactBirthday {
  id: string
  date: string
  /** Null if the year of birth is unknown. */
  age: number | null
}

const MAX_YEARS = 5

/**
 * The days on which the birthdays fall, from `after` until before `before`. A birthday on February 29 occurs only in
 * leap years.
 */
export function birthdayOccurrences(birthdays: ContactBirthday[], after: string, before: string): BirthdayOccurrence[] {
  const [first, last] = [yearOf(after), yearOf(before)]
  if (!isDay(after) || !isDay(before) || before <= after || last - first > MAX_YEARS)
    throw new RangeError('Choose a birthday range of at most five years.')
  const occurrences = new Map<string, BirthdayOccurrence>()
  for (const birthday of birthdays.filter(isComplete))
    for (let year = Math.max(first, birthday.year ?? first); year <= last; year++) {
      const date = `${pad(year, 4)}-${pad(birthday.month)}-${pad(birthday.day)}`
      const id = JSON.stringify([birthday.contactId, birthday.dateId, date])
      if (date < after || date >= before || !isDay(date)) continue
      occurrences.set(id, { ...birthday, id, date, age: birthday.year === null ? null : year - birthday.year })
    }
  return [...occurrences.values()].sort(
    (a, b) => compare(a.date, b.date) || a.name.localeCompare(b.name) || compare(a.id, b.id),
  )
}

function isComplete({ year, month, day }: ContactBirthday): boolean {
  const isYear = year === null || (Number.isInteger(year) && year >= 0 && year <= 9999)
  return isYear && Number.isInteger(month) && Number.isInteger(day)
}

function isDay(text: string): boolean {
  const time = /^\d{4}-\d\d-\d\d$/.test(text) ? Date.parse(`${text}T00:00:00Z`) : Number.NaN
  return !Number.isNaN(time) && new Date(time).toISOString().startsWith(text)
}

const yearOf = (day: string) => Number(day.slice(0, 4))
const pad = (value: number, length = 2) => String(value).padStart(length, '0')
const compare = (a: string, b: string) => (a < b ? -1 : a > b ? 1 : 0)
