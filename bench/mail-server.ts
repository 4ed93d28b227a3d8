import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'
import { bulkMessages } from '../mailserver/bulk.ts'
import { startMailServer } from '../mailserver/server.ts'

export const user = { login: 'ada@tavro.test', password: 'secret', displayName: 'Ada' }

export interface GreatMailServer {
  url: string
  deliver(source: Buffer): void
  close(): Promise<unknown>
}

/** A mail server with a great Inbox, in a thread of its own as real ones are elsewhere. */
export async function startGreatMailServer(count: number): Promise<GreatMailServer> {
  const worker = new Worker(new URL(import.meta.url), { workerData: count })
  const url = await new Promise<string>((resolve, reject) => worker.once('message', resolve).once('error', reject))
  return { url, deliver: (source) => worker.postMessage(source), close: () => worker.terminate() }
}

if (!isMainThread) {
  const messages = bulkMessages({ count: workerData, until: new Date() })
  const server = await startMailServer({ accounts: [{ ...user, messages }], rateLimits: false })
  parentPort!.on('message', (source: Buffer) => server.deliver(user.login, source))
  parentPort!.postMessage(server.url)
}
