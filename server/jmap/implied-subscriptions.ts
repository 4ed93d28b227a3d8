import { isObject, type JsonObject, trueKeys } from '../../shared/lib/json.ts'
import { awaitLater } from './batched-reads.ts'
import type { JmapConnection } from './connection.ts'
import type { ReadCall } from './read-call.ts'

interface Subscription {
  isSubscribed?: unknown
  isVisible?: unknown
}

/**
 * Corrects `isSubscribed` in all responses of a call function. Stalwart doesn't subscribe users to calendars and address
 * books that phones and other programs create. So they count as subscribed, unless a calendar is hidden as well, which is
 * how `toStoredSubscription` saves that. Address books of others stay as they are.
 */
export function withImpliedSubscriptions(connection: JmapConnection, accountId: string, call: ReadCall): ReadCall {
  if (!connection.isStalwart) return call
  const methods = ['Calendar/get']
  if (accountId === connection.session.primaryContactAccountId) methods.push('AddressBook/get')
  return (method, args = {}) => {
    const { properties } = args
    const readsSubscription =
      methods.includes(method) && Array.isArray(properties) && properties.includes('isSubscribed')
    if (!readsSubscription) return call(method, args)
    const response = call(method, { ...args, properties: [...new Set([...properties, 'isVisible', 'myRights'])] })
    return awaitLater(response.then((response) => correctResponse(method, response)))
  }
}

function correctResponse(method: string, response: JsonObject): JsonObject {
  if (!Array.isArray(response.list)) return response
  const correct = (item: JsonObject) =>
    method === 'Calendar/get' && !hasOwnSettings(item.myRights)
      ? { isSubscribed: true, isVisible: true }
      : correctSubscription(item)
  return {
    ...response,
    list: response.list.map((item) => (isObject(item) ? { ...item, ...correct(item) } : item)),
  }
}

/**
 * Whether Stalwart stores settings for a calendar for users with these rights. Others get those of its owner, who may
 * have hidden the calendar only for themselves.
 */
export function hasOwnSettings(myRights: unknown): boolean {
  return trueKeys(myRights).includes('mayWriteAll')
}

function correctSubscription({ isSubscribed, isVisible }: Subscription): Subscription {
  return isSubscribed === true ? {} : { isSubscribed: isVisible !== false, isVisible: true }
}

/** How to save a subscription where it is implied otherwise. */
export function toStoredSubscription({ isSubscribed, isVisible }: Subscription): Subscription {
  return { isSubscribed, isVisible: isSubscribed === true && isVisible }
}
