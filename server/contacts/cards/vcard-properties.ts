import { type JsonObject, objectOf } from '../../../shared/lib/json.ts'

/**
 * The properties of a card's vCard that have no equivalent in JSContact. Each is a list as in jCard (RFC 7095, section
 * 3.3): name, parameters, type and value.
 */
export function vcardProperties({ vCard }: JsonObject): unknown[][] {
  const { properties } = objectOf(vCard)
  return Array.isArray(properties) ? properties.filter(Array.isArray) : []
}

/** Returns a function that checks the name of a property. */
export function isNamed(name: string): (property: unknown[]) => boolean {
  return ([propertyName]) => String(propertyName).toLowerCase() === name
}

export const isVersion = isNamed('version')
