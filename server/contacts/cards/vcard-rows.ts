import { type JsonObject, asObject } from '../../../shared/lib/json.ts'

/** The lines of a card's vCard for which JSContact has no place. */
export function vcardRows({ vCard }: JsonObject): unknown[][] {
  const { properties } = asObject(vCard)
  return Array.isArray(properties) ? properties.filter(Array.isArray) : []
}

export function isNamed(name: string): (row: unknown[]) => boolean {
  return ([given]) => String(given).toLowerCase() === name
}

export const isVersion = isNamed('version')
