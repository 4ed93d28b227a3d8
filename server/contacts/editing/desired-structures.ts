import { addressContexts, addressKinds, nameKinds } from '../../../shared/contacts/contact-structures.ts'
import { type JsonObject, isObject, asObject, trueKeys, isWholeNumber } from '../../../shared/lib/json.ts'
import { isPlainText } from '../../../shared/lib/plain-text.ts'
import { contactStructure } from '../cards/card-details.ts'
import { type CardRow, entryOf, invalidDetails, isRowList, mapOf, textOf } from '../cards/card-rows.ts'

const MOST_COMPONENTS = 50
const MOST_CONTEXTS = 20

/** The structured fields of an edit; one that is left out stays as it is. */
export interface StructuredFields {
  name: string
  structuredName?: unknown
  addresses?: unknown
}

/** The name and addresses of a card after an edit. */
export function desiredContactStructures(action: StructuredFields, card: JsonObject): JsonObject {
  const { structuredName, addresses: rows } = action
  const patch: JsonObject = {}
  if (structuredName !== undefined) {
    const stored = asObject(card.name)
    patch.name = { ...mergedStructure(structuredName, stored, nameKinds), full: action.name.trim() }
  }
  if (rows !== undefined) {
    if (!isRowList(rows)) throw invalidDetails('Choose up to 50 distinct postal addresses.')
    patch.addresses = mapOf(rows.map((row) => [row.id, desiredAddress(row, entryOf(card.addresses, row.id))]))
  }
  return patch
}

function desiredAddress(row: CardRow, stored: JsonObject): JsonObject {
  const { full, countryCode, contexts } = row
  if (typeof full !== 'string' || (full !== textOf(stored.full) && !isPlainText(full, 10_000)))
    throw invalidDetails('Keep each formatted address under 10 KB.')
  const isCountry =
    countryCode === textOf(stored.countryCode) || countryCode === '' || /^[A-Z]{2}$/.test(String(countryCode))
  if (typeof countryCode !== 'string' || !isCountry)
    throw invalidDetails('Use a two-letter uppercase country code, or leave it blank.')
  if (!isContextList(contexts, stored.contexts)) throw invalidDetails('Choose how this address is used.')

  const { full: _, countryCode: _code, contexts: _contexts, ...others } = mergedStructure(row, stored, addressKinds)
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
  const known = [...trueKeys(stored), ...addressContexts.map(({ context }) => context)]
  return (
    Array.isArray(value) &&
    value.length <= MOST_CONTEXTS &&
    new Set(value).size === value.length &&
    value.every((context) => known.includes(context))
  )
}

/** A stored name or address with the parts that the editor shows; all else of it stays. */
function mergedStructure(edited: unknown, stored: JsonObject, kinds: readonly { kind: string }[]): JsonObject {
  const { components, ordered, separator } = checkedStructure(edited)
  const before = contactStructure(stored)
  const isSame = (component: JsonObject, index: number) => {
    const old = before.components[index]
    return (['sourceIndex', 'kind', 'value'] as const).every((field) => component[field] === old?.[field])
  }
  const isUntouched =
    ordered === before.ordered &&
    separator === before.separator &&
    components.length === before.components.length &&
    components.every(isSame)
  if (isUntouched) return stored
  if (components.length > MOST_COMPONENTS || !isPlainText(separator, 100)) throw invalidStructure()

  const parts = desiredParts(components, Array.isArray(stored.components) ? stored.components : [], kinds)
  checkSeparators(parts, ordered)
  const { components: _, isOrdered, defaultSeparator, sortAs, ...others } = stored
  if (parts.length === 0) return others
  const keepsSeparator = ordered && (defaultSeparator !== undefined || separator !== ' ')
  const sorted = Object.entries(asObject(sortAs)).filter(([kind]) => parts.some((part) => part.kind === kind))
  return {
    ...others,
    components: parts,
    ...(ordered === before.ordered ? (isOrdered === undefined ? {} : { isOrdered }) : { isOrdered: ordered }),
    ...(keepsSeparator ? { defaultSeparator: separator } : {}),
    ...(sorted.length > 0 ? { sortAs: Object.fromEntries(sorted) } : {}),
  }
}

function checkedStructure(edited: unknown) {
  const { components, ordered, separator } = asObject(edited)
  if (!Array.isArray(components) || typeof ordered !== 'boolean' || typeof separator !== 'string')
    throw invalidStructure()
  if (!components.every(isObject)) throw invalidDetails('Reload this contact before editing its fields.')
  return { components: components as JsonObject[], ordered, separator }
}

function invalidStructure() {
  return invalidDetails('Check the structured contact fields.')
}

function desiredParts(components: JsonObject[], stored: unknown[], kinds: readonly { kind: string }[]): JsonObject[] {
  const used = new Set<unknown>()
  return components.map(({ sourceIndex, kind, value }) => {
    const isKnown = sourceIndex === null || (isWholeNumber(sourceIndex, 0, stored.length - 1) && !used.has(sourceIndex))
    if (!isKnown) throw invalidDetails('Reload this contact before editing its fields.')
    const source = sourceIndex === null ? undefined : stored[sourceIndex as number]
    if (sourceIndex !== null) used.add(sourceIndex)
    const base = asObject(source)
    if (kind !== textOf(base.kind) && !kinds.some((known) => known.kind === kind))
      throw invalidDetails('Choose a kind for each contact field.')
    const isFilled = isPlainText(value, 2000) && (kind === 'separator' || value.trim() !== '')
    if (value !== base.value && !isFilled) throw invalidDetails('Fill each contact field, or remove the empty field.')
    return { ...base, kind, value }
  })
}

function checkSeparators(parts: JsonObject[], ordered: boolean): void {
  const isSeparator = (index: number) => parts[index]?.kind === 'separator'
  const separators = [...parts.keys()].filter(isSeparator)
  if (parts.length > 0 && separators.length === parts.length)
    throw invalidDetails('Keep at least one name or address field.')
  const isLoose = (index: number) => index === 0 || index === parts.length - 1 || isSeparator(index + 1)
  if (separators.length > 0 && (!ordered || separators.some(isLoose)))
    throw invalidDetails('Place each separator between ordered fields.')
}
