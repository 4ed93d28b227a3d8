/*
 * Runs the updater against a stubbed `fetch` that serves a signed release, and compares the
 * messages shown to the user. The tests publish a release, start an updater and trigger a check,
 * either by calling `check` or by moving the fake clock. A download goes on after its check has
 * finished, so results are awaited with `vi.waitFor`. The signatures are real: the updater gets
 * the public half of a key pair that is generated for the run.
 */
import { createHash, generateKeyPairSync, sign } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TestPlatform } from '../test-platform.ts'
import { Updater } from './updater.ts'

const { privateKey, publicKey } = generateKeyPairSync('ed25519')
const connectionError = 'Tavro could not reach the update server. Check your connection and try again.'
const verificationError = 'The update could not be verified, so it was not installed.'
const interrupted = () => new ReadableStream({ start: (body) => body.error(new Error('ECONNRESET')) })

let directory: string
let platform: TestPlatform
beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'tavro-updates-'))
  platform = new TestPlatform()
  // Only these two are faked, so the date and the other timers stay real while files are written
  // and streams are read.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  vi.spyOn(console, 'error').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
  rmSync(directory, { recursive: true, force: true })
})

/** Publishes a package with the content "new". `download` can return something else. */
function publish(version: string, download: (signal: AbortSignal) => BodyInit = () => 'new'): void {
  // The hash is that of "new", whatever `download` returns. "old" has 3 bytes as well, so only its
  // hash gives it away.
  const sha256 = createHash('sha256').update('new').digest('hex')
  const latest = JSON.stringify({ version, packages: { deb: { file: 'tavro.deb', size: 3, sha256 } } })
  const signature = sign(null, Buffer.from(latest), privateKey).toString('base64')
  vi.stubGlobal('fetch', async (url: string, { signal }: { signal: AbortSignal }) => {
    if (url.endsWith('.json')) return new Response(latest)
    return new Response(url.endsWith('.sig') ? signature : download(signal))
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

const shownMessages = () => platform.questions.map(({ message }) => message)

test.each([
  ['reports an interrupted download if the user has checked for updates', interrupted, true, [connectionError]],
  ['does not report an interrupted download after an automatic check', interrupted, false, []],
  ['reports a forged package if the user has checked for updates', () => 'old', true, [verificationError]],
  ['reports a forged package after an automatic check', () => 'old', false, [verificationError]],
])('%s', async (_, download, isManual, errors) => {
  publish('1.0.1', download)
  const updater = start()
  if (isManual) await updater.check()
  else vi.advanceTimersByTime(30_000)
  // Waiting for the log first matters where no message is expected: the list is also empty before
  // the failure, so the next line alone could pass too early.
  await vi.waitFor(() => expect(console.error).toHaveBeenCalled())
  await vi.waitFor(() => expect(shownMessages().filter((text) => !text.startsWith('Downloading'))).toEqual(errors))
  expect(updater.ready).toBeUndefined()
})

test('silently abandons a slow download when a newer release is published', async () => {
  // Sends nothing, and ends only when the updater aborts the request.
  const endless = vi.fn(
    (signal: AbortSignal) =>
      new ReadableStream({ start: (body) => signal.addEventListener('abort', () => body.error(signal.reason)) }),
  )
  publish('1.0.1', endless)
  const updater = start()
  await updater.check()
  // The first download has to be running before the next release appears, or the test would not
  // cover interrupting it.
  await vi.waitFor(() => expect(endless).toHaveBeenCalled())
  publish('1.0.2')
  await updater.check()
  await vi.waitFor(() => expect(updater.ready).toBeDefined())
  expect(readFileSync(updater.ready!.path, 'utf8')).toBe('new')
  // The abandoned download adds no error here, because the updater ignores a result whose signal
  // has been aborted.
  expect(shownMessages()).toEqual([
    'Downloading Tavro 1.0.1.',
    'Downloading Tavro 1.0.2.',
    'Tavro 1.0.2 is ready to install.',
  ])
})
