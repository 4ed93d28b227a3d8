/*
 * Checks that sharing and unsharing by other users reach an open Tavro page without a reload.
 * Changes are made as the other user through a separate JMAP client, so the page has to discover
 * them by itself, and most tests advance a simulated clock by a minute instead of waiting. All
 * tests share one mail server with three accounts, and what one test shares stays shared for the
 * next ones unless it is withdrawn. Each test signs in anew in its own page.
 */
import { expect, type Page } from '@playwright/test'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { TestClient } from '../mailserver/test-client.ts'
import { narrowWindow, signIn, test } from './page.ts'
import { startTavro, type Tavro, testServer } from './tavro.ts'

const user = (name: string) => ({ login: `${name}@tavro.test`, password: 'tavro', displayName: name })

let mail: MailServer
let tavro: Tavro

test.beforeAll(async () => {
  mail = await startMailServer({ accounts: ['anna', 'ben', 'cid'].map(user), rateLimits: false })
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
})
test.afterAll(async () => {
  await tavro?.close()
  await mail?.close()
})

test('reports a new share within a minute, and dismisses it on every device', async ({ page, browser }) => {
  const badge = (tab: Page) => tab.locator('.has-sharing-updates')
  // The clock has to be installed before the page loads, so that the timers the page sets are
  // simulated ones that runFor can advance.
  await page.clock.install()
  await page.goto(tavro.url)
  await signIn(page, 'ben@tavro.test')
  // Waiting for the button first gives the next check a meaning: on a page that is still loading,
  // there would be no badge either.
  await expect(page.getByRole('button', { name: 'Notifications' })).toBeVisible()
  await expect(badge(page)).toHaveCount(0)

  const anna = new TestClient(mail, 'anna@tavro.test', 'tavro')
  const folder = mail.account('anna@tavro.test').mailboxAt('Recipes').id
  // A JMAP patch path: it sets only Ben's entry in shareWith and leaves the entries of others
  // alone.
  const share = { [`shareWith/${mail.account('ben@tavro.test').id}`]: { mayReadItems: true } }
  await anna.call('Mailbox/set', { update: { [folder]: share } })
  await page.clock.runFor(60_000)
  await expect(badge(page)).toBeVisible()
  // A new context has its own cookies and storage, so it acts as a second device. Its clock isn't
  // simulated; the badge has to be there after signing in.
  const other = await (await browser.newContext()).newPage()
  await other.goto(tavro.url)
  await signIn(other, 'ben@tavro.test')
  await expect(badge(other)).toBeVisible()

  await page.getByRole('button', { name: 'Notifications' }).click()
  const dialog = page.getByRole('dialog', { name: 'Notifications' })
  const notice = dialog.getByRole('listitem', { name: 'Access granted: Recipes' })
  await expect(notice).toContainText('Access granted in the account of anna@tavro.test')
  await notice.getByText('Review permissions').click()
  // The row shows the right before and after the change: first "No", then "Allowed", with any
  // white space between them.
  await expect(notice.getByRole('row', { name: 'Read items' })).toHaveText(/No\s*Allowed/)
  await notice.getByRole('button', { name: 'Dismiss update' }).click()
  await expect(dialog.getByText('Sharing update dismissed.')).toBeVisible()
  await expect(dialog.getByText('No sharing updates to review.')).toBeVisible()
  await expect(badge(page)).toHaveCount(0)

  // The second device was not reloaded. It has to learn from the server that the update has been
  // dismissed.
  await other.getByRole('button', { name: 'Notifications' }).click()
  await expect(other.getByText('No sharing updates to review.')).toBeVisible()
  await expect(badge(other)).toHaveCount(0)
})

test('shows an address book from a new account without a reload', async ({ page }) => {
  const [anna, ben] = ['anna', 'ben'].map((name) => mail.account(`${name}@tavro.test`))
  // Withdraws the folder share of the previous test directly in the store, so that Ben doesn't
  // already have access to Anna's mail when he signs in.
  for (const { shareWith } of anna!.mailboxes.all()) shareWith.clear()
  anna!.contacts.addCard(['a'], { uid: 'u', name: { full: 'Cleo Pond' } })
  await page.clock.install()
  await page.goto(tavro.url)
  await signIn(page, 'ben@tavro.test')
  await expect(page.getByRole('button', { name: 'Notifications' })).toBeVisible()

  // The same patch serves twice, since Anna's and Cid's address books both have the id "a" within
  // their own accounts.
  const share = { [`shareWith/${ben!.id}`]: { mayRead: true } }
  await new TestClient(mail, 'anna@tavro.test', 'tavro').call('AddressBook/set', { update: { a: share } })
  await page.clock.runFor(60_000)
  await page.getByRole('button', { name: 'Contacts' }).click()
  await page.getByLabel('Contact account').selectOption('anna@tavro.test')
  await expect(page.getByText('Cleo Pond')).toBeVisible()
  await expect(page.getByRole('button', { name: 'Stalwart Address Book (anna@tavro.test)' })).toBeVisible()

  // The next update arrives before anybody has seen the first one.
  await new TestClient(mail, 'cid@tavro.test', 'tavro').call('AddressBook/set', { update: { a: share } })
  await page.clock.runFor(60_000)
  await page.getByLabel('Contact account').selectOption('cid@tavro.test')
  await expect(page.getByRole('button', { name: 'Stalwart Address Book (cid@tavro.test)' })).toBeVisible()

  // Accounts of other users don't offer their own sharing updates.
  await page.getByRole('button', { name: 'Notifications' }).click()
  await expect(page.getByRole('heading', { name: 'Sharing updates' })).toBeVisible()
  await expect(page.getByLabel('Sharing account')).toHaveCount(0)
})

