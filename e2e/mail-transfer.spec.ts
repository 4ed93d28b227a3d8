/*
 * Drives the web interface in a browser to check that mail survives export and import. One mail
 * server and one Tavro server are started before the tests and shared by them, while each test
 * signs in to accounts that no other test uses. Every test goes through `openTransfer` to reach
 * the dialog, and then reads the result from the mail server's own store, so a wrong message on
 * the page can't hide a wrong result. The backup test compares the two accounts with `contentsOf`,
 * while `changeElsewhere` keeps disturbing the target account.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, type Page } from '@playwright/test'
import type { SeedAccount, SeedMessage } from '../mailserver/seed.ts'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { messageSource, pressEnter, signIn, test } from './page.ts'
import { startTavro, type Tavro, testServer } from './tavro.ts'

/**
 * A larger MESSAGES value also lengthens the time limits: 130 messages give 60,000 + 130,000 =
 * 190,000 ms per import.
 */
const COUNT = Number(process.env.MESSAGES ?? 130)
/** For each of the two imports. */
const IMPORT_TIMEOUT_MS = 60_000 + COUNT * 1000
/**
 * `contentsOf` looks up each of these paths, so a seeded folder has to be listed here to be
 * compared by name. Message 3 goes to "Taxes" (3 % 5) and gets the 1965 date (3 % 50), but message
 * 17 is in both "Inbox" and "Taxes", because the test for multiples of 17 comes first.
 */
const FOLDERS = ['Inbox', 'Projects/Boat house', 'Projects/Boat house/Oars', 'Taxes', 'Archive']
const user = (name: string): SeedAccount => ({ login: `${name}@tavro.test`, password: 'tavro', displayName: name })

/** Messages with unusual dates, several folders, and flags as other programs set them. */
const seedMessages: SeedMessage[] = Array.from({ length: COUNT }, (_, index) => ({
  mailboxes: index % 17 === 0 ? ['Inbox', 'Taxes'] : [FOLDERS[index % FOLDERS.length]!],
  keywords: [['$seen'], ['$seen', '$flagged'], [], ['NonJunk', 'Work']][index % 4],
  receivedAt: new Date(index % 50 === 3 ? '1965-02-03T04:05:06Z' : Date.UTC(2001, 1, 1) + index * 86_400_500),
  source: Buffer.from(messageSource(index, `Letter ${index}`)),
}))

let mail: MailServer
let tavro: Tavro

test.beforeAll(async () => {
  mail = await startMailServer({
    accounts: [{ ...user('old'), messages: seedMessages }, user('new'), user('chats'), user('again')],
    rateLimits: false,
  })
  // A new directory for each run keeps sessions and import history of earlier runs out of the
  // tests.
  const sessionDirectory = mkdtempSync(join(tmpdir(), 'tavro-'))
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { sessionDirectory })
})
// The variables are still undefined if the setup failed, hence the optional calls. Tavro is closed
// first because it depends on the mail server.
test.afterAll(async () => {
  await tavro?.close()
  await mail?.close()
})

/**
 * Signs in and returns the dialog as a locator. Playwright looks the element up again at each use,
 * so the returned value still works after the dialog was closed and reopened. A failed click on
 * the first button is ignored, and signing in goes on regardless.
 */
async function openTransfer(page: Page, username: string, name: 'Import mail' | 'Export mail') {
  await page.goto(tavro.url)
  await page
    .getByRole('button', { name: /Connect|Sign in/ })
    .first()
    .click()
    .catch(() => {})
  await signIn(page, username)
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  const settings = page.getByRole('dialog', { name: 'Settings' })
  await settings.getByRole('button', { name: 'Import & export' }).click()
  await settings.getByRole('button', { name }).click()
  return page.getByRole('dialog', { name })
}

