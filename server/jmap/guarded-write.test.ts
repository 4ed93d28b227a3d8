import { afterAll, beforeEach, expect, test } from 'vitest'
import { startMailServer } from '../../mailserver/server.ts'
import { anna } from '../../mailserver/test-people.ts'
import { Failure } from '../lib/failure.ts'
import { CONTACTS } from './capabilities.ts'
import type { Basis } from './guarded-write.ts'
import { callMethod } from './method-call.ts'
import { destroyObject, updateObject, type WriteWords } from './object-write.ts'
import { serviceFor } from './testing.ts'

const mail = await startMailServer({ accounts: [anna], rateLimits: false })
const connection = await serviceFor(mail, anna)
const { contacts, id: accountId } = mail.account(anna.login)
const card = (full: string) => contacts.addCard(['a'], { '@type': 'Card', version: '1.0', name: { full } })
const [mine, theirs] = [card('Mine'), card('Theirs')]
beforeEach(() => mail.faults.clear())
afterAll(() => mail.close())

const words: WriteWords = {
  changed: () => new Failure(409, 'CHANGED', 'Changed.'),
  lost: () => new Failure(409, 'LOST', 'Lost.'),
  rejected: () => new Failure(403, 'REJECTED', 'Rejected.'),
}
const seen = (method: string) => mail.seen.filter(({ at }) => at === method).length
const nameOf = (id: string) => contacts.cards.get(id)?.content.name

async function written(basis?: Basis) {
  const call = { method: 'ContactCard/get', accountId, args: { ids: [] }, using: [CONTACTS], callId: 'state' }
  const read = await callMethod(connection, call)
  const state = read.kind === 'answer' ? String(read.args.state) : ''
  return { type: 'ContactCard', using: [CONTACTS], accountId, state, basis }
}

/** Another program changes a contact each time before the server looks at a write. */
function busyWith(id: string, most = Number.POSITIVE_INFINITY) {
  let times = 0
  mail.faults.meanwhile = (method) => {
    if (method === 'ContactCard/set' && times++ < most) contacts.cards.changed(id)
  }
}

test('another contact that changes all the time stops nobody', async () => {
  const at = await written()
  busyWith(theirs.id, 20)
  await updateObject(connection, at, mine.id, { name: { full: 'Renamed' } }, words)
  expect(nameOf(mine.id)).toEqual({ full: 'Renamed' })
})

test.each([
  ['the contact itself', mine.id, undefined],
  ['one that the change was decided from', theirs.id, { ids: [theirs.id] }],
])('%s, changed in between, stops the write', async (_, changed, basis) => {
  const at = await written(basis)
  busyWith(changed, 1)
  await expect(destroyObject(connection, at, mine.id, words)).rejects.toMatchObject({ code: 'CHANGED' })
  expect(nameOf(mine.id)).toBeDefined()
})

test('what was decided from a part of a contact stands as long as that part does', async () => {
  const at = await written({ reread: async () => (await written()).state })
  busyWith(mine.id, 3)
  await updateObject(connection, at, mine.id, { name: { full: 'Again' } }, words)
  expect(nameOf(mine.id)).toEqual({ full: 'Again' })
})

test('a write whose answer is lost after others were overtaken is not sent again', async () => {
  const at = await written()
  busyWith(theirs.id, 1)
  mail.faults.add({ at: 'ContactCard/set', skip: 1, effect: 'apply-then-drop' })
  const before = seen('ContactCard/set')
  await expect(updateObject(connection, at, mine.id, { name: { full: 'Once' } }, words)).rejects.toMatchObject({
    code: 'LOST',
  })
  expect(seen('ContactCard/set')).toBe(before + 2)
})
