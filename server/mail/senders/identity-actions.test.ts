/*
 * Runs `IdentityActions` against a mail server that is started once for all tests, and checks the
 * outcome in that server's own list of senders as well as in the returned values. Anna's senders
 * carry over from test to test, so the order of tests that edit the first one matters. Tests of
 * long signatures add a `LongSignatures` store in a new temporary folder. The last ones cover
 * input that must be refused without a request, and the limits for embedded images.
 */
import { randomBytes } from 'node:crypto'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import { anna } from '../../../mailserver/test-people.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { runForUser } from '../../lib/concurrency.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { IdentityActions } from './identity-actions.ts'
import { LongSignatures } from './long-signatures.ts'
import { validateSignatureImages } from './validate-signature-images.ts'

const mail = await startMailServer({ accounts: [anna], rateLimits: false })
const connection = await connectionFor(mail, anna)
const accountId = mail.account(anna.login).id
beforeEach(() => mail.faults.clear())
afterAll(() => mail.close())

const identities = () => mail.account(anna.login).identities.all()
/**
 * Zeros fill the image after its header, so `size` is the decoded size. The text is longer: 20,000
 * bytes give 26,668 base64 characters.
 */
const png = (size: number) => {
  const bytes = Buffer.alloc(size)
  Buffer.from('89504e470d0a1a0a', 'hex').copy(bytes)
  return `data:image/png;base64,${bytes.toString('base64')}`
}
/**
 * Has no store for long signatures, so a refused signature is not tried again in a shortened form.
 */
const actions = () => new IdentityActions(connection, accountId)

test('adds a sender only once, even if the response was lost', async () => {
  const sender = { name: ' Anna at work ', email: anna.login }
  // The server adds the sender but its answer is lost, so the first call fails and the second
  // finds the result. Trimming lets ' Anna at work ' match the stored 'Anna at work'.
  mail.faults.add({ at: 'Identity/set', effect: 'apply-then-drop' })
  await expect(actions().create(sender)).rejects.toMatchObject({ code: 'IDENTITY_UNCERTAIN' })
  const { id, unchanged } = await actions().create(sender)
  expect(unchanged).toBe(true)
  expect(identities().filter(({ name }) => name === 'Anna at work')).toMatchObject([{ id }])

  // This address is well-formed and passes the local checks, so the refusal comes from the server;
  // the changes below fail before that.
  await expect(actions().create({ ...sender, email: 'ben@tavro.test' })).rejects.toMatchObject({
    code: 'IDENTITY_REJECTED',
  })
  for (const change of [{ email: '*@tavro.test' }, { name: 'a\nb' }, { name: undefined }])
    await expect(actions().create({ ...sender, ...change })).rejects.toMatchObject({
      code: 'INVALID_IDENTITY',
    })
})

test('adds a sender with capital letters, which the mail server removes', async () => {
  const sender = { name: 'Info', email: `A${anna.login.slice(1)}` }
  const { id } = await actions().create(sender)
  expect(await actions().create(sender)).toEqual({ id, unchanged: true })
})

