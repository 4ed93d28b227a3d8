/*
 * Runs a minimal SMTP server on a free local port, so that tests can inspect what was sent. Every
 * connection gets its own conversation loop, which collects an envelope from MAIL and RCPT, then
 * the text after DATA, and adds the result to one list shared by all connections. If a
 * conversation fails, its socket is destroyed and the server goes on. The caller reads the list
 * directly and must call the close function at the end.
 */
import { once } from 'node:events'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { createInterface } from 'node:readline'

export interface ReceivedMessage {
  from: string
  to: string[]
  source: string
}

type OnMessage = (message: ReceivedMessage) => Promise<unknown>

interface SmtpListener {
  port: number
  received: ReceivedMessage[]
  close(): Promise<void>
}

/**
 * Accepts all messages, passes them to `onMessage` and keeps them for the tests. Addresses that begin with "nobody@"
 * are rejected.
 */
export async function startSmtpListener(onMessage?: OnMessage): Promise<SmtpListener> {
  const received: ReceivedMessage[] = []
  const sockets = new Set<Socket>()
  const server = createServer((socket) => {
    sockets.add(socket)
    socket.on('close', () => sockets.delete(socket))
    socket.on('error', () => socket.destroy())
    serveClient(socket, received, onMessage).catch(() => socket.destroy())
  })
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  return {
    port: (server.address() as AddressInfo).port,
    received,
    async close() {
      // A server emits "close" only after its last connection has ended, so a client that stays
      // connected would otherwise block the wait below.
      for (const socket of sockets) socket.destroy()
      server.close()
      await once(server, 'close')
    },
  }
}

async function serveClient(socket: Socket, received: ReceivedMessage[], onMessage?: OnMessage): Promise<void> {
  const reply = (line: string) => socket.write(`${line}\r\n`)
  let envelope: { from: string; to: string[] } = { from: '', to: [] }
  // Also tells the mode: undefined while commands are expected, an array while the lines of a
  // message are collected.
  let lines: string[] | undefined
  reply('220 test.invalid ESMTP')
  for await (const line of createInterface({ input: socket, crlfDelay: Number.POSITIVE_INFINITY })) {
    if (lines) {
      if (line !== '.') {
        // SMTP clients double a leading dot so that a text line can't look like the end of the
        // message. One dot is removed again: "..x" becomes ".x".
        lines.push(line.replace(/^\./, ''))
        continue
      }
      const message = { ...envelope, source: `${lines.join('\r\n')}\r\n` }
      // Runs before the message is recorded and confirmed. If it rejects, the connection is
      // dropped and the client gets no 250 reply.
      await onMessage?.(message)
      received.push(message)
      lines = undefined
      reply('250 2.0.0 Kept')
      continue
    }
    const address = /<([^>]*)>/.exec(line)?.[1] ?? ''
    switch (line.slice(0, 4).toUpperCase()) {
      case 'EHLO':
        reply('250-test.invalid\r\n250-8BITMIME\r\n250 SIZE 50000000')
        break
      case 'MAIL':
        // The array is replaced, not emptied, because a recorded message still refers to the
        // previous one.
        envelope = { from: address, to: [] }
        reply('250 2.1.0 Ok')
        break
      case 'RCPT':
        if (address.startsWith('nobody@')) reply('550 5.1.1 No such user')
        else {
          envelope.to.push(address)
          reply('250 2.1.5 Ok')
        }
        break
      case 'DATA':
        if (envelope.to.length === 0) reply('503 5.5.1 To whom?')
        else {
          lines = []
          reply('354 Go ahead')
        }
        break
      case 'QUIT':
        reply('221 2.0.0 Bye')
        socket.end()
        return
      default:
        reply('250 2.0.0 Ok')
    }
  }
}
