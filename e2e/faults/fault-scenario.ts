import { setTimeout as sleep } from 'node:timers/promises'
import { type MailServer, startMailServer } from '../../mailserver/server.ts'
import { ann, ben } from '../../mailserver/test-people.ts'
import { Client, startTavro, type Tavro, testServer } from '../tavro.ts'
import { type DraftText, type SendResult, Writer } from '../writer.ts'

/** Long enough for the user to retry once or twice. */
const DELAY_MS = 15

type Send = () => Promise<Response>

/** What can go wrong with one request to the mail server. */
export const faults: Record<string, (send: Send, scenario: FaultScenario) => Promise<Response>> = {
  'a lost request': () => Promise.reject(new TypeError('lost')),
  'a lost response': async (send) => {
    await (await send()).arrayBuffer()
    throw new TypeError('lost')
  },
  'a delayed request': async (send, scenario) => {
    scenario.delayedRequest = sleep(DELAY_MS).then(send)
    throw new TypeError('lost')
  },
  'a truncated response': async (send) => new Response((await (await send()).text()).slice(0, -1)),
  'an expired sign-in': async () => new Response(null, { status: 401 }),
  'a busy server': async () => new Response(null, { status: 429 }),
  'a server error': async () => new Response(null, { status: 500 }),
  'a new message': (send, { mail }) => {
    mail.deliver(ann.login, 'From: ben@tavro.test\r\nSubject: News\r\n\r\nHello\r\n')
    return send()
  },
  'a canceled request': async (send, { writer }) => {
    writer.requestController.abort()
    await sleep(5)
    return send()
  },
}

/** A user of Tavro, with a mail server that fails at one of the requests. */
export class FaultScenario {
  readonly mail: MailServer
  tavro!: Tavro
  writer!: Writer
  /** The number of requests since the last `setFault`. */
  requests = 0
  /** A request that the mail server processes although Tavro no longer waits for it. */
  delayedRequest: Promise<Response> | undefined
  #fault: { at: number; fault: string } | undefined

  private constructor(mail: MailServer) {
    this.mail = mail
  }

  static async open(): Promise<FaultScenario> {
    const mail = await startMailServer({ accounts: [ann, ben], rateLimits: false })
    const scenario = new FaultScenario(mail)
    scenario.tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], {
      fetcher: (url, init) => scenario.#send(() => fetch(url, init)),
      now: () => mail.clock.now(),
    })
    const client = new Client(scenario.tavro.url, { keepAlive: true })
    scenario.writer = new Writer(client, mail.account(ann.login).id, () => scenario.signIn())
    return scenario
  }

  signIn() {
    // The number of sign-ins per minute is limited.
    this.mail.clock.advance(61_000)
    return this.writer.client.signIn(ann.login, ann.password)
  }

  /** Specifies which of the next requests fails, if any, and how. */
  setFault(fault?: { at: number; fault: string }): void {
    this.requests = 0
    this.#fault = fault
  }

  async saveAndSend(text: DraftText): Promise<SendResult> {
    return this.writer.send(await this.writer.save(text))
  }

  async close(): Promise<void> {
    await this.tavro.close()
    await this.mail.close()
  }

  #send(send: Send): Promise<Response> {
    return this.requests++ === this.#fault?.at ? faults[this.#fault.fault]!(send, this) : send()
  }
}
