import type { Page } from 'playwright-core'
import { buildPage } from '../tools/build.ts'
import { startGreatMailServer } from './mail-server.ts'
import { openInbox } from './open-inbox.ts'
import type { Measurement } from './run.ts'

/** By then the page has looked at what has changed. */
const SETTLED = 13_000

/** How often the mail server is asked because somebody did something, until all that is shown is up to date. */
export async function afterActions(): Promise<Measurement[]> {
  await buildPage()
  const mail = await startGreatMailServer({ messages: 2000, weekly: 5 })
  const asked: string[] = []
  const { page, close } = await openInbox(mail, {
    fetcher: (url, init) => {
      const calls = typeof init.body === 'string' ? (JSON.parse(init.body).methodCalls as [string][]) : []
      asked.push(calls.map(([method]) => method).join(' '))
      return fetch(url, init)
    },
  })
  const requests = async (act: () => Promise<unknown>) => {
    await page.waitForTimeout(SETTLED)
    asked.length = 0
    await act()
    await page.waitForTimeout(SETTLED)
    return asked.filter((methods) => !LOOKS.includes(methods)).length
  }
  await page.locator('.message-row').nth(20).waitFor()
  // The first one also makes the folder.
  await archive(page)
  const starred = await requests(() => star(page))
  const archived = await requests(() => archive(page))
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  const saved = await requests(() => saveEvent(page))
  await close()
  return [
    { name: 'requests to the mail server for a star', ratio: starred, most: 3 },
    { name: 'requests to the mail server for an archived message', ratio: archived, most: 5 },
    { name: 'requests to the mail server for a new event', ratio: saved, most: 6 },
  ]
}

/** They go on by themselves, whatever anybody does. */
const LOOKS = ['Email/get Mailbox/get Email/query', 'Email/changes', 'ShareNotification/query']

async function star(page: Page): Promise<void> {
  const row = page.locator('.message-row').nth(4)
  await row.hover()
  await row.getByRole('button', { name: /star message/i }).click()
}

async function archive(page: Page): Promise<void> {
  await page.locator('.message-row').nth(6).click({ button: 'right' })
  await page.getByRole('menuitem', { name: /Archive/ }).click()
}

async function saveEvent(page: Page): Promise<void> {
  await page
    .getByRole('button', { name: /New event/i })
    .first()
    .click()
  await page.getByLabel(/title/i).first().fill('Tea')
  await page
    .getByRole('button', { name: /^(Save|Create)/ })
    .first()
    .click()
}
