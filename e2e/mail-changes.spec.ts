/*
 * Browser tests for changes to mail: archiving, moving, starring, undoing, and signing out in the
 * middle of it, also when responses are slow or lost or another program interferes. A test seeds
 * an account, starts a mail server and the app, signs in, and compares what the page shows with
 * what the server has stored. Setup goes through openPage, directly or by way of openMailbox, and
 * fills the variables that the tests share and that afterEach needs to close both servers. Tests
 * that set faults, advance the clock or read requests do so through the development mail server.
 */
import { expect, type Locator, type Page } from '@playwright/test'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { TestClient } from '../mailserver/test-client.ts'
import { type Backend, type BackendName, startBackend } from './backend.ts'
import { accountButton, loadRows, messageSource, seedMessages, signIn, test } from './page.ts'
import { startTavro, type Tavro, testServer } from './tavro.ts'

const ANN = 'ann@tavro.test'

let mail: MailServer
let server: Pick<Backend, 'entry' | 'close'>
let tavro: Tavro
let rows: Locator
let alert: Locator

const mailboxes = [{ path: 'Archive', role: 'archive' }]

/** Opens a mailbox. The development mail server allows 1,000 requests per user and minute. */
async function openMailbox(page: Page, count: number, backend: BackendName = 'development'): Promise<void> {
  const account = { login: ANN, password: 'tavro', displayName: ANN, mailboxes, messages: seedMessages(count) }
  // Only the development branch sets mail. A test that uses faults, seen, clock or messageIds must
  // therefore run with that backend, because the other branch leaves mail as it was.
  if (backend === 'development') {
    mail = await startMailServer({ accounts: [account] })
    await openPage(page, { entry: testServer(`${mail.url}/jmap/session`), close: mail.close })
  } else await openPage(page, await startBackend(backend, [account]))
}

/**
 * Sets the shared variables before the first step in the browser, so that afterEach can close both
 * servers even if signing in fails. Because it waits for a row, the mailbox must contain at least
 * one message.
 */
async function openPage(page: Page, backend: typeof server): Promise<void> {
  server = backend
  tavro = await startTavro([server.entry])
  rows = page.locator('.message-row')
  alert = page.getByRole('alert')
  await page.goto(tavro.url)
  await signIn(page, ANN)
  await expect(rows.first()).toBeVisible()
}

test.afterEach(async () => {
  await tavro.close()
  await server.close()
})

/**
 * Matches a part of the accessible name, so "Letter 1" would also find "Letter 10", and Playwright
 * refuses to check a box if two match. The tests that use this have fewer than ten messages.
 */
const check = (page: Page, subject: string) => page.getByRole('checkbox', { name: subject, exact: false })

/** Returns the ids that the mail server has in the folder with this role. */
async function messageIds(role: string): Promise<string[]> {
  const client = new TestClient(mail, ANN, 'tavro')
  const { list: folders } = await client.call<{ list: { id: string; role: string }[] }>('Mailbox/get')
  const inMailbox = folders.find((folder) => folder.role === role)?.id
  const { ids } = await client.call<{ ids: string[] }>('Email/query', {
    filter: { inMailbox },
    sort: [{ property: 'receivedAt', isAscending: false }],
  })
  return ids
}

test('archives four of five messages if another program has moved one, and undoes that', {
  tag: '@dovecot',
}, async ({ page, backend }) => {
  const messages = seedMessages(8)
  // Hides the shared variable of the same name, because this test also needs messagesIn and move.
  // openPage stores the same backend in the shared one, so afterEach still closes it.
  const server = await startBackend(backend, [{ login: ANN, password: 'tavro', displayName: ANN, mailboxes, messages }])
  await openPage(page, server)
  const stored = async (folder: string) => (await server.messagesIn(ANN, folder)).length
  for (let number = 1; number <= 5; number++) await check(page, `Letter ${number}`).check()
  // Letter 3 is already selected when it leaves the inbox. Of the five messages, four can then be
  // archived, and one remains unconfirmed.
  await server.move(ANN, 'Letter 3', 'Deleted Items')

  await page.getByRole('button', { name: 'Archive selected' }).click()
  // Not all mail servers can tell where a message was moved.
  await expect(alert).toContainText(/^1 message could not be confirmed\..*completed changes can be undone\./)
  expect(await stored('Archive')).toBe(4)
  await alert.getByRole('button', { name: 'Undo' }).click()
  await expect(page.getByText('Undone.')).toBeVisible()
  // Undo brings back the four messages that the app moved, but Letter 3 stays where the other
  // program put it.
  expect([await stored('Archive'), await stored('Deleted Items')]).toEqual([0, 1])
  const remaining = [1, 2, 4, 5, 6, 7, 8].map((number) => `Letter ${number}`)
  await expect(page.locator('.row-subject')).toHaveText(remaining, { timeout: 15_000 })
})

