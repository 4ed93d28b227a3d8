import { type JsonObject, object } from '../../../shared/json.ts'

/**
 * What a change has to say of the card's own vCard. The mail server keeps there how each entry was written, the labels
 * of phones among it, and puts that on whatever stands under the same key afterwards: for entries that are written
 * anew it has to go. How a birthday without a year was written always stays, or phones show the year 1604.
 */
export function withPreservedVcard(patch: JsonObject, { vCard }: JsonObject): JsonObject {
  const converted = object(vCard) && object(vCard.convertedProperties) ? vCard.convertedProperties : {}
  const kept = Object.entries(converted).filter(([path]) => {
    const [member = ''] = path.split('/')
    return member === 'anniversaries' || !Object.hasOwn(patch, member)
  })
  if (!object(vCard) || kept.length === Object.keys(converted).length) return patch
  const { convertedProperties: _, ...others } = vCard
  return {
    ...patch,
    vCard: { ...others, ...(kept.length > 0 ? { convertedProperties: Object.fromEntries(kept) } : {}) },
  }
}
