/*
 * Checks the script checker directly with a table of scripts, then the script and vacation methods
 * through a client. Each test gets a server of its own, because activating a script changes state
 * that would otherwise leak into the next test. The second test is one sequence in which every
 * step builds on the active script that the previous step left.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { JsonObject } from '../shared/json.ts'
import { TestClient } from './client.ts'
import { type MailServer, startMailServer } from './server.ts'
import { sieveError } from './sieve.ts'

// Null means that the script is valid. Otherwise the whole message must match, including what it
// names as the place: a script that stops too early is reported "at the end" or "before the end".
test.each([
  [
    'require ["fileinto", "copy"];\nif header :contains "Subject" ["a", "b"] { fileinto :copy "X"; } else { keep; }',
    null,
  ],
  ['# nothing\nif anyof (not exists "X", size :over 10K) { discard; stop; }', null],
  ['require "vacation";\nvacation :days 1 text:\nAway; "back" on\n.\n;', null],
  ['fileinto "X";', 'fileinto needs require "fileinto".'],
  ['require "nonsense";', 'Unknown extension "nonsense".'],
  ['if true { keep; ', 'Unknown command at the end.'],
  ['keep', 'Expected ; before the end.'],
  ['keep "x', 'Unexpected text in line 1.'],
])('the script %j has the error %j', (script, error) => {
  expect(sieveError(script)).toBe(error)
})

let server: MailServer
let ann: TestClient

beforeEach(async () => {
  server = await startMailServer({ accounts: [{ login: 'ann@example.org', password: 'secret', displayName: 'Ann' }] })
  ann = new TestClient(server, 'ann@example.org', 'secret')
})
afterEach(() => server.close())

test('the vacation response is a script, and only one script is in use', async () => {
  const { accountId } = ann
  const create = { b: { data: [{ 'data:asText': 'keep;' }] } }
  // Both calls go in one request, because "#b" and "#k" refer to objects by the creation ids used
  // within it.
  const answers = await ann.request(
    ['Blob/upload', { accountId, create }, 'b'],
    [
      'SieveScript/set',
      { accountId, create: { k: { name: 'mine', blobId: '#b' } }, onSuccessActivateScript: '#k' },
      's',
    ],
  )
  const { id } = (answers[1]![1].created as { k: { id: string } }).k
  const inUse = async () => {
    const { list } = await ann.call<{ list: JsonObject[] }>('SieveScript/get', { ids: null })
    return list.filter(({ isActive }) => isActive).map(({ name }) => name)
  }
  expect(await inUse()).toEqual(['mine'])
  // The active script can't be destroyed, so it is still there for the steps below.
  expect(await ann.call('SieveScript/set', { destroy: [id] })).toMatchObject({
    notDestroyed: { [id]: { type: 'scriptIsActive' } },
  })
  // The quotes in the subject have to come back unchanged.
  const away = { isEnabled: true, subject: 'Away "until" May', textBody: 'Back soon' }
  await ann.call('VacationResponse/set', { update: { singleton: away } })
  expect(await ann.call('VacationResponse/get')).toMatchObject({ list: [{ id: 'singleton', toDate: null, ...away }] })
  expect(await inUse()).toEqual(['vacation'])
  // Switching the response off leaves no script active. The earlier one doesn't come back.
  await ann.call('VacationResponse/set', { update: { singleton: { isEnabled: false } } })
  expect(await inUse()).toEqual([])
})
