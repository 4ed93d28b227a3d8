import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'

interface Sent {
  /** Milliseconds, as `performance.now()` counts them. */
  at: number
  line: number
  text: string
}

/** A way to a mail server of this machine that is as long as one across an ocean. */
export class FarLine {
  readonly port: number
  /** What was sent to the server, by all lines. */
  sent: Sent[] = []
  readonly #close: () => void

  private constructor(port: number, close: () => void) {
    this.port = port
    this.#close = close
  }

  /** `away` are the milliseconds there and back. */
  static async to(target: number, away: number, host = '127.0.0.1'): Promise<FarLine> {
    const ends = new Set<Socket>()
    let lines = 0
    const server = createServer({ noDelay: true }, async (client) => {
      const number = ++lines
      const upstream = connect({ port: target, host, noDelay: true })
      for (const end of [client, upstream]) {
        ends.add(end)
        end.on('error', () => {}).on('close', () => ends.delete(end))
      }
      // Whoever opens a line waits once before the first byte can leave.
      await sleep(away)
      carry(client, upstream, away / 2, (data) =>
        line.sent.push({ at: performance.now(), line: number, text: String(data) }),
      )
      carry(upstream, client, away / 2)
    })
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    const line = new FarLine((server.address() as AddressInfo).port, () => {
      for (const end of ends) end.destroy()
      server.close()
    })
    return line
  }

  close(): void {
    this.#close()
  }
}

function carry(from: Socket, to: Socket, delay: number, note?: (data: Buffer) => void): void {
  from.on('data', (data: Buffer) => {
    note?.(data)
    setTimeout(() => to.write(data), delay)
  })
  from.on('close', () => setTimeout(() => to.destroy(), delay))
}
