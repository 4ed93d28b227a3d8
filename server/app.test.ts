/*
 * Checks over real HTTP connections on the loopback interface what clients get from the server.
 * The first test passes its own handler to `createHttpServer`, while the others start a whole
 * application through `listen`. Those about sign-in choices read its answer through
 * `publicConfig`.
 */
import { once } from 'node:events'
import { Agent, get } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import type { PublicConfig } from '../shared/accounts/session.ts'
import { createApplication, createHttpServer } from './app.ts'

test('stops right after the last response, although a proxy keeps its connection open', async () => {
  const request = Promise.withResolvers<() => void>()
  const server = createHttpServer((_, response) => request.resolve(() => response.end('{}')))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  get({ port, host: '127.0.0.1', agent: new Agent({ keepAlive: true }) }, (response) => response.resume())
  const respond = await request.promise
  // The request arrived while the server was still listening, so its response carries no
  // `connection: close` header. The connection must instead be closed once the response has ended.
  const closed = once(server.close(), 'close')
  const start = performance.now()
  respond()
  await closed
  expect(performance.now() - start).toBeLessThan(2000)
})

test('opens the page without the slash at the end of its address', async () => {
  const publicUrl = 'https://example.com/mail/'
  const address = await listen({ publicUrl, servers: [] })
  // Following the redirect would request the public address and hide the `location` header.
  const response = await fetch(`${address}/mail`, { redirect: 'manual' })
  expect(response.headers.get('location')).toBe(publicUrl)
})

const ownServer = { id: 'own', kind: 'imap', password: true, imap: { host: 'mail.firm.test', port: 143 } }

test('mentions app passwords and other mail providers only if there are public providers', async () => {
  const read = async (settings: object) => {
    const { servers, unsupportedProviders } = await publicConfig({ servers: [ownServer], ...settings })
    return [servers.map(({ appPassword }) => appPassword), unsupportedProviders.length > 0]
  }
  expect(await read({})).toEqual([[undefined], false])
  // The configured server comes first and has no `appPassword`, the Gmail preset adds the `true`.
  expect(await read({ mailProviders: { presets: ['gmail'] } })).toEqual([[undefined, true], true])
})

test('asks for the whole address, unless people sign in with user names', async () => {
  const { servers } = await publicConfig({
    servers: [ownServer, { ...ownServer, id: 'names', emailDomain: 'firm.test' }],
  })
  // Only the second entry has an `emailDomain`, which can complete a user name.
  expect(servers.map(({ needsAddress }) => needsAddress)).toEqual([true, undefined])
})

async function publicConfig(settings: object): Promise<PublicConfig> {
  const address = await listen({ publicUrl: 'https://mail.example.com/', ...settings })
  return (await (await fetch(`${address}/api/config`)).json()) as PublicConfig
}

async function listen(config: object): Promise<string> {
  const server = createHttpServer(createApplication(config).handler)
  // Registers the cleanup with the running test, so this works only inside one.
  onTestFinished(() => void server.close())
  // Port 0 lets the system pick a free port, known only after `listening`.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}
