import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TestPlatform } from '../test-platform.ts'
import { Updater } from './updater.ts'

const { privateKey, publicKey } = generateKeyPairSync('ed25519')
const unreached = 'Tavro could not reach the update server. Check your connection and try again.'
const unproven = 'The update could not be verified, so it was not installed.'
const brokenOff = () => new ReadableStream({ start: (body) => body.error(new Error('ECONNRESET')) })

let directory: string
let platform: TestPlatform
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'tavro-updates-'))
  platform = new TestPlatform()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  rmSync(directory, { recursive: true, force: true })
})

/** The package "new" is the latest; what arrives of it can be something else. */
function publish(version: string, arrives: (signal: AbortSignal) => BodyInit = () => 'new'): void {
  const sha256 = createHash('sha256').update('new').digest('hex')
  const latest = JSON.stringify({ version, packages: { deb: { file: 'tavro.deb', size: 3, sha256 } } })
  const signature = sign(null, Buffer.from(latest), privateKey).toString('base64')
  vi.stubGlobal('fetch', async (url: string, { signal }: { signal: AbortSignal }) => {
    if (url.endsWith('.json')) return new Response(latest)
    return new Response(url.endsWith('.sig') ? signature : arrives(signal))
  })
}

function start(): Updater {
  return new Updater({
    platform,
    policy: { enabled: true, automatic: true, reason: '' },
    source: {
      feed: 'https://updates.example/',
      publicKey: publicKey.export({ type: 'spki', format: 'pem' }).toString(),
    },
    kind: 'deb',
    version: '1.0.0',
    directory,
    restart: () => {},
  })
}

const told = () => platform.questions.map(({ message }) => message)

test.each([
  ['breaks off', brokenOff, true, [unreached]],
  ['breaks off', brokenOff, false, []],
  ['is somebody else’s', () => 'old', true, [unproven]],
  ['is somebody else’s', () => 'old', false, [unproven]],
])('a download that %s is told to whom it concerns', async (_, arrives, isAsked, complaints) => {
  publish('1.0.1', arrives)
  const updater = start()
  if (isAsked) await updater.check()
  else vi.advanceTimersByTime(30_000)
  await vi.waitFor(() => expect(console.error).toHaveBeenCalled())
  await vi.waitFor(() => expect(told().filter((message) => !message.startsWith('Downloading'))).toEqual(complaints))
  expect(updater.ready).toBeUndefined()
})

test('a slow release that the next one overtakes is forgotten without a word', async () => {
  const endless = vi.fn(
    (signal: AbortSignal) =>
      new ReadableStream({ start: (body) => signal.addEventListener('abort', () => body.error(signal.reason)) }),
  )
  publish('1.0.1', endless)
  const updater = start()
  await updater.check()
  await vi.waitFor(() => expect(endless).toHaveBeenCalled())
  publish('1.0.2')
  await updater.check()
  await vi.waitFor(() => expect(updater.ready).toBeDefined())
  expect(readFileSync(updater.ready!.path, 'utf8')).toBe('new')
  expect(told()).toEqual(['Downloading Tavro 1.0.1.', 'Downloading Tavro 1.0.2.', 'Tavro 1.0.2 is ready to install.'])
})
