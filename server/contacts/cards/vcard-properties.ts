import { asObject, type JsonObject } from '../../../shared/lib/json.ts'

/** The lines of a card's vCard for which JSContact has no place. */
export function vcardProperties({ vCard }: JsonObject): unknown[][] {
  const { properties } = asObject(vCard)
  return Array.isArray(properties) ? properties.filter(Array.isArray) : []
}

export function isNamed(name: string): (row: unknown[]) => boolean {
  return ([propertyName]) => String(propertyName).toLowerCase() === name
}

export const isVersion = isNamed('version')