test('only changes the given values, and only if the sender is still as the user saw it', async () => {
  const { id } = identities()[0]!
  const expected = { name: 'Anna', textSignature: '' }
  const first = {
    id,
    name: ' Anna B. ',
    textSignature: 'Bye\r\nAnna',
    bcc: [{ name: '', email: 'copy@tavro.test' }],
    expected: { ...expected, bcc: null },
  }
  expect(await actions().save(first)).toEqual({ id })
  expect(identities()[0]).toMatchObject({
    name: 'Anna B.',
    textSignature: 'Bye\nAnna',
    replyTo: null,
    bcc: [{ name: null, email: 'copy@tavro.test' }],
  })
  // By now `expected` is out of date, but the stored values equal the wanted ones, and that
  // comparison comes first.
  expect(await actions().save(first)).toEqual({ id, unchanged: true })

  // The shown 'Anna' and the wanted 'Anna C.' both differ from the stored 'Anna B.', which makes
  // this a conflict.
  const other = { id, name: 'Anna C.', textSignature: '', expected }
  await expect(actions().save(other)).rejects.toMatchObject({ code: 'IDENTITY_CHANGED' })
  const currentValues = { name: 'Anna B.', textSignature: 'Bye\nAnna', htmlSignature: '', bcc: first.bcc }
  await actions().save({ ...currentValues, id, htmlSignature: '<b>Anna</b>', bcc: null, expected: currentValues })
  expect(identities()[0]).toMatchObject({ htmlSignature: '<b>Anna</b>', bcc: null })

  const long = {
    ...currentValues,
    id,
    textSignature: 'x'.repeat(3000),
    bcc: null,
    expected: { ...currentValues, htmlSignature: '<b>Anna</b>', bcc: null },
  }
  await expect(actions().save(long)).rejects.toThrow(/^The mail server rejected this signature/)
})

test('stores a signature that is too long for the mail server, until another program changes it', async () => {
  const longSignatures = new LongSignatures(mkdtempSync(join(tmpdir(), 'tavro-')), randomBytes(32))
  const { id, name, textSignature } = identities()[0]!
  const actions = () => new IdentityActions(connection, accountId, longSignatures)
  // Gives what a user would be shown: the full signature if the store knows it, otherwise the
  // server's text.
  const currentSignature = () => {
    const { htmlSignature } = identities()[0]!
    return longSignatures.findFullSignature(new ReadOnlyJmap(connection, accountId), htmlSignature) ?? htmlSignature
  }
  const save = (htmlSignature: string) =>
    actions().save({
      id,
      name,
      textSignature,
      htmlSignature,
      expected: { name, textSignature, htmlSignature: currentSignature() },
    })

  const logo = `<img src="${png(20_000)}" alt="Logo">`
  const other = `<img src="${png(21_000)}" alt="Logo">`
  const styled = `<p><span style="color: #123456">Anna</span></p>`
  // Two different images with the same text, then 2,350 characters without an image, then an image
  // without text. Each replaces the one before, so `expected` has to hold the full signature.
  const signatures = [logo + styled, other + styled, styled.repeat(50), logo]
  for (const signature of signatures) {
    expect(await save(signature)).toEqual({ id })
    expect(currentSignature()).toBe(signature)
    expect(await save(signature)).toEqual({ id, unchanged: true })
  }
  await save(signatures[0]!)
  expect(identities()[0]!.htmlSignature).toMatch(/^<p><span style="color: #123456">Anna<\/span><\/p><!--[^<]*-->$/)

  // Unlike the 2,350 characters above, these 5,100 are refused even with a store, and the
  // signature saved before must remain.
  const longText = `${styled}Anna`.repeat(100)
  await expect(save(longText)).rejects.toThrow(/too long/)
  expect(currentSignature()).toBe(signatures[0])
  // Writes to the server's list directly, as another program would, so the stored full signature
  // must no longer be shown.
  Object.assign(identities()[0]!, { htmlSignature: styled })
  expect(currentSignature()).toBe(styled)
})

test('stores the signatures of two senders that are saved at the same time', async () => {
  const long = new LongSignatures(mkdtempSync(join(tmpdir(), 'tavro-')), randomBytes(32))
  // The second logo needs a sender at index 1, even if this test runs alone.
  await actions().create({ name: 'Second', email: anna.login })
  const logos = [20_000, 21_000].map((size) => `<img src="${png(size)}" alt="Logo">`)
  const saves = logos.map((logo, index) => {
    const { id, name, textSignature = '', htmlSignature = '' } = identities()[index]!
    const expected = { name, textSignature, htmlSignature }
    const action = { id, name, textSignature, htmlSignature: logo, expected }
    // Both saves belong to one user, so their long signatures are stored one after the other, and
    // the second must not push out the first.
    return runForUser({ server: connection.server, jmap: connection.session }, () =>
      new IdentityActions(connection, accountId, long).save(action),
    )
  })
  await Promise.all(saves)
  const mail = new ReadOnlyJmap(connection, accountId)
  expect(logos.map((_, index) => long.findFullSignature(mail, identities()[index]!.htmlSignature))).toEqual(logos)
})

