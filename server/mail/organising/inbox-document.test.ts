/*
 * Checks the documents kept in the Inbox, with tags and image permissions as the two examples. The
 * first tests go through a real connection to a mail server started here, which can be told to
 * fail on purpose; the last two groups call the checking functions directly. All tests share one
 * server and one account, so what a test stores can still be there for the next. Tests therefore
 * read the current revision before they save.
 */
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import { anna } from '../../../mailserver/test-people.ts'
import { withChanges, connectionFor } from '../../jmap/testing.ts'
import { ImageTrust, imageTrustRules } from './image-trust.ts'
import { keepsPrivateDocuments } from './inbox-document.ts'
import { TagCatalog, tagCatalog } from './tag-catalog.ts'

const mail = await startMailServer({ accounts: [anna], metadata: true, rateLimits: false })
const service = await connectionFor(mail, anna)
const accountId = mail.account(anna.login).id
// A fault that a failed test left unused must not hit the next one.
beforeEach(() => mail.faults.clear())
afterAll(() => mail.close())

/**
 * A new catalog for each call, like another device: what it knows can come only from the server.
 */
const tags = () => new TagCatalog(service, accountId)
const tag = (keyword: string, more = {}) => ({ keyword, name: keyword, color: '#aabbcc', ...more })

test('tags are kept for all devices until they are removed', async () => {
  const empty = await tags().read()
  expect(empty.tags).toBeNull()
  // Not in stored form on purpose: the name has spaces, the color capitals, and hidden is false,
  // which is the same as leaving it out.
  const given = [tag('trip', { name: ' Trip ', color: '#ABCDEF', hidden: false }), tag('sea', { parent: 'trip' })]
  const saved = await tags().save({ revision: empty.revision, tags: given })
  expect(saved.tags).toEqual([{ keyword: 'trip', name: 'Trip', color: '#abcdef' }, tag('sea', { parent: 'trip' })])
  expect(await tags().read()).toEqual(saved)
  // The revision is out of date by now, but the content is already what is stored, so this counts
  // as a repeat and not as a conflict.
  expect(await tags().save({ revision: empty.revision, tags: given })).toEqual({ ...saved, unchanged: true })

  // The order of tags is part of the content. Reversed, the list differs from what is stored, and
  // the old revision is refused.
  const turned = { revision: empty.revision, tags: saved.tags!.toReversed() }
  await expect(tags().save(turned)).rejects.toMatchObject({ code: 'TAG_CATALOG_CHANGED' })
  // Null removes the document. The revision is made from Inbox and content, so it is again the one
  // from the start.
  expect(await tags().save({ revision: saved.revision, tags: null })).toEqual(empty)
})

test('a lost answer is settled by saving again', async () => {
  const { revision } = await tags().read()
  const action = { revision, tags: [tag('lost')] }
  // The server stores the document but the answer never arrives, so the client can't know whether
  // it was saved.
  mail.faults.add({ at: 'Mailbox/set', effect: 'apply-then-drop' })
  await expect(tags().save(action)).rejects.toMatchObject({ code: 'TAG_CATALOG_UNCERTAIN' })
  // The very same action with the old revision: it finds its own result and writes nothing.
  expect(await tags().save(action)).toMatchObject({ unchanged: true })
})

test('a document of a later version is neither read nor overwritten', async () => {
  const inbox = mail.account(anna.login).mailboxAt('Inbox')
  const metadata = new Map<string, unknown>([['app.tavro.image-trust', { version: 2 }]])
  // Put straight into the server's data, as a newer program would have left it.
  inbox.privateMetadata.set(accountId, metadata)
  const trust = new ImageTrust(service, accountId)
  await expect(trust.read()).rejects.toMatchObject({ code: 'IMAGE_TRUST_VERSION' })
  // Any revision of the right form will do: the version is refused while the document is read,
  // before revisions are compared.
  const save = trust.save({ revision: '0'.repeat(64), rules: null })
  await expect(save).rejects.toMatchObject({ code: 'IMAGE_TRUST_VERSION' })
  expect(metadata.get('app.tavro.image-trust')).toEqual({ version: 2 })
})

test('what grows beyond its limit in its stored form is refused, not locked in', async () => {
  const { revision } = await tags().read()
  // Each of these letters becomes two in the stored form.
  const long = { revision, tags: [tag('long', { name: '\u0958'.repeat(60) })] }
  // The 60 letters pass the first check, and the 120 they become fail the second. If only the
  // input were checked, the document would be stored and then fail on each read.
  await expect(tags().save(long)).rejects.toMatchObject({ status: 400, code: 'INVALID_TAG_CATALOG' })
  expect(await tags().read()).toMatchObject({ revision })
})

test('an account without private documents is told so', async () => {
  const { session } = service
  // Only the list for the whole session is emptied. What the account says about itself stays, so
  // this shows that both are needed.
  const plain = { ...session, capabilities: [] }
  expect(keepsPrivateDocuments(session, accountId)).toBe(true)
  expect(keepsPrivateDocuments(plain, accountId)).toBe(false)
  await expect(new TagCatalog(withChanges(service, { session: plain }), accountId).read()).rejects.toMatchObject({
    code: 'TAG_CATALOG_UNAVAILABLE',
  })
})

describe('a list of tags', () => {
  test.each([
    ['a tag above itself', [tag('a', { parent: 'a' })]],
    ['two tags above each other', [tag('a', { parent: 'b' }), tag('b', { parent: 'a' })]],
    ['a missing parent', [tag('a', { parent: 'b' })]],
    ['a keyword twice', [tag('a'), tag('a')]],
    ['a system keyword', [tag('$flagged')]],
    ['a blank name', [tag('a', { name: ' ' })]],
    ['an unknown field', [tag('a', { icon: 'x' })]],
    ['too many', Array.from({ length: 501 }, (_, index) => tag(`t${index}`))],
  ])('is refused with %s', (_, list) => {
    // The code matters here, not just that something is thrown: a programming error would throw as
    // well.
    expect(() => tagCatalog(list)).toThrow(expect.objectContaining({ code: 'INVALID_TAG_CATALOG' }))
  })
})

describe('an allow-list', () => {
  test('is stored in one form', () => {
    expect(
      imageTrustRules({ senders: ['B@Shop.test', ' a@shop.test', 'b@shop.test'], domains: [' Bücher.Test '] }),
    ).toEqual({ senders: ['a@shop.test', 'b@shop.test'], domains: ['xn--bcher-kva.test'] })
  })

  // Each case spoils one field of an otherwise valid empty list, so nothing else can be the reason
  // for the refusal.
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
  ])('is refused with %j', (change) => {
    expect(() => imageTrustRules({ senders: [], domains: [], ...change })).toThrow(
      expect.objectContaining({ code: 'INVALID_IMAGE_TRUST' }),
    )
  })
})
