import { longUid } from '../../../shared/contacts/uid-forms.ts'
import { isObject, type JsonObject, objectOf, trueKeys } from '../../../shared/lib/json.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import type { ReadCall } from '../../jmap/read-call.ts'
import { isNamed, vcardProperties } from './vcard-properties.ts'

/**
 * Apple's programs describe groups with vCard properties of their own. Mail servers don't interpret them, so without
 * this module such a group looks like a contact that has only a name.
 */
const KIND = 'x-addressbookserver-kind'
const MEMBER = 'x-addressbookserver-member'

/** Adds the kind and the members to a card if it is one of Apple's groups. */
export function recognizeAppleGroup<Card extends JsonObject>(card: Card): Card {
  const properties = vcardProperties(card)
  if (!isAppleGroup(properties)) return card
  const members = properties.filter(isNamed(MEMBER)).map(([, , , uid]) => [String(uid), true])
  return { ...card, kind: 'group', members: Object.fromEntries(members) }
}

/** The opposite of `recognizeAppleGroup`: puts the members into the properties where Apple's programs look for them. */
export function toAppleGroup(card: JsonObject): JsonObject {
  const oldProperties = vcardProperties(card)
  if (!isAppleGroup(oldProperties)) return card
  const { kind: _, members, vCard, ...others } = card
  if (members === undefined) return { ...others, vCard }
  const uids = new Set(trueKeys(members).map(longUid))
  const memberProperties = Array.from(uids, (uid) => [MEMBER, {}, 'unknown', uid])
  const properties = [...oldProperties.filter((property) => !isNamed(MEMBER)(property)), ...memberProperties]
  return { ...others, vCard: { ...objectOf(vCard), properties } }
}

/** Makes calls that read the `kind` of cards recognize Apple's groups. To do so, they also read the `vCard`. */
export function recognizeAppleGroups(call: ReadCall): ReadCall {
  return (method, args = {}) => {
    const { properties } = args
    const includesKind = method === 'ContactCard/get' && Array.isArray(properties) && properties.includes('kind')
    if (!includesKind) return call(method, args)
    return awaitLater(call(method, { ...args, properties: [...properties, 'vCard'] }).then(withAppleGroups))
  }
}

function withAppleGroups(response: JsonObject): JsonObject {
  if (!Array.isArray(response.list)) return response
  const list = response.list.map((card: unknown) => {
    if (!isObject(card)) return card
    const { vCard: _, ...rest } = recognizeAppleGroup(card)
    return rest
  })
  return { ...response, list }
}

function isAppleGroup(properties: unknown[][]): boolean {
  return properties.some((property) => isNamed(KIND)(property) && String(property[3]).toLowerCase() === 'group')
}
