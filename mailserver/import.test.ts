/*
 * Checks what the server changes in a message that comes in through Email/import. The helper
 * uploads a blob, imports it and reads the email back. Both imports use one server and account,
 * because the second depends on the keywords that the first has used up.
 */
import { afterAll, expect, test } from 'vitest'
import type { JsonObject } from '../shared/lib/json.ts'
import { startMailServer } from './server.ts'
import { TestClient } from './test-client.ts'

const server = await startMailServer({
  accounts: [{ login: 'ann@example.org', password: 'secret', displayName: 'Ann' }],
})
const ann = new TestClient(server, 'ann@example.org', 'secret')
afterAll(() => server.close())

/**
 * The given properties come last, so they can replace the default mailbox.
 */
async function importMessage(properties: JsonObject): Promise<JsonObject> {
  const upload = await ann.fetch(`/jmap/upload/${ann.accountId}/`, { method: 'POST', body: 'Subject: old\r\n\r\nx' })
  const { blobId } = (await upload.json()) as { blobId: string }
  const emails = { k: { blobId, mailboxIds: { a: true }, ...properties } }
  const { created } = await ann.call<{ created: { k: { id: string } } }>('Email/import', { emails })
  const { list } = await ann.call<{ list: JsonObject[] }>('Email/get', { ids: [created.k.id] })
  return list[0]!
}

test('an imported message loses what Stalwart does not store: old dates, and keywords beyond the 99th', async () => {
  // Tag0 to Tag99 are 100 names. "$seen" doesn't count toward the 99, so Tag0 to Tag98 stay and
  // Tag99 is lost.
  const names = Array.from({ length: 100 }, (_, number) => `Tag${number}`)
  const keywords = Object.fromEntries(['$seen', ...names].map((name) => [name, true]))
  const first = await importMessage({ keywords, receivedAt: '1969-12-31T23:59:59Z' })
  expect(first.receivedAt).toMatch(/^32538-/)
  expect(Object.keys(first.keywords as JsonObject)).toEqual(['$seen', ...names.slice(0, 99)])

  // Tag0 is already known to the account and is kept, but "New" would exceed the limit, although
  // this message has only two keywords.
  const again = await importMessage({ keywords: { Tag0: true, New: true }, receivedAt: '1970-01-01T00:00:00Z' })
  expect(again).toMatchObject({ receivedAt: '1970-01-01T00:00:00Z', keywords: { Tag0: true } })
  expect([again.id === first.id, again.keywords]).toEqual([false, { Tag0: true }])
})
