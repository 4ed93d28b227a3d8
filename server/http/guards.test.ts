import { PassThrough } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { ATTACHMENT_LIMIT } from '../../shared/lib/attachment-limit.ts'
import { Failure } from '../lib/failure.ts'
import { onBehalfOf } from '../lib/turns.ts'
import { Attempts } from './attempts.ts'
import { proxyList } from './client-address.ts'
import { body, heldUploadGate, limitGuesses } from './guards.ts'
import type { Exchange, SignedInExchange } from './route.ts'
import { Transfers } from './transfers.ts'

test('only passwords that were tried count, and names that are refused here are not remembered', async () => {
  let time = 0
  const app = { attempts: new Attempts(() => time), config: { proxies: proxyList([]) } }
  const exchange = { app, request: { socket: { remoteAddress: '203.0.113.9' }, headers: {} } } as unknown as Exchange
  const wrong = async () => {
    throw new Failure(401, 'AUTH_REQUIRED', 'Wrong.')
  }
  const guess = (name: string) => limitGuesses(exchange, name, wrong).catch(({ code }: Failure) => code)

  for (let index = 0; index < 200; index++) await guess('ben')
  expect([await guess('ben'), await guess('anna')]).toEqual(['SIGN_IN_LIMIT', 'AUTH_REQUIRED'])

  for (let index = 0; index < 100; index++) await guess(`name ${index}`)
  time = 59_000
  for (let index = 0; index < 9; index++) expect(await guess('carol')).toBe('SIGN_IN_LIMIT')
  time = 61_000
  expect(await guess('carol')).toBe('AUTH_REQUIRED')

  const office = Array.from({ length: 300 }, (_, index) => limitGuesses(exchange, `${index}`, () => sleep(1, 'in')))
  expect(new Set(await Promise.all(office))).toEqual(new Set(['in']))
})

test('whoever says to send more than is ever read leaves room for the files of others', async () => {
  const app = { transfers: new Transfers() }
  const upload = async (username: string, length: number) => {
    const request = { headers: { 'content-length': String(length) } }
    const session = { server: { id: 'home' }, jmap: { username } }
    await heldUploadGate('UPLOAD_BUSY')({ app, request, session } as unknown as SignedInExchange)
  }
  for (const name of ['ben', 'ben', 'ben']) await upload(name, 1_000_000_000)
  for (let index = 0; index < 13; index++) await upload(`person ${index}`, ATTACHMENT_LIMIT)
})

test('slow bodies of one person wait for each other', async () => {
  const asked = (username: string) => {
    const request = Object.assign(new PassThrough(), { headers: {} })
    const exchange = { request } as unknown as Exchange
    const server = { sessionUrl: 'server' }
    return { request, read: onBehalfOf({ server, jmap: { username } }, () => body(1_000_000)(exchange)) }
  }
  const many = Array.from({ length: 100 }, () => asked('ben'))
  const { request, read } = asked('anna')
  request.end('{}')
  await read
  expect(many.filter(({ request }) => request.listenerCount('data') > 0).length).toBeLessThan(50)
  for (const { request } of many) request.end('{}')
  await Promise.all(many.map(({ read }) => read))
})
