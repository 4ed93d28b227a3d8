import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'
import { bulkMessages } from '../mailserver/bulk.ts'
import { bulkEvents, weeklyEvents } from '../mailserver/bulk-events.ts'
import { manyPeople } from '../mailserver/samples/contacts/many-people.ts'
import { startMailServer } from '../mailserver/server.ts'

export const user = { login: 'ada@tavro.test', password: 'secret', displayName: 'Ada' }

export interface GreatMailServer {
  url: string
  deliver(source: Buffer): void
  close(): Promise<unknown>
}

interface Size {
  messages?: number
  contacts?: number
  events?: number
  /** As many events in each week around today. */
  weekly?: number
}

/** A Monday in whose week many of the events lie. */
export const busyWeek = '2030-03-04'

/** A mail server with a great Inbox, many contacts or events, in a thread of its own as real ones are elsewhere. */
export async function startGreatMailServer(size: Size): Promise<GreatMailServer> {
  const worker = new Worker(new URL(import.meta.url), { workerData: size })
  const url = await new Promise<string>((resolve, reject) => worker.once('message', resolve).once('error', reject))
  return { url, deliver: (source) => worker.postMessage(source), close: () => worker.terminate() }
}

if (!isMainThread) {
  const { messages: count = 0, contacts = 0, events = 0, weekly = 0 }: Size = workerData
  const now = new Date()
  const messages = bulkMessages({ count, until: now })
  const addressBooks = [{ cards: manyPeople(contacts, now) }]
  const calendars = [{ events: [...bulkEvents({ count: events, week: busyWeek }), ...weeklyEvents(weekly, now)] }]
  const server = await startMailServer({
    accounts: [{ ...user, messages, addressBooks, calendars }],
    rateLimits: false,
  })
  parentPort!.on('message', (source: Buffer) => server.deliver(user.login, source))
  parentPort!.postMessage(server.url)
}
