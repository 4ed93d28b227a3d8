import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test as base, expect, type Locator, type Page } from '@playwright/test'
import { sampleAccounts } from '../mailserver/samples/index.ts'
import type { SeedMessage } from '../mailserver/seed.ts'
import type { MailServer } from '../mailserver/server.ts'
import { type Backend, type BackendName, type DevelopmentBackend, startBackend } from './backend.ts'
import { startTavro, type Tavro } from './tavro.ts'

export interface WorkerFixtures {
  /** The mail server that the tests run against. Those tagged "@cyrus" run against a real one too. */
  backend: BackendName
  samples: Backend | DevelopmentBackend
  /** For what only the development mail server can do. */
  mail: MailServer
}

interface TestFixtures {
  /** A directory that goes with the test. */
  directory: string
  /** Tavro has a place for what outlasts a request, such as sign-ins, uploads that broke off and the originals of merges. */
  remembers: boolean
  tavro: Tavro
}

/**
 * For tests that open the page: each worker has a mail server with the sample accounts, each test a Tavro that knows it
 * (one for all would soon have seen too many sign-ins).
 */
export const test = base.extend<TestFixtures, WorkerFixtures>({
  backend: ['development', { option: true, scope: 'worker' }],
  samples: [
    async ({ backend }, use) => {
      const server = await startBackend(backend, sampleAccounts(new Date()))
      await use(server)
      await server.close()
    },
    { scope: 'worker' },
  ],
  mail: [
    async ({ samples }, use) => {
      if (!('mail' in samples)) throw new Error('This test needs the development mail server.')
      await use(samples.mail)
    },
    { scope: 'worker' },
  ],
  directory: async ({ backend: _ }, use) => {
    const directory = mkdtempSync(join(tmpdir(), 'tavro-'))
    await use(directory)
    rmSync(directory, { recursive: true })
  },
  remembers: [false, { option: true }],
  tavro: async ({ context, samples, remembers, directory }, use) => {
    const options = remembers ? { sessionDirectory: join(directory, 'sessions') } : {}
    const tavro = await startTavro([samples.entry], options)
    await use(tavro)
    // Pages go on asking, and a call that a test has taken aside would fail with the server.
    for (const page of context.pages()) await page.unrouteAll({ behavior: 'ignoreErrors' })
    await tavro.close()
  },
})

/** The button that says whose mail is shown. */
export function account(page: Page): Locator {
  return page.getByRole('button', { name: /^Manage account/ })
}

/** Mail providers want an address and an app password. */
export async function signIn(page: Page, username: string): Promise<void> {
  const name = page.getByLabel(/^Email (or username|address)$/)
  const dialog = page.getByRole('dialog').filter({ has: name })
  await name.fill(username)
  await dialog.getByLabel(/^(App password|Password)$/).fill('tavro')
  await dialog.getByRole('button', { name: /^Connect (mailbox|read-only)$/ }).click()
  await expect(dialog).toBeHidden()
}

/** An answer that the page takes for one of its server, and not of the network in between. */
export async function answerOfTavro(page: Page, status: number, json: object) {
  const known = await page.request.get(new URL('api/config', page.url()).href)
  return { status, json, headers: { 'x-tavro-start': known.headers()['x-tavro-start']! } }
}

/** Calls of the local API, which go on to the server first when they are only to lose their answer. */
export async function loseAnswer(page: Page, route: string): Promise<void> {
  await page.route(
    `**/api/${route}?*`,
    async (call) => {
      await call.fetch()
      await call.abort()
    },
    { times: 1 },
  )
}

/** Each a conversation of its own, the newest first. */
export function letters(count: number): SeedMessage[] {
  return Array.from({ length: count }, (_, index) => ({
    mailboxes: ['Inbox'],
    keywords: ['$seen'],
    receivedAt: new Date(Date.now() - (index + 1) * 60_000),
    source: Buffer.from(letter(index + 1)),
  }))
}

export function letter(number: number, subject = `Letter ${number}`, headers = ''): string {
  const lines = [
    'From: Cy <cy@shop.example>',
    `Subject: ${subject}`,
    `Message-ID: <${subject.replace(/\W/g, '')}@shop>`,
  ]
  return `${lines.join('\r\n')}\r\n${headers}\r\nHello\r\n`
}

/** Scrolls down until there are so many. */
export async function loadRows(page: Page, count: number): Promise<void> {
  const rows = page.locator('.message-row')
  await expect(async () => {
    // Not to one that comes meanwhile, which would bring more than were asked for.
    const there = await rows.count()
    if (there < count) await rows.nth(there - 1).scrollIntoViewIfNeeded()
    expect(await rows.count()).toBeGreaterThanOrEqual(count)
  }).toPass({ intervals: [20] })
}