/** Returns the messages of an account with their folders, flags and dates. */
function contentsOf(login: string) {
  const account = mail.account(login)
  // The two accounts have their own folder ids, so ids are translated to paths before comparing. A
  // message in a folder outside the list gets `undefined` here and makes the comparison fail.
  const paths = new Map(FOLDERS.map((path) => [account.mailboxAt(path).id, path]))
  return account.messages
    .inOrder()
    .map(({ source, mailboxIds, keywords, receivedAt }) => ({
      source: source.toString(),
      folders: [...mailboxIds].map((id) => paths.get(id)).sort(),
      keywords: [...keywords].map((word) => word.toLowerCase()).sort(),
      // The mail server stores dates before 1970 as dates far in the future, which the import can only approximate.
      receivedAt: Number(receivedAt) > Date.UTC(9999, 1) ? 0 : Math.floor(Number(receivedAt) / 1000),
    }))
    .sort((a, b) => (a.source < b.source ? -1 : 1))
}

/** Simulates another program: a message arrives and is deleted. */
function changeElsewhere(login: string): void {
  // The content is the same afterwards, but for 50 ms there is one message more, so a comparison
  // right after a call can fail.
  const message = mail.deliver(login, messageSource(1, 'Passing by'))
  setTimeout(() => mail.account(login).messages.remove(message), 50)
}

test('restores a backup of an account into an empty one without changes', async ({ page, browser }) => {
  // With 130 messages this allows 120,000 + 3 × 190,000 = 690,000 ms, more than the waits for both
  // imports together.
  test.setTimeout(120_000 + 3 * IMPORT_TIMEOUT_MS)
  const exporting = await openTransfer(page, 'old@tavro.test', 'Export mail')
  await exporting.getByRole('button', { name: 'Prepare export' }).click()
  await expect(exporting.getByText(`${COUNT.toLocaleString('en-US')} messages ready`)).toBeVisible({ timeout: 60_000 })
  // Waiting starts before the click. Otherwise a fast download could begin unnoticed.
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    exporting.getByRole('button', { name: 'Download ZIP' }).click(),
  ])
  const archive = join(mkdtempSync(join(tmpdir(), 'tavro-')), download.suggestedFilename())
  await download.saveAs(archive)

  // A separate browser context has its own cookies, so the second account doesn't replace the
  // session of the first.
  const other = await (await browser.newContext()).newPage()
  const importing = await openTransfer(other, 'new@tavro.test', 'Import mail')
  await importing.getByLabel('Choose message files', { exact: true }).setInputFiles(archive)
  // Creating the second folder fails. Folders that were already created must not be created again.
  mail.faults.add({ at: 'Mailbox/set', effect: 'status', status: 500, skip: 1 })
  // `skip: 1` lets the first request to create a folder pass and makes the next one fail. The
  // pattern leaves out the number of folders because fewer may remain to be created on the second
  // click.
  const prepare = importing.getByRole('button', { name: /and use destinations/ })
  await expect(prepare).toHaveText(/^Create \d folders/)
  await prepare.click()
  // Waiting for this text makes sure that the second click is a retry after the failure, not a
  // double click.
  await expect(importing.getByText('Already created folders are kept.')).toBeVisible()
  await prepare.click()
  await expect(importing.getByText(/folder destinations ready/)).toBeVisible()
  // Not more often: long imports are slowed down to leave requests for others, and need a moment without changes.
  const changeInterval = setInterval(() => changeElsewhere('new@tavro.test'), 1000)
  await importing.getByRole('button', { name: 'Review files' }).click()
  // The click waits until the button can be used, which takes as long as the review of all files.
  await importing
    .getByRole('button', { name: `Import all ${COUNT.toLocaleString('en-US')}` })
    .click({ timeout: 60_000 })
  // Escape doesn't stop the import, and the mailbox can be used in the meantime.
  await other.keyboard.press('Escape')
  await other.getByRole('button', { name: 'Drafts', exact: true }).click()
  await other.getByRole('region', { name: 'Mail import' }).getByRole('button', { name: 'Show import' }).click()
  await expect(importing.getByText(`${COUNT.toLocaleString('en-US')} imported.`)).toBeVisible({
    timeout: IMPORT_TIMEOUT_MS,
  })
  clearInterval(changeInterval)
  // The last simulated message is deleted a moment later.
  await expect(() => expect(contentsOf('new@tavro.test')).toEqual(contentsOf('old@tavro.test'))).toPass({
    timeout: 2000,
  })

  // Import the same file again. Nothing must be duplicated.
  await importing.getByRole('button', { name: 'Done' }).click()
  // The page is still signed in, so the dialog is reopened by hand instead of with `openTransfer`,
  // which would sign in again.
  await other.getByRole('button', { name: 'Settings', exact: true }).click()
  await other.getByRole('button', { name: 'Import & export' }).click()
  await other.getByRole('button', { name: 'Import mail' }).click()
  await importing.getByRole('button', { name: 'Clear completed' }).click()
  await expect(importing.getByText('Import history', { exact: true })).toBeHidden({ timeout: 60_000 })
  await importing.getByLabel('Choose message files', { exact: true }).setInputFiles(archive)
  // All folders exist by now, so the button no longer offers to create any.
  await importing.getByRole('button', { name: 'Use selected destinations' }).click()
  await importing.getByRole('button', { name: 'Review files' }).click()
  await importing.getByRole('button', { name: 'Import all' }).click({ timeout: 60_000 })
  await expect(importing.getByText(`${COUNT.toLocaleString('en-US')} already present.`)).toBeVisible({
    timeout: IMPORT_TIMEOUT_MS,
  })
  // The text on the page is not enough: the store must still hold exactly as many messages as
  // before.
  expect(contentsOf('new@tavro.test')).toHaveLength(COUNT)
})

