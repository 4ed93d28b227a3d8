import { type Browser, chromium, type Page } from 'playwright-core'
import { startTavro, testServer } from '../e2e/tavro.ts'
import type { ApplicationOptions } from '../server/app.ts'
import { chromiumPath } from '../tools/chromium.ts'
import { type LargeMailServer, user } from './mail-server.ts'

interface OpenInbox {
  browser: Browser
  page: Page
  close(): Promise<void>
}

/** Signs in to the mail server in a browser. Doesn't wait until the Inbox is loaded. */
export async function openInbox(mail: LargeMailServer, options: ApplicationOptions = {}): Promise<OpenInbox> {
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], options)
  const browser = await chromium.launch({ executablePath: chromiumPath() })
  const page = await browser.newPage({ viewport: { width: 1440, height: 900 } })
  await page.goto(tavro.url)
  await page.getByLabel('Email or username').fill(user.login)
  await page.getByLabel('Password').fill(user.password)
  await page.getByRole('button', { name: 'Connect mailbox' }).click()
  return {
    browser,
    page,
    async close() {
      await browser.close()
      await tavro.close()
      await mail.close()
    },
  }
}

/** Opens a folder by its link in the sidebar. */
export async function openFolder(page: Page, name: string): Promise<void> {
  await page.locator('.nav-row').getByRole('button', { name }).first().click()
  await page.waitForFunction((title) => document.querySelector('h1')?.textContent === title, name)
}
