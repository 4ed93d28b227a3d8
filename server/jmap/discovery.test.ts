/*
 * Tests how a session resource becomes the stored form: which accounts and capabilities are kept,
 * how endpoints are resolved or rejected, and how limits and server quirks are read. The tests
 * share one valid resource and replace parts of it, so each shows the effect of a single
 * difference.
 */
import { describe, expect, test } from 'vitest'
import type { JsonObject } from '../../shared/lib/json.ts'
import type { ServerEntry } from '../config-types.ts'
import { CONTACTS, CORE, MAIL, METADATA, SIEVE, SUBMISSION } from './capabilities.ts'
import { DISCOVERY_KEYS, parseSession } from './discovery.ts'

const server: ServerEntry = {
  id: 'mail',
  sessionUrl: 'https://mail.test/.well-known/jmap',
  allowedOrigins: ['https://mail.test'],
  allowLoopbackHttp: false,
}

/**
 * `changes` replaces whole top-level members and merges nothing. A test that passes `capabilities`
 * must repeat CORE and MAIL, or parsing fails with MAIL_UNAVAILABLE.
 */
function parse(changes: JsonObject = {}) {
  return parseSession(server, {
    capabilities: { [CORE]: { maxObjectsInGet: 20 }, [MAIL]: {} },
    accounts: {
      files: { name: 'Files', accountCapabilities: {} },
      a: { name: 'ada@mail.test', isReadOnly: 'true', accountCapabilities: { [MAIL]: {} } },
      b: { isReadOnly: true, accountCapabilities: { [MAIL]: {}, [CONTACTS]: { mayCreateAddressBook: true } } },
    },
    primaryAccounts: { [MAIL]: 'b' },
    apiUrl: 'https://mail.test/api',
    username: 'ada',
    ...changes,
  })
}

test('contains the mail accounts, and nothing that is not stored', () => {
  const session = parse()
  // `files` has no mail capability and is left out. The string 'true' doesn't make `a` read-only,
  // as only the boolean counts, and `b` has no name, so its id is used.
  expect(session.accounts).toEqual([
    { id: 'a', name: 'ada@mail.test', readOnly: false, capabilities: [MAIL] },
    { id: 'b', name: 'b', readOnly: true, capabilities: [MAIL, CONTACTS] },
  ])
  // `b` has the contacts capability, but the server's own list lacks it here, so there are no
  // contact accounts.
  expect(session).toMatchObject({ primaryAccountId: 'b', contactAccounts: [], primaryContactAccountId: null })
  // A field that is missing from DISCOVERY_KEYS would be lost when the session is stored.
  expect(Object.keys(session).sort()).toEqual([...DISCOVERY_KEYS].sort())
  // A primary account without mail is ignored in favor of the first mail account.
  expect(parse({ primaryAccounts: { [MAIL]: 'files' } }).primaryAccountId).toBe('a')
})

test('drops unknown capabilities and deep levels, and rejects a very large session resource', () => {
  let deep: unknown = []
  for (let depth = 0; depth < 5000; depth++) deep = [deep]
  const submission = { maxDelayedSend: 60, submissionExtensions: { DSN: [deep] } }
  const capabilities = { [CORE]: {}, [MAIL]: {}, [SUBMISSION]: {}, 'https://vendor.test/': { logo: deep } }
  const accounts = { a: { accountCapabilities: { [MAIL]: {}, [SUBMISSION]: submission, 'x-vendor': deep } } }
  const session = parse({ capabilities, accounts })
  // Three levels are kept: the capability, `submissionExtensions` and the DSN array. The nested
  // array inside DSN is the fourth, so it is emptied to [].
  expect(session.accountCapabilities.a).toEqual({
    [MAIL]: {},
    [SUBMISSION]: { maxDelayedSend: 60, submissionExtensions: { DSN: [[]] } },
  })
  expect(session.capabilities).toEqual([CORE, MAIL, SUBMISSION])
  // Limiting the depth doesn't shorten strings, so this one exceeds the limit of 4,000,000
  // characters.
  const long = { [MAIL]: { note: 'x'.repeat(5_000_000) } }
  expect(() => parse({ accounts: { a: { accountCapabilities: long } } })).toThrow(/too large/)
})

test('an account has contacts if both the server and the account have the capability', () => {
  const session = parse({ capabilities: { [CORE]: {}, [MAIL]: {}, [CONTACTS]: {} } })
  expect(session.contactAccounts).toEqual([{ id: 'b', name: 'b', readOnly: true, mayCreateAddressBook: true }])
})

describe('endpoints', () => {
  test('may be relative, and keep their variables', () => {
    const session = parse({
      apiUrl: '/jmap/',
      downloadUrl: '/jmap/download/{accountId}/{blobId}/{name}?accept={type}',
      uploadUrl: 'https://mail.test/upload/{accountId}/',
    })
    expect(session.apiUrl).toBe('https://mail.test/jmap/')
    expect(session.downloadUrl).toBe('https://mail.test/jmap/download/{accountId}/{blobId}/{name}?accept={type}')
    expect(session.uploadUrl).toBe('https://mail.test/upload/{accountId}/')
    expect(session.eventSourceUrl).toBeNull()
  })

  // The second URL has no scheme but names another host. In the third, the variable is part of the
  // host name, which gives an origin that isn't allowed.
  test.each([
    [{ apiUrl: 'https://elsewhere.test/' }, 'UNTRUSTED_ENDPOINT'],
    [{ downloadUrl: '//elsewhere.test/{blobId}' }, 'UNTRUSTED_ENDPOINT'],
    [{ uploadUrl: 'https://{accountId}.mail.test/' }, 'UNTRUSTED_ENDPOINT'],
    [{ apiUrl: undefined }, 'INVALID_ENDPOINT'],
    [{ accounts: {} }, 'NO_MAIL_ACCOUNT'],
    [{ capabilities: { [CORE]: {} } }, 'MAIL_UNAVAILABLE'],
  ])('rejects %j', (changes, code) => {
    expect(() => parse(changes)).toThrow(expect.objectContaining({ code }))
  })
})

// 500 is capped at 50, and 7.9 is rounded down to 7. 0.5 becomes 0, and 'many' and undefined
// become NaN. None of these is at least 1, so they give the default, as 0 does.
test.each([
  [500, 50],
  [7.9, 7],
  [0, 50],
  [0.5, 50],
  ['many', 50],
  [undefined, 50],
])('with a limit of %s objects, the batch size is %i', (maxObjectsInGet, size) => {
  expect(parse({ capabilities: { [CORE]: { maxObjectsInGet }, [MAIL]: {} } }).batchSize).toBe(size)
})

test('recognizes the version of Stalwart that keeps alerts in events', () => {
  const capabilities = { [CORE]: {}, [MAIL]: {}, [SIEVE]: { implementation: 'Stalwart v1.0.0' } }
  expect(parse({ capabilities }).legacyCalendarAlerts).toBe(true)
  // The same version string no longer counts once the server also has the METADATA capability.
  expect(parse({ capabilities: { ...capabilities, [METADATA]: {} } }).legacyCalendarAlerts).toBe(false)
})
