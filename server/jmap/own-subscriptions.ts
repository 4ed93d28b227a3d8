import { type JsonObject, object } from '../../shared/lib/json.ts'
import type { JmapConnection } from './connection.ts'
import { underWay } from './joint-reads.ts'
import type { ReadCall } from './read-call.ts'

const METHODS = ['AddressBook/get', 'Calendar/get']

interface Subscription {
  isSubscribed?: unknown
  isVisible?: unknown
}

/**
 * The main peer subscribes nobody to the calendars and address books that phones and other programs make. One's own
 * count as subscribed there; a calendar whose owner has unsubscribed is hidden as well, which tells the two apart.
 */
export function countsOwnAsSubscribed({ session }: JmapConnection, accountId: string): boolean {
  const own = [session.primaryCalendarAccountId, session.primaryContactAccountId]
  return session.legacyCalendarAlerts && own.includes(accountId)
}

/** Tells what counts as subscribed wherever somebody asks. */
export function tellingOwnSubscriptions(connection: JmapConnection, accountId: string, call: ReadCall): ReadCall {
  if (!countsOwnAsSubscribed(connection, accountId)) return call
  return (method, args = {}) => {
    const { properties } = args
    const isAsked = METHODS.includes(method) && Array.isArray(properties) && properties.includes('isSubscribed')
    if (!isAsked) return call(method, args)
    return underWay(call(method, { ...args, properties: [...new Set([...properties, 'isVisible'])] }).then(told))
  }
}

function told(answer: JsonObject): JsonObject {
  if (!Array.isArray(answer.list)) return answer
  return {
    ...answer,
    list: answer.list.map((each) => (object(each) ? { ...each, ...countedSubscription(each) } : each)),
  }
}

function countedSubscription({ isSubscribed, isVisible }: Subscription): Subscription {
  return isSubscribed === true ? {} : { isSubscribed: isVisible !== false, isVisible: true }
}

/** How a calendar says there what it counts as. */
export function storedSubscription({ isSubscribed, isVisible }: Subscription): Subscription {
  return { isSubscribed, isVisible: isSubscribed === true && isVisible }
}
