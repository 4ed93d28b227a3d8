import type { JsonObject } from '../../shared/lib/json.ts'
import { splitParts, unescapeText, type VcardLine } from './vcard-lines.ts'

/** The kinds of the components of N, by position. */
export const NAME_KINDS = ['surname', 'given', 'given2', 'title', 'credential', 'surname2', 'generation']

/** The kinds of the components of ADR, by position. */
export const ADDRESS_KINDS = [
  'postOfficeBox',
  'apartment',
  'name',
  'locality',
  'region',
  'postcode',
  'country',
  'room',
  'apartment',
  'floor',
  'number',
  'name',
  'building',
  'block',
  'subdistrict',
  'district',
  'landmark',
  'direction',
]
const FIRST_DETAILED_ADDRESS_PART = 7

/**
 * Newer vCards have the street twice: in detailed components, and as a whole for older programs. The latter is dropped.
 */
export function withoutRepeatedStreet(values: string[][]): string[][] {
  const hasDetails = values.slice(FIRST_DETAILED_ADDRESS_PART).some(isFilled)
  return hasDetails ? values.map((value, position) => (position === 1 || position === 2 ? [] : value)) : values
}

/** These later components of N are repeated in earlier ones for older programs. */
const REPEATED_IN: Record<number, number> = { 5: 0, 6: 4 }

const isFilled = (values: string[]) => values.some((value) => value !== '')

/** Returns the components of a name or an address, in the order of the JSCOMPS parameter if there is one. */
export function readComponents(
  line: VcardLine,
  kinds: readonly string[],
  selectValues: (values: string[][]) => string[][] = withoutRepeatedNames,
): JsonObject {
  const all = splitParts(line.value, ';').map((part) => splitParts(part, ',').map(unescapeText))
  const [order] = line.parameters.get('jscomps') ?? []
  line.parameters.delete('jscomps')
  if (order !== undefined) return readOrderedComponents(order, all, kinds)
  const components = selectValues(all).flatMap((values, position) =>
    isFilled(values) && kinds[position] ? values.map((value) => ({ kind: kinds[position], value })) : [],
  )
  return components.length > 0 ? { components } : {}
}

function withoutRepeatedNames(all: string[][]): string[][] {
  return all.map((values, position) => {
    const later = Object.entries(REPEATED_IN).find(([, earlier]) => earlier === position)?.[0]
    const repeated = later === undefined ? [] : (all[Number(later)] ?? [])
    return values.filter((value) => value === '' || !repeated.includes(value))
  })
}

/**
 * Reads components in the order of JSCOMPS, such as "s,\, ;10;s, ;11;3": the default separator, then positions in the
 * value and further separators.
 */
function readOrderedComponents(order: string, all: string[][], kinds: readonly string[]): JsonObject {
  const [first = '', ...steps] = splitParts(order, ';')
  const separatorOf = (step: string) => (step.startsWith('s,') ? unescapeText(step.slice(2)) : undefined)
  const defaultSeparator = separatorOf(first)
  const completeSteps = steps.filter((step) => !step.includes('\n'))
  const components = completeSteps.map((step) => {
    const separator = separatorOf(step)
    if (separator !== undefined) return { kind: 'separator', value: separator }
    const [position = 0, index = 0] = step.split(',').map(Number)
    return { kind: kinds[position] ?? 'unknown', value: all[position]?.[index] ?? '' }
  })
  return { components, isOrdered: true, ...(defaultSeparator === undefined ? {} : { defaultSeparator }) }
}
