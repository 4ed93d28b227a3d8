import type { JsonObject } from '../../shared/lib/json.ts'
import type { Account } from '../store/account.ts'

/** The types whose changes are sent. Clients have to poll the others. */
export const ANNOUNCED_TYPES = [
  'Email',
  'EmailDelivery',
  'Mailbox',
  'Thread',
  'EmailSubmission',
  'Identity',
  'SieveScript',
  'Calendar',
  'CalendarEvent',
  'AddressBook',
  'ContactCard',
  'FileNode',
  'ShareNotification',
]
/** New mail changes all of these. Clients that have subscribed to one of them receive all. */
const DELIVERY_TYPES = ['Email', 'EmailDelivery', 'Mailbox', 'Thread']
const MIN_INTERVAL_MS = 1000

export interface StateChange extends JsonObject {
  '@type': 'StateChange'
  changed: Record<string, Record<string, string>>
}

/**
 * Reports the new states of an account: immediately, then at most once a second. Without types it reports all of them.
 * Returns a function that ends this.
 */
export function watchStates(
  { id, journal }: Account,
  types: readonly string[] | null,
  notify: (change: StateChange) => void,
): () => void {
  const reportedStates = new Map(ANNOUNCED_TYPES.map((type) => [type, journal.state(type)]))
  const isSubscribed = (type: string) => !types || types.includes(type)
  let timer: NodeJS.Timeout | undefined
  const reportChanges = () => {
    const changed = ANNOUNCED_TYPES.filter((type) => journal.state(type) !== reportedStates.get(type))
    for (const type of changed) reportedStates.set(type, journal.state(type))
    const isDelivery = changed.includes('EmailDelivery') && DELIVERY_TYPES.some(isSubscribed)
    const reportedTypes = changed.filter((type) => isSubscribed(type) || (isDelivery && DELIVERY_TYPES.includes(type)))
    timer = reportedTypes.length > 0 ? setTimeout(reportChanges, MIN_INTERVAL_MS).unref() : undefined
    if (reportedTypes.length === 0) return
    const states = Object.fromEntries(reportedTypes.map((type) => [type, journal.state(type)]))
    notify({ '@type': 'StateChange', changed: { [id]: states } })
  }
  // A request can change several types. They are reported together when it has finished.
  const scheduleReport = () => {
    timer ??= setTimeout(reportChanges, 0).unref()
  }
  journal.listeners.add(scheduleReport)
  return () => {
    clearTimeout(timer)
    journal.listeners.delete(scheduleReport)
  }
}
