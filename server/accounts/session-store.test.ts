/*
 * Tests how sign-ins are saved, restored and converted, using real files in a temporary directory
 * that each test gets anew. Calling `vault()` again opens the same directory with a new store,
 * which imitates a restart: what `load` returns must have come from disk. Unless a key is
 * supplied, it lies in that directory too, so a later call can decrypt what an earlier one wrote.
 * The clock stands at 1000 unless a test brings its own, and `signIn` creates a sign-in that
 * expires at 2000.
 */
import { hash } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { IncomingMessage, ServerResponse } from 'node:http'
import { Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { validateConfig } from '../config.ts'
import { CORE, MAIL } from '../jmap/capabilities.ts'
import type { JmapDiscovery } from '../jmap/discovery.ts'
import { perUser } from '../jmap/per-sign-in.ts'
import type { Fetcher } from '../jmap/protocol.ts'
import type { SignInSession } from '../session-types.ts'
import { openVault } from '../vault/vault.ts'
import { VaultFile } from '../vault/vault-file.ts'
import { sessionStore } from './session-store.ts'
import { Sessions } from './sessions.ts'

const entry = { sessionUrl: 'https://mail.test/', allowedOrigins: ['https://mail.test'], password: true }
const config = validateConfig({ publicUrl: 'https://app.test/', servers: [{ ...entry, id: 'mail' }] })
/**
 * The added server comes first, so `mail` moves from index 0 to 1. Matching saved sign-ins by
 * position would pick the wrong server.
 */
const larger = validateConfig({
  publicUrl: 'https://app.test/',
  servers: [
    { ...entry, id: 'new' },
    { ...entry, id: 'mail' },
  ],
})
const oauth = {
  issuer: 'https://mail.test',
  metadataUrl: 'https://mail.test/oauth',
  clientId: 'tavro',
  scope: 'mail',
}
const key = Buffer.alloc(32, 7)
const now = () => 1000

let directory: string
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'tavro-vault-'))
})
afterEach(() => rmSync(directory, { recursive: true }))

function vault({ settings = config, suppliedKey }: { settings?: typeof config; suppliedKey?: Buffer } = {}) {
  const opened = openVault(directory, suppliedKey)
  // The callback plays the provider policy for custom servers: only the user name `allowed` gets
  // its server back. `customServer` is declared further down, which works because the callback
  // runs only once the tests do.
  const store = sessionStore(opened, settings, now, (_, username) =>
    username === 'allowed' ? customServer : undefined,
  )
  const saveAll = (sessions: [string, SignInSession][]) => {
    for (const [id, session] of sessions) store.save(id, session)
  }
  return { ...opened, ...store, saveAll }
}

const customServer = { ...config.servers[0]!, id: 'custom-1', custom: true, ...endpoints() }

function endpoints() {
  const endpoint = { host: 'a.com', port: 993, security: 'tls' } as const
  return { imap: endpoint, smtp: endpoint }
}

function signIn(changes: Partial<SignInSession> = {}): SignInSession {
  // `uploads` exists only in memory. The test for restoring expects a `jmap` without it.
  const jmap = { username: 'ada', uploads: new Map() } as unknown as JmapDiscovery
  const auth = { kind: 'password', value: 'Basic YWRhOnNlY3JldA==' } as const
  const session = { server: config.servers[0]!, jmap, auth, csrf: 'c', expires: 2000, remember: true }
  return { ...session, connectionId: 'default', ...changes }
}

const id = (letter: string) => letter.repeat(43)

test('ignores a cookie that another site on the domain has set, but accepts one from an earlier version', () => {
  vault().saveAll([[id('a'), signIn()]])
  const store = vault()
  const sessions = new Sessions({ config, now, store, fetcher: fetch, release: () => {}, desktop: false })
  const request = (cookie: string) => Object.assign(new IncomingMessage(new Socket()), { headers: { cookie } })
  const response = new ServerResponse(request(''))
  sessions.establish(request(''), response, { ...signIn(), remember: true })
  // The pattern also checks the attributes: if one is missing or out of order, `exec` returns null
  // and the destructuring throws.
  const [, name, planted] = /^(.*?)=(.*?); Path=\/; HttpOnly; SameSite=Lax; .*Secure$/.exec(
    `${response.getHeader('set-cookie')}`,
  )!
  const idsOf = (cookie: string) => sessions.connections(request(cookie)).map((connection) => connection.id)
  expect(name).toBe('__Host-tavro')
  // Another host on the domain can set a `__Secure-` cookie for the whole domain, but not a
  // `__Host-` one. An id issued under `__Host-tavro` is therefore refused under the old name,
  // while `a`, saved without `hasHostCookie`, is accepted there. If both cookies are present, the
  // `__Host-` one wins.
  expect(idsOf(`__Secure-tavro=${planted}`)).toEqual([])
  expect(idsOf(`__Secure-tavro=${id('a')}`)).toEqual([id('a')])
  expect(idsOf(`__Secure-tavro=${id('a')}; ${name}=${planted}`)).toEqual([planted])
})

