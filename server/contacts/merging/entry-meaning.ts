import { NO_YEAR } from '../../../shared/contacts/contact-dates.ts'
import { type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { asString } from '../cards/card-entries.ts'
import { contactFingerprint } from '../cards/contact-fingerprint.ts'
import { withStandardUse } from '../cards/entry-label.ts'

/**
 * What an entry means, however a program has stored it. Two entries are equal if they have the same content and no
 * different details.
 */
export interface EntryMeaning {
  content: string
  /** The label of an entry, or the year of a date. Empty if there is none. */
  detail: string
}

/** Flags that programs add to any phone number, email address or postal address. */
const MEANINGLESS_FLAGS = new Set(['pref', 'internet', 'iphone', 'voice'])

export function meaningOf(collection: string, entry: JsonObject): EntryMeaning {
  if (collection === 'anniversaries') return dateMeaning(entry)
  const isPhone = collection === 'phones'
  const standardEntry = isPhone || collection === 'emails' ? withStandardUse(entry, isPhone) : entry
  const { label = '', contexts, features, ...content } = standardEntry
  const uses = [...trueKeys(contexts), ...trueKeys(features)].filter((flag) => !MEANINGLESS_FLAGS.has(flag)).sort()
  return {
    content: contactFingerprint(comparableContent(collection, content)),
    detail: label === '' && uses.length === 0 ? '' : contactFingerprint([label, uses]),
  }
}

function dateMeaning(entry: JsonObject): EntryMeaning {
  const { year, ...day } = objectOf(entry.date)
  const hasYear = year !== undefined && year !== NO_YEAR
  return { content: contactFingerprint({ ...entry, date: day }), detail: hasYear ? String(year) : '' }
}

function comparableContent(collection: string, content: JsonObject): JsonObject {
  if (collection === 'phones') return { ...content, number: comparableNumber(asString(content.number)) }
  if (collection === 'emails') return { ...content, address: asString(content.address).toLowerCase() }
  if (collection === 'addresses') return { ...content, isOrdered: undefined }
  if (collection !== 'organizations' || !Array.isArray(content.units)) return content
  const units = content.units.filter((unit) => objectOf(unit).name !== '')
  return { ...content, units: units.length > 0 ? units : undefined }
}

/** Removes everything that isn't dialed, and invisible characters, which are copied from websites. */
function comparableNumber(number: string): string {
  return number.replace(/^tel:/i, '').replace(/[\s\p{Cf}\p{Pd}()[\]./]/gu, '')
}
