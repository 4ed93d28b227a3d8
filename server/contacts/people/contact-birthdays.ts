/*
 * Turns one page of contact cards into birthday entries. The list options are the defaults
 * overlaid with the caller's position and states, and they are validated before the page is
 * requested. Birth dates without a usable month and day are left out of the items but counted, so
 * the caller can tell how complete the page is.
 */
import type { BirthdayPage, ContactBirthday } from '../../../shared/contacts/birthdays.ts'
import { anniversaryError, anniversaryInput } from '../../../shared/contacts/contact-dates.ts'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { entriesOf } from '../cards/card-entries.ts'
import { contactSummary } from '../cards/contact-summary.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import { listNewestCards } from '../lists/contact-list.ts'
import { type ContactListOptions, defaultListOptions, validateOptions } from '../lists/list-options.ts'

const PROPERTIES = ['id', 'uid', 'name', 'kind', 'anniversaries']

/** Returns the birthdays of a page of contacts. */
export async function listBirthdays(
  contacts: ContactsJmap,
  continuation: Pick<ContactListOptions, 'position' | 'queryState' | 'state'>,
): Promise<BirthdayPage> {
  const options = { ...defaultListOptions, ...continuation }
  validateOptions(options)
  const { cards, ...page } = await listNewestCards(contacts, options, PROPERTIES)
  if (cards.length === 0) return { ...page, items: [], scanned: 0 }
  const birthdays = cards
    .filter(({ kind }) => !kind || kind === 'individual')
    .flatMap((card) => {
      const person = contactSummary(card)
      // One card can hold several birth entries. Each gives its own result, told apart by dateId.
      const dates = entriesOf(card.anniversaries).filter(([, { kind }]) => kind === 'birth')
      return dates.map(([id, stored]) => toBirthday(person, id, stored))
    })
  const items = birthdays.filter((each) => each !== undefined)
  // The scanned number counts cards before groups and other kinds are dropped, so it can exceed
  // the number of birthdays.
  return { ...page, items, incomplete: birthdays.length - items.length, scanned: cards.length }
}

/** Returns undefined if the month or the day is unknown. */
function toBirthday({ id, uid, name }: ContactSummary, dateId: string, stored: unknown): ContactBirthday | undefined {
  const date = anniversaryInput(dateId, stored)
  const { dateType, utc } = date
  if (anniversaryError(date) || dateType === 'unknown') return undefined
  // A timestamp starting with 1990-04-12 gives year 1990, month 4 and day 12, with no shift to a
  // local time zone. For other dates, a missing year becomes null.
  const [year = '', month, day] =
    dateType === 'timestamp' ? utc.slice(0, 10).split('-') : [date.year, date.month, date.day]
  if (!month || !day) return undefined
  return {
    contactId: id,
    uid,
    name,
    dateId,
    year: year === '' ? null : Number(year),
    month: Number(month),
    day: Number(day),
    dateType,
  }
}