test('reports a star whose response was lost, and does not send it again', async ({ page }) => {
  await openMailbox(page, 3)
  mail.faults.add({ at: 'Email/set', effect: 'apply-then-drop' })
  await rows.nth(1).getByRole('button', { name: /^Star/ }).click()
  await expect(alert).toContainText('The change could not be confirmed. Refresh to check the message before retrying.')
  await expect(rows.nth(1).getByRole('button', { name: /^Unstar/ })).toBeVisible({ timeout: 15_000 })
  // The star has appeared in the page by now, so a single request shows that the app didn't get
  // there by sending the change again.
  expect(mail.seen.filter(({ at }) => at === 'Email/set')).toHaveLength(1)
})

test('rows appear before their conversations have loaded, stay in place, and are archived with all messages', async ({
  page,
}) => {
  const replies = seedMessages(3).map((first, index) => {
    // The reference names the seeded letter with the same number, which joins both in one
    // conversation. For index 0, the subject is "Re: Letter 1" and the reference points at Letter
    // 1.
    const [subject, headers] = [`Re: Letter ${index + 1}`, `References: <Letter${index + 1}@shop>\r\n`]
    const receivedAt = new Date(Date.now() - index * 1000)
    return { ...first, receivedAt, source: Buffer.from(messageSource(index, subject, headers)) }
  })
  const account = {
    login: ANN,
    password: 'tavro',
    displayName: ANN,
    mailboxes,
    messages: [...seedMessages(3), ...replies],
  }
  mail = await startMailServer({ accounts: [account] })
  // Must be in place before the page opens, because the list loads right after signing in. The
  // delay leaves time to check and use the rows while their counts are still missing.
  mail.faults.add({ at: 'Thread/get', effect: 'delay', milliseconds: 2000, times: 20 })
  await openPage(page, { entry: testServer(`${mail.url}/jmap/session`), close: mail.close })
  const positions = () => rows.evaluateAll((all) => all.map((row) => JSON.stringify(row.getBoundingClientRect())))
  const before = await positions()
  const counts = page.locator('.thread-count')
  expect(await counts.count()).toBe(0)
  // The page is still waiting for the conversation, but its reply must be archived as well: one
  // row, two messages.
  await rows.last().click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Archive' }).click()
  await expect(rows).toHaveCount(2)
  await expect(counts).toHaveText(['2', '2'])
  expect(await positions()).toEqual(before.slice(0, 2))
  await expect.poll(() => messageIds('archive')).toHaveLength(2)
})

