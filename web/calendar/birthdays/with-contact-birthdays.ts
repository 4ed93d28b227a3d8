import type { EventRange } from '../../../shared/calendar/calendar.ts'
import { birthdayOccurrences, type ContactBirthday } from '../../../shared/contacts/birthdays.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { dateOf } from '../../lib/calendar-dates.ts'
import {
  BIRTHDAYS_CALENDAR,
  BIRTHDAYS_CALENDAR_ID,
  type BirthdayEvent,
  birthdayEvent,
  emptyPage,
} from '../added-calendars.ts'

interface ShownBirthdays {
  /** Of the contacts. */
  accountId: string
  items: ContactBirthday[]
}

/** Shows the birthdays of contacts as one more calendar, while there are any to be shown. */
export function withContactBirthdays(
  source: CalendarSource,
  birthdays: () => ShownBirthdays | undefined,
): CalendarSource {
  return {
    ...source,
    async calendars(accountId, signal) {
      const calendars = await source.calendars(accountId, signal)
      return birthdays() ? [...calendars, BIRTHDAYS_CALENDAR] : calendars
    },
    async tasks(accountId, wanted, signal) {
      return wanted.calendarId === BIRTHDAYS_CALENDAR_ID ? emptyPage() : source.tasks(accountId, wanted, signal)
    },
    async list(accountId, wanted, signal) {
      const { calendarId, position } = wanted
      const isChosen = calendarId === BIRTHDAYS_CALENDAR_ID
      const page = isChosen ? emptyPage() : await source.list(accountId, wanted, signal)
      if (position || (calendarId && !isChosen)) return page
      return { ...page, items: [...page.items, ...eventsOf(birthdays(), wanted)] }
    },
  }
}

function eventsOf(shown: ShownBirthdays | undefined, { after, before, query = '' }: EventRange): BirthdayEvent[] {
  if (!shown) return []
  const words = query.trim().toLocaleLowerCase()
  return birthdayOccurrences(shown.items, dateOf(after), dateOf(before))
    .filter(({ name }) => name.toLocaleLowerCase().includes(words))
    .map((occurrence) => birthdayEvent(shown.accountId, occurrence))
}
