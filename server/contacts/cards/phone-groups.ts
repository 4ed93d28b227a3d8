import { longUid } from '../../../shared/contacts/uid-forms.ts'
import { type JsonObject, isObject, asObject, trueKeys } from '../../../shared/lib/json.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import type { ReadCall } from '../../jmap/read-call.ts'
import { isNamed, vcardRows } from './vcard-rows.ts'

/**
 * Apple's phones and computers write groups in lines of their own. Mail servers keep them beside the card, which looks
 * like a contact that holds nothing but a name.
 */
const KIND = 'x-addressbookserver-kind'
const MEMBER = 'x-addressbookserver-member'

/** The card as the group that it is for a phone. */
export function withPhoneGroup<Card extends JsonObject>(card: Card): Card {
  const rows = vcardRows(card)
  if (!isPhoneGroup(rows)) return card
  const members = rows.filter(isNamed(MEMBER)).map(([, , , uid]) => [String(uid), true])
  return { ...card, kind: 'group', members: Object.fromEntries(members) }
}

/** The same as it is written: phones look for its members where they have put them. */
export function asPhoneGroup(card: JsonObject): JsonObject {
  const rows = vcardRows(card)
  if (!isPhoneGroup(rows)) return card
  const { kind: _, members, vCard, ...others } = card
  if (members === undefined) return { ...others, vCard }
  const uids = new Set(trueKeys(members).map(longUid))
  const lines = Array.from(uids, (uid) => [MEMBER, {}, 'unknown', uid])
  const properties = [...rows.filter((row) => !isNamed(MEMBER)(row)), ...lines]
  return { ...others, vCard: { ...asObject(vCard), properties } }
}

/** Asks for these lines too wherever somebody wants to know what kind a card is of. */
export function tellingPhoneGroups(call: ReadCall): ReadCall {
  return (method, args = {}) => {
    const { properties } = args
    const isAsked = method === 'ContactCard/get' && Array.isArray(properties) && properties.includes('kind')
    if (!isAsked) return call(method, args)
    return awaitLater(call(method, { ...args, properties: [...properties, 'vCard'] }).then(told))
  }
}

function told(answer: JsonObject): JsonObject {
  if (!Array.isArray(answer.list)) return answer
  const list = answer.list.map((card: unknown) => {
    if (!isObject(card)) return card
    const { vCard: _, ...rest } = withPhoneGroup(card)
    return rest
  })
  return { ...answer, list }
}

function isPhoneGroup(rows: unknown[][]): boolean {
  return rows.some((row) => isNamed(KIND)(row) && String(row[3]).toLowerCase() === 'group')
}
