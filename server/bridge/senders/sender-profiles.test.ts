/*
 * Pins down which sender profiles are accepted and in what form, how both stores tell mailboxes
 * apart, and which address a mailbox sends from. Input goes through `senderProfile`, which fills
 * gaps or rejects the whole value; the disk store also parses with it, while the memory store
 * keeps what it is given.
 */
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { senderAddress } from './mail-address.ts'
import { profilesInMemory, senderProfile, storedProfiles } from './sender-profiles.ts'

const ada = { name: 'Ada', textSignature: 'Best,\nAda', htmlSignature: '', replyTo: [], bcc: [] }

// The limit counts bytes: "ü" takes two in UTF-8, so 500 of them make exactly 1,000 and one more
// "x" is too much.
test.each([
  ['spaces around the name', { ...ada, name: ' Ada ' }, ada],
  ['missing properties', { name: 'Ada', textSignature: 'Best,\nAda', bcc: null }, ada],
  [
    'addresses in their form',
    { bcc: [{ name: '', email: 'a@b.test', x: 1 }] },
    { ...senderProfile({}), bcc: [{ name: null, email: 'a@b.test' }] },
  ],
  ['a name of 1,000 bytes', { name: 'ü'.repeat(500) }, { ...senderProfile({}), name: 'ü'.repeat(500) }],
  ['a name of more', { name: `${'ü'.repeat(500)}x` }, undefined],
  ['a name of two lines', { name: 'Ada\nBcc: eve@b.test' }, undefined],
  ['an invalid address', { replyTo: [{ email: 'a(b)@c.test' }] }, undefined],
  ['101 addresses', { replyTo: Array.from({ length: 101 }, () => ({ email: 'a@b.test' })) }, undefined],
  ['a control character', { textSignature: '\0' }, undefined],
  ['a list', [], undefined],
])('%s', (_, value, profile) => {
  expect(senderProfile(value)).toEqual(profile)
})

test('stores a profile for a mailbox regardless of upper and lower case, and opens it for no other', () => {
  const directory = mkdtempSync(join(tmpdir(), 'tavro-profiles-'))
  const profiles = storedProfiles(directory, Buffer.alloc(32, 1))
  profiles.set(['one', 'Ada@Tavro.test'], ada)
  profiles.set(['one', 'eve@tavro.test'], { ...ada, name: 'Eve' })
  // A second store on the same directory and key shows that the profile comes from disk.
  expect(storedProfiles(directory, Buffer.alloc(32, 1)).get(['one', 'ada@tavro.test'])).toEqual(ada)
  expect(profiles.get(['two', 'ada@tavro.test'])).toBeUndefined()

  const [first, second] = readdirSync(directory).map((name) => join(directory, name))
  writeFileSync(first!, readFileSync(second!))
  // The directory order doesn't tell whose file was overwritten, so both mailboxes are read.
  const both = () => [profiles.get(['one', 'ada@tavro.test']), profiles.get(['one', 'eve@tavro.test'])]
  expect(both).toThrow('could not be read')
  // Fits the signature limit of 524,288 bytes, but escaping in JSON doubles each quote, and
  // 1,000,000 exceeds the 786,432 of a record.
  expect(() => profiles.set(['one', 'ada@tavro.test'], { ...ada, htmlSignature: '"'.repeat(500_000) })).toThrow()
})

test('keeps the profiles of 500 mailboxes if there is no vault', () => {
  const profiles = profilesInMemory()
  // Writes 501 profiles, one too many, so the first has to go.
  for (let index = 0; index <= 500; index++) profiles.set(['one', `${index}`], ada)
  expect(profiles.get(['one', '0'])).toBeUndefined()
  expect(profiles.get(['one', '1'])).toEqual(ada)
})

// "ada@localhost" has no dot after the @, and its @ rules out adding the domain.
test.each([
  ['ada@tavro.test', undefined, 'ada@tavro.test'],
  ['ada', 'tavro.test', 'ada@tavro.test'],
  ['ada', undefined, undefined],
  ['ada@localhost', 'tavro.test', undefined],
  ['a b', 'tavro.test', undefined],
])('%s at %s sends from %s', (username, domain, address) => {
  expect(senderAddress(username, domain)).toBe(address)
})