test.each([
  ['', 'ada'],
  [', also if an earlier version has stored it', accountId],
])('the members of a group share its signature%s', (_, primaryAccountId) => {
  const long = new LongSignatures(mkdtempSync(join(tmpdir(), 'tavro-')), randomBytes(32))
  const member = (username: string, primaryAccountId = username) => {
    const session = { ...connection.session, username, primaryAccountId }
    return new ReadOnlyJmap(withChanges(connection, { session }), accountId)
  }
  const logo = `<img src="${png(20_000)}" alt="Logo">`
  const shortened = long.save(member('ada', primaryAccountId), logo, [])
  // Ada and Ben open the same account with different user names and primary accounts, so the
  // lookup must not depend on who asks.
  expect(['ada', 'ben'].map((name) => long.findFullSignature(member(name), shortened))).toEqual([logo, logo])
})

// In order: one character over the limit of 16,000, two fields without a counterpart in
// `expected`, an invalid address, and one address more than the 100 allowed.
test.each([
  { textSignature: 'x'.repeat(16_001) },
  { htmlSignature: '<p></p>' },
  { replyTo: [] },
  { replyTo: [{ email: 'nobody' }], expected: { name: '', textSignature: '', replyTo: null } },
  { bcc: Array(101).fill({ email: 'a@tavro.test' }), expected: { name: '', textSignature: '', bcc: null } },
])('rejects %j without a request', async (change) => {
  // Validation must come before the first `Identity/get`, or this count would rise.
  const requestCount = mail.seen.length
  const action = { id: 'a', name: '', textSignature: '', expected: { name: '', textSignature: '' }, ...change }
  await expect(actions().save(action)).rejects.toMatchObject({ code: 'INVALID_IDENTITY' })
  expect(mail.seen).toHaveLength(requestCount)
})

describe('images in a signature', () => {
  const html = (...sources: string[]) => sources.map((source) => `<p><img src="${source}"></p>`).join('')

  // The total may reach 262,144 bytes, which is 4 × 65,536 or 2 × 131,072, so 12 bytes more are
  // refused. In the last case, 13 bytes end in 'AA=='; changing that to 'AB==' sets bits that
  // belong to no decoded byte.
  test.each([
    [true, 'four with the maximum total size', [png(65_536), png(65_536), png(65_536), png(65_536)]],
    [
      true,
      'one with the maximum size, and a prefix in capitals',
      [png(131_072).replace('data:image/png;base64', 'DATA:IMAGE/PNG;BASE64')],
    ],
    [true, 'images that are not embedded', ['https://tavro.test/x.png', 'cid:a@b']],
    [false, 'five', Array(5).fill(png(12))],
    [false, 'one too large', [png(131_073)]],
    [false, 'a total that is too large', [png(131_072), png(131_072), png(12)]],
    [false, 'one too small to be an image', [png(11)]],
    [false, 'a space before the URL', [` ${png(12)}`]],
    [false, 'another type than declared', [png(12).replace('png', 'gif')]],
    [false, 'an active format', ['data:image/svg+xml;base64,PHN2Zy8+PHN2Zy8+']],
    [false, 'invalid bits at the end', [png(13).replace('A==', 'B==')]],
  ])('are accepted: %s, for %s', (accepted, _, sources) => {
    const check = () => validateSignatureImages(html(...sources))
    if (accepted) expect(check).not.toThrow()
    else expect(check).toThrow(expect.objectContaining({ code: 'INVALID_SIGNATURE_IMAGE' }))
  })
})
