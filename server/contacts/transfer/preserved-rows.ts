import { type JsonObject, isObject, asObject } from '../../../shared/lib/json.ts'

/** Names the row that tells by which import a card was written. */
export const MARKER = 'x-tavro-import-operation'

/** A property that JSContact has no place for, as a card keeps it. */
type PreservedRow = [name: string, parameters: JsonObject, type: unknown, value: unknown, ...more: unknown[]]

const NAME = /^[A-Za-z0-9.-]{1,128}$/
const PARAMETER = /^[A-Za-z0-9-]{1,128}$/
/** They would end the card, or begin another one. */
const BOUNDARIES = ['begin', 'end']

/** Whether a row can be written as one line of a vCard, and nothing else. */
export function isPreservedRow(row: unknown): row is PreservedRow {
  if (!Array.isArray(row) || row.length < 4) return false
  const [name, parameters] = row
  return (
    typeof name === 'string' &&
    NAME.test(name) &&
    !BOUNDARIES.includes(name.toLowerCase().split('.').at(-1)!) &&
    isObject(parameters) &&
    Object.keys(parameters).every((key) => PARAMETER.test(key))
  )
}

/** The rows of a vCard that a mail server has read: some programs write blanks and other characters into the names. */
export function withSoundNames(card: JsonObject): JsonObject {
  const properties = preservedRows(card)
  if (properties.every(isPreservedRow)) return card
  const rows = properties.filter(Array.isArray).map(([name, parameters, ...content]) => {
    const named = Object.entries(asObject(parameters)).map(([key, value]) => [soundName(key), value])
    return [soundName(String(name)), Object.fromEntries(named), ...content]
  })
  return { ...card, vCard: { ...asObject(card.vCard), properties: rows.filter(isPreservedRow) } }
}

function soundName(name: string): string {
  return name.replace(/[^A-Za-z0-9.-]+/g, '-')
}

/** What a row says. Mail servers keep no type of it, and order the rows anew with any write. */
export function rowContent([name, , , value]: unknown[]): unknown[] {
  return [String(name).toLowerCase(), value]
}

export function preservedRows({ vCard }: JsonObject): unknown[] {
  const { properties } = asObject(vCard)
  return Array.isArray(properties) ? properties : []
}

function isMarker(row: unknown): row is unknown[] {
  return Array.isArray(row) && String(row[0]).toLowerCase() === MARKER
}

/** The import that wrote a card, if one did. */
export function importMarker(card: JsonObject): unknown {
  return preservedRows(card).find(isMarker)?.[3]
}

export function withImportMarker(card: JsonObject, operationId: unknown): JsonObject {
  const { vCard } = withoutImportMarker(card)
  const marker = [MARKER, {}, 'text', operationId]
  return { ...card, vCard: { ...asObject(vCard), properties: [...preservedRows({ vCard }), marker] } }
}

export function withoutImportMarker(card: JsonObject): JsonObject {
  const rows = preservedRows(card)
  const kept = rows.filter((row) => !isMarker(row))
  if (kept.length === rows.length || !isObject(card.vCard)) return card
  const { properties: _, ...others } = card.vCard
  return { ...card, vCard: kept.length > 0 ? { ...others, properties: kept } : others }
}
