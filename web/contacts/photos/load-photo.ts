import { isPhotoDataUrl } from '../../api/contact-photo.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { Semaphore } from '../../lib/semaphore.ts'

const MAX_CONCURRENT_REQUESTS = 3

const queues = new WeakMap<object, Semaphore>()

/**
 * Loads the photo of a contact in the list. Only a few are loaded at the same time, in the order in which their rows
 * became visible.
 */
export function loadPhoto(
  contacts: Pick<ContactsSource, 'photo'>,
  accountId: string,
  id: string,
  signal: AbortSignal,
): Promise<string | undefined> {
  const queue = queues.get(contacts) ?? new Semaphore(MAX_CONCURRENT_REQUESTS)
  queues.set(contacts, queue)
  return queue.run(signal, async () => {
    const { uri } = await contacts.photo(accountId, id, signal)
    return isPhotoDataUrl(uri) ? uri : undefined
  })
}