test('imports chats from Gmail, which have no date themselves, with the date in the MBOX file', async ({ page }) => {
  const importing = await openTransfer(page, 'chats@tavro.test', 'Import mail')
  await expect(importing).toBeFocused()
  const chat = 'X-Gmail-Labels: Chat\r\nFrom: Ann <ann@gmail.example>\r\n\r\nNo good wifi\r\n'
  // The chat has no Date header, so the separator line that starts an MBOX entry is the only
  // source of the date expected below.
  const buffer = Buffer.from(`From 1529555944956622147@xxx Wed Mar 23 01:57:00 +0000 2016\r\n${chat}`)
  const file = { name: 'All mail.mbox', mimeType: 'application/mbox', buffer }
  await importing.getByLabel('Choose message files', { exact: true }).setInputFiles(file)
  for (const name of ['Read selected files', 'Review files', 'Import 1 reviewed'])
    await importing.getByRole('button', { name }).click()
  await expect(importing.getByText('1 imported.')).toBeVisible()
  const dates = mail
    .account('chats@tavro.test')
    .messages.inOrder()
    .map(({ receivedAt }) => new Date(receivedAt).toJSON())
  expect(dates).toEqual(['2016-03-23T01:57:00.000Z'])
})

test('continues an import after the user has signed in again', async ({ page }) => {
  const importing = await openTransfer(page, 'again@tavro.test', 'Import mail')
  const files = [1, 2].map((number) => ({
    name: `${number}.eml`,
    mimeType: 'message/rfc822',
    buffer: Buffer.from(messageSource(number, `Letter ${number}`)),
  }))
  await importing.getByLabel('Choose message files', { exact: true }).setInputFiles(files)
  await importing.getByRole('button', { name: 'Review files' }).click()
  const start = importing.getByRole('button', { name: 'Import 2 reviewed' })
  await expect(start).toBeVisible()
  // This ends the session in the browser only. The page and its reviewed files stay open, which is
  // the situation to test.
  await page.context().clearCookies()
  // Registered before signing in so that the response can't be missed, and awaited only
  // afterwards.
  const options = page.waitForResponse(/mail-import-options/)
  await signIn(page, 'again@tavro.test')
  expect((await options).ok()).toBe(true)
  await start.click()
  // The server has deleted the uploads of the previous sign-in. A second click would be ignored as part of a slow double
  // click on "Import 2 reviewed".
  await pressEnter(importing.getByRole('button', { name: 'Refresh reviews' }))
  await start.click()
  await expect(importing.getByText('2 imported.')).toBeVisible()
})
