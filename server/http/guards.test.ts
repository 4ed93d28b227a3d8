import { expect, test } from 'vitest'
import { Failure } from '../jmap/failure.ts'
import { Attempts } from './attempts.ts'
import { proxyList } from './client-address.ts'
import { limitGuesses } from './guards.ts'
import type { Exchange } from './route.ts'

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
})