test('moves five hundred messages although the server limits requests per minute', async ({ page }) => {
  test.setTimeout(180_000)
  await openMailbox(page, 500)
  await loadRows(page, 500)
  await page.getByLabel('Select loaded messages').check()
  await page.getByRole('button', { name: 'More selected message actions' }).click()
  await page.getByRole('button', { name: 'Move selected to a folder' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Destination').selectOption('Archive')
  await dialog.getByRole('button', { name: 'Move 500 messages' }).click()
  await expect(rows).toHaveCount(0)
  await expect(dialog.getByRole('heading')).toHaveText('Move 500 messages')
  // Arrives while the move is still going on. It isn't among the selected messages, so it must be
  // the one that remains.
  mail.deliver(ANN, messageSource(501))
  // Each attempt moves the server's clock on by a minute, so that it accepts more requests, and
  // then gives the app up to six seconds to finish. Repeating this means that the test needn't
  // know how many minutes the move takes.
  await expect(async () => {
    mail.clock.advance(60_000)
    await expect(dialog).toBeHidden({ timeout: 6000 })
  }).toPass()

  await expect(alert).toBeHidden()
  await expect(page.getByText('500 of 500 messages moved.')).toBeVisible()
  await expect(page.locator('.row-subject')).toHaveText(['Letter 501'], { timeout: 15_000 })
  // messageIds signs in as the same user, so its requests would otherwise count towards the limit
  // that the move has just used up.
  mail.clock.advance(60_000)
  expect([(await messageIds('inbox')).length, (await messageIds('archive')).length]).toEqual([1, 500])
})

test('the move dialog keeps its title until all selected messages are moved', async ({ page }) => {
  await openMailbox(page, 3)
  // Opens Letter 3, which isn't selected. The count of 2 must come from the checkboxes, not from
  // the open message.
  await rows.nth(2).click()
  await check(page, 'Letter 1').check()
  await check(page, 'Letter 2').check()
  await page.getByText('Move (2)').click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Destination').selectOption('Archive')
  mail.faults.add({ at: 'Email/set', effect: 'delay', milliseconds: 2000 })
  await dialog.getByRole('button', { name: 'Move 2 messages' }).click()
  await expect(rows).toHaveCount(1)
  await expect(dialog.getByRole('heading')).toHaveText('Move 2 messages')
  await expect(dialog).toBeHidden()
  await expect(page.getByText('2 of 2 messages moved.')).toBeVisible()
})

test('asks before signing out while a star is still being saved', { tag: '@dovecot' }, async ({ page, backend }) => {
  await openMailbox(page, 3, backend)
  // Holds back the request for the star until the test resolves this promise. Otherwise a fast
  // response could arrive before the attempt to sign out, and there would be nothing to ask.
  const response = Promise.withResolvers<void>()
  await page.route(/api\/mail-flags/, async (route) => {
    await response.promise
    await route.continue()
  })
  await rows.nth(1).getByRole('button', { name: /^Star/ }).click()
  await expect(rows.nth(1).getByRole('button', { name: /^Unstar/ })).toBeVisible()

  await accountButton(page).click()
  await page.getByRole('button', { name: 'Sign out', exact: true }).click()
  await expect(page.getByText('Some changes are not saved yet and would be lost.')).toBeVisible()
  await page.getByRole('button', { name: 'Stay signed in' }).click()
  response.resolve()
  await expect(page.getByRole('dialog').getByText('Message starred.')).toBeVisible()
  await page.getByRole('button', { name: 'Sign out', exact: true }).click()
  await expect(page.getByLabel(/^Email/)).toBeVisible()
})

test('asks before signing out while a quick reply is not sent', async ({ page }) => {
  await openMailbox(page, 1)
  await rows.first().click()
  await page.getByLabel(/^Quick reply to/).pressSequentially('Yes')
  await accountButton(page).click()
  await page.getByRole('button', { name: 'Sign out', exact: true }).click()
  await expect(page.getByText('Some changes are not saved yet and would be lost.')).toBeVisible()
})

test('Ctrl+Z undoes the last change, even if the mail server has not confirmed it yet', async ({ page }) => {
  await openMailbox(page, 4)
  const archive = page.getByRole('toolbar', { name: 'Message' }).getByRole('button', { name: 'Archive' })
  await rows.first().click()
  await archive.click()
  await expect(page.getByText('Archived.')).toBeVisible()
  await rows.first().click()
  await expect(page.getByRole('heading', { name: 'Letter 2' })).toBeVisible()
  // Added after the first message was archived, so that change is confirmed at normal speed. The
  // half second keeps the second one unconfirmed while the keys are pressed, and Undo must then
  // bring back Letter 2, not Letter 1.
  await page.route('**/api/mail-*', async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 500))
    await route.continue()
  })
  await archive.click()
  await expect(rows).toHaveCount(2)
  await page.keyboard.press('ControlOrMeta+z')
  await expect(page.getByText('Undone.')).toBeVisible()
  await expect(rows.first()).toContainText('Letter 2')
  expect(await messageIds('archive')).toHaveLength(1)
})

test('the keyboard continues with the next message after one was removed', { tag: '@dovecot' }, async ({
  page,
  backend,
}) => {
  await openMailbox(page, 6, backend)
  // The third row is Letter 3. Once it is gone, "j" must open Letter 4, and when that is archived
  // too, "k" must pass both gaps and open Letter 2.
  await rows.nth(2).click()
  const tools = page.getByRole('toolbar', { name: 'Message' })
  await tools.getByRole('button', { name: 'Move to Trash' }).click()
  await expect(page.getByText('Moved to Trash.')).toBeVisible()
  await page.keyboard.press('j')
  await expect(page.getByRole('heading', { name: 'Letter 4' })).toBeVisible()
  await tools.getByRole('button', { name: 'Archive' }).click()
  await expect(page.getByText('Archived.')).toBeVisible()
  await page.keyboard.press('k')
  await expect(page.getByRole('heading', { name: 'Letter 2' })).toBeVisible()
})

test('moves messages from a custom folder to Trash and Archive, and back', { tag: '@dovecot' }, async ({
  page,
  backend,
}) => {
  const folders = [...mailboxes, { path: 'Work' }]
  const messages = seedMessages(3).map((message) => ({ ...message, mailboxes: ['Work'] }))
  // Besides the three messages in Work, one goes to the inbox, because openPage waits for a row in
  // the folder that is shown after signing in.
  const accounts = [
    {
      login: ANN,
      password: 'tavro',
      displayName: ANN,
      mailboxes: folders,
      messages: [...messages, ...seedMessages(1)],
    },
  ]
  await openPage(page, await startBackend(backend, accounts))
  await page.getByRole('button', { name: /^Work/ }).click()
  await expect(rows).toHaveCount(3)
  await rows.first().click()
  const tools = page.getByRole('toolbar', { name: 'Message' })
  await tools.getByRole('button', { name: 'Move to Trash' }).click()
  await expect(page.getByText('Moved to Trash.')).toBeVisible()
  await expect(rows).toHaveCount(2)
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect(rows).toHaveCount(3)
  await rows.first().click()
  await tools.getByRole('button', { name: 'Archive' }).click()
  await expect(page.getByText('Archived.')).toBeVisible()
  await page
    .getByRole('button', { name: /^Archive/ })
    .first()
    .click()
  await expect(rows).toHaveCount(1)
})
