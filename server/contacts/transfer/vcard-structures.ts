import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'
import { type ContentLine, escapeText } from '../../lib/content-line.ts'
import { asString } from '../cards/card-entries.ts'

/** The kinds of the components in each field of N and ADR (RFC 9554, sections 2.1 and 2.2). */
const NAME_KINDS = ['surname', 'given', 'given2', 'title', 'credential', 'surname2', 'generation']
const ADDRESS_KINDS = [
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
/** Older programs know only the first fields, so these also contain the values of later ones. */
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
  const { surname = '', given = '' } = objectOf(sortAs)
  const sortAsValue = surname || given ? [[surname, given].filter(Boolean).join()] : undefined
  const line = structuredLine(name, NAME_KINDS, NAME_REPEATS)
  return line && { value: line.value, parameters: { 'sort-as': sortAsValue, ...line.parameters } }
}

/** An address may have only coordinates, and no components. */
export function addressLine(address: JsonObject): Pick<ContentLine, 'parameters' | 'value'> | undefined {
  const { components } = address
  if (!Array.isArray(components) || components.length === 0) return { value: ';;;;;;' }
  return structuredLine(address, ADDRESS_KINDS, ADDRESS_REPEATS)
}

/**
 * Returns the fields, with the order of the components in the parameter JSCOMPS. Returns undefined if there is no field
 * for one of them.
 */
function structuredLine(
  { components, defaultSeparator }: JsonObject,
  kinds: readonly string[],
  repeats: Map<number, number[]>,
): Pick<ContentLine, 'parameters' | 'value'> | undefined {
  const parts = Array.isArray(components) ? components.filter(isObject) : []
  if (parts.length === 0) return undefined
  const fields = kinds.map((): string[] => [])
  const positions = [typeof defaultSeparator === 'string' ? toSeparatorPosition(defaultSeparator) : '']
  for (const { kind, value } of parts) {
    if (kind === 'separator') {
      positions.push(toSeparatorPosition(asString(value)))
      continue
    }
    const field = kinds.indexOf(asString(kind))
    if (field < 0 || kind === '') return undefined
    const index = fields[field]!.push(asString(value)) - 1
    positions.push(index === 0 ? String(field) : `${field},${index}`)
  }
  const values = fields.map((values, index) => [
    ...values,
    ...(repeats.get(index) ?? []).flatMap((repeated) => fields[repeated]!),
  ])
  return {
    value: values.map((each) => each.map(escapeText).join()).join(';'),
    parameters: { jscomps: positions.join(';') },
  }
}

function toSeparatorPosition(separator: string): string {
  return `s,${separator.replace(/[\\,;]/g, '\\$&')}`
}
