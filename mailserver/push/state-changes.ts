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
const OF_DELIVERY = ['Email', 'EmailDelivery', 'Mailbox', 'Thread']
const PAUSE = 1000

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
  tell: (change: StateChange) => void,
): () => void {
  const told = new Map(ANNOUNCED_TYPES.map((type) => [type, journal.state(type)]))
  const isWanted = (type: string) => !types || types.includes(type)
  let timer: NodeJS.Timeout | undefined
  const look = () => {
    const changed = ANNOUNCED_TYPES.filter((type) => journal.state(type) !== told.get(type))
    for (const type of changed) told.set(type, journal.state(type))
    const isDelivery = changed.includes('EmailDelivery') && OF_DELIVERY.some(isWanted)
    const wanted = changed.filter((type) => isWanted(type) || (isDelivery && OF_DELIVERY.includes(type)))
    timer = wanted.length > 0 ? setTimeout(look, PAUSE).unref() : undefined
    if (wanted.length === 0) return
    const states = Object.fromEntries(wanted.map((type) => [type, journal.state(type)]))
    tell({ '@type': 'StateChange', changed: { [id]: states } })
  }
  // One request changes several types; they are told together when it is through.
  const wake = () => {
    timer ??= setTimeout(look, 0).unref()
  }
  journal.listeners.add(wake)
  return () => {
    clearTimeout(timer)
    journal.listeners.delete(wake)
  }
}
