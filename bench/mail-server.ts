import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'
import { bulkEvents, weeklyEvents } from '../mailserver/bulk-events.ts'
import { bulkMessages } from '../mailserver/bulk-messages.ts'
import { manyPeople } from '../mailserver/samples/contacts/many-people.ts'
import type { SeedFile } from '../mailserver/seed.ts'
import { startMailServer } from '../mailserver/server.ts'
import { basicAuthorization } from '../server/jmap/protocol.ts'

export const user = { login: 'ada@tavro.test', password: 'secret', displayName: 'Ada' }

export interface LargeMailServer {
  url: string
  deliver(source: Buffer): void
  /** Advances the server's clock by an hour, so that it deletes unused uploads. */
  expireUploads(): void
  close(): Promise<unknown>
}

interface Contents {
  messages?: number
  /** The delay of Thread/get. Some mail servers sort all messages of an account to return one thread. */
  threadDelayMs?: number
  contacts?: number
  events?: number
  /** The number of events in each week around today. */
  eventsPerWeek?: number
  /** The number of small files in each of two folders. There is also a large file. */
  files?: number
}

/** Spreads the messages over many days with a few messages each, as in most mailboxes. */
const MINUTES_BETWEEN_MESSAGES = 100

/**
 * With a small limit for young objects, garbage is collected every few requests. Longer pauses at longer intervals
 * could always hit the same one of two functions that are measured alternately.
 */
const MEMORY_LIMITS = { maxYoungGenerationSizeMb: 6 }

export const largeFile = { path: 'film', size: 50_000_000 }

/** The Monday of a week with many events. */
export const busyWeek = '2030-03-04'

/** Starts a mail server with a large account. It runs in its own thread, so that it doesn't slow down Tavro. */
export async function startLargeMailServer(contents: Contents): Promise<LargeMailServer> {
  const worker = new Worker(new URL(import.meta.url), { workerData: contents, resourceLimits: MEMORY_LIMITS })
  const url = await new Promise<string>((resolve, reject) => worker.once('message', resolve).once('error', reject))
  return {
    url,
    deliver: (source) => worker.postMessage(source),
    expireUploads: () => worker.postMessage(null),
    close: () => worker.terminate(),
  }
}

const headers = { authorization: basicAuthorization(user.login, user.password), 'content-type': 'application/json' }

/** Returns the id of the user's account for a capability. */
export async function fetchAccountId(mail: LargeMailServer, capability: string): Promise<string> {
  const response = await fetch(`${mail.url}/jmap/session`, { headers })
  const { primaryAccounts } = (await response.json()) as { primaryAccounts: Record<string, string> }
  return primaryAccounts[capability]!
}

/** Calls methods of the mail server directly, as another client would. Returns the response of the first one. */
export async function callDirectly(mail: LargeMailServer, capability: string, ...calls: unknown[]): Promise<unknown> {
  const body = JSON.stringify({ using: ['urn:ietf:params:jmap:core', capability], methodCalls: calls })
  const response = await fetch(`${mail.url}/jmap/`, { method: 'POST', headers, body })
  const { methodResponses } = (await response.json()) as { methodResponses: [string, unknown][] }
  return methodResponses[0]![1]
}

if (!isMainThread) {
  const contents: Contents = workerData
  const {
    messages: count = 0,
    contacts = 0,
    events = 0,
    eventsPerWeek = 0,
    files: fileCount = 0,
    threadDelayMs = 0,
  } = contents
  const now = new Date()
  const messages = bulkMessages({ count, until: now, minutesBetween: MINUTES_BETWEEN_MESSAGES })
  const addressBooks = [{ cards: manyPeople(contacts, now) }]
  const calendars = [
    { events: [...bulkEvents({ count: events, week: busyWeek }), ...weeklyEvents(eventsPerWeek, now)] },
  ]
  const server = await startMailServer({
    accounts: [{ ...user, messages, addressBooks, calendars, files: fileCount > 0 ? createFiles(fileCount) : [] }],
    rateLimits: false,
  })
  const delay = { effect: 'delay', milliseconds: threadDelayMs, times: Number.POSITIVE_INFINITY } as const
  if (threadDelayMs > 0) server.faults.add({ at: 'Thread/get', ...delay })
  parentPort!.on('message', (source: Buffer | null) => {
    if (source) server.deliver(user.login, source)
    else server.clock.advance(3_600_001)
  })
  parentPort!.postMessage(server.url)
}

function createFiles(count: number): SeedFile[] {
  const each = Array.from({ length: count }, (_, index) => index)
  return [
    { path: 'To' },
    ...each.map((index) => ({ path: `From/mine ${index}`, content: 'x' })),
    ...each.map((index) => ({ path: `Other/theirs ${index}`, content: 'x' })),
    { path: largeFile.path, content: { source: Buffer.alloc(largeFile.size) } },
  ]
}
