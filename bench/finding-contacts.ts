import type { Page } from 'playwright-core'
import { CONTACTS } from '../server/jmap/capabilities.ts'
import { buildPage } from '../tools/build.ts'
import { askDirectly, ownAccount, startGreatMailServer } from './mail-server.ts'
import { openInbox } from './open-inbox.ts'
import { median } from './ratio.ts'
import type { Measurement } from './run.ts'

const RUNS = 9
const MOST_TO_FIND = 100
/** What a page does by itself is done by then. */
const OPEN_FOR = 10_000

/** How soon somebody is found among many, first in a new message, then in the contacts. */
export async function findingContacts(): Promise<Measurement[]> {
  await buildPage()
  const mail = await startGreatMailServer({ messages: 200, contacts: 10_000 })
  const { page, close } = await openInbox(mail)
  await page.waitForTimeout(OPEN_FOR)

  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  const first = searched(page)
  await page.getByLabel('Search contacts').fill('anna')
  const atFirst = await first
  const accountId = await ownAccount(mail, CONTACTS)
  const books = (await askDirectly(mail, CONTACTS, ['AddressBook/get', { accountId }, 'b'])) as {
    list: { id: string }[]
  }
  const bookId = books.list[0]!.id
  const changed: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const name = `Newcomer ${run}`
    const card = { addressBookIds: { [bookId]: true }, uid: name, name: { full: name } }
    await askDirectly(mail, CONTACTS, ['ContactCard/set', { accountId, create: { card } }, 's'])
    const time = searched(page)
    await page.getByLabel('Search contacts').fill(name)
    changed.push(await time)
    await page.locator('.contact-row', { hasText: name }).waitFor()
  }

  await page.getByRole('button', { name: 'Mail', exact: true }).click()
  let requests = 0
  page.on('request', (request) => {
    const { pathname } = new URL(request.url())
    // The look for new mail goes on by itself.
    if (pathname.startsWith('/api/') && !/(mail-state|messages|mailboxes)$/.test(pathname)) requests++
  })
  await page.getByRole('button', { name: 'Compose new message' }).click()
  await page.getByRole('combobox', { name: 'Recipient' }).pressSequentially('anna', { delay: 120 })
  await page.getByRole('option', { name: /anna/i }).first().waitFor()
  await page.waitForTimeout(1000)
  await close()
  const among = 'among 10,000, over 100 ms'
  return [
    { name: `the first contact found ${among}`, ratio: atFirst / MOST_TO_FIND, most: 1 },
    { name: `a new contact found ${among}`, ratio: median(changed) / MOST_TO_FIND, most: 1 },
    { name: 'requests of the page to compose and find an address', ratio: requests, most: 3 },
  ]
}

/** How long the page waits for its next search. */
async function searched(page: Page): Promise<number> {
  const response = await page.waitForResponse(/api\/contacts\?.*query=\w/)
  await response.finished()
  return response.request().timing().responseEnd
}
