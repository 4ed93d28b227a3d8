/*
 * Tests the mail server from outside, over real HTTP, with a fresh server and two signed-in
 * clients for every test. Requests go through the clients or plain `fetch`, while the `server`
 * object gives direct access to the clock, the faults and the stored accounts. A test can
 * therefore make time pass, or check what was stored when the response was lost. The tests cover
 * sign-in and OAuth, limits on requests, injected faults and the separation of accounts.
 */
import { createHash } from 'node:crypto'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { type MailServer, startMailServer } from './server.ts'
import { TestClient } from './test-client.ts'

const accounts = ['ann@example.org', 'bob@example.org'].map((login) => ({
  login,
  password: 'secret',
  displayName: login,
}))

/**
 * Helpers such as `post` and `getMailboxNames` read these variables when they are called, so they
 * use the server of the current test.
 */
let server: MailServer
let ann: TestClient
let bob: TestClient

beforeEach(async () => {
  // Without a port the server takes any free one, so its URL is known only after the start and the
  // clients must come second. Clock, faults and store are new as well, so no switch carries over
  // to the next test.
  server = await startMailServer({ accounts })
  ann = new TestClient(server, 'ann@example.org', 'secret')
  bob = new TestClient(server, 'bob@example.org', 'secret')
})
afterEach(() => server.close())

describe('signing in', () => {
  test('returns the account of the user, no accounts without credentials, and rejects a wrong password', async () => {
    // This path answers with a redirect to /jmap/session, which has to be followed to get the
    // JSON.
    const session = await (await ann.fetch('/.well-known/jmap')).json()
    expect(session).toMatchObject({ username: 'ann@example.org', apiUrl: `${server.url}/jmap/` })
    expect(Object.keys(session.accounts)).toEqual([ann.accountId])

    // Missing credentials are no error here: the session lists the same capabilities, but no
    // accounts. Wrong credentials, as below, give 401.
    const unsigned = await (await fetch(`${server.url}/jmap/session`)).json()
    expect(unsigned).toMatchObject({ accounts: {}, primaryAccounts: {}, username: '', state: '0' })
    expect(unsigned.capabilities).toEqual(session.capabilities)

    const denied = await new TestClient(server, 'ann@example.org', 'wrong').fetch('/jmap/session')
    expect(denied.status).toBe(401)
    expect(denied.headers.get('www-authenticate')).toMatch(/^Bearer .*, Basic /)
  })

  test('works with OAuth: access tokens expire, and refresh tokens are kept, rotated or refused', async () => {
    const { authorize, token } = await oauthClient(server)
    const code = await authorize('ann@example.org', 'secret')
    // Set before the code is exchanged, so that the token issued next lasts 60 seconds. Advancing
    // the clock by 61,000 ms then passes its end without any waiting.
    server.faults.switches.accessTokenSeconds = 60
    const first = await token({ grant_type: 'authorization_code', code })
    // A code can be exchanged only once.
    expect(await token({ grant_type: 'authorization_code', code })).toEqual({ error: 'access_denied' })

    // Returns the user name if the token is accepted and the HTTP status if not, so one assertion
    // covers both cases.
    const username = async (accessToken: string) => {
      const response = await fetch(`${server.url}/jmap/session`, {
        headers: { authorization: `Bearer ${accessToken}` },
      })
      return response.ok ? (await response.json()).username : response.status
    }
    expect(await username(first.access_token)).toBe('ann@example.org')
    server.clock.advance(61_000)
    expect(await username(first.access_token)).toBe(401)

    const refresh = (refresh_token: string) => token({ grant_type: 'refresh_token', refresh_token })
    const refreshed = await refresh(first.refresh_token)
    // By default no new refresh token is issued and the first stays valid, which is why it can be
    // used again below. With "rotated", that use replaces it and the next one fails. With
    // "refused", even the unused replacement fails.
    expect(refreshed).not.toHaveProperty('refresh_token')
    expect(await username(refreshed.access_token)).toBe('ann@example.org')
    server.faults.switches.refreshTokens = 'rotated'
    const rotated = await refresh(first.refresh_token)
    expect(await refresh(first.refresh_token)).toEqual({ error: 'invalid_grant' })
    server.faults.switches.refreshTokens = 'refused'
    expect(await refresh(rotated.refresh_token)).toEqual({ error: 'invalid_grant' })
  })

  test('with OAuth requires the code verifier and a registered redirect address', async () => {
    const { authorize, token, login } = await oauthClient(server)
    const code = await authorize('ann@example.org', 'secret')
    // The verifier given here replaces the default one in `token`, so its hash no longer matches
    // the challenge sent at login.
    expect(await token({ grant_type: 'authorization_code', code, code_verifier: 'guessed' })).toEqual({
      error: 'invalid_grant',
    })
    const elsewhere = await login({ redirect_uri: 'https://evil.example/' })
    expect([elsewhere.status, elsewhere.headers.get('location')]).toEqual([400, null])
  })
})

