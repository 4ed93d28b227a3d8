import { asObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { isSameJson } from '../../lib/revision.ts'
import { contactStructure } from './card-details.ts'
import { entriesOf } from './card-entries.ts'
import { displayName } from './contact-summary.ts'
import { isNamed, vcardProperties } from './vcard-properties.ts'

const isFileAs = isNamed('x-evolution-file-as')
const isAddressLabel = isNamed('label')

/**
 * The lines that a card keeps after a change. Some programs write the name and each address a second time, as they show
 * them: what has changed they make anew when that line is gone, and would go on to show the old text otherwise.
 */
export function currentProperties(before: JsonObject, after: JsonObject): unknown[][] {
  const isRenamed = !isSameJson(nameContent(before), nameContent(after))
  const changedAddresses = entriesOf(before.addresses).filter(
    ([id, address]) => !isSameJson(address, asObject(after.addresses)[id]),
  )
  const changedTypes = new Set(changedAddresses.map(([, { contexts }]) => addressType(trueKeys(contexts))))
  const isOutdated = (row: unknown[]) =>
    (isRenamed && isFileAs(row)) || (isAddressLabel(row) && changedTypes.has(addressType(typesOf(row))))
  return vcardProperties(before).filter((row) => !isOutdated(row))
}

function nameContent({ name }: JsonObject): unknown[] {
  return [displayName(name), contactStructure(name).components]
}

/** Which of somebody's addresses is meant. */
function addressType(types: string[]): string {
  const lowerCaseTypes = types.map((type) => type.toLowerCase().replace('private', 'home'))
  return ['home', 'work'].filter((type) => lowerCaseTypes.includes(type)).join()
}

function typesOf([, parameters]: unknown[]): string[] {
  const { type } = asObject(parameters)
  return [type ?? []].flat().map(String)
}
