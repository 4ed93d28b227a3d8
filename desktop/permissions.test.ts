import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Permissions } from './permissions.ts'
import type { Answer, Question } from './platform.ts'

const origin = 'http://localhost'
const location = { permission: 'geolocation', origin, isPage: true }

let directory: string
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'tavro-profile-'))
})
afterEach(() => rmSync(directory, { recursive: true }))

/** With a question that stays open until the test answers it. */
async function opened() {
  const answer = Promise.withResolvers<Answer>()
  const ask = vi.fn<(question: Question) => Promise<Answer>>(() => answer.promise)
  return { permissions: await Permissions.open(directory, origin, { ask }), ask, answer: answer.resolve }
}

test.each([
  ['a frame in the page', { ...location, isPage: false }],
  ['another site', { ...location, origin: 'https://elsewhere.example' }],
  ['the page, for the camera', { ...location, permission: 'other' }],
])('%s gets nothing, and nobody is asked', async (_, request) => {
  const { permissions, ask } = await opened()
  expect(await permissions.request(request)).toBe(false)
  expect(ask).not.toHaveBeenCalled()
})

test.each([
  ['and remembers it', { button: 1, checked: true }, true, ['geolocation']],
  ['for this time', { button: 1, checked: false }, true, []],
  ['not now', { button: 0, checked: true }, false, []],
])('one question answers all who ask meanwhile: the user allows it %s', async (_, given, granted, next) => {
  const { permissions, ask, answer } = await opened()
  const asked = [permissions.request(location), permissions.request(location)]
  answer(given)
  expect(await Promise.all(asked)).toEqual([granted, granted])
  expect(ask).toHaveBeenCalledOnce()
  expect((await opened()).permissions.granted).toEqual(next)
})

test('what was asked before a reset grants nothing after it', async () => {
  const { permissions, answer } = await opened()
  const asked = permissions.request(location)
  await permissions.reset()
  answer({ button: 1, checked: true })
  expect(await asked).toBe(false)
  expect(permissions.granted).toEqual([])
  expect(readFileSync(join(directory, 'permissions.json'), 'utf8')).toBe('{"version":1,"grants":[]}')
})
