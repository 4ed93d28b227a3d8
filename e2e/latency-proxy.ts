import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'

interface SentChunk {
  /** In milliseconds, as returned by `performance.now()`. */
  at: number
  connection: number
  text: string
}

/** A proxy to a mail server on this machine that delays all data, as if the server was on another continent. */
export class LatencyProxy {
  readonly port: number
  /** Everything that was sent to the server, on any connection. */
  sent: SentChunk[] = []
  readonly #close: () => void

  private constructor(port: number, close: () => void) {
    this.port = port
    this.#close = close
  }

  /** `roundTripMs` is the time for a round trip. */
  static async to(target: number, roundTripMs: number, host = '127.0.0.1'): Promise<LatencyProxy> {
    const sockets = new Set<Socket>()
    let connectionCount = 0
    const server = createServer({ noDelay: true }, async (client) => {
      const number = ++connectionCount
      const upstream = connect({ port: target, host, noDelay: true })
      for (const socket of [client, upstream]) {
        sockets.add(socket)
        socket.on('error', () => {}).on('close', () => sockets.delete(socket))
      }
      // Opening a connection takes one round trip.
      await sleep(roundTripMs)
      forwardDelayed(client, upstream, roundTripMs / 2, (data) =>
        proxy.sent.push({ at: performance.now(), connection: number, text: String(data) }),
      )
      forwardDelayed(upstream, client, roundTripMs / 2)
    })
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    const proxy = new LatencyProxy((server.address() as AddressInfo).port, () => {
      for (const end of sockets) end.destroy()
      server.close()
    })
    return proxy
  }

  close(): void {
    this.#close()
  }
}

function forwardDelayed(from: Socket, to: Socket, delay: number, onData?: (data: Buffer) => void): void {
  from.on('data', (data: Buffer) => {
    onData?.(data)
    setTimeout(() => to.write(data), delay)
  })
  from.on('close', () => setTimeout(() => to.destroy(), delay))
}
