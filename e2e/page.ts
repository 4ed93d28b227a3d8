import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test as base, expect, type Locator, type Page } from '@playwright/test'
import { sampleAccounts } from '../mailserver/samples/sample-accounts.ts'
import type { SeedMessage } from '../mailserver/seed.ts'
import type { MailServer } from '../mailserver/server.ts'
import { type Backend, type BackendName, type DevelopmentBackend, startBackend } from './backend.ts'
import { startTavro, type Tavro } from './tavro.ts'

export interface WorkerFixtures {
  /** The mail server for the tests. Those tagged "@cyrus" or "@dovecot" also run against real ones. */
  backend: BackendName
  sampleServer: Backend | DevelopmentBackend
  /** For features that only the development mail server has. */
  mail: MailServer
}

interface TestFixtures {
  /** A temporary directory that is deleted after the test. */
  directory: string
  /**
   * Whether Tavro has a session directory, where it stores sign-ins, interrupted uploads and the originals of merged
   * contacts.
   */
  hasSessionDirectory: boolean
  tavro: Tavro
}

/**
 * For tests that open the page. Each worker has a mail server with the sample accounts, and each test has its own
 * Tavro. A shared one would soon reject further sign-ins.
 */
export const test = base.extend<TestFixtures, WorkerFixtures>({
  backend: ['development', { option: true, scope: 'worker' }],
  sampleServer: [
    async ({ backend }, use) => {
      const server = await startBackend(backend, sampleAccounts(new Date()))
      await use(server)
      await server.close()
    },
    { scope: 'worker' },
  ],
  mail: [
    async ({ sampleServer }, use) => {
      if (!('mail' in sampleServer)) throw new Error('This test needs the development mail server.')
      await use(sampleServer.mail)
    },
    { scope: 'worker' },
  ],
  directory: async ({ backend: _ }, use) => {
    const directory = mkdtempSync(join(tmpdir(), 'tavro-'))
    await use(directory)
    rmSync(directory, { recursive: true })
  },
  hasSessionDirectory: [false, { option: true }],
  tavro: async ({ context, sampleServer, hasSessionDirectory, directory }, use) => {
    const options = hasSessionDirectory ? { sessionDirectory: join(directory, 'sessions') } : {}
    const tavro = await startTavro([sampleServer.entry], options)
    await use(tavro)
    // Pages keep sending requests, and a handler that is still running would fail when the server closes.
    for (const page of context.pages()) await page.unrouteAll({ behavior: 'ignoreErrors' })
    await tavro.close()
  },
})

/** Nobody presses Enter faster than this on one button after the other, so the page ignores it. */
export const HUMAN_PRESS = { delay: 300 }

/** Presses Enter on a button. While it is disabled, `press` alone would send the key to whatever has the focus. */
export async function pressEnter(button: Locator): Promise<void> {
  await expect(button).toBeEnabled()
  await button.press('Enter', HUMAN_PRESS)
}

/** The button that shows the current account. */
export function accountButton(page: Page): Locator {
  return page.getByRole('button', { name: /^Manage account/ })
}

/**
 * Makes the window of an open page as narrow as that of a phone or tablet, and waits for the layout without a sidebar.
 * Before that, a search for a button can find the one in the sidebar, which then disappears.
 */
export async function narrowWindow(page: Page, size: { width: number; height: number }): Promise<void> {
  await page.setViewportSize(size)
  await expect(page.locator('.wb-mobile-apps')).toBeAttached()
}

/** Returns where an element is, once it has stayed there for a moment. People need longer to point at it. */
export async function stableBox(element: Locator) {
  await expect(element).toBeVisible()
  let box = null as Awaited<ReturnType<Locator['boundingBox']>>
  await expect(async () => {
    const previous = box
    box = await element.boundingBox()
    expect(box).toEqual(previous)
  }).toPass({ intervals: [300] })
  return box!
}

/** Signs in. The labels of the fields differ between mail servers and mail providers. */
export async function signIn(page: Page, username: string): Promise<void> {
  const name = page.getByLabel(/^Email (or username|address)$/)
  const dialog = page.getByRole('dialog').filter({ has: name })
  await name.fill(username)
  await dialog.getByLabel(/^(App password|Password)$/).fill('tavro')
  await dialog.getByRole('button', { name: /^Connect (mailbox|read-only)$/ }).click()
  await expect(dialog).toBeHidden()
}

/** Returns a response that the page accepts as one from its own server, rather than from a proxy in between. */
export async function tavroResponse(page: Page, status: number, json: object) {
  const config = await page.request.get(new URL('api/config', page.url()).href)
  return { status, json, headers: { 'x-tavro-start': config.headers()['x-tavro-start']! } }
}

/** Lets the next request to this API route reach the server, but drops the response. */
export async function loseResponse(page: Page, route: string): Promise<void> {
  await page.route(
    `**/api/${route}?*`,
    async (call) => {
      await call.fetch()
      await call.abort()
    },
    { times: 1 },
  )
}

/** Returns messages of separate conversations, the newest first. */
export function seedMessages(count: number): SeedMessage[] {
  return Array.from({ length: count }, (_, index) => ({
    mailboxes: ['Inbox'],
    keywords: ['$seen'],
    receivedAt: new Date(Date.now() - (index + 1) * 60_000),
    source: Buffer.from(messageSource(index + 1)),
  }))
}

export function messageSource(number: number, subject = `Letter ${number}`, headers = ''): string {
  const lines = [
    'From: Cy <cy@shop.example>',
    `Subject: ${subject}`,
    `Message-ID: <${subject.replace(/\W/g, '')}@shop>`,
  ]
  return `${lines.join('\r\n')}\r\n${headers}\r\nHello\r\n`
}

/** Scrolls down until at least `count` rows are loaded. */
export async function loadRows(page: Page, count: number): Promise<void> {
  const rows = page.locator('.message-row')
  await expect(async () => {
    // Scroll to a row that already existed. A newer one would load more than requested.
    const loadedCount = await rows.count()
    if (loadedCount < count) await rows.nth(loadedCount - 1).scrollIntoViewIfNeeded()
    expect(await rows.count()).toBeGreaterThanOrEqual(count)
  }).toPass({ intervals: [20] })
}
