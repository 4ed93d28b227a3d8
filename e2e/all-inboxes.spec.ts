/*
 * Tests the combined view of all inboxes in a browser, with two mailboxes on separate servers.
 * Most of the setup is shared: it starts the servers, then Tavro with an entry for each of them,
 * signs in to both and opens the combined view. The messages of the two accounts interleave by
 * number and by age, so the order of the rows shows whether the lists were merged correctly.
 * Several tests also depend on the order of the sign-ins, because the mailbox that was added last
 * stays the selected one behind the combined view.
 */
import { expect, type Page, test } from '@playwright/test'
import type { SeedAccount } from '../mailserver/seed.ts'
import { startMailServer } from '../mailserver/server.ts'
import { startDovecot, testsDovecot } from './dovecot.ts'
import { accountButton, narrowWindow, signIn } from './page.ts'
import { startTavro, type Tavro, testProvider, testServer } from './tavro.ts'

/**
 * The number of messages in each account, so the combined list has 240 rows.
 */
const COUNT = 120

/** An account with every second message of a sequence. */
function accountWithEverySecondMessage(login: string, first: 1 | 2): SeedAccount {
  const messages = Array.from({ length: COUNT }, (_, index) => {
    // Starting at 1 gives 1, 3, 5 up to 239, and starting at 2 gives 2, 4, 6 up to 240. Together
    // they have no gap and no duplicate.
    const number = first + 2 * index
    const source = `From: Ada <ada@shop.example>\r\nSubject: Letter ${number} of ${login}\r\n\r\nHello\r\n`
    // Letter n arrived n minutes ago, so a higher number means an older message. The accounts are
    // created one after the other, and their letters interleave as long as less than a minute
    // passes between the two.
    return { mailboxes: ['Inbox'], receivedAt: new Date(Date.now() - number * 60_000), source: Buffer.from(source) }
  })
  return { login, password: 'tavro', displayName: login, messages }
}

async function signInAt(page: Page, server: string, username: string): Promise<void> {
  // Playwright matches the value or the label of an option, so callers can pass the label from the
  // server's entry.
  await page.getByLabel('Mail server').selectOption(server)
  await signIn(page, username)
}

/** Scrolls down until that many rows are loaded, and returns the numbers in their subjects. */
async function loadMessageNumbers(page: Page, count: number): Promise<number[]> {
  const rows = page.locator('.message-row')
  // Scrolling to the last row can load more rows, which makes another one the last. The block is
  // therefore repeated until the count is exact, which also requires all rows to be in the page at
  // once.
  await expect(async () => {
    await rows.last().scrollIntoViewIfNeeded()
    expect(await rows.count()).toBe(count)
  }).toPass()
  const subjects = await rows.allTextContents()
  // A row without such a subject becomes NaN, which makes the comparison in the test fail instead
  // of being skipped.
  return subjects.map((text) => Number(/Letter (\d+)/.exec(text)?.[1]))
}

async function openAllInboxes(page: Page) {
  const home = await startMailServer({
    accounts: [accountWithEverySecondMessage('home@tavro.test', 1)],
    rateLimits: false,
  })
  const work = await startMailServer({
    accounts: [accountWithEverySecondMessage('work@tavro.test', 2)],
    rateLimits: false,
  })
  // Tavro starts last because its entries need the addresses of the running servers.
  const tavro = await startTavro([
    testServer(`${home.url}/jmap/session`, { id: 'home', label: 'Home mail' }),
    testServer(`${work.url}/jmap/session`, { id: 'work', label: 'Work mail' }),
  ])
  await signInToBoth(page, tavro, 'Work mail')
  return { home, work, tavro }
}

async function signInToBoth(page: Page, tavro: Tavro, otherServer: string): Promise<void> {
  await page.goto(tavro.url)
  await signInAt(page, 'Home mail', 'home@tavro.test')
  await accountButton(page).click()
  await page.getByRole('button', { name: 'Add mailbox' }).click()
  await signInAt(page, otherServer, 'work@tavro.test')
  await page.getByRole('button', { name: 'All inboxes' }).click()
}

test('combines the inboxes of two servers, and reports a server that fails while the other one still works', async ({
  page,
}) => {
  const { home, work, tavro } = await openAllInboxes(page)
  await expect(page.getByText('Letter 1 of home@tavro.test').first()).toBeVisible()
  // Numbers from 1 to 240 without a gap mean that the rows alternate between the servers, newest
  // first.
  expect(await loadMessageNumbers(page, 2 * COUNT)).toEqual(Array.from({ length: 2 * COUNT }, (_, index) => index + 1))

  await home.close()
  await page.reload()
  await expect(page.getByText('Letter 2 of work@tavro.test').first()).toBeVisible()
  await expect(page.getByRole('status').filter({ hasText: 'need attention' })).toContainText('home@tavro.test')
  // Only the even numbers of the work account remain, from 2 to 240.
  expect(await loadMessageNumbers(page, COUNT)).toEqual(Array.from({ length: COUNT }, (_, index) => 2 * index + 2))
  await tavro.close()
  await work.close()
})