test('uses the new address of a mail server that redirects from its old one and returns relative URLs', async () => {
  const server = { ...config.servers[0]!, allowedOrigins: ['https://mail.test', 'https://new.test'] }
  const capabilities = { [CORE]: {}, [MAIL]: {} }
  const resource = { capabilities, accounts: { a: { accountCapabilities: capabilities } }, apiUrl: '/jmap/' }
  const fetcher: Fetcher = async (url) =>
    url.startsWith('https://new.test') ? Response.json(resource) : Response.redirect('https://new.test/session')
  const sessions = new Sessions({ config, now, store: vault(), fetcher, release: () => {}, desktop: false })
  expect(await sessions.discover(server, 'Basic x')).toMatchObject({ apiUrl: 'https://new.test/jmap/' })
})

test('all sign-ins of a user share large values, also after a restart', () => {
  // By default the account id is the user name in lower case, so `ada` and `Ada` get the same one,
  // while `Ben` is given a different account from `ben`.
  const sessionOf = (username: string, primaryAccountId = username.toLowerCase()) =>
    signIn({ jmap: { username, primaryAccountId } as JmapDiscovery })
  vault().saveAll([
    [id('a'), sessionOf('ada')],
    [id('b'), sessionOf('Ada')],
    [id('c'), sessionOf('ben')],
    [id('d'), sessionOf('Ben', 'another')],
    // Some mail servers return no user name.
    [id('e'), sessionOf('', 'first')],
    [id('f'), sessionOf('', 'second')],
  ])
  const sessions = new Sessions({ config, now, store: vault(), fetcher: fetch, release: () => {}, desktop: false })
  const request = Object.assign(new IncomingMessage(new Socket()), { headers: {} })
  sessions.establish(request, new ServerResponse(request), sessionOf('ada'))
  const tasksOf = perUser(() => new Set<string>())
  for (const { jmap } of sessions.values()) tasksOf(jmap).add(jmap.username)
  // Each session has added its own spelling to the set of its user. The three sessions of `ada`
  // and `Ada` share one set with two spellings, so each reports 2. `ben` and `Ben` have different
  // accounts and thus separate sets, so each reports 1.
  const sizes = Array.from(sessions.values(), ({ jmap }) => `${jmap.username} ${tasksOf(jmap).size}`)
  expect(sizes.toSorted()).toEqual([' 1', ' 1', 'Ada 2', 'Ben 1', 'ada 2', 'ada 2', 'ben 1'])
})

test('stores once a day when a sign-in was last used', () => {
  const usedSignIn = (usedAt: number) => signIn({ expires: 1_000_000_000, usedAt })
  vault().saveAll([
    [id('a'), usedSignIn(1)],
    [id('b'), usedSignIn(2)],
  ])
  const dependencies = {
    config,
    // Almost 28 hours after both `usedAt` values, so more than the 86,400,000 ms of a day have
    // passed, but still before the sign-ins expire at 1,000,000,000.
    now: () => 100_000_000,
    store: vault(),
    fetcher: fetch,
    release: () => {},
    desktop: false,
  }
  const headers = { cookie: `__Secure-tavro=${id('a')}` }
  new Sessions(dependencies).connections(Object.assign(new IncomingMessage(new Socket()), { headers }))
  // The order reflects the last use, oldest first. `a` began with 1, before `b` with 2, and moves
  // to the end because its new use was written to disk.
  expect([...vault().load().keys()]).toEqual([id('b'), id('a')])
})

test('restores stored sign-ins, and encrypts everything', () => {
  const jmap = { username: 'allowed' } as JmapDiscovery
  vault().saveAll([
    [id('a'), signIn({ hasHostCookie: true })],
    [id('c'), signIn({ expires: 1000 })],
    [id('d'), signIn({ server: customServer, jmap })],
    [id('e'), signIn({ server: customServer })],
  ])
  const loaded = vault().load()
  // `c` expires at exactly the current time of 1000, which already counts as expired. `e` has the
  // user name `ada`, for which the policy callback returns no server.
  expect([...loaded.keys()].sort()).toEqual([id('a'), id('d')])
  expect(loaded.get(id('a'))).toEqual({ ...signIn({ hasHostCookie: true }), jmap: { username: 'ada' } })
  const files = readdirSync(join(directory, 'sign-ins')).map((name) => join(directory, 'sign-ins', name))
  // One of them belongs to a provider that the policy doesn't allow at the moment.
  expect(files).toHaveLength(3)
  for (const file of files) {
    // The path is checked along with the content, because a file name must not reveal the id
    // either.
    expect(`${file}${readFileSync(file)}`).not.toMatch(/ada|aaa/)
    expect(statSync(file).mode & 0o777).toBe(0o600)
  }
  expect(statSync(directory).mode & 0o777).toBe(0o700)
})

