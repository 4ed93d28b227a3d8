import { asObject, type JsonObject } from '../../../shared/lib/json.ts'

const NAMES = ['fn', 'n']
const isName = (row: unknown): row is unknown[] => Array.isArray(row) && NAMES.includes(String(row[0]).toLowerCase())

/**
 * A vCard may name somebody twice. The mail server keeps the second name beside the card, and takes it for the first one
 * with the next write: here it stays what it is.
 */
export function withOneName<Card extends JsonObject>(card: Card): Card {
  const vCard = asObject(card.vCard)
  const { properties } = vCard
  if (!Array.isArray(properties) || !properties.some(isName)) return card
  const rows = properties.map((row) => (isName(row) ? [`x-${row[0]}`, ...row.slice(1)] : row))
  return { ...card, vCard: { ...vCard, properties: rows } }
}
