/*
 * Browser tests for folders, labels, tags, sharing and search, which act through the page as a
 * user would and check the outcome there or directly on the mail server. A new mail server and a
 * Tavro connected to it are started before each test and kept in shared variables until both are
 * closed after it. openPage signs Ann in and returns once her list is visible; a second tab in the
 * same context then needs no sign-in, while a new context does. The expected counts and subjects
 * follow from the seeded mail: twelve messages in the inbox and a second Letter 1 in Travel.
 */
import { type BrowserContext, expect, type Page } from '@playwright/test'
import { startMailServer } from '../mailserver/server.ts'
import { MAILBOX_RIGHTS } from '../mailserver/store/account.ts'
import { allRights } from '../mailserver/store/sharing.ts'
import { TestClient } from '../mailserver/test-client.ts'
import { type Backend, type DevelopmentBackend, startBackend } from './backend.ts'
import { accountButton, messageSource, pressEnter, seedMessages, signIn, test } from './page.ts'
import { startTavro, type Tavro, testServer } from './tavro.ts'

const ANN = 'ann@tavro.test'
const BEN = 'ben@tavro.test'

let server: Backend
let tavro: Tavro

test.beforeEach(async ({ backend }) => {
  // The spread copies the first seeded message and replaces only its mailboxes, so Letter 1 exists
  // both in the inbox and in Travel. Tests that expect 12, 1 or 13 rows depend on this.
  const messageInTravel = { ...seedMessages(1)[0]!, mailboxes: ['Travel'] }
  // Travel has a nested folder as well as a message, and Empty has neither, so one must refuse
  // deletion and the other allow it.
  const mailboxes = [{ path: 'Travel/Lisbon' }, { path: 'Empty' }]
  const messages = [...seedMessages(12), messageInTravel]
  server = await startBackend(backend, [
    { login: ANN, password: 'tavro', displayName: 'Ann', mailboxes, messages },
    { login: BEN, password: 'tavro', displayName: 'Ben' },
  ])
  tavro = await startTavro([server.entry])
})

// Tavro is closed first because it is the one connected to the mail server.
test.afterEach(async () => {
  await tavro.close()
  await server.close()
})

async function openPage(context: BrowserContext): Promise<Page> {
  const page = await context.newPage()
  await page.goto(tavro.url)
  await signIn(page, ANN)
  // The first row shows that sign-in and the first list are finished, so callers can read the page
  // without waiting again.
  await expect(page.locator('.message-row').first()).toBeVisible()
  return page
}

async function folderMenu(page: Page, folder: string, item: string): Promise<void> {
  // The exact name keeps other buttons whose names merely contain the folder's name from matching.
  const button = page.getByRole('button', { name: folder, exact: true })
  // On macOS, a right click selects the word below it.
  await button.evaluate((element) => getSelection()?.selectAllChildren(element))
  // The folder's text is already selected here on every platform, so the menu has to open in spite
  // of a selection.
  await button.click({ button: 'right' })
  await page.getByRole('menuitem', { name: item, exact: true }).click()
}