// The number is how many sign-ins load with the changed settings. A new label or `drafts` doesn't
// affect where the password goes, whereas the other rows change the address, add an origin or no
// longer permit passwords.
test.each([
  ['another server and another label', { label: 'Mail', drafts: true }, 1],
  ['another URL', { sessionUrl: 'https://mail.test/new' }, 0],
  ['another origin that gets the password', { allowedOrigins: ['https://mail.test', 'https://files.test'] }, 0],
  ['passwords disabled', { password: false, oauth }, 0],
])(
  'with %s, a sign-in is only used if that is safe, and works again with the old configuration',
  (_, changes, count) => {
    vault().saveAll([[id('a'), signIn()]])
    const servers = [
      { ...entry, id: 'new' },
      { ...entry, id: 'mail', ...changes },
    ]
    expect(vault({ settings: validateConfig({ publicUrl: 'https://new.test/', servers }) }).load().size).toBe(count)
    // Refusing a sign-in must not delete its file, or going back to the old settings couldn't
    // restore it.
    expect(vault().load().size).toBe(1)
  },
)

test('a sign-in to a public provider without a full address is not restored', () => {
  const settings = validateConfig({
    publicUrl: 'https://app.test/',
    servers: [],
    mailProviders: { presets: ['gmail'] },
  })
  const [server] = settings.servers
  const signInOf = (username: string) => signIn({ server, jmap: { username } as JmapDiscovery })
  vault({ settings }).saveAll([
    [id('a'), signInOf('ada')],
    [id('b'), signInOf('ada@gmail.com')],
  ])
  expect([...vault({ settings }).load().keys()]).toEqual([id('b')])
})

test('converts sign-ins of earlier versions', () => {
  const { store } = vault()
  // Old files are bound to a hash of the whole configuration. They have to be loaded with `config`
  // first, which converts them, before they can be opened with `larger`.
  const binding = hash('sha256', JSON.stringify(config), 'buffer')
  const { server, remember, ...saved } = signIn({ jmap: { username: 'ada' } as JmapDiscovery })
  // Old rows contain only the id of the server, which is replaced by the matching entry of the
  // current settings when they are loaded.
  const row = { ...saved, remember, serverId: server.id }
  store('sessions', (path, key) => new VaultFile(path, key, binding)).write([[id('a'), row]])
  store('sign-ins', (path, key) => new VaultFile(join(path, hash('sha256', id('b'))), key, binding)).write({
    id: id('b'),
    ...row,
  })
  writeFileSync(join(directory, 'sign-ins', hash('sha256', id('c'))), 'of another configuration')
  expect(vault().load().size).toBe(2)
  const loaded = vault({ settings: larger }).load()
  expect(loaded.get(id('b'))).toEqual({ ...saved, remember, server: larger.servers[1] })
  expect(loaded.size).toBe(2)
  expect(existsSync(join(directory, 'sessions'))).toBe(false)
  // `a` has moved from the list to a file of its own, next to `b`. `c` can't be decrypted but is
  // too recent to be deleted.
  expect(readdirSync(join(directory, 'sign-ins'))).toHaveLength(3)
})

test('the server does not start if a file cannot be read', () => {
  // A directory in place of the file causes a read error that has nothing to do with decryption.
  // It must reach the caller and not pass for an empty store.
  mkdirSync(join(directory, 'sessions'))
  expect(() => vault({ suppliedKey: key }).load()).toThrow('EISDIR')
})

describe('the key', () => {
  test('is never replaced while encrypted files exist', () => {
    // The directory belongs to another feature, so the check has to look beyond `sign-ins`.
    mkdirSync(join(directory, 'templates'))
    writeFileSync(join(directory, 'key'), '')
    const file = join(directory, 'templates', 'file')
    writeFileSync(file, 'encrypted')
    expect(() => vault()).toThrow('Session vault key is missing')
    rmSync(file)
    // With the last encrypted file gone, a new key can't make anything unreadable.
    expect(() => vault()).not.toThrow()
    // A key of the wrong length is an error even without encrypted files, and is not replaced.
    writeFileSync(join(directory, 'key'), 'short')
    expect(() => vault()).toThrow('Invalid session vault key')
  })

  test('is not written to disk if it comes from the configuration', () => {
    vault({ suppliedKey: key }).save(id('a'), signIn())
    expect(existsSync(join(directory, 'key'))).toBe(false)
    // This key is one byte shorter than the 32 bytes of `key`.
    expect(() => vault({ suppliedKey: Buffer.alloc(31) })).toThrow('Invalid supplied session vault key')
  })

  test('is passed to the stores of all features', () => {
    // `store` returns whatever the callback makes of the path and the key, so returning both shows
    // what a feature receives.
    const opened = vault({ suppliedKey: key }).store('templates', (path, vaultKey) => ({ path, vaultKey }))
    expect(opened).toEqual({ path: join(directory, 'templates'), vaultKey: key })
  })
})
