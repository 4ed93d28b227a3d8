import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { validateConfig } from '../config.ts'
import type { JmapDiscovery } from '../jmap/discovery.ts'
import type { SignInSession } from '../session-types.ts'
import { openVault } from '../vault/vault.ts'
import { rebindSessionStore } from './rebind-sessions.ts'
import { sessionStore } from './session-store.ts'

const entry = { sessionUrl: 'https://mail.test/', allowedOrigins: ['https://mail.test'], password: true }
const config = validateConfig({ publicUrl: 'https://app.test/', servers: [{ ...entry, id: 'mail' }] })
const larger = validateConfig({
  publicUrl: 'https://app.test/',
  servers: [
    { ...entry, id: 'new' },
    { ...entry, id: 'mail' },
  ],
})
const key = Buffer.alloc(32, 7)
const now = () => 1000

let directory: string
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'tavro-vault-'))
})
afterEach(() => rmSync(directory, { recursive: true }))

function vault({ settings = config, suppliedKey }: { settings?: typeof config; suppliedKey?: Buffer } = {}) {
  const opened = openVault(directory, suppliedKey)
  const store = sessionStore(opened, settings, now, (_, username) =>
    username === 'allowed' ? customServer : undefined,
  )
  return { ...opened, ...store }
}

const customServer = { ...config.servers[0]!, id: 'custom-1', custom: true, ...endpoints() }

function endpoints() {
  const endpoint = { host: 'a.com', port: 993, security: 'tls' } as const
  return { imap: endpoint, smtp: endpoint }
}

function signIn(changes: Partial<SignInSession> = {}): SignInSession {
  const jmap = { username: 'ada', uploads: new Map() } as unknown as JmapDiscovery
  const auth = { kind: 'password', value: 'Basic YWRhOnNlY3JldA==' } as const
  const session = { server: config.servers[0]!, jmap, auth, csrf: 'c', expires: 2000, remember: true }
  return { ...session, connectionId: 'default', ...changes }
}

const id = (letter: string) => letter.repeat(43)

test('what is remembered comes back, without what services hung on it and without a secret in the clear', () => {
  const jmap = { username: 'allowed' } as JmapDiscovery
  const sessions = new Map([
    [id('a'), signIn()],
    [id('b'), signIn({ remember: false })],
    [id('c'), signIn({ expires: 1000 })],
    [id('d'), signIn({ server: customServer, jmap })],
    [id('e'), signIn({ server: customServer })],
  ])
  vault().save(sessions)
  const loaded = vault().load()
  expect([...loaded.keys()]).toEqual([id('a'), id('d')])
  expect(loaded.get(id('a'))).toEqual({ ...signIn(), jmap: { username: 'ada' } })
  expect(readFileSync(join(directory, 'sessions')).includes('ada')).toBe(false)
  expect(statSync(join(directory, 'sessions')).mode & 0o777).toBe(0o600)
  expect(statSync(directory).mode & 0o777).toBe(0o700)
})

test('another configuration or a damaged file means no sign-ins', () => {
  vault().save(new Map([[id('a'), signIn()]]))
  expect(vault({ settings: larger }).load().size).toBe(0)
  writeFileSync(join(directory, 'sessions'), 'short')
  expect(vault().load().size).toBe(0)
})

test('a file that cannot be read stops the start, or the next save would replace it', () => {
  mkdirSync(join(directory, 'sessions'))
  expect(() => vault({ suppliedKey: key }).load()).toThrow('EISDIR')
})

test('a failed save keeps the old file', () => {
  vault().save(new Map([[id('a'), signIn()]]))
  mkdirSync(join(directory, 'sessions.tmp'))
  expect(() => vault().save(new Map())).toThrow()
  expect(vault().load().size).toBe(1)
})

describe('the key', () => {
  test('is never made anew while something encrypted exists', () => {
    mkdirSync(join(directory, 'templates'))
    expect(() => vault()).toThrow('Session vault key is missing')
    writeFileSync(join(directory, 'key'), 'short')
    expect(() => vault()).toThrow('Invalid session vault key')
  })

  test('may be supplied, and then never touches the disk', () => {
    vault({ suppliedKey: key }).save(new Map())
    expect(existsSync(join(directory, 'key'))).toBe(false)
    expect(() => vault({ suppliedKey: Buffer.alloc(31) })).toThrow('Invalid supplied session vault key')
  })

  test('opens the stores of the features too', () => {
    const opened = vault({ suppliedKey: key }).store('templates', (path, given) => ({ path, given }))
    expect(opened).toEqual({ path: join(directory, 'templates'), given: key })
  })
})

describe('a configuration that grows', () => {
  test('takes the remembered sign-ins along, once', () => {
    vault({ suppliedKey: key }).save(new Map([[id('a'), signIn()]]))
    rebindSessionStore(directory, config, larger, key)
    const moved = readFileSync(join(directory, 'sessions'))
    rebindSessionStore(directory, config, larger, key)
    expect(readFileSync(join(directory, 'sessions'))).toEqual(moved)
    expect(vault({ settings: larger, suppliedKey: key }).load().size).toBe(1)
  })

  test('may adopt its first provider policy, and change nothing else', () => {
    const adopted = validateConfig({ publicUrl: 'https://app.test/', servers: [...config.servers], mailProviders: {} })
    const adopting = ['mailProviders']
    const move = (from: typeof config, to: typeof config) => () =>
      rebindSessionStore(directory, from, to, key, { adopting })
    expect(move(config, adopted)).not.toThrow()
    expect(move(adopted, adopted)).toThrow('Existing mail server policy cannot change')
    expect(() => rebindSessionStore(directory, larger, config, key)).toThrow(
      'Existing mail server policy cannot change',
    )
  })
})
