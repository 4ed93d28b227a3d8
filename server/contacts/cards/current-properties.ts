import { type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { same } from '../../lib/revision.ts'
import { contactStructure } from './card-details.ts'
import { entriesOf } from './card-entries.ts'
import { displayName } from './contact-summary.ts'
import { isNamed, vcardProperties } from './vcard-properties.ts'

const isFileAs = isNamed('x-evolution-file-as')
const isAddressLabel = isNamed('label')
const isDate = isNamed('x-abdate')
const isAnniversaryLabel = (property: unknown[]) =>
  isNamed('x-ablabel')(property) && property[3] === '_$!<Anniversary>!$_'

/**
 * The vCard properties that a card keeps after a change. Some programs store a second copy of the name and of each
 * address as they display them. Copies of what was changed are removed, so that these programs create new ones instead
 * of showing the old text. The copy of a wedding anniversary is updated, because iPhones only read that one.
 */
export function currentProperties(before: JsonObject, after: JsonObject): unknown[][] {
  const isRenamed = !same(nameContent(before), nameContent(after))
  const changedAddresses = entriesOf(before.addresses).filter(
    ([id, address]) => !same(address, objectOf(after.addresses)[id]),
  )
  const changedTypes = new Set(changedAddresses.map(([, { contexts }]) => addressType(trueKeys(contexts))))
  const isOutdated = (property: unknown[]) =>
    (isRenamed && isFileAs(property)) || (isAddressLabel(property) && changedTypes.has(addressType(typesOf(property))))
  const properties = vcardProperties(before).filter((property) => !isOutdated(property))
  const [oldDate, newDate] = [weddingDate(before), weddingDate(after)]
  if (oldDate === undefined || oldDate === newDate) return properties
  const groups = properties.filter(isAnniversaryLabel).map(groupOf)
  const isCopy = (property: unknown[]) => isDate(property) && groups.includes(groupOf(property))
  return properties.flatMap((property) => {
    if (!isCopy(property)) return [property]
    return newDate ? [[...property.slice(0, 3), newDate]] : []
  })
}

/** The wedding anniversary as iPhones store it. Empty if the date isn't complete. */
function weddingDate({ anniversaries }: JsonObject): string | undefined {
  const wedding = entriesOf(anniversaries).find(([, { kind }]) => kind === 'wedding')
  if (!wedding) return undefined
  const { year, month, day } = objectOf(wedding[1].date)
  return year && month && day ? [year, month, day].map((part) => String(part).padStart(2, '0')).join('-') : ''
}

function groupOf([, parameters]: unknown[]): unknown {
  return objectOf(parameters).group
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
