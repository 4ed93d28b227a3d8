import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'
import { bulkMessages } from '../mailserver/bulk.ts'
import { bulkEvents, weeklyEvents } from '../mailserver/bulk-events.ts'
import { manyPeople } from '../mailserver/samples/contacts/many-people.ts'
import type { SeedFile } from '../mailserver/seed.ts'
import { startMailServer } from '../mailserver/server.ts'
import { basicAuthorization } from '../server/jmap/protocol.ts'

export const user = { login: 'ada@tavro.test', password: 'secret', displayName: 'Ada' }

export interface GreatMailServer {
  url: string
  deliver(source: Buffer): void
  /** An hour passes, after which the mail server keeps no upload that nobody has used. */
  forgetUploads(): void
  close(): Promise<unknown>
}

interface Size {
  messages?: number
  /** Milliseconds until conversations are told: some mail servers sort all messages of an account for a single one. */
  conversationsTake?: number
  contacts?: number
  events?: number
  /** As many events in each week around today. */
  weekly?: number
  /** As many to move, and as many others; and a great one. */
  files?: number
}

/** Most people have many days with a few messages each. */
const MINUTES_BETWEEN = 100

/**
 * Its young objects are cleared away with each few calls. Seldom and for long, that would fall on the same one of two works
 * again and again, which are measured by turns.
 */
const OFTEN_CLEARED = { maxYoungGenerationSizeMb: 6 }

export const greatFile = { path: 'film', size: 50_000_000 }

/** A Monday in whose week many of the events lie. */
export const busyWeek = '2030-03-04'

/** A mail server with a great Inbox, many contacts or events, in a thread of its own as real ones are elsewhere. */
export async function startGreatMailServer(size: Size): Promise<GreatMailServer> {
  const worker = new Worker(new URL(import.meta.url), { workerData: size, resourceLimits: OFTEN_CLEARED })
  const url = await new Promise<string>((resolve, reject) => worker.once('message', resolve).once('error', reject))
  return {
    url,
    deliver: (source) => worker.postMessage(source),
    forgetUploads: () => worker.postMessage(null),
    close: () => worker.terminate(),
  }
}

const headers = { authorization: basicAuthorization(user.login, user.password), 'content-type': 'application/json' }

/** The user's own account at the mail server. */
export async function ownAccount(mail: GreatMailServer, capability: string): Promise<string> {
  const response = await fetch(`${mail.url}/jmap/session`, { headers })
  const { primaryAccounts } = (await response.json()) as { primaryAccounts: Record<string, string> }
  return primaryAccounts[capability]!
}

/** Asks the mail server itself, as another program of the same user would. The result is that of the first call. */
export async function askDirectly(mail: GreatMailServer, capability: string, ...calls: unknown[]): Promise<unknown> {
  const body = JSON.stringify({ using: ['urn:ietf:params:jmap:core', capability], methodCalls: calls })
  const response = await fetch(`${mail.url}/jmap/`, { method: 'POST', headers, body })
  const { methodResponses } = (await response.json()) as { methodResponses: [string, unknown][] }
  return methodResponses[0]![1]
}

if (!isMainThread) {
  const size: Size = workerData
  const {
    messages: count = 0,
    contacts = 0,
    events = 0,
    weekly = 0,
    files: fileCount = 0,
    conversationsTake = 0,
  } = size
  const now = new Date()
  const messages = bulkMessages({ count, until: now, every: MINUTES_BETWEEN })
  const addressBooks = [{ cards: manyPeople(contacts, now) }]
  const calendars = [{ events: [...bulkEvents({ count: events, week: busyWeek }), ...weeklyEvents(weekly, now)] }]
  const server = await startMailServer({
    accounts: [{ ...user, messages, addressBooks, calendars, files: fileCount > 0 ? manyFiles(fileCount) : [] }],
    rateLimits: false,
  })
  const delay = { effect: 'delay', milliseconds: conversationsTake, times: Number.POSITIVE_INFINITY } as const
  if (conversationsTake > 0) server.faults.add({ at: 'Thread/get', ...delay })
  parentPort!.on('message', (source: Buffer | null) => {
    if (source) server.deliver(user.login, source)
    else server.clock.advance(3_600_001)
  })
  parentPort!.postMessage(server.url)
}

function manyFiles(count: number): SeedFile[] {
  const each = Array.from({ length: count }, (_, index) => index)
  return [
    { path: 'To' },
    ...each.map((index) => ({ path: `From/mine ${index}`, content: 'x' })),
    ...each.map((index) => ({ path: `Other/theirs ${index}`, content: 'x' })),
    { path: greatFile.path, content: { source: Buffer.alloc(greatFile.size) } },
  ]
}