/**
 * Registers a client at the endpoints that the server's metadata names, and returns the steps of
 * the code flow. `authorize` signs in and yields a code, and `token` exchanges it. `login` is the
 * bare request, for tests that expect a refusal.
 */
async function oauthClient(server: MailServer) {
  const metadata = await (await fetch(`${server.url}/.well-known/oauth-authorization-server`)).json()
  const redirect_uri = 'http://127.0.0.1:7777/back'
  // Registered without a port, although the logins use port 7777. The flow works only if the
  // server ignores the port of a loopback address.
  const register = { method: 'POST', body: JSON.stringify({ redirect_uris: ['http://127.0.0.1/back'] }) }
  const { client_id } = await (await fetch(metadata.registration_endpoint, register)).json()
  const code_challenge = createHash('sha256').update('verifier').digest('base64url')
  const login = (parameters: Record<string, string>, form: Record<string, string> = {}) => {
    const defaults = { response_type: 'code', client_id, redirect_uri, code_challenge, code_challenge_method: 'S256' }
    // Later entries win, so a caller can replace any default, such as `redirect_uri`.
    const query = new URLSearchParams({ ...defaults, state: 'mine', ...parameters })
    const body = new URLSearchParams(form)
    // Nothing needs to listen at the redirect address: the redirect isn't followed, and the code
    // is read from its Location header.
    return fetch(`${metadata.authorization_endpoint}?${query}`, { method: 'POST', body, redirect: 'manual' })
  }
  return {
    login,
    authorize: async (name: string, password: string) => {
      const redirectUrl = new URL((await login({}, { login: name, password })).headers.get('location')!)
      expect(Object.fromEntries(redirectUrl.searchParams)).toMatchObject({ state: 'mine', iss: server.url })
      return redirectUrl.searchParams.get('code')!
    },
    token: async (fields: Record<string, string>) => {
      const body = new URLSearchParams({ client_id, redirect_uri, code_verifier: 'verifier', ...fields })
      // The status isn't checked, so callers can compare error replies too.
      return await (await fetch(metadata.token_endpoint, { method: 'POST', body })).json()
    },
  }
}

describe('requests', () => {
  const post = (body: unknown, headers = {}) =>
    ann.fetch('/jmap/', { method: 'POST', body: JSON.stringify(body), headers })
  const core = ['urn:ietf:params:jmap:core']

  // Each row holds a name, the body, extra headers and the last part of the expected error type.
  test.each([
    ['another content type', {}, { 'content-type': 'text/plain' }, 'notJSON'],
    ['an unknown capability', { using: ['urn:x'], methodCalls: [] }, {}, 'notRequest'],
    [
      'a wrongly typed argument',
      { using: core, methodCalls: [['Core/echo', { ids: 'a', x: 1 }, '0']] },
      {},
      'notRequest',
    ],
    ['17 calls', { using: core, methodCalls: Array(17).fill(['Core/echo', {}, '0']) }, {}, 'limit'],
  ])('with %s are rejected as a whole', async (_, body, headers, type) => {
    const response = await post(body, headers)
    expect(response.status).toBe(400)
    expect(await response.json()).toMatchObject({ type: `urn:ietf:params:jmap:error:${type}` })
  })

  test('can refer to earlier responses in the arguments that Stalwart resolves', async () => {
    const account = { accountId: ann.accountId }
    const ids = { resultOf: 'q', name: 'Mailbox/query', path: '/ids' }
    const responses = await ann.request(
      ['Mailbox/query', { ...account, filter: { role: 'inbox' } }, 'q'],
      ['Mailbox/get', { ...account, '#ids': ids, properties: ['name'] }, 'g'],
      ['Mailbox/get', { ...account, '#ids': { ...ids, path: '/none' } }, 'x'],
      ['Nothing/get', account, 'y'],
    )
    expect(responses[1]![1].list).toEqual([{ id: 'a', name: 'Inbox' }])
    // A failed call doesn't stop the ones after it: the path "/none" leads nowhere in the first
    // response, and the unknown method still gets its own error.
    expect(responses.slice(2).map(([name, { type }]) => [name, type])).toEqual([
      ['error', 'invalidResultReference'],
      ['error', 'unknownMethod'],
    ])
  })

  test('beyond four at the same time are rejected', async () => {
    // The delay keeps four requests active for 200 ms, so the fifth arrives while all places are
    // taken. Which one that is may vary, hence the sorted statuses.
    server.faults.add({ at: 'Core/echo', times: 4, effect: 'delay', milliseconds: 200 })
    const responses = await Promise.all(
      Array.from({ length: 5 }, () => post({ using: core, methodCalls: [['Core/echo', {}, '0']] })),
    )
    expect(responses.map(({ status }) => status).toSorted()).toEqual([200, 200, 200, 200, 400])
  })
})

