import { isPhoto } from '../../api/contact-photo.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'

const MOST_AT_ONCE = 3

interface Queue {
  running: number
  waiting: Set<() => void>
}

const queues = new WeakMap<object, Queue>()

/** The photo of a contact in a list; a long list asks for a few at a time, in the order in which its rows came into view. */
export async function queuedPhoto(
  contacts: Pick<ContactsSource, 'photo'>,
  accountId: string,
  id: string,
  signal: AbortSignal,
): Promise<string | undefined> {
  const queue = queues.get(contacts) ?? { running: 0, waiting: new Set() }
  queues.set(contacts, queue)
  if (queue.running < MOST_AT_ONCE) queue.running++
  else await turnIn(queue, signal)
  try {
    signal.throwIfAborted()
    const { uri } = await contacts.photo(accountId, id, signal)
    return isPhoto(uri) ? uri : undefined
  } finally {
    // Whoever waits takes the place over.
    const [next] = queue.waiting
    if (next) next()
    else queue.running--
  }
}

function turnIn(queue: Queue, signal: AbortSignal): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>()
  const leave = () => {
    queue.waiting.delete(start)
    reject(signal.reason)
  }
  const start = () => {
    queue.waiting.delete(start)
    signal.removeEventListener('abort', leave)
    resolve()
  }
  signal.throwIfAborted()
  queue.waiting.add(start)
  signal.addEventListener('abort', leave, { once: true })
  return promise
}
