import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { awaitLater } from './batched-reads.ts'
import type { JmapConnection } from './connection.ts'
import type { ReadCall } from './read-call.ts'

const METHODS = ['AddressBook/get', 'Calendar/get']

interface Subscription {
  isSubscribed?: unknown
  isVisible?: unknown
}

/**
 * Whether calendars and address books of an account count as subscribed although Stalwart says otherwise. It doesn't
 * subscribe users to those that phones and other programs create. So in the user's own account, a calendar only counts
 * as unsubscribed if it is hidden as well, which is how `toStoredSubscription` saves that.
 */
export function isSubscriptionImplied({ session, isStalwart }: JmapConnection, accountId: string): boolean {
  const ownAccounts = [session.primaryCalendarAccountId, session.primaryContactAccountId]
  return isStalwart && ownAccounts.includes(accountId)
}

/** Corrects `isSubscribed` in all responses of a call function. */
export function withImpliedSubscriptions(connection: JmapConnection, accountId: string, call: ReadCall): ReadCall {
  if (!isSubscriptionImplied(connection, accountId)) return call
  return (method, args = {}) => {
    const { properties } = args
    const readsSubscription =
      METHODS.includes(method) && Array.isArray(properties) && properties.includes('isSubscribed')
    if (!readsSubscription) return call(method, args)
    const response = call(method, { ...args, properties: [...new Set([...properties, 'isVisible'])] })
    return awaitLater(response.then(correctResponse))
  }
}

function correctResponse(response: JsonObject): JsonObject {
  if (!Array.isArray(response.list)) return response
  return {
    ...response,
    list: response.list.map((item) => (isObject(item) ? { ...item, ...correctSubscription(item) } : item)),
  }
}

function correctSubscription({ isSubscribed, isVisible }: Subscription): Subscription {
  return isSubscribed === true ? {} : { isSubscribed: isVisible !== false, isVisible: true }
}

/** How to save a subscription where it is implied otherwise. */
export function toStoredSubscription({ isSubscribed, isVisible }: Subscription): Subscription {
  return { isSubscribed, isVisible: isSubscribed === true && isVisible }
}
