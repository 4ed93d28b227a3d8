import type { JsonObject } from '../../shared/lib/json.ts'
import type { Account } from '../store/account.ts'

/** The types whose changes are told; the others have to be asked for. */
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
/** New mail changes them all, and is told whole to whoever wants to know of one. */
const DELIVERY_TYPES = ['Email', 'EmailDelivery', 'Mailbox', 'Thread']
const MIN_INTERVAL_MS = 1000

export interface StateChange extends JsonObject {
  '@type': 'StateChange'
  changed: Record<string, Record<string, string>>
}

/**
 * Tells of the new states in an account: at once, then at most once a second. No types are all types.
 * Gives back what ends it.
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
  // One request changes several types; they are told together when it is through.
  const scheduleReport = () => {
    timer ??= setTimeout(reportChanges, 0).unref()
  }
  journal.listeners.add(scheduleReport)
  return () => {
    clearTimeout(timer)
    journal.listeners.delete(scheduleReport)
  }
}
