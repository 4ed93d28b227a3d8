import { type JsonObject, objectOf } from '../../../shared/lib/json.ts'

const NAMES = ['fn', 'n']
const isName = (property: unknown): property is unknown[] =>
  Array.isArray(property) && NAMES.includes(String(property[0]).toLowerCase())

/**
 * A vCard may contain a second name. Mail servers keep it with the properties that they can't convert, and use it
 * instead of the first one after the next write. Renaming the property prevents that.
 */
export function withOneName<Card extends JsonObject>(card: Card): Card {
  const vCard = objectOf(card.vCard)
  const { properties } = vCard
  if (!Array.isArray(properties) || !properties.some(isName)) return card
  const newProperties = properties.map((property) =>
    isName(property) ? [`x-${property[0]}`, ...property.slice(1)] : property,
  )
  return { ...card, vCard: { ...vCard, properties: newProperties } }
}
