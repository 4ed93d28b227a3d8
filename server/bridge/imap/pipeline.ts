import { encodeCommand, type ImapFlowInternals } from './imapflow-internals.ts'
import type { ServerQuirks } from './server-quirks.ts'

/**
 * Sends several commands without waiting for each response, since every round trip to a distant server takes time.
 * ImapFlow sends one command at a time, but it also reads the responses in order and disconnects from a server that
 * mixes them up. So no response is taken for that to another command.
 */
export class Pipeline {
  readonly #client: ImapFlowInternals
  readonly #quirks: ServerQuirks
  /** The tags of commands that may be sent early. */
  readonly #pipelined = new Set<string>()

  /** The tags of commands that were sent before ImapFlow got to them. */
  readonly #sentEarly = new Set<string>()
  /** The largest number of commands that were waiting for a response at the same time. */
  maxInFlight = 1

  constructor(client: ImapFlowInternals, quirks: ServerQuirks) {
    this.#client = client
    this.#quirks = quirks
    const send = client.send.bind(client)
    client.send = async (command) => {
      this.#pipelined.delete(command.tag)
      if (!this.#sentEarly.delete(command.tag)) await send(command)
      else if (client.currentRequest) client.currentRequest.sent = true
      this.#sendReady()
    }
  }

  /** Whether the server accepts several commands at the same time. */
  get isEnabled(): boolean {
    return this.#quirks.maxInFlight > 1
  }

  /** Sends the commands that `start` issues before it waits for anything in one packet. */
  sendTogether<T>(start: () => T): T {
    const { requestQueue, writeSocket } = this.#client
    const before = requestQueue.length
    writeSocket.cork()
    try {
      return start()
    } finally {
      for (const { tag } of requestQueue.slice(before)) this.#pipelined.add(tag)
      this.#sendReady()
      writeSocket.uncork()
    }
  }

  #sendReady(): void {
    const { requestQueue, commandParts } = this.#client
    // The server has yet to ask for the literals of the current command.
    if (commandParts.length > 0) return
    const chunks: Buffer[] = []
    for (const command of requestQueue) {
      if (this.#sentEarly.has(command.tag)) continue
      const maySend = this.#pipelined.has(command.tag) && this.#sentEarly.size + 1 < this.#quirks.maxInFlight
      const bytes = maySend && encodeCommand(this.#client, command)
      if (!bytes) break
      this.#sentEarly.add(command.tag)
      chunks.push(bytes, Buffer.from('\r\n'))
    }
    this.maxInFlight = Math.max(this.maxInFlight, this.#sentEarly.size + 1)
    // ImapFlow adds the last line break.
    if (chunks.length > 0) this.#client.write(Buffer.concat(chunks.slice(0, -1)))
  }
}
