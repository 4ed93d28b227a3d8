import { test as base, expect, type Locator, type Page } from '@playwright/test'
import { sampleAccounts } from '../mailserver/samples/index.ts'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { startTavro, type Tavro, testServer } from './tavro.ts'

/**
 * For tests that open the page: each worker has a mail server with the sample accounts, each test a Tavro that knows it
 * (one for all would soon have seen too many sign-ins).
 */
export const test = base.extend<{ tavro: Tavro }, { mail: MailServer }>({
  mail: [
    // biome-ignore lint/correctness/noEmptyPattern: Playwright reads from the pattern what a fixture needs
    async ({}, use) => {
      const mail = await startMailServer({ accounts: sampleAccounts(new Date()), rateLimits: false })
      await use(mail)
      await mail.close()
    },
    { scope: 'worker' },
  ],
  tavro: async ({ mail }, use) => {
    const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
    await use(tavro)
    await tavro.close()
  },
})

/** The button that says whose mail is shown. */
export function account(page: Page): Locator {
  return page.getByRole('button', { name: /^Manage account/ })
}

export async function signIn(page: Page, username: string): Promise<void> {
  const dialog = page.getByRole('dialog').filter({ has: page.getByLabel('Email or username') })
  await dialog.getByLabel('Email or username').fill(username)
  await dialog.getByLabel('Password').fill('tavro')
  await dialog.getByRole('button', { name: 'Connect mailbox' }).click()
  await expect(dialog).toBeHidden()
}
