/*
 * Merges the edited name and postal addresses into their stored forms. For both, mergeStructure
 * compares the components with what the stored card displays and returns the stored object itself
 * if nothing differs. Otherwise desiredComponents builds a new list, in which sourceIndex ties a
 * component to its place in the stored list, and checkSeparators tests the result. Stored
 * components that break the limits thus survive as long as they aren't edited.
 */
import { addressContexts, addressKinds, nameKinds } from '../../../shared/contacts/contact-structures.ts'
import { isObject, isWholeNumber, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { isPlainText } from '../../../shared/lib/plain-text.ts'
import { contactStructure } from '../cards/card-details.ts'
import { asString, type EditorRow, entryOf, invalidDetails, isRowList, mapOrNull } from '../cards/card-entries.ts'

const MAX_COMPONENTS = 50
const MAX_CONTEXTS = 20

/** The structured fields of an edit. Those that are undefined are kept. */
export interface StructuredFields {
  name: string
  structuredName?: unknown
  addresses?: unknown
}

/** The name and addresses that an edit changes. */
export function desiredContactStructures(action: StructuredFields, card: JsonObject): JsonObject {
  const { structuredName, addresses: rows } = action
  const patch: JsonObject = {}
  if (structuredName !== undefined) {
    const stored = objectOf(card.name)
    // The display name replaces any stored full name, also when the components are the same.
    patch.name = { ...mergeStructure(structuredName, stored, nameKinds), full: action.name.trim() }
  }
  if (rows !== undefined) {
    if (!isRowList(rows)) throw invalidDetails('Choose up to 50 distinct postal addresses.')
    patch.addresses = mapOrNull(rows.map((row) => [row.id, desiredAddress(row, entryOf(card.addresses, row.id))]))
  }
  return patch
}

function desiredAddress(row: EditorRow, stored: JsonObject): JsonObject {
  const { full, countryCode, contexts } = row
  // A stored text over the limit passes if it comes back unchanged.
  if (typeof full !== 'string' || (full !== asString(stored.full) && !isPlainText(full, 10_000)))
    throw invalidDetails('Keep each formatted address under 10 KB.')
  const isCountry =
    countryCode === asString(stored.countryCode) || countryCode === '' || /^[A-Z]{2}$/.test(String(countryCode))
  if (typeof countryCode !== 'string' || !isCountry)
    throw invalidDetails('Use a two-letter uppercase country code, or leave it blank.')
  if (!isContextList(contexts, stored.contexts)) throw invalidDetails('Choose how this address is used.')

  // These three are taken out and added again only if they have a value, so clearing a field in
  // the editor removes the property.
  const { full: _, countryCode: _code, contexts: _contexts, ...others } = mergeStructure(row, stored, addressKinds)
  // Coordinates or a time zone are enough to keep an address whose visible fields are blank.
  const isEmpty = !others.components && !full.trim() && !countryCode && !others.coordinates && !others.timeZone
  if (isEmpty) throw invalidDetails('Enter an address, or remove its empty entry.')
  return {
    ...others,
    ...(full ? { full } : {}),
    ...(countryCode ? { countryCode } : {}),
    ...(contexts.length > 0 ? { contexts: Object.fromEntries(contexts.map((context) => [context, true])) } : {}),
  }
}

function isContextList(value: unknown, stored: unknown): value is string[] {
  const allowedContexts = [...trueKeys(stored), ...addressContexts.map(({ context }) => context)]
  return (
    Array.isArray(value) &&
    value.length <= MAX_CONTEXTS &&
    new Set(value).size === value.length &&
    value.every((context) => allowedContexts.includes(context))
  )
}

/** Combines a stored name or address with the edited components. All other properties are kept. */
function mergeStructure(edited: unknown, stored: JsonObject, kinds: readonly { kind: string }[]): JsonObject {
  const { components, ordered, separator } = validateStructure(edited)
  const previous = contactStructure(stored)
  // Comparing sourceIndex too makes a swap of two equal components count as a change.
  const isUnchanged = (component: JsonObject, index: number) => {
    const previousComponent = previous.components[index]
    return (['sourceIndex', 'kind', 'value'] as const).every((field) => component[field] === previousComponent?.[field])
  }
  const isSameStructure =
    ordered === previous.ordered &&
    separator === previous.separator &&
    components.length === previous.components.length &&
    components.every(isUnchanged)
  // This has to come before the limits: an address with 51 stored components can be saved
  // untouched, but not edited unless it is cut to 50.
  if (isSameStructure) return stored
  if (components.length > MAX_COMPONENTS || !isPlainText(separator, 100)) throw invalidStructure()

  const newComponents = desiredComponents(components, Array.isArray(stored.components) ? stored.components : [], kinds)
  checkSeparators(newComponents, ordered)
  const { components: _, isOrdered, defaultSeparator, sortAs, ...others } = stored
  // The order, separator and sort keys describe components, so they go when the last component
  // does.
  if (newComponents.length === 0) return others
  // A single space is written only if the card already had a default separator. With '-', an
  // ordered name gets one in any case.
  const keepsSeparator = ordered && (defaultSeparator !== undefined || separator !== ' ')
  // Sort keys are stored by kind, so removing the only surname also removes its key.
  const sortKeys = Object.entries(objectOf(sortAs)).filter(([kind]) => newComponents.some((part) => part.kind === kind))
  // isOrdered is written only if the order was changed, so a card without this property doesn't
  // get it from another edit.
  return {
    ...others,
    components: newComponents,
    ...(ordered === previous.ordered ? (isOrdered === undefined ? {} : { isOrdered }) : { isOrdered: ordered }),
    ...(keepsSeparator ? { defaultSeparator: separator } : {}),
    ...(sortKeys.length > 0 ? { sortAs: Object.fromEntries(sortKeys) } : {}),
  }
}

function validateStructure(edited: unknown) {
  const { components, ordered, separator } = objectOf(edited)
  if (!Array.isArray(components) || typeof ordered !== 'boolean' || typeof separator !== 'string')
    throw invalidStructure()
  if (!components.every(isObject)) throw invalidDetails('Reload this contact before editing its fields.')
  return { components: components as JsonObject[], ordered, separator }
}

function invalidStructure() {
  return invalidDetails('Check the structured contact fields.')
}

function desiredComponents(
  components: JsonObject[],
  stored: unknown[],
  kinds: readonly { kind: string }[],
): JsonObject[] {
  // Two components must not claim the same stored one, or its hidden properties would be copied.
  // updatePath also counts on this when it looks up the new place of an index.
  const usedIndexes = new Set<unknown>()
  return components.map(({ sourceIndex, kind, value }) => {
    // With an empty stored list the upper bound is -1, so only null, which marks a new component,
    // passes.
    const isValidIndex =
      sourceIndex === null || (isWholeNumber(sourceIndex, 0, stored.length - 1) && !usedIndexes.has(sourceIndex))
    if (!isValidIndex) throw invalidDetails('Reload this contact before editing its fields.')
    const source = sourceIndex === null ? undefined : stored[sourceIndex as number]
    if (sourceIndex !== null) usedIndexes.add(sourceIndex)
    const base = objectOf(source)
    if (kind !== asString(base.kind) && !kinds.some((each) => each.kind === kind))
      throw invalidDetails('Choose a kind for each contact field.')
    // A separator may consist of spaces, and an empty component is accepted if it was stored
    // empty.
    const isFilled = isPlainText(value, 2000) && (kind === 'separator' || value.trim() !== '')
    if (value !== base.value && !isFilled) throw invalidDetails('Fill each contact field, or remove the empty field.')
    return { ...base, kind, value }
  })
}

function checkSeparators(components: JsonObject[], ordered: boolean): void {
  const isSeparator = (index: number) => components[index]?.kind === 'separator'
  const separators = [...components.keys()].filter(isSeparator)
  if (components.length > 0 && separators.length === components.length)
    throw invalidDetails('Keep at least one name or address field.')
  // With three components, a separator at index 1 is accepted between two fields, but at 0, at 2
  // or before another separator it is refused.
  const isMisplaced = (index: number) => index === 0 || index === components.length - 1 || isSeparator(index + 1)
  if (separators.length > 0 && (!ordered || separators.some(isMisplaced)))
    throw invalidDetails('Place each separator between ordered fields.')
}
