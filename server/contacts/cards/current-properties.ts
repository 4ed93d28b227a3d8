import { NO_YEAR } from '../../../shared/contacts/contact-dates.ts'
import { type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { same } from '../../lib/revision.ts'
import { contactStructure } from './card-details.ts'
import { entriesOf } from './card-entries.ts'
import { displayName } from './contact-summary.ts'
import { isNamed, vcardProperties } from './vcard-properties.ts'

const isFileAs = isNamed('x-evolution-file-as')
const isAddressLabel = isNamed('label')
/** Such as `X-ABDATE` on iPhones and `X-EVOLUTION-ANNIVERSARY` in GNOME. */
const isDateCopy = ([name]: unknown[]) => /^x-(abdate|([\w-]+-)?anniversary)$/i.test(String(name))

/**
 * The vCard properties that a card keeps after a change. Some programs store a second copy of the name and of each
 * address as they display them. Copies of what was changed are removed, so that these programs create new ones instead
 * of showing the old text. Those of wedding anniversaries are changed instead, because iPhones and GNOME only read them.
 */
export function currentProperties(before: JsonObject, after: JsonObject): unknown[][] {
  const isRenamed = !same(nameContent(before), nameContent(after))
  const changedAddresses = entriesOf(before.addresses).filter(
    ([id, address]) => !same(address, objectOf(after.addresses)[id]),
  )
  const changedTypes = new Set(changedAddresses.map(([, { contexts }]) => addressType(trueKeys(contexts))))
  const isOutdated = (property: unknown[]) =>
    (isRenamed && isFileAs(property)) || (isAddressLabel(property) && changedTypes.has(addressType(typesOf(property))))
  const newDates = new Map(
    entriesOf(before.anniversaries).map(([id, entry]) => [
      weddingDate(entry),
      weddingDate(objectOf(after.anniversaries)[id]),
    ]),
  )
  return vcardProperties(before).flatMap((property) => {
    if (isOutdated(property)) return []
    const [name, parameters, type, date] = property
    const newDate = isDateCopy(property) ? newDates.get(String(date)) : undefined
    if (newDate === undefined) return [property]
    return newDate ? [[name, parameters, type, newDate]] : []
  })
}

/**
 * A wedding anniversary as these programs store it, such as "2019-06-22", or "1604-06-22" without a year. Empty for other
 * dates.
 */
function weddingDate(entry: unknown): string {
  const { kind, date } = objectOf(entry)
  const { year = NO_YEAR, month, day } = objectOf(date)
  if (kind !== 'wedding' || !month || !day) return ''
  return [year, month, day].map((part) => String(part).padStart(2, '0')).join('-')
}

function nameContent({ name }: JsonObject): unknown[] {
  return [displayName(name), contactStructure(name).components]
}

/** Identifies an address by its use: "home", "work", both or neither. */
function addressType(types: string[]): string {
  const lowerCaseTypes = types.map((type) => type.toLowerCase().replace('private', 'home'))
  return ['home', 'work'].filter((type) => lowerCaseTypes.includes(type)).join()
}

function typesOf([, parameters]: unknown[]): string[] {
  const { type } = objectOf(parameters)
  return [type ?? []].flat().map(String)
}
