import { type JsonObject, asObject, trueKeys } from '../../../shared/lib/json.ts'
import { contactStructure } from './card-details.ts'
import { entriesOf } from './card-rows.ts'
import { displayName } from './contact-summary.ts'
import { isSame } from './fingerprint.ts'
import { isNamed, vcardRows } from './vcard-rows.ts'

const isSortName = isNamed('x-evolution-file-as')
const isAddressText = isNamed('label')

/**
 * The lines that a card keeps after a change. Some programs write the name and each address a second time, as they show
 * them: what has changed they make anew when that line is gone, and would go on to show the old text otherwise.
 */
export function linesAfter(before: JsonObject, after: JsonObject): unknown[][] {
  const isRenamed = !isSame(shownName(before), shownName(after))
  const changed = entriesOf(before.addresses).filter(([id, address]) => !isSame(address, asObject(after.addresses)[id]))
  const places = new Set(changed.map(([, { contexts }]) => placeOf(trueKeys(contexts))))
  const isOutdated = (row: unknown[]) =>
    (isRenamed && isSortName(row)) || (isAddressText(row) && places.has(placeOf(typesOf(row))))
  return vcardRows(before).filter((row) => !isOutdated(row))
}

function shownName({ name }: JsonObject): unknown[] {
  return [displayName(name), contactStructure(name).components]
}

/** Which of somebody's addresses is meant. */
function placeOf(types: string[]): string {
  const known = types.map((type) => type.toLowerCase().replace('private', 'home'))
  return ['home', 'work'].filter((type) => known.includes(type)).join()
}

function typesOf([, parameters]: unknown[]): string[] {
  const { type } = asObject(parameters)
  return [type ?? []].flat().map(String)
}
