/*
 * Runs the guards against hand-made exchanges that hold just the fields they read. The limiter and
 * the transfers are real, so counts and reservations build up within a test, and the order of the
 * calls matters.
 */
import { PassThrough } from 'node:stream'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { ATTACHMENT_LIMIT } from '../../shared/lib/attachment-limit.ts'
import { runForUser } from '../lib/concurrency.ts'
import { Failure } from '../lib/failure.ts'
import { AttemptLimiter } from './attempt-limiter.ts'
import { parseProxies } from './client-address.ts'
import { body, bufferedUploadGate, limitPasswordAttempts } from './guards.ts'
import type { Exchange, SignedInExchange } from './route.ts'
import { Transfers } from './transfers.ts'

test('only passwords that the mail server has rejected count', async () => {
  let time = 0
  const app = { attempts: new AttemptLimiter(() => time), config: { proxies: parseProxies([]) } }
  const exchange = { app, request: { socket: { remoteAddress: '203.0.113.9' }, headers: {} } } as unknown as Exchange
  const wrong = async () => {
    throw new Failure(401, 'AUTH_REQUIRED', 'Wrong.')
  }
  const guess = (name: string) => limitPasswordAttempts(exchange, name, wrong).catch(({ code }: Failure) => code)

  // The first 5 guesses reach the limit for the name. The other 195 are refused before anything is
  // counted, so the network stands at 5 of 100 and "anna" still gets through.
  for (let index = 0; index < 200; index++) await guess('ben')
  expect([await guess('ben'), await guess('anna')]).toEqual(['SIGN_IN_LIMIT', 'AUTH_REQUIRED'])

  // With 6 guesses counted so far, 94 of these names fill the network's limit of 100, and the last
  // 6 are refused.
  for (let index = 0; index < 100; index++) await guess(`name ${index}`)
  time = 59_000
  for (let index = 0; index < 9; index++) expect(await guess('carol')).toBe('SIGN_IN_LIMIT')
  // The window began at 0 and lasts 60 s. The refused guesses at 59 s haven't extended it.
  time = 61_000
  expect(await guess('carol')).toBe('AUTH_REQUIRED')

  // A running sign-in counts until it succeeds. At most 50 run at once, so with the one wrong
  // guess of "carol" the network stays at 51 or less, although 300 people sign in.
  const office = Array.from({ length: 300 }, (_, index) =>
    limitPasswordAttempts(exchange, `${index}`, () => sleep(1, 'in')),
  )
  expect(new Set(await Promise.all(office))).toEqual(new Set(['in']))
})

test('a declared size above the limit does not reserve more memory than the limit', async () => {
  const app = { transfers: new Transfers() }
  const upload = async (username: string, length: number) => {
    const request = { headers: { 'content-length': String(length) } }
    const session = { server: { id: 'home' }, jmap: { username } }
    // The gate returns the function that ends the transfer. It isn't called here, so the
    // reservations add up to 16 times `ATTACHMENT_LIMIT`, and the test fails if one is refused.
    await bufferedUploadGate('UPLOAD_BUSY')({ app, request, session } as unknown as SignedInExchange)
  }
  for (const name of ['ben', 'ben', 'ben']) await upload(name, 1_000_000_000)
  for (let index = 0; index < 13; index++) await upload(`person ${index}`, ATTACHMENT_LIMIT)
})

test('each user can only send a limited number of slow bodies at the same time', async () => {
  const send = (username: string) => {
    const request = Object.assign(new PassThrough(), { headers: {} })
    const exchange = { request } as unknown as Exchange
    const server = { sessionUrl: 'server' }
    return { request, read: runForUser({ server, jmap: { username } }, () => body(1_000_000)(exchange)) }
  }
  const many = Array.from({ length: 100 }, () => send('ben'))
  const { request, read } = send('anna')
  request.end('{}')
  await read
  // A body that waits for its turn has no "data" listener yet, so this counts the ones being read,
  // which `MAX_BODIES` limits to 32.
  expect(many.filter(({ request }) => request.listenerCount('data') > 0).length).toBeLessThan(50)
  for (const { request } of many) request.end('{}')
  await Promise.all(many.map(({ read }) => read))
})
