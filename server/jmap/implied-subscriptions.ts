import { isObject, type JsonObject, trueKeys } from '../../shared/lib/json.ts'
import { awaitLater } from './batched-reads.ts'
import type { JmapConnection } from './connection.ts'
import type { ReadCall } from './read-call.ts'

interface Subscription {
  isSubscribed?: unknown
  isVisible?: unknown
}

/**
 * Corrects `isSubscribed` in all responses of a call function. Stalwart doesn't subscribe users to calendars and
 * address books that phones and other programs create. So they count as subscribed, unless a calendar is hidden as
 * well, which is how `toStoredSubscription` saves that. Address books of others stay as they are.
 */
export function withImpliedSubscriptions(connection: JmapConnection, accountId: string, call: ReadCall): ReadCall {
  const { isStalwart, session } = connection
  if (!isStalwart) return call
  const isShared = accountId !== session.primaryCalendarAccountId
  const corrections: Record<string, (item: JsonObject) => Subscription> = {
    'Calendar/get': (item) =>
      isShared && !hasOwnSettings(item) ? { isSubscribed: true, isVisible: true } : correctSubscription(item),
    ...(accountId === session.primaryContactAccountId && { 'AddressBook/get': correctSubscription }),
  }
  return (method, args = {}) => {
    const { properties } = args
    const correct = Object.hasOwn(corrections, method) ? corrections[method] : undefined
    if (!correct || !Array.isArray(properties) || !properties.includes('isSubscribed')) return call(method, args)
    const added = ['isVisible', ...(isShared && method === 'Calendar/get' ? ['myRights', 'includeInAvailability'] : [])]
    const response = call(method, { ...args, properties: [...new Set([...properties, ...added])] })
    return awaitLater(response.then((response) => correctResponse(response, correct)))
  }
}

function correctResponse(response: JsonObject, correct: (item: JsonObject) => Subscription): JsonObject {
  if (!Array.isArray(response.list)) return response
  return {
    ...response,
    list: response.list.map((item) => (isObject(item) ? { ...item, ...correct(item) } : item)),
  }
}

function correctSubscription({ isSubscribed, isVisible }: Subscription): Subscription {
  return isSubscribed === true ? {} : { isSubscribed: isVisible !== false, isVisible: true }
}

/** How to save a subscription where it is implied otherwise. */
export function toStoredSubscription({ isSubscribed, isVisible }: Subscription): Subscription {
  return { isSubscribed, isVisible: isSubscribed === true && isVisible }
}

/**
 * Marks the settings that a user has saved for a calendar of somebody else. Until then, Stalwart returns those of its
 * owner, who may have hidden the calendar only for themselves.
 */
export const OWN_SETTINGS = { includeInAvailability: 'attending' }

function hasOwnSettings({ myRights, includeInAvailability }: JsonObject): boolean {
  return mayChangeSettings(myRights) && includeInAvailability === OWN_SETTINGS.includeInAvailability
}

/** Whether Stalwart lets users with these rights change the settings of a calendar for themselves. */
export function mayChangeSettings(myRights: unknown): boolean {
  return trueKeys(myRights).includes('mayWriteAll')
}
