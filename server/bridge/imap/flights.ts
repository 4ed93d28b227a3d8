import type { Manners } from './manners.ts'
import { inOnePiece, type Wire } from './wire.ts'

/**
 * Lets several commands be on their way at once. The library sends one after the other's answer, and each way there and
 * back is what people wait for at a server far away. It still reads the answers in turn, and leaves a server that gives
 * them in another order, so none is taken for that to another command.
 */
export class Flights {
  readonly #client: Wire
  readonly #manners: Manners
  /** The tags of commands that need not wait, and of those that have left before their turn. */
  readonly #hurried = new Set<string>()
  readonly #ahead = new Set<string>()
  /** The most commands that were on their way at once. */
  most = 1

  constructor(client: Wire, manners: Manners) {
    this.#client = client
    this.#manners = manners
    const send = client.send.bind(client)
    client.send = async (command) => {
      this.#hurried.delete(command.tag)
      if (!this.#ahead.delete(command.tag)) await send(command)
      else if (client.currentRequest) client.currentRequest.sent = true
      this.#sendOn()
    }
  }

  /** Whether commands come along with others. */
  get isHurried(): boolean {
    return this.#manners.most > 1
  }

  /** The commands that `ask` begins before it waits for anything leave at once, and arrive together. */
  together<T>(ask: () => T): T {
    const { requestQueue, writeSocket } = this.#client
    const before = requestQueue.length
    writeSocket.cork()
    try {
      return ask()
    } finally {
      for (const { tag } of requestQueue.slice(before)) this.#hurried.add(tag)
      this.#sendOn()
      writeSocket.uncork()
    }
  }

  #sendOn(): void {
    const { requestQueue, commandParts } = this.#client
    // The server has still to ask for the rest of the present command.
    if (commandParts.length > 0) return
    const lines: Buffer[] = []
    for (const command of requestQueue) {
      if (this.#ahead.has(command.tag)) continue
      const mayLeave = this.#hurried.has(command.tag) && this.#ahead.size + 1 < this.#manners.most
      const line = mayLeave && inOnePiece(this.#client, command)
      if (!line) break
      this.#ahead.add(command.tag)
      lines.push(line, Buffer.from('\r\n'))
    }
    this.most = Math.max(this.most, this.#ahead.size + 1)
    // The line break of the last one is the library's.
    if (lines.length > 0) this.#client.write(Buffer.concat(lines.slice(0, -1)))
  }
}
