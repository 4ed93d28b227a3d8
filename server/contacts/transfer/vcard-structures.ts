import { type JsonObject, isObject, asObject } from '../../../shared/lib/json.ts'
import { type ContentLine, escapeText } from '../../lib/content-line.ts'
import { textOf } from '../cards/card-rows.ts'

/** What stands at each place of N and ADR (RFC 9554, sections 2.1 and 2.2). */
const NAME = ['surname', 'given', 'given2', 'title', 'credential', 'surname2', 'generation']
const ADDRESS = [
  'postOfficeBox',
  '',
  '',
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
/** Older programs know only the first places: there they find the later ones. */
const NAME_REPEATS = new Map([
  [0, [5]],
  [4, [6]],
])
const ADDRESS_REPEATS = new Map([
  [1, [7, 8, 9]],
  [2, [10, 11, 12, 13, 14, 15, 16, 17]],
])

export function nameLine(name: JsonObject): Pick<ContentLine, 'parameters' | 'value'> | undefined {
  const { sortAs } = name
  const { surname = '', given = '' } = asObject(sortAs)
  const sorted = surname || given ? [[surname, given].filter(Boolean).join()] : undefined
  const line = structuredLine(name, NAME, NAME_REPEATS)
  return line && { value: line.value, parameters: { 'sort-as': sorted, ...line.parameters } }
}

/** An address may have no parts, and then still a place on earth. */
export function addressLine(address: JsonObject): Pick<ContentLine, 'parameters' | 'value'> | undefined {
  const { components } = address
  if (!Array.isArray(components) || components.length === 0) return { value: ';;;;;;' }
  return structuredLine(address, ADDRESS, ADDRESS_REPEATS)
}

/** The parts at their places, and beside them the order in which they belong; nothing when one has no place. */
function structuredLine(
  { components, defaultSeparator }: JsonObject,
  kinds: readonly string[],
  repeats: Map<number, number[]>,
): Pick<ContentLine, 'parameters' | 'value'> | undefined {
  const parts = Array.isArray(components) ? components.filter(isObject) : []
  if (parts.length === 0) return undefined
  const places = kinds.map((): string[] => [])
  const order = [typeof defaultSeparator === 'string' ? separatorStep(defaultSeparator) : '']
  for (const { kind, value } of parts) {
    if (kind === 'separator') {
      order.push(separatorStep(textOf(value)))
      continue
    }
    const place = kinds.indexOf(textOf(kind))
    if (place < 0 || kind === '') return undefined
    const index = places[place]!.push(textOf(value)) - 1
    order.push(index === 0 ? String(place) : `${place},${index}`)
  }
  const values = places.map((own, place) => [...own, ...(repeats.get(place) ?? []).flatMap((later) => places[later]!)])
  return {
    value: values.map((each) => each.map(escapeText).join()).join(';'),
    parameters: { jscomps: order.join(';') },
  }
}

function separatorStep(separator: string): string {
  return `s,${separator.replace(/[\\,;]/g, '\\$&')}`
}
