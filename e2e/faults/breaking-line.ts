import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'

/**
 * What becomes of the command at which the line breaks: it is lost, or only its answer. A silent line stays open and
 * carries nothing more, as when a firewall has forgotten it.
 */
export type Break = 'before' | 'after' | 'silent'

/** Milliseconds for an answer; not everything gets one. */
const ANSWER_TIME = 100

/** A way to a mail server of this machine that breaks once, at one of the commands. */
export class BreakingLine {
  readonly port: number
  /** What the client has sent since the last `set`. */
  sent: Buffer[] = []
  /** What somebody else does before each command arrives. */
  meanwhile: () => Promise<void> = async () => {}
  #broken: { at: number; how: Break } | undefined
  readonly #close: () => void

  private constructor(port: number, close: () => void) {
    this.port = port
    this.#close = close
  }

  static async to(target: number): Promise<BreakingLine> {
    const ends = new Set<Socket>()
    const server = createServer((client) => {
      const upstream = connect(target, '127.0.0.1')
      const cut = () => {
        client.destroy()
        upstream.destroy()
      }
      for (const end of [client, upstream]) {
        ends.add(end)
        end.on('error', cut).on('close', () => {
          ends.delete(end)
          cut()
        })
      }
      client.on('data', async (data: Buffer) => {
        client.pause()
        await line.meanwhile()
        client.resume()
        line.#carry(data, client, upstream, cut)
      })
      upstream.on('data', (data) => client.write(data))
    })
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    const line = new BreakingLine((server.address() as AddressInfo).port, () => {
      for (const end of ends) end.destroy()
      server.close()
    })
    return line
  }

  /** Says which of the next commands breaks the line, if any. */
  set(broken?: { at: number; how: Break }): void {
    this.sent = []
    this.#broken = broken
  }

  close(): void {
    this.#close()
  }

  #carry(data: Buffer, client: Socket, upstream: Socket, cut: () => void): void {
    const broken = this.sent.push(data) - 1 === this.#broken?.at ? this.#broken : undefined
    if (broken?.how === 'silent') {
      for (const end of [client, upstream]) end.removeAllListeners('data').resume()
      return
    }
    if (broken?.how === 'before') cut()
    else upstream.write(data)
    if (broken?.how !== 'after') return
    upstream.removeAllListeners('data').once('data', cut)
    setTimeout(cut, ANSWER_TIME)
  }
}
