import { once } from 'node:events'
import { Agent, get } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { createHttpServer } from './app.ts'

test('stops right after the last response, although a proxy keeps its connection open', async () => {
  const request = Promise.withResolvers<() => void>()
  const server = createHttpServer((_, response) => request.resolve(() => response.end('{}')))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  get({ port, host: '127.0.0.1', agent: new Agent({ keepAlive: true }) }, (response) => response.resume())
  const respond = await request.promise
  const closed = once(server.close(), 'close')
  const start = performance.now()
  respond()
  await closed
  expect(performance.now() - start).toBeLessThan(2000)
})
