/*
 * Runs the two kinds of Inbox document against a test mail server, from saving and reading back to
 * lost responses, unknown versions and missing support. The `describe` blocks at the end call the
 * two normalizing functions directly, without the server. The other tests share one server,
 * connection and Inbox, and what one test stores stays there for the next.
 */
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import { anna } from '../../../mailserver/test-people.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { ImageTrust, imageTrustRules } from './image-trust.ts'
import { supportsPrivateDocuments } from './inbox-document.ts'
import { TagCatalog, tagCatalog } from './tag-catalog.ts'

const mail = await startMailServer({ accounts: [anna], followsStandards: true, rateLimits: false })
const connection = await connectionFor(mail, anna)
const accountId = mail.account(anna.login).id
// Clears only the faults. Stored documents remain, so tests that save first read the current
// revision.
beforeEach(() => mail.faults.clear())
afterAll(() => mail.close())

const tags = () => new TagCatalog(connection, accountId)
const tag = (keyword: string, more = {}) => ({ keyword, name: keyword, color: '#aabbcc', ...more })

test('stores and removes tags', async () => {
  // Expects that nothing has been stored yet, so this test has to run before others that leave
  // tags behind.
  const empty = await tags().read()
  expect(empty.tags).toBeNull()
  const input = [tag('trip', { name: ' Trip ', color: '#ABCDEF', hidden: false }), tag('sea', { parent: 'trip' })]
  const saved = await tags().save({ revision: empty.revision, tags: input })
  // The name is trimmed, the color is in lower case, and `hidden: false` is dropped because only
  // true is stored.
  expect(saved.tags).toEqual([{ keyword: 'trip', name: 'Trip', color: '#abcdef' }, tag('sea', { parent: 'trip' })])
  expect(await tags().read()).toEqual(saved)
  // The revision is out of date by now, but the content already matches, and `save` checks that
  // first.
  expect(await tags().save({ revision: empty.revision, tags: input })).toEqual({ ...saved, unchanged: true })

  // Tags keep their order, so the reversed list counts as different content and the old revision
  // is refused.
  const reversed = { revision: empty.revision, tags: saved.tags!.toReversed() }
  await expect(tags().save(reversed)).rejects.toMatchObject({ code: 'TAG_CATALOG_CHANGED' })
  // A revision is computed from the Inbox id and the content, so removing the tags brings back the
  // very first one.
  expect(await tags().save({ revision: saved.revision, tags: null })).toEqual(empty)
})

test('succeeds when repeated after a lost response', async () => {
  const { revision } = await tags().read()
  const action = { revision, tags: [tag('lost')] }
  // The server makes the change but its answer is lost, so the client can't tell whether the save
  // worked.
  mail.faults.add({ at: 'Mailbox/set', effect: 'apply-then-drop' })
  await expect(tags().save(action)).rejects.toMatchObject({ code: 'TAG_CATALOG_UNCERTAIN' })
  // The same action with the same old revision finds its tags in place and returns before it
  // writes.
  expect(await tags().save(action)).toMatchObject({ unchanged: true })
})

test('neither reads nor overwrites a document of a later version', async () => {
  const inbox = mail.account(anna.login).mailboxAt('Inbox')
  // Put directly into the server's data, since `save` itself writes version 1.
  const metadata = new Map<string, unknown>([['app.tavro.image-trust', { version: 2 }]])
  inbox.privateMetadata.set(accountId, metadata)
  const trust = new ImageTrust(connection, accountId)
  await expect(trust.read()).rejects.toMatchObject({ code: 'IMAGE_TRUST_VERSION' })
  // The revision only needs the right form here: `save` fails while it reads the stored document,
  // before it compares revisions.
  const save = trust.save({ revision: '0'.repeat(64), rules: null })
  await expect(save).rejects.toMatchObject({ code: 'IMAGE_TRUST_VERSION' })
  expect(metadata.get('app.tavro.image-trust')).toEqual({ version: 2 })
})

test('rejects a name that becomes too long in its stored form', async () => {
  const { revision } = await tags().read()
  // Each of these characters becomes two when normalized.
  const long = { revision, tags: [tag('long', { name: '\u0958'.repeat(60) })] }
  // The 60 characters pass the limit of 80 at first and become 120. Only the second normalizing in
  // `save` sees that length and rejects it.
  await expect(tags().save(long)).rejects.toMatchObject({ status: 400, code: 'INVALID_TAG_CATALOG' })
  expect(await tags().read()).toMatchObject({ revision })
})

test('fails if the account does not support private documents', async () => {
  const { session } = connection
  // A changed copy, so that the shared connection keeps its support for the other tests.
  const unsupported = { ...session, capabilities: [] }
  expect(supportsPrivateDocuments(session, accountId)).toBe(true)
  expect(supportsPrivateDocuments(unsupported, accountId)).toBe(false)
  await expect(
    new TagCatalog(withChanges(connection, { session: unsupported }), accountId).read(),
  ).rejects.toMatchObject({
    code: 'TAG_CATALOG_UNAVAILABLE',
  })
})

describe('tagCatalog', () => {
  // For the cycle, the way up goes from a to b and back to a, which was already visited. The
  // missing parent b isn't a key of the map, and the duplicate leaves the map smaller than the
  // list.
  test.each([
    ['a tag that is its own parent', [tag('a', { parent: 'a' })]],
    ['a cycle of parents', [tag('a', { parent: 'b' }), tag('b', { parent: 'a' })]],
    ['a missing parent', [tag('a', { parent: 'b' })]],
    ['a duplicate keyword', [tag('a'), tag('a')]],
    ['a system keyword', [tag('$flagged')]],
    ['a blank name', [tag('a', { name: ' ' })]],
    ['an unknown field', [tag('a', { icon: 'x' })]],
    ['too many tags', Array.from({ length: 501 }, (_, index) => tag(`t${index}`))],
  ])('rejects %s', (_, list) => {
    expect(() => tagCatalog(list)).toThrow(expect.objectContaining({ code: 'INVALID_TAG_CATALOG' }))
  })
})

describe('imageTrustRules', () => {
  test('normalizes senders and domains', () => {
    // Two spellings of one address become a single entry, the list comes out sorted, and the
    // domain gets its ASCII form.
    expect(
      imageTrustRules({ senders: ['B@Shop.test', ' a@shop.test', 'b@shop.test'], domains: [' Bücher.Test '] }),
    ).toEqual({ senders: ['a@shop.test', 'b@shop.test'], domains: ['xn--bcher-kva.test'] })
  })

  test.each([
    { domains: ['shop.test:80'] },
    { domains: ['shop.test/x'] },
    { domains: ['*.shop.test'] },
    { domains: ['shop.test.'] },
    { domains: ['a_b.test'] },
    { domains: ['shop'] },
    { domains: ['127.0.0.1'] },
    { domains: ['0x7f.1'] },
    { senders: ['shop.test'] },
    { senders: ['a@b@shop.test'] },
    { senders: ['a b@shop.test'] },
    { senders: Array(501).fill('a@shop.test') },
    { senders: undefined },
  ])('rejects %j', (change) => {
    // Each row replaces one of two valid empty lists, so the failure comes from that list. An
    // `undefined` also replaces it, and is then not an array.
    expect(() => imageTrustRules({ senders: [], domains: [], ...change })).toThrow(
      expect.objectContaining({ code: 'INVALID_IMAGE_TRUST' }),
    )
  })
})
