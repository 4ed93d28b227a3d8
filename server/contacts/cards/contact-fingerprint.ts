import { hash } from 'node:crypto'
import { isObject } from '../../../shared/lib/json.ts'

/**
 * A hash of a card or a part of it. It doesn't depend on the order of properties.
 *
 * Stored merges contain these hashes, so their calculation must never change.
 */
export function contactFingerprint(value: unknown): string {
  return hash('sha256', fingerprintJson(value))
}

/**
 * Compact JSON, with properties sorted by UTF-16 code units. Unlike `canonicalJson`, it doesn't put integer names
 * first.
 */
export function fingerprintJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map((item) => fingerprintJson(item ?? null)).join()}]`
  if (!isObject(value)) return JSON.stringify(value)
  const properties = Object.keys(value)
    .filter((name) => value[name] !== undefined)
    .sort()
  return `{${properties.map((name) => `${JSON.stringify(name)}:${fingerprintJson(value[name])}`).join()}}`
}
