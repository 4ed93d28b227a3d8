/*
 * Uses the page in a browser, with 10,000 contacts at the mail server. It times the first search,
 * then searches for contacts that were just created at the mail server without going through the
 * page, and finally counts the API requests that starting a message causes. The order matters: the
 * first search has to come before the others, and counting starts after the contacts view is left.
 */
import type { Page } from 'playwright-core'
import { CONTACTS } from '../server/jmap/capabilities.ts'
import { buildPage } from '../tools/build.ts'
import { callDirectly, fetchAccountId, startLargeMailServer } from './mail-server.ts'
import { openInbox } from './open-inbox.ts'
import { median } from './ratio.ts'
import type { Measurement } from './run.ts'

const RUNS = 9
const MAX_SEARCH_MS = 100
/** After this time, the page has finished what it loads in the background. */
const SETTLE_TIME_MS = 10_000

/** Measures how fast contacts are found in a large address book, and which requests a new message needs. */
export async function findingContacts(): Promise<Measurement[]> {
  await buildPage()
  const mail = await startLargeMailServer({ messages: 200, contacts: 10_000 })
  const { page, close } = await openInbox(mail)
  await page.waitForTimeout(SETTLE_TIME_MS)

  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  // Waiting starts before the field is filled, since a fast response could otherwise be missed.
  const first = waitForSearch(page)
  await page.getByLabel('Search contacts').fill('anna')
  const firstTime = await first
  const accountId = await fetchAccountId(mail, CONTACTS)
  const books = (await callDirectly(mail, CONTACTS, ['AddressBook/get', { accountId }, 'b'])) as {
    list: { id: string }[]
  }
  const bookId = books.list[0]!.id
  const newContactTimes: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const name = `Newcomer ${run}`
    const card = { addressBookIds: { [bookId]: true }, uid: name, name: { full: name } }
    await callDirectly(mail, CONTACTS, ['ContactCard/set', { accountId, create: { card } }, 's'])
    const time = waitForSearch(page)
    await page.getByLabel('Search contacts').fill(name)
    newContactTimes.push(await time)
    // The response alone doesn't prove that the contact was found, so its row has to appear as
    // well. This wait isn't part of the measured time.
    await page.locator('.contact-row', { hasText: name }).waitFor()
  }

  await page.getByRole('button', { name: 'Mail', exact: true }).click()
  let requests = 0
  page.on('request', (request) => {
    const { pathname } = new URL(request.url())
    // The page also checks for new mail.
    if (pathname.startsWith('/api/') && !/(mail-state|messages|mailboxes)$/.test(pathname)) requests++
  })
  await page.getByRole('button', { name: 'Compose new message' }).click()
  await page.getByRole('combobox', { name: 'Recipient' }).pressSequentially('anna', { delay: 120 })
  await page.getByRole('option', { name: /anna/i }).first().waitFor()
  // Gives late requests another second to be counted.
  await page.waitForTimeout(1000)
  await close()
  const unit = 'in 10,000, relative to 100 ms'
  return [
    { name: `time of the first search ${unit}`, ratio: firstTime / MAX_SEARCH_MS, limit: 1 },
    { name: `time to find a new contact ${unit}`, ratio: median(newContactTimes) / MAX_SEARCH_MS, limit: 1 },
    { name: 'requests to start a message and find an address', ratio: requests, limit: 3 },
  ]
}

/** Waits for the next search, and returns how long it took. */
async function waitForSearch(page: Page): Promise<number> {
  // Needs a character after the query parameter, so a request with an empty query doesn't match.
  // The end time is known once the response has finished, and is in milliseconds from the start of
  // the request.
  const response = await page.waitForResponse(/api\/contacts\?.*query=\w/)
  await response.finished()
  return response.request().timing().responseEnd
}
