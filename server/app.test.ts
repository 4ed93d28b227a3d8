import { once } from 'node:events'
import { Agent, get } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { createApplication, createHttpServer } from './app.ts'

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

test('opens the page without the slash at the end of its address', async () => {
  const publicUrl = 'https://example.com/mail/'
  const server = createHttpServer(createApplication({ publicUrl, servers: [] }).handler)
  onTestFinished(() => void server.close())
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  const response = await fetch(`http://127.0.0.1:${port}/mail`, { redirect: 'manual' })
  expect(response.headers.get('location')).toBe(publicUrl)
})
