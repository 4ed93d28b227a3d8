import { asObject, isObject, type JsonObject } from '../../../shared/lib/json.ts'

/** Names the row that tells by which import a card was written. */
export const IMPORT_PROPERTY = 'x-tavro-import-operation'

/** A property that JSContact has no place for, as a card keeps it. */
type PreservedProperty = [name: string, parameters: JsonObject, type: unknown, value: unknown, ...more: unknown[]]

const PROPERTY_NAME = /^[A-Za-z0-9.-]{1,128}$/
const PARAMETER_NAME = /^[A-Za-z0-9-]{1,128}$/
/** They would end the card, or begin another one. */
const BOUNDARIES = ['begin', 'end']

/** Whether a row can be written as one line of a vCard, and nothing else. */
export function isPreservedProperty(property: unknown): property is PreservedProperty {
  if (!Array.isArray(property) || property.length < 4) return false
  const [name, parameters] = property
  return (
    typeof name === 'string' &&
    PROPERTY_NAME.test(name) &&
    !BOUNDARIES.includes(name.toLowerCase().split('.').at(-1)!) &&
    isObject(parameters) &&
    Object.keys(parameters).every((key) => PARAMETER_NAME.test(key))
  )
}

/** The rows of a vCard that a mail server has read: some programs write blanks and other characters into the names. */
export function withValidNames(card: JsonObject): JsonObject {
  const properties = preservedProperties(card)
  if (properties.every(isPreservedProperty)) return card
  const validProperties = properties.filter(Array.isArray).map(([name, parameters, ...content]) => {
    const validParameters = Object.entries(asObject(parameters)).map(([key, value]) => [toValidName(key), value])
    return [toValidName(String(name)), Object.fromEntries(validParameters), ...content]
  })
  return { ...card, vCard: { ...asObject(card.vCard), properties: validProperties.filter(isPreservedProperty) } }
}

function toValidName(name: string): string {
  return name.replace(/[^A-Za-z0-9.-]+/g, '-')
}

/** What a row says. Mail servers keep no type of it, and order the rows anew with any write. */
export function propertyContent([name, , , value]: unknown[]): unknown[] {
  return [String(name).toLowerCase(), value]
}

export function preservedProperties({ vCard }: JsonObject): unknown[] {
  const { properties } = asObject(vCard)
  return Array.isArray(properties) ? properties : []
}

function isImportProperty(property: unknown): property is unknown[] {
  return Array.isArray(property) && String(property[0]).toLowerCase() === IMPORT_PROPERTY
}

/** The import that wrote a card, if one did. */
export function importOperationId(card: JsonObject): unknown {
  return preservedProperties(card).find(isImportProperty)?.[3]
}

export function withOperationId(card: JsonObject, operationId: unknown): JsonObject {
  const { vCard } = withoutOperationId(card)
  const importProperty = [IMPORT_PROPERTY, {}, 'text', operationId]
  return { ...card, vCard: { ...asObject(vCard), properties: [...preservedProperties({ vCard }), importProperty] } }
}

export function withoutOperationId(card: JsonObject): JsonObject {
  const properties = preservedProperties(card)
  const otherProperties = properties.filter((row) => !isImportProperty(row))
  if (otherProperties.length === properties.length || !isObject(card.vCard)) return card
  const { properties: _, ...others } = card.vCard
  return { ...card, vCard: otherProperties.length > 0 ? { ...others, properties: otherProperties } : others }
}
