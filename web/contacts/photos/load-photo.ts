import { isPhotoDataUrl } from '../../api/contact-photo.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { Semaphore } from '../../lib/semaphore.ts'

const MAX_CONCURRENT_REQUESTS = 3

const queues = new WeakMap<object, Semaphore>()

/** The photo of a contact in a list; a long list asks for a few at a time, in the order in which its rows came into view. */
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
