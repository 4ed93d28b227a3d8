import { NO_YEAR } from '../../../shared/contacts/contact-dates.ts'
import { type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { entriesOf } from './card-entries.ts'
import { isVersion, vcardProperties } from './vcard-properties.ts'

/**
 * Chooses a vCard version with which other programs can read the card at Stalwart. In vCard 4.0 Stalwart writes
 * embedded photos in a way that no program can read, so cards with a photo use version 3.0. In that version it loses
 * the day of dates without a year as soon as another program saves the card. So these dates are written in Apple's way.
 */
export function withCompatibleVersion(card: JsonObject): JsonObject {
  const oldProperties = vcardProperties(card)
  const isOldVersion = oldProperties.some(
    (property) => isVersion(property) && Number.parseFloat(String(property[3])) < 4,
  )
  if (isOldVersion) return withAppleYears(card)
  const hasEmbeddedPhoto = entriesOf(card.media).some(([, { uri }]) => String(uri).startsWith('data:'))
  // KDE doesn't support groups in vCard 3.0 and would remove the members.
  if (!hasEmbeddedPhoto || card.kind === 'group') return card
  const properties = [...oldProperties.filter((property) => !isVersion(property)), ['version', {}, 'text', '3.0']]
  return withAppleYears({ ...card, vCard: { ...objectOf(card.vCard), properties } })
}

function withAppleYears(card: JsonObject): JsonObject {
  const { convertedProperties, ...others } = objectOf(card.vCard)
  const datesWithoutYear = entriesOf(card.anniversaries).filter(([, { date }]) => {
    const { year, month, day } = objectOf(date)
    return year === undefined && month !== undefined && day !== undefined
  })
  if (datesWithoutYear.length === 0) return card
  const entries = datesWithoutYear.map(([id, entry]) => [
    id,
    { ...entry, date: { ...objectOf(entry.date), year: NO_YEAR } },
  ])
  const parameters = { 'x-apple-omit-year': String(NO_YEAR) }
  const conversions = datesWithoutYear.map(([id]) => [`anniversaries/${escapePointer(id)}/date`, { parameters }])
  return {
    ...card,
    anniversaries: { ...objectOf(card.anniversaries), ...Object.fromEntries(entries) },
    vCard: { ...others, convertedProperties: { ...objectOf(convertedProperties), ...Object.fromEntries(conversions) } },
  }
}