test('opens a shared item from its notification, even if its account is new in this session', async ({ page }) => {
  await page.goto(tavro.url)
  await signIn(page, 'ben@tavro.test')
  await page.getByRole('button', { name: 'Files', exact: true }).click()
  // The page has loaded Ben's files before Anna shares hers, so opening "Plans" later needs more
  // than what was loaded at the start.
  await expect(page.getByText('This folder is empty')).toBeVisible()

  const anna = new TestClient(mail, 'anna@tavro.test', 'tavro')
  // JMAP only accepts methods whose capability is named in the request, so calendars and files
  // have to be added for the calls below.
  anna.using = [...anna.using, 'urn:ietf:params:jmap:calendars', 'urn:ietf:params:jmap:filenode']
  const ben = mail.account('ben@tavro.test').id
  // Takes two calls because the share needs the real id. "new" is only a temporary name within the
  // request, under which the server returns that id.
  const share = async (type: string, name: string, rights: Record<string, boolean>) => {
    const { created } = await anna.call<{ created: { new: { id: string } } }>(`${type}/set`, {
      create: { new: { name } },
    })
    await anna.call(`${type}/set`, { update: { [created.new.id]: { [`shareWith/${ben}`]: rights } } })
  }
  await share('FileNode', 'Plans', { mayRead: true })
  await share('AddressBook', 'Choir', { mayRead: true })
  await share('Calendar', 'Concerts', { mayReadItems: true })
  await share('Calendar', 'Rehearsals', { mayReadItems: true })

  // Finds the account list of whichever section is visible. It is evaluated on each use, so one
  // locator serves contacts, calendar and files.
  const account = page.locator('select:visible', { has: page.locator('option', { hasText: 'anna@' }) })
  // "Rehearsals" follows "Concerts" to cover a second calendar when the calendar already shows
  // Anna's account. "Plans" comes last because its row is checked after the loop, while Files is
  // still open.
  for (const [name, button] of [
    ['Choir', 'Open contacts'],
    ['Concerts', 'Open calendar'],
    ['Rehearsals', 'Open calendar'],
    ['Plans', 'Open files'],
  ] as const) {
    await page.getByRole('button', { name: 'Notifications' }).click()
    const notice = page.getByRole('listitem', { name: `Access granted: ${name}` })
    await notice.getByRole('button', { name: button }).click()
    await expect(page.getByRole('dialog')).toHaveCount(0)
    await expect(account.locator('option:checked')).toHaveText(/anna/)
    if (button === 'Open calendar') await expect(page.getByLabel('Calendar filter')).toContainText(name)
  }
  await expect(page.locator('.file-row', { hasText: 'Plans' })).toBeVisible()

  // On phones, the sidebar with the account is closed.
  await narrowWindow(page, { width: 390, height: 844 })
  // The loop above left all three sections showing Anna's account, so each has a note to begin
  // with. "Show mine" must remove it section by section.
  for (const section of ['Files', 'Contacts', 'Calendar']) {
    await page.getByRole('button', { name: section, exact: true }).click()
    const note = page.locator('.sidebar-note:visible')
    await expect(note).toContainText('of anna@tavro.test are shown.')
    await note.getByRole('button', { name: 'Show mine' }).click()
    await expect(note).toHaveCount(0)
  }
})

test('returns to the own contacts and files when a colleague stops sharing theirs', async ({ page }) => {
  const ben = new TestClient(mail, 'ben@tavro.test', 'tavro')
  ben.using = [...ben.using, 'urn:ietf:params:jmap:filenode']
  const cid = mail.account('cid@tavro.test').id
  const share = async (type: string) => {
    const { created } = await ben.call<{ created: { new: { id: string } } }>(`${type}/set`, {
      create: { new: { name: 'Choir' } },
    })
    const { id } = created.new
    await ben.call(`${type}/set`, { update: { [id]: { [`shareWith/${cid}`]: { mayRead: true } } } })
    // The returned function withdraws the share later. In a JMAP patch, null removes the entry for
    // Cid and leaves the item itself in place.
    return () => ben.call(`${type}/set`, { update: { [id]: { [`shareWith/${cid}`]: null } } })
  }
  const stops = [await share('AddressBook'), await share('FileNode')]
  await page.clock.install()
  await page.goto(tavro.url)
  await signIn(page, 'cid@tavro.test')
  const sections = [
    {
      name: 'Contacts',
      account: page.getByLabel('Contact account'),
      own: page.getByText('This address book is empty.'),
    },
    { name: 'Files', account: page.getByLabel('File account'), own: page.getByText('This folder is empty') },
  ]
  // Ben's account is selected in both sections before anything is withdrawn, so that each section
  // has a choice it must give up.
  for (const { name, account } of sections) {
    await page.getByRole('button', { name, exact: true }).click()
    await account.selectOption('ben@tavro.test')
    // The section that isn't shown may keep its own "Choir" in the page, so only visible matches
    // count.
    await expect(page.getByText('Choir').filter({ visible: true })).toBeVisible()
  }
  for (const stop of stops) await stop()
  await page.clock.runFor(60_000)
  for (const { name, account, own } of sections) {
    await page.getByRole('button', { name, exact: true }).click()
    // With no account but Cid's own left, there is nothing to choose from and the list disappears.
    // The text for an empty section then shows that the own account is displayed, not an error or
    // leftovers of Ben's.
    await expect(account).toHaveCount(0)
    await expect(own.filter({ visible: true })).toBeVisible()
  }
})
