import { hash } from 'node:crypto'
import { isObject } from '../../../shared/lib/json.ts'

/**
 * Names a card, or a part of one, by all that is in it, in whatever order its members come.
 * Merge histories are kept with these names: the form must not change.
 */
export function contactFingerprint(value: unknown): string {
  return hash('sha256', fingerprintJson(value))
}

/** JSON without white space and with the members of every object in the order of their UTF-16 units. */
export function fingerprintJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map((item) => fingerprintJson(item ?? null)).join()}]`
  if (!isObject(value)) return JSON.stringify(value)
  const members = Object.keys(value)
    .filter((name) => value[name] !== undefined)
    .sort()
  return `{${members.map((name) => `${JSON.stringify(name)}:${fingerprintJson(value[name])}`).join()}}`
}
