import { isObject, type JsonObject, objectOf } from '../../../shared/lib/json.ts'

/** The vCard property with the id of the import that has created a card. */
export const IMPORT_MARKER = 'x-tavro-import-operation'

/** A vCard property that has no equivalent in JSContact. */
type PreservedProperty = [name: string, parameters: JsonObject, type: unknown, value: unknown, ...more: unknown[]]

const PROPERTY_NAME = /^[A-Za-z0-9.-]{1,128}$/
const PARAMETER_NAME = /^[A-Za-z0-9-]{1,128}$/
/** These properties would end the vCard or start another one. */
const BOUNDARIES = ['begin', 'end']

/** Whether a property can be safely written as one line of a vCard. */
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

/**
 * Corrects the names of properties and parameters in a card that the mail server has converted. Some programs use
 * spaces and other invalid characters in them.
 */
export function withValidNames(card: JsonObject): JsonObject {
  const properties = preservedProperties(card)
  if (properties.every(isPreservedProperty)) return card
  const validProperties = properties.filter(Array.isArray).map(([name, parameters, ...content]) => {
    const validParameters = Object.entries(objectOf(parameters)).map(([key, value]) => [toValidName(key), value])
    return [toValidName(String(name)), Object.fromEntries(validParameters), ...content]
  })
  return { ...card, vCard: { ...objectOf(card.vCard), properties: validProperties.filter(isPreservedProperty) } }
}

function toValidName(name: string): string {
  return name.replace(/[^A-Za-z0-9.-]+/g, '-')
}

/** The name and value of a property. Mail servers don't keep its type. */
export function propertyContent([name, , , value]: unknown[]): unknown[] {
  return [String(name).toLowerCase(), value]
}

export function preservedProperties({ vCard }: JsonObject): unknown[] {
  const { properties } = objectOf(vCard)
  return Array.isArray(properties) ? properties : []
}

function isImportMarker(property: unknown): property is unknown[] {
  return Array.isArray(property) && String(property[0]).toLowerCase() === IMPORT_MARKER
}

/** The id of the import that has created the card, or undefined. */
export function importMarker(card: JsonObject): unknown {
  return preservedProperties(card).find(isImportMarker)?.[3]
}

export function withImportMarker(card: JsonObject, operationId: unknown): JsonObject {
  const { vCard } = withoutImportMarker(card)
  const marker = [IMPORT_MARKER, {}, 'text', operationId]
  return { ...card, vCard: { ...objectOf(vCard), properties: [...preservedProperties({ vCard }), marker] } }
}

export function withoutImportMarker(card: JsonObject): JsonObject {
  const properties = preservedProperties(card)
  const otherProperties = properties.filter((property) => !isImportMarker(property))
  if (otherProperties.length === properties.length || !isObject(card.vCard)) return card
  const { properties: _, ...others } = card.vCard
  return { ...card, vCard: otherProperties.length > 0 ? { ...others, properties: otherProperties } : others }
}
