/*
 * Runs the desktop runtime and a mail server inside the test process and signs in over HTTP,
 * playing both the application's window and the browser. A sign-in starts in a Window, and the
 * address meant for the browser lands in a list. The test posts the login there, visits the
 * address it is redirected to, and finishes in the Window with its ticket. The tests share one
 * runtime, one profile folder and one mail server, so each has to leave a running runtime and no
 * pending sign-in behind.
 */
import { randomBytes } from 'node:crypto'
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { getCACertificates, setDefaultCACertificates } from 'node:tls'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { type DesktopRuntime, startDesktop } from '../../desktop/runtime/runtime.ts'
import { type MailServer, startMailServer } from '../../mailserver/server.ts'
import { Sessions } from '../../server/accounts/sessions.ts'
import { Failure } from '../../server/lib/failure.ts'
import type { PublicConfig } from '../../shared/accounts/session.ts'
import { makeCertificate } from '../dovecot.ts'
import { Client } from '../tavro.ts'

const LOGIN = 'ada@tavro.test'
const HOUR = 60 * 60 * 1000
/**
 * The folder and the key stay the same over every start, which lets a restarted runtime find the
 * sign-in that an earlier one stored.
 */
const directory = mkdtempSync(join(tmpdir(), 'tavro-profile-'))
const sessionKey = randomBytes(32)

let mail: MailServer
let runtime: DesktopRuntime
/** The addresses that were opened in the default browser. */
const opened: string[] = []

beforeAll(async () => {
  const cert = makeCertificate(directory)
  // The call replaces the whole list, so the existing certificates are passed along with the new
  // one. Without it, requests from this process to the mail server would fail on its self-made
  // certificate.
  setDefaultCACertificates([...getCACertificates(), cert])
  const tls = { cert, key: readFileSync(join(directory, 'key.pem'), 'utf8') }
  mail = await startMailServer({ accounts: [{ login: LOGIN, password: 'secret', displayName: 'Ada' }], tls })
  await start()
  await new Window().post('desktop/configure', { address: mail.url })
})
afterEach(() => {
  vi.useRealTimers()
})
afterAll(async () => {
  await runtime.close()
  await mail.close()
})

async function start(): Promise<void> {
  runtime = await startDesktop({
    ...{ directory, sessionKey, staticDir: directory, showWindow: () => {} },
    openBrowser: (url) => opened.push(url),
    appSettings: {
      read: async () => ({ version: '1.0.0', closeToTray: true, hasTray: true, platform: 'linux' }),
      setCloseToTray: async () => {},
      run: () => {},
    },
  })
}

/** The page in the application's window. */
class Window extends Client {
  constructor() {
    super('http://localhost/')
  }

  /**
   * Reads port and capability at each request, so a Window made before a restart goes on with the
   * new runtime and keeps its cookies. Headers have to be a plain object, because a Headers
   * instance would spread to nothing.
   */
  override request<Answer>(path: string, init: RequestInit = {}) {
    const headers = { ...init.headers, 'x-tavro-desktop': runtime.capability }
    return super.request<Answer>(`http://127.0.0.1:${runtime.port}/${path}`, { ...init, headers })
  }

  /** Starts to sign in, as the page does. */
  async startSignIn(more = {}) {
    const { body } = await this.get<PublicConfig>('api/config')
    const serverId = body.servers.find(({ oauth }) => oauth)!.id
    return this.post<{ ticket: string; code: string }>('api/oauth/start', { serverId, remember: true, ...more })
  }
}

/** Signs in on the mail server's page, and returns the address to which it redirects the browser. */
async function signInOnServerPage(): Promise<string> {
  const body = new URLSearchParams({ login: LOGIN, password: 'secret' })
  // The redirect is not followed, so that a test can alter the address, visit it twice or not at
  // all.
  return (await fetch(opened.at(-1)!, { method: 'POST', redirect: 'manual', body })).headers.get('location')!
}

async function visit(url: string | URL): Promise<number> {
  return (await fetch(url)).status
}