test('only empty folders can be deleted, and no folder can be moved into itself', { tag: '@dovecot' }, async ({
  context,
}) => {
  const page = await openPage(context)
  await folderMenu(page, 'Travel', 'Folder settings')
  await expect(page.getByText('Only empty folders without nested folders can be deleted.')).toBeVisible()
  await expect(page.getByRole('button', { name: 'Delete empty folder' })).toBeDisabled()
  // allTextContents reads the options at once and doesn't retry. That works because the assertions
  // above have already waited for the dialog.
  const parents = await page.getByLabel('Parent folder').locator('option').allTextContents()
  // Finding Empty shows that the list is filled. Without this, the next check would also pass on
  // an empty list.
  expect(parents).toContain('Empty')
  // Joining the options lets one pattern rule out both Travel and the folder nested in it, since
  // moving a folder below its own child would also put it inside itself.
  expect(parents.join()).not.toMatch(/Travel|Lisbon/)
  await page.getByRole('button', { name: 'Done' }).click()

  await folderMenu(page, 'Travel', 'Delete')
  // The refusal must reach screen reader users too, so the reason is checked as the accessible
  // description of the button rather than as text on the page.
  const keep = page.getByRole('button', { name: 'Keep folder' })
  await expect(keep).toHaveAccessibleDescription(/^Only empty folders/)
  await keep.click()
  // Keeping the folder leaves the settings dialog open, so it has to be closed before the next
  // right click.
  await page.getByRole('button', { name: 'Done' }).click()

  await folderMenu(page, 'Empty', 'Delete')
  // Choosing Delete in the menu only asks for confirmation, so the folder must still be on the
  // server at this point.
  expect(await server.folders(ANN)).toContain('Empty')
  await page.getByRole('button', { name: 'Delete folder' }).click()
  // This waits until the deletion has reached the page. The check on the server below runs just
  // once and would otherwise come too early.
  await expect(page.getByRole('button', { name: 'Empty', exact: true })).toBeHidden()
  expect(await server.folders(ANN)).not.toContain('Empty')
})

test('a message shows its labels except the current folder', async ({ context }) => {
  const page = await openPage(context)
  // hasText matches parts of the text, and Letter 3 occurs in just one of the twelve subjects,
  // whereas Letter 1 would also match Letter 10 to 12.
  const row = page.locator('.message-row', { hasText: 'Letter 3' })
  await row.click()
  await page.getByRole('button', { name: 'Labels' }).click()
  await page.getByLabel('Add label').selectOption('Travel')
  await page.getByRole('button', { name: 'Add label', exact: true }).click()
  await expect(row).toContainText('Travel')
  await page.getByRole('button', { name: 'Travel', exact: true }).click()
  // The seeded copy of Letter 1 and the newly labelled Letter 3 make two rows.
  await expect(page.locator('.message-row')).toHaveCount(2)
  await expect(row).not.toContainText('Travel')
  await row.click()
  // Unlike the row, the opened message names both folders, including the one that is being viewed.
  await expect(page.locator('.sent-time')).toContainText(`Inbox, Travel · ${ANN}`)
})

test('if two tabs rename a folder, one succeeds and the other shows a conflict', async ({ context }) => {
  const one = await openPage(context)
  // Both tabs belong to one context and share its cookies, so the second is signed in already.
  const other = await context.newPage()
  await other.goto(tavro.url)
  // Both dialogs are opened and filled in before either is saved, so each starts from the folder
  // while it is still called Travel.
  for (const [tab, name] of [
    [one, 'Journeys'],
    [other, 'Trips'],
  ] as const) {
    await folderMenu(tab, 'Travel', 'Rename')
    await tab.getByLabel('Folder name').fill(name)
  }
  await one.getByRole('button', { name: 'Save changes' }).click()
  // The first rename must be finished before the second is sent, or it would be open which of the
  // two wins.
  await expect(one.getByRole('dialog')).toBeHidden()
  // New mail updates the folders, but the dialog still uses those that it was opened with.
  await server.deliver(ANN, messageSource(99))
  // The event makes the tab refresh as if the user had returned to it.
  await other.evaluate(() => window.dispatchEvent(new Event('focus')))
  // The sidebar has to show the new name before saving, so that the conflict is tested in a tab
  // whose folders are already up to date.
  await expect(other.locator('.navitem', { hasText: 'Journeys' })).toBeVisible()
  await other.getByRole('button', { name: 'Save changes' }).click()
  await expect(other.getByRole('dialog').getByRole('alert')).toContainText('changed')
  // The server has the final say: the later rename must not have replaced the first.
  expect(await server.folders(ANN)).toContain('Journeys')
  expect(await server.folders(ANN)).not.toContain('Trips')
})

