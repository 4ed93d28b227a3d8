/** The birthday of a contact, without any event. */
export interface ContactBirthday {
  contactId: string
  uid: string
  name: string
  /** Which of the contact's dates it is. */
  dateId: string
  year: number | null
  month: number
  day: number
  dateType: 'partial' | 'timestamp'
}

export interface BirthdayPage {
  items: ContactBirthday[]
  /** Birthdays that were left out because no day can be told. */
  incomplete?: number
  /** How many contacts this page went through. */
  scanned: number
  total: number | null
  state: string
  queryState: string
  nextPosition: number | null
}

export interface BirthdayOccurrence extends ContactBirthday {
  id: string
  date: string
  /** Null when the year of birth is not known. */
  age: number | null
}

const MOST_YEARS = 5

/** The days on which birthdays fall from `after` until before `before`; February 29 has none in other years. */
export function birthdayOccurrences(birthdays: ContactBirthday[], after: string, before: string): BirthdayOccurrence[] {
  const [first, last] = [yearOf(after), yearOf(before)]
  if (!isDay(after) || !isDay(before) || before <= after || last - first > MOST_YEARS)
    throw new RangeError('Choose a birthday range of at most five years.')
  const found = new Map<string, BirthdayOccurrence>()
  for (const birthday of birthdays.filter(isComplete))
    for (let year = Math.max(first, birthday.year ?? first); year <= last; year++) {
      const date = `${pad(year, 4)}-${pad(birthday.month)}-${pad(birthday.day)}`
      const id = JSON.stringify([birthday.contactId, birthday.dateId, date])
      if (date < after || date >= before || !isDay(date)) continue
      found.set(id, { ...birthday, id, date, age: birthday.year === null ? null : year - birthday.year })
    }
  return [...found.values()].sort(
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
