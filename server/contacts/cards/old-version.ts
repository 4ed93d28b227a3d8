import { NO_YEAR } from '../../../shared/contacts/contact-dates.ts'
import { type JsonObject, asObject } from '../../../shared/lib/json.ts'
import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { entriesOf } from './card-rows.ts'
import { isVersion, vcardRows } from './vcard-rows.ts'

/**
 * A card as Stalwart can tell it to other programs. It writes the pictures of the newest vCards so that nobody can
 * read them, so a card with one becomes an older vCard. Of those it forgets the day of a date without a year as soon as
 * another program sends it back: there it is written as phones do it.
 */
export function inReadableVersion(card: JsonObject): JsonObject {
  const lines = vcardRows(card)
  const isOld = lines.some((row) => isVersion(row) && Number.parseFloat(String(row[3])) < 4)
  if (isOld) return withPhoneYears(card)
  const hasPicture = entriesOf(card.media).some(([, { uri }]) => String(uri).startsWith('data:'))
  // KDE knows no groups in older vCards, and would leave out their members.
  if (!hasPicture || card.kind === 'group') return card
  const properties = [...lines.filter((row) => !isVersion(row)), ['version', {}, 'text', '3.0']]
  return withPhoneYears({ ...card, vCard: { ...asObject(card.vCard), properties } })
}

function withPhoneYears(card: JsonObject): JsonObject {
  const { convertedProperties, ...others } = asObject(card.vCard)
  const yearless = entriesOf(card.anniversaries).filter(([, { date }]) => {
    const { year, month, day } = asObject(date)
    return year === undefined && month !== undefined && day !== undefined
  })
  if (yearless.length === 0) return card
  const dates = yearless.map(([id, entry]) => [id, { ...entry, date: { ...asObject(entry.date), year: NO_YEAR } }])
  const parameters = { 'x-apple-omit-year': String(NO_YEAR) }
  const origins = yearless.map(([id]) => [`anniversaries/${escapePointer(id)}/date`, { parameters }])
  return {
    ...card,
    anniversaries: { ...asObject(card.anniversaries), ...Object.fromEntries(dates) },
    vCard: { ...others, convertedProperties: { ...asObject(convertedProperties), ...Object.fromEntries(origins) } },
  }
}
