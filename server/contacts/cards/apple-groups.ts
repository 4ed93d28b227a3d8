import { longUid } from '../../../shared/contacts/uid-forms.ts'
import { asObject, isObject, type JsonObject, trueKeys } from '../../../shared/lib/json.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import type { ReadCall } from '../../jmap/read-call.ts'
import { isNamed, vcardProperties } from './vcard-properties.ts'

/**
 * Apple's phones and computers write groups in lines of their own. Mail servers keep them beside the card, which looks
 * like a contact that holds nothing but a name.
 */
const KIND = 'x-addressbookserver-kind'
const MEMBER = 'x-addressbookserver-member'

/** The card as the group that it is for a phone. */
export function recognizeAppleGroup<Card extends JsonObject>(card: Card): Card {
  const properties = vcardProperties(card)
  if (!isAppleGroup(properties)) return card
  const members = properties.filter(isNamed(MEMBER)).map(([, , , uid]) => [String(uid), true])
  return { ...card, kind: 'group', members: Object.fromEntries(members) }
}

/** The same as it is written: phones look for its members where they have put them. */
export function toAppleGroup(card: JsonObject): JsonObject {
  const oldProperties = vcardProperties(card)
  if (!isAppleGroup(oldProperties)) return card
  const { kind: _, members, vCard, ...others } = card
  if (members === undefined) return { ...others, vCard }
  const uids = new Set(trueKeys(members).map(longUid))
  const memberProperties = Array.from(uids, (uid) => [MEMBER, {}, 'unknown', uid])
  const properties = [...oldProperties.filter((row) => !isNamed(MEMBER)(row)), ...memberProperties]
  return { ...others, vCard: { ...asObject(vCard), properties } }
}

/** Asks for these lines too wherever somebody wants to know what kind a card is of. */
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

function isAppleGroup(rows: unknown[][]): boolean {
  return rows.some((row) => isNamed(KIND)(row) && String(row[3]).toLowerCase() === 'group')
}
