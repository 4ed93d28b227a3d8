import { NO_YEAR } from '../../../shared/contacts/contact-dates.ts'
import { asObject, type JsonObject } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { entriesOf } from './card-entries.ts'
import { isVersion, vcardProperties } from './vcard-properties.ts'

/**
 * A card as Stalwart can tell it to other programs. It writes the pictures of the newest vCards so that nobody can
 * read them, so a card with one becomes an older vCard. Of those it forgets the day of a date without a year as soon as
 * another program sends it back: there it is written as phones do it.
 */
export function withCompatibleVersion(card: JsonObject): JsonObject {
  const oldProperties = vcardProperties(card)
  const isOldVersion = oldProperties.some((row) => isVersion(row) && Number.parseFloat(String(row[3])) < 4)
  if (isOldVersion) return withAppleYears(card)
  const hasEmbeddedPhoto = entriesOf(card.media).some(([, { uri }]) => String(uri).startsWith('data:'))
  // KDE knows no groups in older vCards, and would leave out their members.
  if (!hasEmbeddedPhoto || card.kind === 'group') return card
  const properties = [...oldProperties.filter((row) => !isVersion(row)), ['version', {}, 'text', '3.0']]
  return withAppleYears({ ...card, vCard: { ...asObject(card.vCard), properties } })
}

function withAppleYears(card: JsonObject): JsonObject {
  const { convertedProperties, ...others } = asObject(card.vCard)
  const datesWithoutYear = entriesOf(card.anniversaries).filter(([, { date }]) => {
    const { year, month, day } = asObject(date)
    return year === undefined && month !== undefined && day !== undefined
  })
  if (datesWithoutYear.length === 0) return card
  const entries = datesWithoutYear.map(([id, entry]) => [
    id,
    { ...entry, date: { ...asObject(entry.date), year: NO_YEAR } },
  ])
  const parameters = { 'x-apple-omit-year': String(NO_YEAR) }
  const conversions = datesWithoutYear.map(([id]) => [`anniversaries/${escapePointer(id)}/date`, { parameters }])
  return {
    ...card,
    anniversaries: { ...asObject(card.anniversaries), ...Object.fromEntries(entries) },
    vCard: { ...others, convertedProperties: { ...asObject(convertedProperties), ...Object.fromEntries(conversions) } },
  }
}