test('sharing a folder grants the selected rights, and repeats the same request if its response is lost', async ({
  context,
}) => {
  const page = await openPage(context)
  await folderMenu(page, 'Travel', 'Folder settings')
  await page.getByRole('button', { name: 'Manage folder sharing' }).click()
  await page.getByLabel('Find a person or group').fill('Ben')
  await page.getByRole('button', { name: 'Search', exact: true }).click()
  await page.locator('.person').click()
  await page.getByRole('button', { name: 'Read and organize' }).click()
  const save = page.getByRole('button', { name: 'Save access' })
  const confirmation = page.getByLabel('Apply these permissions')
  // The first click saves nothing yet. It moves the focus to the confirmation, which has to be
  // checked before the second click sends the request.
  await save.click()
  await expect(confirmation).toBeFocused()
  await confirmation.check()

  // The listener is added before the request is sent, so that both the first attempt and the retry
  // are recorded.
  const requestBodies: (string | null)[] = []
  page.on('request', (request) => {
    if (request.url().includes('api/mailbox-share?')) requestBodies.push(request.postData())
  })
  // The fault and Ben's direct connection need the mail server object itself, which the cast takes
  // from the development backend.
  const { mail } = server as DevelopmentBackend
  // The server makes the change but its response gets lost, so the page can't know whether the
  // folder is shared. This is the case in which a retry must be harmless.
  mail.faults.add({ at: 'Mailbox/set', effect: 'apply-then-drop' })
  await save.click()
  // A second click would be ignored as part of a slow double click on "Save access".
  await pressEnter(page.getByRole('button', { name: 'Retry same action' }))
  await expect(page.locator('.access-list')).toContainText(BEN)
  expect(requestBodies).toHaveLength(2)
  // Identical bodies show that the retry repeats the first request instead of building a new one
  // from the current state.
  expect(requestBodies[1]).toBe(requestBodies[0])

  // Ben asks the mail server directly, so the result doesn't depend on what Tavro displays.
  const ben = new TestClient(mail, BEN, 'tavro')
  const { list } = await ben.call<{ list: { name: string; myRights: Record<string, boolean> }[] }>('Mailbox/get', {
    accountId: mail.account(ANN).id,
  })
  // Only Travel is listed, so sharing it hasn't shared the nested Lisbon.
  expect(list.map(({ name }) => name)).toEqual(['Travel'])
  // Keeps the names of the granted rights: { mayReadItems: true, mayShare: false } becomes
  // ['mayReadItems'].
  const rights = Object.entries(list[0]!.myRights).flatMap(([right, may]) => (may ? [right] : []))
  expect(rights.toSorted()).toEqual(['mayAddItems', 'mayReadItems', 'mayRemoveItems', 'maySetKeywords', 'maySetSeen'])
})

test('people to whom folders are shared can create others only in these, and see them', async ({ page }) => {
  const accounts = [ANN, BEN].map((login) => ({ login, password: 'tavro', displayName: login }))
  // This test needs a folder shared by Ben from the start, so it runs its own mail server and
  // Tavro beside those of beforeEach.
  const mail = await startMailServer({ accounts, rateLimits: false })
  // Ann gets every mailbox right except that of sharing the folder further.
  const rights = { ...allRights(MAILBOX_RIGHTS), mayShare: false }
  mail.account(BEN).mailboxAt('Club').shareWith.set(mail.account(ANN).id, rights)
  const stalwart = await startTavro([testServer(`${mail.url}/jmap/session`)])
  await page.goto(stalwart.url)
  await signIn(page, ANN)
  await accountButton(page).click()
  await page.getByRole('combobox', { name: 'Account' }).selectOption(BEN)
  await page.keyboard.press('Escape')
  await folderMenu(page, 'Club', 'Folder settings')
  await page.getByLabel('Folder to manage').selectOption('Create new folder or label')
  const parent = page.getByLabel('Parent folder')
  // The exact list matters: there is no option for the top level, because Ann may create folders
  // only inside the one shared with her.
  expect(await parent.locator('option').allTextContents()).toEqual(['Choose a folder', 'Club'])
  await parent.selectOption('Club')
  await page.getByLabel('Folder name').fill('Minutes')
  await page.getByRole('button', { name: 'Create folder' }).click()
  await expect(page.locator('.navitem', { hasText: 'Minutes' })).toBeVisible()
  await expect(page.getByRole('dialog', { name: 'Folders & labels' })).toBeFocused()
  // The afterEach hook knows only the shared variables, so these two servers are closed here.
  await stalwart.close()
  await mail.close()
})

