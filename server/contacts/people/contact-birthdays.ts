import type { BirthdayPage, ContactBirthday } from '../../../shared/contacts/birthdays.ts'
import { anniversaryError, anniversaryInput } from '../../../shared/contacts/contact-dates.ts'
import type { ContactSummary } from '../../../shared/contacts/contacts.ts'
import { entriesOf } from '../cards/card-rows.ts'
import { contactSummary } from '../cards/contact-summary.ts'
import type { ContactsJmap } from '../cards/contacts-jmap.ts'
import { newestCards } from '../lists/contact-list.ts'
import { type ContactListOptions, checkedSort, wholeList } from '../lists/list-options.ts'

const PROPERTIES = ['id', 'uid', 'name', 'kind', 'anniversaries']

/** The birthdays of one page of contacts. */
export async function birthdayPage(
  contacts: ContactsJmap,
  place: Pick<ContactListOptions, 'position' | 'queryState' | 'state'>,
): Promise<BirthdayPage> {
  const options = { ...wholeList, ...place }
  checkedSort(options)
  const { cards, ...page } = await newestCards(contacts, options, PROPERTIES)
  if (cards.length === 0) return { ...page, items: [], scanned: 0 }
  const found = cards
    .filter(({ kind }) => !kind || kind === 'individual')
    .flatMap((card) => {
      const person = contactSummary(card)
      const dates = entriesOf(card.anniversaries).filter(([, { kind }]) => kind === 'birth')
      return dates.map(([id, stored]) => birthday(person, id, stored))
    })
  const items = found.filter((each) => each !== undefined)
  return { ...page, items, incomplete: found.length - items.length, scanned: cards.length }
}

/** Nothing when no day of the year can be told. */
function birthday({ id, uid, name }: ContactSummary, dateId: string, stored: unknown): ContactBirthday | undefined {
  const date = anniversaryInput(dateId, stored)
  const { dateType, utc } = date
  if (anniversaryError(date) || dateType === 'unknown') return undefined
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
