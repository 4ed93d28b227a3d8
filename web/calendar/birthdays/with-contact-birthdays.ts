/*
 * Wraps a calendar source so that contact birthdays look like events of one more calendar. The
 * birthdays are requested through a callback at each call, so the wrapped source can stay the same
 * object while settings and loaded contacts change. Other methods of the source pass through
 * untouched.
 */
import type { EventRange } from '../../../shared/calendar/calendar.ts'
import { birthdayOccurrences, type ContactBirthday } from '../../../shared/contacts/birthdays.ts'
import { toSearchForm, toSearchText } from '../../../shared/lib/search-form.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { dateOf } from '../../lib/calendar-dates.ts'
import {
  BIRTHDAYS_CALENDAR,
  BIRTHDAYS_CALENDAR_ID,
  type BirthdayEvent,
  birthdayEvent,
  emptyPage,
} from '../virtual-calendars.ts'

interface VisibleBirthdays {
  /** The contacts account. */
  accountId: string
  items: ContactBirthday[]
}

/** Adds a virtual calendar with contact birthdays while they are enabled. */
export function withContactBirthdays(
  source: CalendarSource,
  birthdays: () => VisibleBirthdays | undefined,
): CalendarSource {
  return {
    ...source,
    async calendars(accountId, signal) {
      const calendars = await source.calendars(accountId, signal)
      return birthdays() ? [...calendars, BIRTHDAYS_CALENDAR] : calendars
    },
    // The server doesn't provide the birthdays calendar, so requests for it are answered here with
    // an empty page. `list` does the same before it adds birthdays.
    async tasks(accountId, range, signal) {
      return range.calendarId === BIRTHDAYS_CALENDAR_ID ? emptyPage() : source.tasks(accountId, range, signal)
    },
    async list(accountId, range, signal) {
      const { calendarId, position } = range
      const isBirthdaysCalendar = calendarId === BIRTHDAYS_CALENDAR_ID
      const page = isBirthdaysCalendar ? emptyPage() : await source.list(accountId, range, signal)
      // Birthdays are added only to the first page. Adding them at later positions would show them
      // twice. They are also left out if another calendar is selected.
      if (position || (calendarId && !isBirthdaysCalendar)) return page
      return { ...page, items: [...page.items, ...birthdayEvents(birthdays(), range)] }
    },
  }
}

/**
 * Computes the events from the loaded contacts. The times of the range are cut to dates, and the
 * query is compared with the contact's name, not with the event title.
 */
function birthdayEvents(
  birthdays: VisibleBirthdays | undefined,
  { after, before, query = '' }: EventRange,
): BirthdayEvent[] {
  if (!birthdays) return []
  const searchText = toSearchText(query)
  return birthdayOccurrences(birthdays.items, dateOf(after), dateOf(before))
    .filter(({ name }) => toSearchForm(name).includes(searchText))
    .map((occurrence) => birthdayEvent(birthdays.accountId, occurrence))
}