test('completes a sign-in only in the window that started it, and keeps it after a restart', async () => {
  const window = new Window()
  const { ticket } = (await window.startSignIn()).body
  const back = await signInOnServerPage()
  // None of the three bad addresses may use up the sign-in, since the genuine one still has to
  // work below.
  const forged = new URL(back)
  forged.searchParams.set('state', 'x'.repeat(43))
  expect(await visit(forged)).toBe(400)
  expect(await visit(`${back}&state=again`)).toBe(400)
  expect(await visit(back.replace('127.0.0.1', 'localhost'))).toBe(404)

  const other = new Window()
  expect(await other.startSignIn()).toMatchObject({ status: 409, body: { code: 'DESKTOP_OAUTH_PENDING' } })
  expect((await other.post('api/oauth/finish', { ticket })).status).toBe(403)
  // If the page is reloaded, no second browser tab is opened.
  expect((await window.startSignIn()).body).toMatchObject({ ticket, resumed: true })
  // Holds only while this is the first test to sign in, as the list is never emptied.
  expect(opened).toHaveLength(1)
  expect((await window.post('api/oauth/finish', { ticket })).body).toEqual({ pending: true })

  const statuses = await Promise.all([visit(back), visit(back)])
  expect(statuses.sort()).toEqual([200, 410])
  // Fails once, after which the real method runs again. The second attempt succeeds with the same
  // ticket and no new visit, so a failure must not consume them.
  vi.spyOn(Sessions.prototype, 'establish').mockImplementationOnce(() => {
    throw new Failure(503, 'CAPACITY', 'No room.')
  })
  expect((await window.post('api/oauth/finish', { ticket })).status).toBe(503)
  const finished = await window.post('api/oauth/finish', { ticket })
  expect(finished.body).toMatchObject({ session: { username: LOGIN } })
  // The page repeats the request if the response was lost.
  expect((await window.post('api/oauth/finish', { ticket })).body).toEqual(finished.body)
  expect((await other.post('api/oauth/finish', { ticket })).status).toBe(403)

  await runtime.close()
  // By then, the token has expired.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * HOUR })
  await start()
  expect(await window.get('api/session', { refresh: '1' })).toMatchObject({ status: 200, body: { username: LOGIN } })

  // The connection of the reminder stream can stay open for seconds after the stream has ended.
  const calendar = (await window.get('api/session')).body.primaryCalendarAccountId
  // Plain fetch gives access to the open stream but sends no cookies of its own, so they are
  // joined here, as in "a=1; b=2".
  const headers = {
    'x-tavro-desktop': runtime.capability,
    cookie: [...window.cookies].map((one) => one.join('=')).join('; '),
  }
  const reminders = await fetch(`http://127.0.0.1:${runtime.port}/api/calendar-alerts?accountId=${calendar}`, {
    headers,
  })
  expect(reminders.status).toBe(200)
  // Date is faked and stands still here, so the time is taken from performance, which is not.
  const startTime = performance.now()
  await Promise.all([reminders.text(), runtime.close()])
  expect(performance.now() - startTime).toBeLessThan(1500)
  await start()
})

test('restores a sign-in after the settings were damaged and the user has entered the server again', async () => {
  const window = new Window()
  const { ticket } = (await window.startSignIn()).body
  await visit(await signInOnServerPage())
  await window.post('api/oauth/finish', { ticket })
  await runtime.close()
  writeFileSync(join(directory, 'settings.json'), '{"servers":[')
  await start()
  expect(runtime.configured).toBe(false)
  expect((await window.get('api/session')).status).not.toBe(200)
  const reply = await window.post('desktop/configure', { address: mail.url })
  expect(reply.body).toEqual({ next: '/?connect=1' })
  expect(await window.get('api/session')).toMatchObject({ status: 200, body: { username: LOGIN } })
})

test.each<[string, () => Promise<unknown>, string]>([
  [
    'was rejected',
    async () => visit(`${(await signInOnServerPage()).replace('code=', 'error=')}`),
    'DESKTOP_OAUTH_FAILED',
  ],
  [
    'returns another issuer',
    async () => visit((await signInOnServerPage()).replace('iss=', 'iss=x')),
    'DESKTOP_OAUTH_FAILED',
  ],
  ['took more than ten minutes', async () => vi.advanceTimersByTime(600_000), 'DESKTOP_OAUTH_EXPIRED'],
])('ends a sign-in that %s, and allows the next one', async (_, interrupt, code) => {
  // Has to come before the sign-in starts, so that its time limit runs on a fake timer that can be
  // moved by 600,000 ms. Fake time also advances with real time, or other timeouts in this process
  // would never fire.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true })
  const window = new Window()
  const { ticket } = (await window.startSignIn()).body
  await interrupt()
  expect((await window.post('api/oauth/finish', { ticket })).body).toMatchObject({ code })
  const next = await window.startSignIn()
  expect(next.status).toBe(200)
  // A sign-in left pending would make the next case's new Window get 409.
  expect((await window.post('api/oauth/cancel', { ticket: next.body.ticket })).status).toBe(200)
})