test('a synced tag appears in another browser', async ({ browser }) => {
  // Separate contexts share no cookies or local storage, so they act as two browsers, and the tag
  // can reach the second only through a server.
  const one = await openPage(await browser.newContext())
  await one.locator('.message-row').first().click({ button: 'right' })
  await one.getByRole('menuitem', { name: 'Tags' }).click()
  const dialog = one.getByRole('dialog')
  await dialog.getByRole('button', { name: 'Enable tag sync' }).click()
  await dialog.getByRole('button', { name: 'Sync these tags' }).click()
  // Sync is confirmed before the tag is created, so the tag is made while sync is on.
  await expect(dialog.getByText('Synced across devices')).toBeVisible()
  await dialog.getByLabel('Tag name').fill('Follow up')
  await dialog.getByRole('button', { name: 'Create and apply' }).click()
  await expect(dialog.getByLabel('Apply tag Follow up')).toBeChecked()

  const other = await openPage(await browser.newContext())
  // The name can appear on more than one button, and first() avoids the error that Playwright
  // raises when several elements match.
  await expect(other.getByRole('button', { name: 'Follow up', exact: true }).first()).toBeVisible()
  await other.locator('.workspace-mail-navigation').getByRole('button', { name: 'Follow up', exact: true }).click()
  await other.getByRole('button', { name: 'Show mail with this tag' }).click()
  // Only the inbox message was tagged, so its copy in Travel must not appear as a second Letter 1.
  await expect(other.locator('.row-subject')).toHaveText(['Letter 1'])
})

test('a tag keeps its name on devices without tag sync, and disappears from the sidebar when deleted', {
  tag: '@dovecot',
}, async ({ browser }) => {
  const addTag = async (page: Page, subject: string, name: string) => {
    await page.locator('.message-row', { hasText: subject }).click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Tags' }).click()
    await page.getByLabel('Tag name').fill(name)
    await page.getByRole('button', { name: 'Create and apply' }).click()
    // The checked box shows that the tag has been applied. Closing the dialog earlier could hide a
    // failure.
    await expect(page.getByLabel(`Apply tag ${name}`)).toBeChecked()
    await page.getByRole('button', { name: 'Done' }).click()
  }
  // Locators are evaluated anew at each use, so one helper serves both pages before and after a
  // change.
  const sidebarTags = (page: Page) => page.locator('.workspace-mail-navigation').getByTitle(/^Edit /)
  const one = await openPage(await browser.newContext())
  await addTag(one, 'Letter 12', 'Follow up')

  const other = await openPage(await browser.newContext())
  // No step turns on tag sync here, so the second browser has to get the name without it.
  await expect(sidebarTags(other)).toHaveText(['Follow up'])
  await other.getByRole('button', { name: 'Travel', exact: true }).click()
  await expect(other.locator('.message-row')).toHaveCount(1)
  // The only message in Travel has no tag, yet the sidebar must keep the tag when another folder
  // is opened.
  await expect(sidebarTags(other)).toHaveText(['Follow up'])
  await other.getByRole('button', { name: /^Inbox/ }).click()
  await addTag(other, 'Letter 11', 'Follow up')
  // This click also shows that the same name created on another device joined the existing tag,
  // since two matching entries would make it fail.
  await sidebarTags(other).click()
  await other.getByRole('button', { name: 'Show mail with this tag' }).click()
  await expect(other.locator('.row-subject')).toHaveText(['Letter 11', 'Letter 12'])

  await sidebarTags(one).click()
  await one.getByRole('button', { name: 'Delete tag' }).click()
  // The button that asks and the one that confirms have the same name, so the second is looked up
  // inside the confirmation group.
  await one.getByRole('group', { name: 'Confirm delete' }).getByRole('button', { name: 'Delete tag' }).click()
  await expect(sidebarTags(one)).toHaveCount(0)
  // Deleting removes the tag from the sidebar but leaves it on the messages that carry it.
  await expect(one.locator('.message-row', { hasText: 'Letter 12' }).locator('.tag-chip')).toHaveText('Follow up')
  await addTag(one, 'Letter 10', 'Follow up')
  // Using the name again brings back one entry, not a second beside the deleted one.
  await expect(sidebarTags(one)).toHaveText(['Follow up'])
})

