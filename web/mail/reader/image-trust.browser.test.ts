/*
 * Tests the image permissions against the browser's real storage and window events, with mocks in
 * place of the server. The first cases cover domain names and the storage limit. The later ones
 * follow a synced setting through loading, reloading, saving and failing, and check which
 * permission is visible at each point. Storage is cleared before each test, since the lists would
 * otherwise carry over.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { ImageTrust, imagePermission } from './image-trust.ts'
import {
  imageTrustRulesOf,
  normalizeImageDomain,
  setDomainImageTrust,
  setSenderImageTrust,
} from './image-trust-lists.ts'

/**
 * The scope is itself JSON text, so its quotes are escaped within a stored entry and have to
 * survive the round trip.
 */
const SCOPE = '["home","ann@example.org","a"]'
const REVISION = 'a'.repeat(64)
const rules = { senders: ['bo@example.org'], domains: ['news.example.org'] }

beforeEach(() => localStorage.clear())

/**
 * A timer runs after the promise callbacks that are already queued, so the mocked responses have
 * been handled by then.
 */
const tick = () => new Promise((resolve) => setTimeout(resolve))

// The last name has 126 × 2 + 2 = 254 characters, one more than allowed, while each of its labels
// is short enough.
test.each([
  [' News.Example.org ', 'news.example.org'],
  ['localhost', null],
  ['192.0.2.1', null],
  ['*.example.org', null],
  ['ann@example.org', null],
  [`${'a.'.repeat(126)}aa`, null],
])('domain "%s"', (domain, expected) => {
  expect(normalizeImageDomain(domain)).toBe(expected)
})

test('the device stores the newest 500 permissions for each account', async () => {
  setSenderImageTrust(SCOPE, ' Bo@Example.org', true)
  setDomainImageTrust(SCOPE, 'news.example.org', true)
  const trust = new ImageTrust(SCOPE)
  const permissions = (address: string) => imagePermission(trust.read(), address)
  expect(['bo@example.org', 'x@news.example.org', 'x@sub.news.example.org'].map(permissions)).toEqual([
    'sender',
    'domain',
    null,
  ])
  // Another scope must not see the permission, although both read the same storage key.
  expect(imagePermission(new ImageTrust('other').read(), 'bo@example.org')).toBeNull()

  // These 500 entries fill the shared sender list and push out the one from `SCOPE`. The domain
  // survives, as it is stored under its own key.
  for (let i = 0; i < 500; i++) setSenderImageTrust('other', `a${i}@example.org`, true)
  expect(imageTrustRulesOf(SCOPE)).toEqual({ senders: [], domains: ['news.example.org'] })
})

test('allowed images stay visible while the permissions are reloaded, and if that fails', async () => {
  const response = { rules, revision: REVISION }
  const read = vi.fn().mockResolvedValueOnce(response)
  const trust = new ImageTrust(SCOPE, { writable: true, read, save: vi.fn() })
  const seen: (string | null)[] = []
  expect(imagePermission(trust.read(), 'bo@example.org')).toBeNull()
  const stop = trust.subscribe(() => seen.push(imagePermission(trust.read(), 'bo@example.org')))
  await tick()
  expect(seen.at(-1)).toBe('sender')

  // From here on, `seen` collects just the states during the reloads, so a single null would
  // reveal that images were blocked for a moment.
  seen.length = 0
  // The reload on focus fails and the one after the storage event succeeds.
  read.mockRejectedValueOnce(new Error('Offline')).mockResolvedValueOnce(response)
  window.dispatchEvent(new Event('focus'))
  await tick()
  // The key of an unrelated setting must not cause a request. That leaves three reads: the first
  // load, the focus and the change of the sender list.
  window.dispatchEvent(new StorageEvent('storage', { key: 'tavro.list-density.v1' }))
  window.dispatchEvent(new StorageEvent('storage', { key: 'tavro.remote-images.v1' }))
  await tick()
  expect(read).toHaveBeenCalledTimes(3)
  expect(new Set(seen)).toEqual(new Set(['sender']))
  stop()
})

test('a list on the server replaces the local one, and a rejected save locks it until it is reloaded', async () => {
  setSenderImageTrust(SCOPE, 'cy@example.org', true)
  const read = vi.fn().mockResolvedValue({ rules: null, revision: REVISION })
  // Echoes the saved rules with a new revision, which the next save has to send back.
  const save = vi.fn().mockImplementation(async (action) => ({ ...action, revision: 'b'.repeat(64) }))
  const trust = new ImageTrust(SCOPE, { writable: true, read, save })
  await trust.refresh()
  // The server has no list yet, so the permissions on the device apply.
  expect(trust.read()).toMatchObject({ mode: 'local', value: { senders: ['cy@example.org'] } })
  await trust.save(rules)
  await trust.change('sender', 'Di@example.org', true)
  expect(save.mock.lastCall![0]).toEqual({
    revision: 'b'.repeat(64),
    rules: { ...rules, senders: [...rules.senders, 'di@example.org'] },
  })
  // The first save moved the permissions to the server, so the local sender must be gone.
  expect(imageTrustRulesOf(SCOPE).senders).toEqual([])

  save.mockRejectedValueOnce(new Error('Image permissions changed on another device. Reload before saving.'))
  await expect(trust.change('domain', 'example.org', true)).rejects.toThrow('changed on another device')
  expect(trust.read()).toMatchObject({ mode: 'unavailable', value: { senders: [] } })
})

// Both responses miss the format narrowly: upper-case hex digits, and one domain above the limit
// of 500.
test.each([
  ['an upper-case revision', { rules: null, revision: 'A'.repeat(64) }],
  ['501 domains', { rules: { senders: [], domains: Array(501).fill('example.org') }, revision: REVISION }],
])('rejects a response with %s', async (_, response) => {
  const trust = new ImageTrust(SCOPE, { writable: true, read: async () => response, save: vi.fn() })
  await trust.refresh()
  expect(trust.read()).toMatchObject({ mode: 'unavailable', error: 'The server returned invalid image permissions.' })
})
