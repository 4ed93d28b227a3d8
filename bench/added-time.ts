import { setTimeout as sleep } from 'node:timers/promises'
import { Client, startTavro, testServer } from '../e2e/tavro.ts'
import type { Fetcher } from '../server/jmap/protocol.ts'
import type { PublicSession } from '../shared/accounts/session.ts'
import { type GreatMailServer, user } from './mail-server.ts'
import { ratio } from './ratio.ts'

/** The mail server of the bench answers at once; real ones are so many milliseconds away, and search longer. */
export const DISTANCE = 10

const WARM_UP = 50
const RUNS = 201

/** What somebody waits for, again and again. */
type Work = () => Promise<void>

interface Added {
  /** How many times longer the work takes through the local API than the calls to the mail server that it first makes. */
  time: number
  /** How many calls that are. */
  calls: number
}

/** Asks a mail server as if it were so many milliseconds away. */
export function fromAfar(distance: number): Fetcher {
  return async (url, init) => {
    if (distance) await sleep(distance)
    return fetch(url, init)
  }
}

/** What the local API adds to each work, with a mail server so many milliseconds away. */
export async function addedTime(
  mail: GreatMailServer,
  prepare: (client: Client, session: PublicSession) => Promise<Work[]>,
  { distance = 0 } = {},
): Promise<Added[]> {
  const requests: [url: string, init: RequestInit][] = []
  const ask = fromAfar(distance)
  const noting: Fetcher = (url, init) => {
    requests.push([url, { method: init.method, headers: init.headers, body: init.body }])
    return ask(url, init)
  }
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { fetcher: noting })
  // Packing saves the way to the browser, and there is none here.
  const client = new Client(tavro.url, { keepAlive: true, packed: false })
  const added: Added[] = []
  for (const work of await prepare(client, await client.signIn(user.login, user.password))) {
    requests.length = 0
    await work()
    const calls = requests.slice()
    const readDirectly = async () => {
      for (const [url, init] of calls) await (await ask(url, init)).json()
    }
    await ratio(WARM_UP, work, readDirectly)
    added.push({ time: await ratio(RUNS, work, readDirectly), calls: calls.length })
  }
  await tavro.close()
  await mail.close()
  return added
}