test('a search announces the number of its results, not that of the list before', async ({ context }) => {
  const page = await openPage(context)
  // This promise holds the search response back until the test resolves it, which makes the short
  // moment between two lists long enough to check.
  const response = Promise.withResolvers<void>()
  // The pattern needs the search word in the address, so requests for other lists aren't delayed.
  await page.route(/api\/messages\?.*Letter/, async (route) => {
    await response.promise
    await route.continue()
  })
  await page.getByLabel('Search all mail').fill('Letter 12')
  const count = page.locator('.list-footer').getByRole('status')
  // While the search is pending, the status must be empty. The count of the inbox would be
  // announced as if it were the result.
  await expect(count).toHaveText('')
  response.resolve()
  await expect(count).toHaveText('1 of 1 messages')
})

test('every search option narrows the results, and a saved search finds the same messages', {
  tag: '@dovecot',
}, async ({ context }) => {
  const page = await openPage(context)
  const other = await context.newPage()
  await other.goto(tavro.url)
  await expect(other.locator('.message-row')).toHaveCount(12)
  await page.getByRole('button', { name: 'Search options' }).click()
  // The Swedish format is YYYY-MM-DD, which date fields require. It is computed in the page so
  // that the browser's time zone applies.
  const today = await page.evaluate(() => new Date().toLocaleDateString('sv'))
  const yesterday = await page.evaluate(() => new Date(Date.now() - 86_400_000).toLocaleDateString('sv'))
  await page.getByLabel('Search words').fill('Hello')
  await page.getByLabel('Search from').fill('cy@shop.example')
  await page.getByLabel('Search subject').fill('Letter')
  // The dates are reversed at first to provoke the error message, and swapped further down.
  await page.getByLabel('Search start date').fill(today)
  await page.getByLabel('Search end date').fill(yesterday)
  await page.getByLabel('Search folder').selectOption({ label: 'Travel' })
  await page.getByRole('button', { name: 'Search mail' }).click()
  await expect(page.getByRole('alert')).toHaveText('Choose an end date on or after the start date.')
  await page.getByLabel('Search start date').fill(yesterday)
  await page.getByLabel('Search end date').fill(today)

  await page.getByText('Save or manage searches').click()
  await page.getByLabel('Saved search name').fill('Letters from Cy')
  await page.getByRole('button', { name: 'Save search' }).click()
  // Saving alone has to run the search, as Search mail isn't clicked again. The folder option
  // leaves only the copy of Letter 1 in Travel.
  await expect(page.locator('.row-subject')).toHaveText(['Letter 1'])
  await expect(page.locator('.row-folder')).toHaveText('Travel')
  // The other tab must show the saved search without being reloaded.
  await expect(other.getByRole('button', { name: 'Letters from Cy' })).toBeVisible()

  // Reloading discards the form, so the options used below can come only from the saved search.
  await page.reload()
  await page.getByRole('button', { name: 'Inbox', exact: true }).click()
  await expect(page.locator('.message-row')).toHaveCount(12)
  await page.getByRole('button', { name: 'Letters from Cy' }).click()
  await expect(page.locator('.row-subject')).toHaveText(['Letter 1'])

  await page.getByLabel('Search all mail').fill('Letter')
  // The word alone matches all thirteen messages, but the options of the saved search still apply
  // to it.
  await expect(page.locator('.row-subject')).toHaveText(['Letter 1'])
  await page.getByText('Limited by the search options.').getByRole('button', { name: 'Remove them' }).click()
  // Without the options, the twelve messages in the inbox and the one in Travel are found.
  await expect(page.locator('.message-row')).toHaveCount(13)
})
