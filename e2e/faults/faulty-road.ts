import { setTimeout as sleep } from 'node:timers/promises'
import { type MailServer, startMailServer } from '../../mailserver/server.ts'
import { ann, ben } from '../../mailserver/test-people.ts'
import { Client, startTavro, type Tavro, testServer } from '../tavro.ts'
import { type SendResult, type DraftText, Writer } from '../writer.ts'

/** Milliseconds in which a user has asked again once or twice. */
const LATE = 15

type Send = () => Promise<Response>

/** What can go wrong with one request to the mail server. */
export const faults: Record<string, (send: Send, road: FaultyRoad) => Promise<Response>> = {
  'a lost request': () => Promise.reject(new TypeError('lost')),
  'a lost answer': async (send) => {
    await (await send()).arrayBuffer()
    throw new TypeError('lost')
  },
  'a late server': async (send, road) => {
    road.late = sleep(LATE).then(send)
    throw new TypeError('lost')
  },
  'half an answer': async (send) => new Response((await (await send()).text()).slice(0, -1)),
  'an ended sign-in': async () => new Response(null, { status: 401 }),
  'a busy server': async () => new Response(null, { status: 429 }),
  'a broken server': async () => new Response(null, { status: 500 }),
  'mail that arrives': (send, { mail }) => {
    mail.deliver(ann.login, 'From: ben@tavro.test\r\nSubject: News\r\n\r\nHello\r\n')
    return send()
  },
  'a user who does not wait': async (send, { writer }) => {
    writer.requestController.abort()
    await sleep(5)
    return send()
  },
}

/** Ann at her computer, Tavro and the mail server, and between those two a road on which one request can go wrong. */
export class FaultyRoad {
  readonly mail: MailServer
  tavro!: Tavro
  writer!: Writer
  /** Requests since the last `set`. */
  requests = 0
  /** The request that the mail server carries out after everybody has given it up. */
  late: Promise<Response> | undefined
  #broken: { at: number; fault: string } | undefined

  private constructor(mail: MailServer) {
    this.mail = mail
  }

  static async open(): Promise<FaultyRoad> {
    const mail = await startMailServer({ accounts: [ann, ben], rateLimits: false })
    const road = new FaultyRoad(mail)
    road.tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], {
      fetcher: (url, init) => road.#carry(() => fetch(url, init)),
      now: () => mail.clock.now(),
    })
    const client = new Client(road.tavro.url, { keepAlive: true })
    road.writer = new Writer(client, mail.account(ann.login).id, () => road.signIn())
    return road
  }

  signIn() {
    // So often in a minute nobody may sign in.
    this.mail.clock.advance(61_000)
    return this.writer.client.signIn(ann.login, ann.password)
  }

  /** Says which of the next requests goes wrong, if any, and how. */
  set(broken?: { at: number; fault: string }): void {
    this.requests = 0
    this.#broken = broken
  }

  async sendLast(text: DraftText): Promise<SendResult> {
    return this.writer.send(await this.writer.save(text))
  }

  async close(): Promise<void> {
    await this.tavro.close()
    await this.mail.close()
  }

  #carry(send: Send): Promise<Response> {
    return this.requests++ === this.#broken?.at ? faults[this.#broken.fault]!(send, this) : send()
  }
}
