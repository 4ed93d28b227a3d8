import { isPhoto } from '../../api/contact-photo.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { Turns } from '../../lib/turns.ts'

const MOST_AT_ONCE = 3

const queues = new WeakMap<object, Turns>()

/** The photo of a contact in a list; a long list asks for a few at a time, in the order in which its rows came into view. */
export function queuedPhoto(
  contacts: Pick<ContactsSource, 'photo'>,
  accountId: string,
  id: string,
  signal: AbortSignal,
): Promise<string | undefined> {
  const queue = queues.get(contacts) ?? new Turns(MOST_AT_ONCE)
  queues.set(contacts, queue)
  return queue.take(signal, async () => {
    const { uri } = await contacts.photo(accountId, id, signal)
    return isPhoto(uri) ? uri : undefined
  })
}
