/*
 * Runs guarded writes against a test mail server with one account, whose cards and faults the
 * tests reach directly. A test takes the current state with currentTarget, usually arranges a
 * change that outdates it, and then writes. The cases differ in which card changes, how often, and
 * what the write is based on. The server and its two cards are shared by all tests, so faults have
 * to be cleared before each.
 */
import { afterAll, beforeEach, expect, test } from 'vitest'
import { startMailServer } from '../../mailserver/server.ts'
import { anna } from '../../mailserver/test-people.ts'
import { Failure } from '../lib/failure.ts'
import { CONTACTS } from './capabilities.ts'
import type { Basis } from './guarded-write.ts'
import { callMethod } from './method-call.ts'
import { destroyObject, updateObject, type WriteFailures } from './object-write.ts'
import { connectionFor } from './testing.ts'

/**
 * With rate limits, the quick repeats could draw a 429, which guardedWrite passes on instead of
 * trying again.
 */
const mail = await startMailServer({ accounts: [anna], rateLimits: false })
const connection = await connectionFor(mail, anna)
const { contacts, id: accountId } = mail.account(anna.login)
const card = (full: string) => contacts.addCard(['a'], { '@type': 'Card', version: '1.0', name: { full } })
const [mine, theirs] = [card('Mine'), card('Theirs')]
beforeEach(() => mail.faults.clear())
afterAll(() => mail.close())

const failures: WriteFailures = {
  changed: () => new Failure(409, 'CHANGED', 'Changed.'),
  noResponse: () => new Failure(409, 'LOST', 'Lost.'),
  rejected: () => new Failure(403, 'REJECTED', 'Rejected.'),
}
const countRequests = (method: string) => mail.seen.filter(({ at }) => at === method).length
const nameOf = (id: string) => contacts.cards.get(id)?.content.name

async function currentTarget(basis?: Basis) {
  // An empty id list asks for no cards, but the response still carries the state.
  const call = { method: 'ContactCard/get', accountId, args: { ids: [] }, using: [CONTACTS], callId: 'state' }
  const read = await callMethod(connection, call)
  const state = read.kind === 'response' ? String(read.args.state) : ''
  return { type: 'ContactCard', using: [CONTACTS], accountId, state, basis }
}

/** Another program changes a contact each time, just before the server carries out a write. */
function changeMeanwhile(id: string, maxTimes = Number.POSITIVE_INFINITY) {
  let times = 0
  mail.faults.meanwhile = (method) => {
    // The method is compared first, so the reads between two attempts don't use up maxTimes.
    if (method === 'ContactCard/set' && times++ < maxTimes) contacts.cards.recordUpdate(id)
  }
}

test('a write succeeds although another contact keeps changing', async () => {
  const target = await currentTarget()
  // The first 20 attempts are refused and the 21st succeeds, well below the limit of 40. The waits
  // grow from 10 to 100 ms after the fourth attempt and add up to about 1.5 seconds.
  changeMeanwhile(theirs.id, 20)
  await updateObject(connection, target, mine.id, { name: { full: 'Renamed' } }, failures)
  expect(nameOf(mine.id)).toEqual({ full: 'Renamed' })
})

// In the first case the changed id is among those to destroy, in the second only in the basis.
// Either must stop the write at the first mismatch.
test.each([
  ['the contact itself', mine.id, undefined],
  ['another one that the write is based on', theirs.id, { ids: [theirs.id] }],
])('a write fails if somebody else has changed %s', async (_, changed, basis) => {
  const target = await currentTarget(basis)
  changeMeanwhile(changed, 1)
  await expect(destroyObject(connection, target, mine.id, failures)).rejects.toMatchObject({ code: 'CHANGED' })
  expect(nameOf(mine.id)).toBeDefined()
})

test('a write succeeds if reading again shows that it is still right', async () => {
  // The contact itself changes, so the list of changes can't justify a repeat. Only reread
  // supplies a new state, three times, before the fourth attempt succeeds.
  const target = await currentTarget({ reread: async () => (await currentTarget()).state })
  changeMeanwhile(mine.id, 3)
  await updateObject(connection, target, mine.id, { name: { full: 'Again' } }, failures)
  expect(nameOf(mine.id)).toEqual({ full: 'Again' })
})

test('a write is not repeated if no response arrives', async () => {
  const target = await currentTarget()
  changeMeanwhile(theirs.id, 1)
  // The first write passes this fault and gets the mismatch, which proves that nothing happened,
  // so it is repeated. The second is applied but its response is lost, so a third must not follow:
  // hence two more requests.
  mail.faults.add({ at: 'ContactCard/set', skip: 1, effect: 'apply-then-drop' })
  const before = countRequests('ContactCard/set')
  await expect(updateObject(connection, target, mine.id, { name: { full: 'Once' } }, failures)).rejects.toMatchObject({
    code: 'LOST',
  })
  expect(countRequests('ContactCard/set')).toBe(before + 2)
})

test('a write is rejected if the mail server does not support it', async () => {
  const target = { ...(await currentTarget()), type: 'Badge' }
  await expect(destroyObject(connection, target, mine.id, failures)).rejects.toMatchObject({ code: 'REJECTED' })
})
