import type { Page } from 'playwright-core'
import { buildPage } from '../tools/build.ts'
import { startLargeMailServer } from './mail-server.ts'
import { openInbox } from './open-inbox.ts'
import type { Measurement } from './run.ts'

/** After this time, the page has polled for changes. */
const POLL_PAUSE_MS = 13_000

/** Counts the requests to the mail server that an action of the user causes, including those that update the page. */
export async function afterActions(): Promise<Measurement[]> {
  await buildPage()
  const mail = await startLargeMailServer({ messages: 2000, eventsPerWeek: 5 })
  const requests: string[] = []
  const { page, close } = await openInbox(mail, {
    fetcher: (url, init) => {
      const calls = typeof init.body === 'string' ? (JSON.parse(init.body).methodCalls as [string][]) : []
      requests.push(calls.map(([method]) => method).join(' '))
      return fetch(url, init)
    },
  })
  const countRequests = async (act: () => Promise<unknown>) => {
    await page.waitForTimeout(POLL_PAUSE_MS)
    requests.length = 0
    await act()
    await page.waitForTimeout(POLL_PAUSE_MS)
    return requests.filter((methods) => !POLLS.includes(methods)).length
  }
  await page.locator('.message-row').nth(20).waitFor()
  // The first time also creates the Archive folder.
  await archive(page)
  const starred = await countRequests(() => star(page))
  const archived = await countRequests(() => archive(page))
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  const saved = await countRequests(() => saveEvent(page))
  await close()
  return [
    { name: 'requests to the mail server to star a message', ratio: starred, limit: 3 },
    { name: 'requests to the mail server to archive a message', ratio: archived, limit: 5 },
    { name: 'requests to the mail server to create an event', ratio: saved, limit: 6 },
  ]
}

/** The methods that the page calls regularly, without an action of the user. */
const POLLS = ['Email/get Mailbox/get Email/query', 'Email/changes', 'ShareNotification/query']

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
