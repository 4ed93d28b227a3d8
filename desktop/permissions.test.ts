/*
 * Checks which permission requests are refused outright, how one question serves simultaneous
 * requests, and what a reset does to a question that is still open. Each test has its own
 * temporary profile. The user's dialog is replaced by a promise that the test resolves itself,
 * which fixes the order of request, reset and answer.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Permissions } from './permissions.ts'
import type { Answer, Question } from './platform.ts'

const origin = 'http://localhost'
/**
 * A request that does reach the user. The refusal cases each change one field of it, so that field
 * alone explains the result.
 */
const location = { permission: 'geolocation', origin, isPage: true }

let directory: string
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'tavro-profile-'))
})
afterEach(() => rmSync(directory, { recursive: true }))

/** Opens the permissions. Questions to the user stay open until the test calls `answer`. */
async function opened() {
  const answer = Promise.withResolvers<Answer>()
  const ask = vi.fn<(question: Question) => Promise<Answer>>(() => answer.promise)
  return { permissions: await Permissions.open(directory, origin, { ask }), ask, answer: answer.resolve }
}

test.each([
  ['a frame in the page', { ...location, isPage: false }],
  ['another site', { ...location, origin: 'https://elsewhere.example' }],
  ['the camera', { ...location, permission: 'other' }],
])('refuses %s without asking the user', async (_, request) => {
  const { permissions, ask } = await opened()
  // Nobody answers in this test, so the request can settle only if it doesn't wait for the user.
  expect(await permissions.request(request)).toBe(false)
  expect(ask).not.toHaveBeenCalled()
})

test.each([
  ['allows it permanently', { button: 1, checked: true }, true, ['geolocation']],
  ['allows it until the end of the session', { button: 1, checked: false }, true, []],
  ['refuses', { button: 0, checked: true }, false, []],
])('asks only once for simultaneous requests: the user %s', async (_, response, granted, next) => {
  const { permissions, ask, answer } = await opened()
  // Both requests start before the answer arrives, so the second has to share the question of the
  // first.
  const requests = [permissions.request(location), permissions.request(location)]
  answer(response)
  expect(await Promise.all(requests)).toEqual([granted, granted])
  expect(ask).toHaveBeenCalledOnce()
  // Opening the same directory again reads what was saved, as the next start would. With `checked:
  // false`, the request is granted but the list is empty.
  expect((await opened()).permissions.granted).toEqual(next)
})

test('grants nothing when a question from before a reset is answered after it', async () => {
  const { permissions, answer } = await opened()
  const request = permissions.request(location)
  await permissions.reset()
  answer({ button: 1, checked: true })
  expect(await request).toBe(false)
  expect(permissions.granted).toEqual([])
  // The late answer had `checked: true`, so the file shows that it wasn't saved over the reset
  // either.
  expect(readFileSync(join(directory, 'permissions.json'), 'utf8')).toBe('{"version":1,"grants":[]}')
})
