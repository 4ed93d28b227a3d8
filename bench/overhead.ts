import { setTimeout as sleep } from 'node:timers/promises'
import { Client, startTavro, testServer } from '../e2e/tavro.ts'
import type { Fetcher } from '../server/jmap/protocol.ts'
import type { PublicSession } from '../shared/accounts/session.ts'
import { type LargeMailServer, user } from './mail-server.ts'
import { ratio } from './ratio.ts'

/** The simulated latency, since the mail server of the benchmarks responds faster than real ones. */
export const LATENCY_MS = 10

const WARM_UP_RUNS = 50
const RUNS = 201

/** Something that the user often waits for. */
type Task = () => Promise<void>

interface Overhead {
  /**
   * The time that the task takes through the local API, relative to that of the requests to the mail server alone.
   */
  timeRatio: number
  /** The number of requests to the mail server. */
  requestCount: number
}

/** Returns a fetch function with additional latency, in milliseconds. */
export function createDistantFetcher(latency: number): Fetcher {
  return async (url, init) => {
    if (latency) await sleep(latency)
    return fetch(url, init)
  }
}

/** Measures how much longer tasks take through the local API than with direct requests to the mail server. */
export async function measureOverhead(
  mail: LargeMailServer,
  prepare: (client: Client, session: PublicSession) => Promise<Task[]>,
  { latency = 0 } = {},
): Promise<Overhead[]> {
  const requests: [url: string, init: RequestInit][] = []
  const distantFetch = createDistantFetcher(latency)
  const recordingFetch: Fetcher = (url, init) => {
    requests.push([url, { method: init.method, headers: init.headers, body: init.body }])
    return distantFetch(url, init)
  }
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { fetcher: recordingFetch })
  // Compression would take time without any benefit on the same machine.
  const client = new Client(tavro.url, { keepAlive: true, acceptsCompression: false })
  const results: Overhead[] = []
  for (const task of await prepare(client, await client.signIn(user.login, user.password))) {
    requests.length = 0
    await task()
    const calls = requests.slice()
    const readDirectly = async () => {
      for (const [url, init] of calls) await (await distantFetch(url, init)).json()
    }
    await ratio(WARM_UP_RUNS, task, readDirectly)
    results.push({ timeRatio: await ratio(RUNS, task, readDirectly), requestCount: calls.length })
  }
  await tavro.close()
  await mail.close()
  return results
}
