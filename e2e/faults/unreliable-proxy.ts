import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'

/**
 * What happens to the command at which the connection breaks: "before" and "after" say whether the server still gets
 * it. "silent" keeps the connection open but transmits nothing more, as when a firewall has dropped it.
 */
export type ConnectionFault = 'before' | 'after' | 'silent'

/** How long to wait for a response before disconnecting, since not every command has one. */
const RESPONSE_TIME_MS = 100

/** A proxy to a local mail server. Its connection breaks once, at a certain command. */
export class UnreliableProxy {
  readonly port: number
  /** What the client has sent since the last `breakAt`. */
  commands: Buffer[] = []
  /** Called before each command is forwarded, to simulate another client. */
  beforeCommand: () => Promise<void> = async () => {}
  #fault: { at: number; how: ConnectionFault } | undefined
  readonly #close: () => void

  private constructor(port: number, close: () => void) {
    this.port = port
    this.#close = close
  }

  static async to(target: number): Promise<UnreliableProxy> {
    const sockets = new Set<Socket>()
    const server = createServer((client) => {
      const upstream = connect(target, '127.0.0.1')
      const disconnect = () => {
        client.destroy()
        upstream.destroy()
      }
      for (const socket of [client, upstream]) {
        sockets.add(socket)
        socket.on('error', disconnect).on('close', () => {
          sockets.delete(socket)
          disconnect()
        })
      }
      client.on('data', async (data: Buffer) => {
        client.pause()
        await proxy.beforeCommand()
        client.resume()
        proxy.#forward(data, client, upstream, disconnect)
      })
      upstream.on('data', (data) => client.write(data))
    })
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    const proxy = new UnreliableProxy((server.address() as AddressInfo).port, () => {
      for (const socket of sockets) socket.destroy()
      server.close()
    })
    return proxy
  }

  /** Specifies at which of the next commands the connection breaks, if any. */
  breakAt(fault?: { at: number; how: ConnectionFault }): void {
    this.commands = []
    this.#fault = fault
  }

  close(): void {
    this.#close()
  }

  #forward(data: Buffer, client: Socket, upstream: Socket, disconnect: () => void): void {
    const fault = this.commands.push(data) - 1 === this.#fault?.at ? this.#fault : undefined
    if (fault?.how === 'silent') {
      for (const socket of [client, upstream]) socket.removeAllListeners('data').resume()
      return
    }
    if (fault?.how === 'before') disconnect()
    else upstream.write(data)
    if (fault?.how !== 'after') return
    upstream.removeAllListeners('data').once('data', disconnect)
    setTimeout(disconnect, RESPONSE_TIME_MS)
  }
}
