/*
 * Checks that a remembered session outlives a time in which the provider turns down all sign-ins.
 * A small TCP proxy stands between Tavro and Dovecot and either passes the bytes on or rejects
 * sign-ins, depending on isDown. A second Tavro then takes over the session directory of the first
 * while the provider is down.
 */
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { expect, onTestFinished, test } from 'vitest'
import { startDovecot, testsDovecot } from './dovecot.ts'
import { Client, startTavro, testProvider } from './tavro.ts'

const login = 'ada@tavro.test'

/** Rejects every sign-in with a temporary error. */
async function rejectSignIns(socket: Socket): Promise<void> {
  socket.write('* OK [CAPABILITY IMAP4rev1] Hello\r\n')
  // UNAVAILABLE marks a temporary fault, unlike AUTHENTICATIONFAILED, which blames the password.
  for await (const line of createInterface({ input: socket }))
    socket.write(`${line.split(' ', 1)[0]} NO [UNAVAILABLE] Authentication failed for now\r\n`)
}

test.runIf(testsDovecot)('keeps users signed in while a provider temporarily rejects sign-ins', async () => {
  const provider = await startDovecot()
  onTestFinished(provider.close)
  await provider.addAccount({ login, password: 'any', displayName: 'Ada' })
  let isDown = false
  const server = createServer((socket) => {
    socket.on('error', () => socket.destroy())
    // The flag is read once per connection, so a change affects new connections only.
    if (isDown) return void rejectSignIns(socket).catch(() => socket.destroy())
    const upstream = connect(provider.imapPort, '127.0.0.1').on('error', () => socket.destroy())
    socket.pipe(upstream).pipe(socket)
    return undefined
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  onTestFinished(() => void server.close())

  const entry = testProvider((server.address() as AddressInfo).port)
  const sessionDirectory = mkdtempSync(join(tmpdir(), 'tavro-test-'))
  const first = await startTavro([entry], { sessionDirectory })
  const client = new Client(first.url)
  const { primaryAccountId: accountId } = await client.signIn(login, 'any', { remember: true })
  await first.close()

  isDown = true
  // The client keeps using the first URL, so the second Tavro needs the same port.
  const second = await startTavro([entry], { sessionDirectory, port: Number(new URL(first.url).port) })
  onTestFinished(second.close)
  const folders = () => client.get<{ items: unknown[] }>('api/mailboxes', { accountId: accountId! })
  // Requests may fail during the outage, but a 401 would mean that the user was signed out.
  for (let tries = 0; tries < 5; tries++) expect((await folders()).status).not.toBe(401)
  isDown = false
  // The client hasn't signed in again, so this result comes from the stored session.
  expect((await folders()).body.items).toHaveLength(6)
})
