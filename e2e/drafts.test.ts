/*
 * Tests two limits on drafts through Tavro's API: concurrent saves and the size of uploaded files.
 * The tests share a mail server, a Tavro instance and a signed-in client, which are created once
 * in that order because each needs the one before it.
 */
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { ann } from '../mailserver/test-people.ts'
import type { WritingOptions } from '../shared/mail/mail.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

let mail: MailServer
let tavro: Tavro
let client: Client
let accountId: string

beforeAll(async () => {
  mail = await startMailServer({ accounts: [ann], rateLimits: false })
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
  client = new Client(tavro.url)
  accountId = (await client.signIn(ann.login, ann.password)).primaryAccountId
})
afterAll(async () => {
  await tavro?.close()
  await mail?.close()
})

function upload(init: RequestInit) {
  return client.request(`api/draft-upload?${new URLSearchParams({ accountId, name: 'a' })}`, {
    method: 'POST',
    ...init,
  })
}

test('saves only one draft of an account at a time', async () => {
  const { identities, draftMailboxes } = (await client.get<WritingOptions>('api/writing-options', { accountId })).body
  const location = { identityId: identities[0]!.id, mailboxId: draftMailboxes[0]!.id }
  const save = () => {
    const draft = { draftId: randomUUID(), operationId: randomUUID(), ...location, subject: '', body: '', to: '' }
    return client.post('api/draft-save', { accountId, draft })
  }
  // Keeps the first save busy for 300 ms, long enough for a second one to arrive meanwhile.
  mail.faults.add({ at: 'Email/set', effect: 'delay', milliseconds: 300 })
  const firstSave = save()
  // Without this wait, the second save could overtake the first one and be accepted in its place.
  while (!mail.seen.some(({ at }) => at === 'Email/set')) await new Promise((done) => setTimeout(done, 5))
  expect(await save()).toMatchObject({ status: 409, body: { code: 'DRAFT_BUSY' } })
  expect(await firstSave).toMatchObject({ status: 200 })
  expect(await save()).toMatchObject({ status: 200 })
})

test('rejects a file as soon as it is known to be too large, and accepts the next one', async () => {
  const tooLarge = { status: 413, body: { code: 'ATTACHMENT_TOO_LARGE' } }
  // This is one byte more than 25 MiB (25 × 1024 × 1024 = 26,214,400).
  expect(await upload({ body: new Uint8Array(26_214_401) })).toMatchObject(tooLarge)
  // A stream has no known length, so the request doesn't announce its size and the limit has to be
  // noticed while the bytes arrive.
  const unannounced = new Blob([new Uint8Array(26_214_401)]).stream()
  expect(await upload({ body: unannounced, duplex: 'half' } as RequestInit)).toMatchObject(tooLarge)
  expect(await upload({ body: 'Frogs' })).toMatchObject({ status: 200, body: { size: 5, name: 'a' } })
})