describe('faults', () => {
  const create = { create: { k: { name: 'New' } } }
  // Reads the store directly, because the response that would tell whether the write was applied
  // is dropped.
  const getMailboxNames = () =>
    server
      .account('ann@example.org')
      .mailboxes.all()
      .map(({ name }) => name)

  test.each([
    ['apply-then-drop', true],
    ['drop', false],
  ] as const)('%s drops the response; the write was applied: %s', async (effect, isApplied) => {
    // The first call, "Before", is skipped and the second, "New", is hit. The third, "After",
    // succeeds because the fault is used up.
    server.faults.add({ at: 'Mailbox/set', skip: 1, effect })
    await ann.call('Mailbox/set', { create: { k: { name: 'Before' } } })
    await expect(ann.call('Mailbox/set', create)).rejects.toThrow('fetch failed')
    expect(getMailboxNames().includes('New')).toBe(isApplied)
    expect(await ann.call('Mailbox/set', { create: { k: { name: 'After' } } })).toHaveProperty('created')
  })

  test('that were set over HTTP reject a call and damage a download', async () => {
    const message = server.deliver('ann@example.org', 'Subject: x\r\n\r\nhello')
    const add = [
      { at: 'Mailbox/get', effect: 'status', status: 429 },
      { at: 'download', effect: 'resize', by: -5 },
      { at: 'download', effect: 'break', after: 3 },
    ]
    // The break is added later, so that the first download meets only the resize. That cuts the 19
    // octets of the message to 14, which removes "hello".
    await ann.fetch('/faults', { method: 'POST', body: JSON.stringify({ add: add.slice(0, 2) }) })
    await expect(ann.call('Mailbox/get')).rejects.toThrow('429')
    const download = () => ann.fetch(`/jmap/download/${ann.accountId}/${message.blobId}/x`)
    expect(await (await download()).text()).toBe('Subject: x\r\n\r\n')
    await ann.fetch('/faults', { method: 'POST', body: JSON.stringify({ add: add.slice(2) }) })
    // The reply announces its full length, but the connection ends after 3 octets, so reading it
    // fails. The next download is whole again.
    await expect(download().then((response) => response.text())).rejects.toThrow()
    expect(await (await download()).text()).toBe('Subject: x\r\n\r\nhello')
  })

  test('return the members of objects in a different order each time', async () => {
    server.faults.switches.shuffleMembers = true
    // Compared as text, since `toEqual` ignores the order of members.
    const read = async () => JSON.stringify(await ann.call('Mailbox/get', { ids: ['a'], properties: ['name', 'role'] }))
    expect(await read()).not.toBe(await read())
  })
})

test('other users have no access to an account, its messages and its uploads', async () => {
  const { blobId } = server.deliver('ann@example.org', 'Subject: private\r\n\r\nx')
  const upload = await ann.fetch(`/jmap/upload/${ann.accountId}/`, { method: 'POST', body: 'draft' })
  const { blobId: uploaded } = await upload.json()
  expect(await bob.call('Email/query', { accountId: ann.accountId })).toMatchObject({ type: 'forbidden' })
  // Ann's message by way of her account, then her message and her upload by way of Bob's own
  // account.
  for (const [accountId, id] of [
    [ann.accountId, blobId],
    [bob.accountId, blobId],
    [bob.accountId, uploaded],
  ]) {
    expect((await bob.fetch(`/jmap/download/${accountId}/${id}/x`)).status).toBe(404)
  }
  // Shows that the upload exists, so the 404 above came from the access rule and not from a
  // missing blob.
  expect(await (await ann.fetch(`/jmap/download/${ann.accountId}/${uploaded}/x`)).text()).toBe('draft')
})