test('continues after another tab has signed in again with a new password', async ({ page, context }) => {
  const { home, work, tavro } = await openAllInboxes(page)
  const rows = page.locator('.message-row')
  await expect(rows.first()).toBeVisible()
  work.account('work@tavro.test').password = 'changed'
  const warning = page.getByRole('status').filter({ hasText: 'need attention' })
  // Nothing in this test prompts the page to contact the server, so it gets more time to notice
  // the changed password.
  await expect(warning).toContainText('work@tavro.test', { timeout: 30_000 })

  const otherTab = await context.newPage()
  await otherTab.goto(tavro.url)
  // The sign-in helper takes no password, so the account gets back the one it was created with.
  work.account('work@tavro.test').password = 'tavro'
  await accountButton(otherTab).click()
  await otherTab.getByRole('button', { name: 'Add mailbox' }).click()
  await signInAt(otherTab, 'Work mail', 'work@tavro.test')
  await page.bringToFront()
  // The event is sent explicitly, so the test doesn't depend on whether the browser fires it when
  // the tab comes to the front.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(warning).toBeHidden()
  await expect(page.getByText('Letter 2 of work@tavro.test').first()).toBeVisible()
  await Promise.all([tavro.close(), home.close(), work.close()])
})

test('lists only the tags of the selected account', async ({ page }) => {
  const { home, work, tavro } = await openAllInboxes(page)
  await page.getByText('Letter 1 of home@tavro.test').first().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Tags' }).click()
  await page.getByLabel('Tag name').fill('Later')
  await page.getByRole('button', { name: 'Create and apply' }).click()
  await expect(page.getByLabel('Apply tag Later')).toBeChecked()
  await page.getByRole('button', { name: 'Done' }).click()
  const tag = page.getByTitle('Edit Later')
  // The tag was created on a message of the home account. The first Inbox button must show it
  // once, and the second one not at all.
  for (const [index, count] of [1, 0].entries()) {
    await page
      .getByRole('button', { name: /^Inbox/ })
      .nth(index)
      .click()
    await expect(tag).toHaveCount(count)
  }
  await Promise.all([tavro.close(), home.close(), work.close()])
})

test('leads to the signatures, rules and automatic replies of each mailbox', async ({ page }) => {
  const { home, work, tavro } = await openAllInboxes(page)
  const settings = page.getByRole('button', { name: 'Settings', exact: true })
  await settings.click()
  await page.getByRole('button', { name: 'Rules & replies' }).click()
  await expect(page.getByText('its own rules and automatic replies')).toBeVisible()
  await page.getByRole('button', { name: /^Writing/ }).click()
  await expect(page.getByText('its own senders, signatures and templates')).toBeVisible()
  await expect(page.getByRole('button', { name: 'Manage templates' })).toBeHidden()
  await page.getByRole('button', { name: 'Show mailboxes' }).click()
  // This one was selected before all inboxes were.
  await page.getByRole('button', { name: 'Switch to work@tavro.test' }).click()
  await expect(page.getByRole('button', { name: 'All inboxes' })).toBeVisible()
  await settings.click()
  await page.getByRole('button', { name: 'Rules & replies' }).click()
  await page.getByRole('button', { name: 'Set up' }).click()
  // The dialog has to belong to the mailbox that was just switched to, not to the combined view.
  await expect(page.getByRole('dialog', { name: 'Automatic replies' })).toContainText('work@tavro.test')
  await Promise.all([tavro.close(), home.close(), work.close()])
})

test('phones say that the calendar has the events of only one mailbox', async ({ page }) => {
  const { home, work, tavro } = await openAllInboxes(page)
  await narrowWindow(page, { width: 360, height: 640 })
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  // The work mailbox was added last, so the calendar shows its events until the test switches to
  // the other mailbox.
  const note = page.getByText('Only calendars of work@tavro.test are shown.')
  await note.getByRole('button', { name: 'Show mailboxes' }).click()
  await page.getByRole('button', { name: 'Switch to home@tavro.test' }).click()
  await expect(note).toBeHidden()
  await Promise.all([tavro.close(), home.close(), work.close()])
})

test('leads from an IMAP mailbox, which has no calendars, to the mailbox that has them', async ({ page }) => {
  // Skipping comes first, so that no server has been started that would need closing.
  test.skip(!testsDovecot, 'Dovecot is missing (tools/install-dovecot.sh).')
  const home = await startMailServer({ accounts: [accountWithEverySecondMessage('home@tavro.test', 1)] })
  const provider = await startDovecot()
  const entry = testServer(`${home.url}/jmap/session`, { id: 'home', label: 'Home mail' })
  const tavro = await startTavro([entry, testProvider(provider.imapPort)])
  await signInToBoth(page, tavro, 'Test mail')
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  // The button needs no name here, because Playwright reports an error if the note contains more
  // than one.
  await page.getByText('Another of your mailboxes has calendars.').getByRole('button').click()
  await page.getByRole('button', { name: 'Switch to home@tavro.test' }).click()
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await expect(page.getByRole('button', { name: 'New Event' })).toBeVisible()
  await Promise.all([tavro.close(), home.close(), provider.close()])
})

test('offers to export and import the mail of the mailbox that was selected before', async ({ page }) => {
  const { home, work, tavro } = await openAllInboxes(page)
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('button', { name: /^Import & export/ }).click()
  await page.getByRole('button', { name: 'Export mail' }).click()
  const account = page.getByRole('dialog', { name: 'Export mail' }).getByRole('combobox').first()
  // Reads the text of the chosen option, since the value of the list need not be the address.
  await expect(account.locator('option:checked')).toHaveText('work@tavro.test')
  await Promise.all([tavro.close(), home.close(), work.close()])
})
