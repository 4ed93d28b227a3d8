import type { JsonObject } from '../../shared/lib/json.ts'
import { parts, unescaped, type VcardLine } from './lines.ts'

/** What stands at each place of N. */
export const NAME_KINDS = ['surname', 'given', 'given2', 'title', 'credential', 'surname2', 'generation']

/** What stands at each place of ADR. */
export const OWN_ADDRESS_KINDS = [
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
const FIRST_OWN_ADDRESS_PART = 7

/** Newer vCards say the street twice: in parts, and whole for older programs. */
export function usedAddressParts(values: string[][]): string[][] {
  const hasOwn = values.slice(FIRST_OWN_ADDRESS_PART).some(isFilled)
  return hasOwn ? values.map((value, place) => (place === 1 || place === 2 ? [] : value)) : values
}

/** Later places of N are repeated in earlier ones for older programs. */
const REPEATED_IN: Record<number, number> = { 5: 0, 6: 4 }

const isFilled = (values: string[]) => values.some((value) => value !== '')

/** The typed components of a name or an address, in the order that the line tells if it does. */
export function components(
  line: VcardLine,
  kinds: readonly string[],
  used: (values: string[][]) => string[][] = withoutRepeated,
): JsonObject {
  const all = parts(line.value, ';').map((part) => parts(part, ',').map(unescaped))
  const [order] = line.parameters.get('jscomps') ?? []
  line.parameters.delete('jscomps')
  if (order !== undefined) return ordered(order, all, kinds)
  const found = used(all).flatMap((values, place) =>
    isFilled(values) && kinds[place] ? values.map((value) => ({ kind: kinds[place], value })) : [],
  )
  return found.length > 0 ? { components: found } : {}
}

function withoutRepeated(all: string[][]): string[][] {
  return all.map((values, place) => {
    const later = Object.entries(REPEATED_IN).find(([, earlier]) => earlier === place)?.[0]
    const repeated = later === undefined ? [] : (all[Number(later)] ?? [])
    return values.filter((value) => value === '' || !repeated.includes(value))
  })
}

/** Such as "s,\, ;10;s, ;11;3": the default separator, then places in the value and separators of their own. */
function ordered(order: string, all: string[][], kinds: readonly string[]): JsonObject {
  const [first = '', ...steps] = parts(order, ';')
  const separatorOf = (step: string) => (step.startsWith('s,') ? unescaped(step.slice(2)) : undefined)
  const defaultSeparator = separatorOf(first)
  const whole = steps.filter((step) => !step.includes('\n'))
  const found = whole.map((step) => {
    const separator = separatorOf(step)
    if (separator !== undefined) return { kind: 'separator', value: separator }
    const [place = 0, index = 0] = step.split(',').map(Number)
    return { kind: kinds[place] ?? 'unknown', value: all[place]?.[index] ?? '' }
  })
  return { components: found, isOrdered: true, ...(defaultSeparator === undefined ? {} : { defaultSeparator }) }
}
