/*
 * Drives a browser through signing in to several mailboxes, switching between them, losing a
 * session and signing out. Most tests sign in as Mira, often add Jonas, and then disturb
 * something: they answer or hold back requests, delete cookies, move the clock or make the mail
 * server fail. The account button names the current mailbox, so most tests end by checking it.
 * Routes and waits are set up before the action that triggers the request, because a request that
 * is already under way would be missed.
 */
import { type BrowserContext, expect, type Page } from '@playwright/test'
import { registerClient } from './oauth.ts'
import { accountButton, signIn, tavroResponse, test } from './page.ts'
import { startTavro, type Tavro, testServer } from './tavro.ts'

/**
 * Finds the entry in the list of mailboxes, which has to be visible: either the account menu is
 * open, or the page shows the list itself because no mailbox could open.
 */
const mailbox = (page: Page, name: string) => page.getByLabel('Signed-in mailboxes').getByRole('button', { name })
const SIGNED_OUT = 'Signed out of every mailbox on this device.'
const NOT_SIGNED_OUT = 'Sign-out could not reach the server. Try again.'

/**
 * Needs an open mailbox to start from, and leaves the added one as the current one. Tests that go
 * on with the first mailbox have to switch back.
 */
async function addMailbox(page: Page, username: string): Promise<void> {
  await accountButton(page).click()
  await page.getByRole('button', { name: 'Add mailbox' }).click()
  await signIn(page, username)
}

test('two mailboxes stay signed in after switching, a reload and an outdated address', {
  tag: ['@cyrus', '@dovecot'],
}, async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await addMailbox(page, 'jonas@tavro.test')
  await expect(accountButton(page)).toContainText('jonas@tavro.test')

  await accountButton(page).click()
  await mailbox(page, 'mira@tavro.test').click()
  await expect(accountButton(page)).toContainText('mira@tavro.test')
  // This message belongs to Mira, so it shows that the mail has changed along with the name on the
  // button.
  await expect(page.getByText('Your sign-in code is 482 913').first()).toBeVisible()
  await page.reload()
  await expect(accountButton(page)).toContainText('mira@tavro.test')

  // An address with a connectionId that belongs to neither mailbox. The page must say so and still
  // offer both, instead of asking for a new sign-in.
  await page.goto(`${tavro.url}?connectionId=${'x'.repeat(22)}`)
  await expect(page.getByRole('alert')).toContainText('The requested mailbox could not open.')
  await mailbox(page, 'jonas@tavro.test').click()
  await expect(accountButton(page)).toContainText('jonas@tavro.test')
  // Choosing a mailbox also has to remove the outdated id from the address, or the next reload
  // would fail again.
  expect(page.url()).toBe(tavro.url)

  await accountButton(page).click()
  await page.getByRole('button', { name: 'Sign out' }).click()
  // No click on the account button is needed here, since the list is offered right after Jonas has
  // signed out.
  await mailbox(page, 'mira@tavro.test').click()
  await expect(accountButton(page)).toContainText('mira@tavro.test')
})

test('each tab keeps its mailbox after a reload', async ({ page, context, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await addMailbox(page, 'jonas@tavro.test')
  // Tabs of one context share their cookies, so this one is signed in without a form.
  const otherTab = await context.newPage()
  await otherTab.goto(tavro.url)
  await accountButton(otherTab).click()
  await mailbox(otherTab, 'mira@tavro.test').click()
  await expect(accountButton(otherTab)).toContainText('mira@tavro.test')
  await otherTab.getByRole('button', { name: 'All inboxes' }).click()
  await expect(otherTab.getByRole('heading', { name: 'All inboxes' })).toBeVisible()
  // The other tab was the last to switch, to Mira and then to all inboxes. This tab must
  // nevertheless come back with Jonas and his inbox, so the choice cannot come from something that
  // the tabs share.
  await page.reload()
  await expect(accountButton(page)).toContainText('jonas@tavro.test')
  // Without `exact`, the name would also match the heading "All inboxes".
  await expect(page.getByRole('heading', { name: 'Inbox', exact: true })).toBeVisible()
})

test('a list that was requested before signing out does not bring the mailbox back', async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const signedOut = Promise.withResolvers<void>()
  // Gets the real response while Mira is still signed in, but delivers it only after the sign-out.
  // That makes the list outdated at the moment when the page receives it.
  await page.route('**/api/connections*', async (route) => {
    const response = await route.fetch()
    await signedOut.promise
    await route.fulfill({ response })
  })
  // Registered before the click, so that the response cannot be missed.
  const list = page.waitForResponse('**/api/connections*')
  await accountButton(page).click()
  await page.getByRole('button', { name: 'Sign out' }).click()
  await expect(page.getByLabel('Email or username')).toBeVisible()
  signedOut.resolve()
  await (await list).finished()
  // Gives the page time to process the late list. Without the pause, the next check would pass at
  // once, before a returning mailbox could show up.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 100)))
  await expect(mailbox(page, 'mira@tavro.test')).toBeHidden()
})

test('a mailbox whose session has expired can be opened from all inboxes', { tag: '@dovecot' }, async ({
  page,
  tavro,
}) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await addMailbox(page, 'jonas@tavro.test')
  // The `$` excludes requests with a query. The test waits for this response so that the cookie is
  // deleted after the request, not during it.
  const refresh = page.waitForRequest(/\/api\/connections$/)
  await page.getByRole('button', { name: 'All inboxes' }).click()
  await (await refresh).response()
  // Only the added mailbox has a cookie with its connection.
  await page.context().clearCookies({ name: /tavro_dev_/ })
  // Nothing on the page is clicked after the cookie is gone, so the page has to notice the loss by
  // itself. This takes longer than the usual timeout allows.
  await expect(page.getByText('Some mailboxes need attention')).toBeVisible({ timeout: 30_000 })
  await accountButton(page).click()
  await page.getByRole('button', { name: 'Switch to jonas@tavro.test' }).click()
  await signIn(page, 'jonas@tavro.test')
  await expect(page.locator('.message-row').first()).toBeVisible()
})

test('after switching to another mailbox, the keyboard continues at its section', async ({ page, tavro }) => {
  // A locator is looked up anew at each use, so it can be defined before the page is open and
  // still works after switching.
  const calendar = page.getByRole('button', { name: 'Calendar', exact: true })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  // Mira's mailbox is left in the calendar. After the detour to Jonas, the focus has to be on this
  // section's button, so that keyboard users do not start again at the top.
  await calendar.click()
  await addMailbox(page, 'jonas@tavro.test')
  await accountButton(page).click()
  await page.getByRole('button', { name: 'Switch to mira@tavro.test' }).click()
  await expect(calendar).toBeFocused()
})

test('"All inboxes" opens them, even if another folder and section were left open there', async ({ page, tavro }) => {
  const allInboxes = page.getByRole('button', { name: 'All inboxes' })
  // Goes to Jonas and back to all inboxes. It is used twice: the first time the folder and section
  // left there must be dropped, the second time the open message must be kept.
  const leaveAndReturn = async () => {
    await accountButton(page).click()
    await page.getByRole('button', { name: 'Switch to jonas@tavro.test' }).click()
    await allInboxes.click()
  }
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await addMailbox(page, 'jonas@tavro.test')
  await allInboxes.click()
  // Limits the search to the navigation, because buttons of a message can have the same names as
  // folders.
  const folders = page.getByRole('complementary', { name: 'Mailbox navigation' })
  // Until they are listed, the button "Archive" of the open message is the first one.
  await folders
    .getByRole('button', { name: /^Archive/ })
    .first()
    .click()
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await leaveAndReturn()
  await expect(page.getByRole('heading', { name: 'All inboxes' })).toBeVisible()

  // The third row, so that it cannot be confused with a message that is current merely because it
  // is the first.
  const message = page.locator('.message-row').nth(2)
  await message.click()
  await leaveAndReturn()
  await expect(message).toHaveAttribute('aria-current', 'true')
})

test('a page from before an update can still open all inboxes', async ({ page, tavro }) => {
  // Registered before the page opens, since the file may be loaded early.
  const preloaded = page.waitForResponse(/unified-source/)
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await addMailbox(page, 'jonas@tavro.test')
  // The script has to be there before the next line blocks all scripts, otherwise the test would
  // cut off the loading that it relies on.
  await preloaded
  // Acts like a server whose files were replaced by an update: scripts that the page has not
  // loaded yet are gone. "All inboxes" must open with what was loaded before.
  await page.route('**/assets/*.js', (route) => route.fulfill({ status: 404 }))
  await page.getByRole('button', { name: 'All inboxes' }).click()
  await expect(page.getByRole('heading', { name: 'All inboxes' })).toBeVisible()
})

test('in all inboxes, people can sign in again to the other mailbox that they are writing in', async ({
  page,
  tavro,
}) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await addMailbox(page, 'jonas@tavro.test')
  await page.getByRole('button', { name: 'All inboxes' }).click()
  // The message is in Mira's mailbox while Jonas is the current one, so the reply is written in
  // the other mailbox.
  await page.locator('.message-row', { hasText: 'Your sign-in code is 482 913' }).click()
  await page.getByRole('button', { name: 'Reply', exact: true }).first().click()
  const composer = page.getByRole('dialog', { name: 'Reply' })
  await expect(composer).toBeVisible()
  const expired = await tavroResponse(page, 401, { code: 'SESSION_EXPIRED', message: 'Sign in again.' })
  // Only the first save is refused. Later ones reach the server, where the session has in fact
  // never ended.
  await page.route('**/api/draft-save?*', (call) => call.fulfill(expired), { times: 1 })
  await page.keyboard.type('Thank you, it works.')
  await expect(page.getByText('Sign in again to save your changes in mira@tavro.test.')).toBeVisible()
  // People keep typing when the form appears. These words must not end up in the password field,
  // which the next line checks.
  await page.keyboard.type(' By the way')
  await expect(page.getByRole('textbox', { name: 'Password' })).toHaveValue('')
  await signIn(page, 'mira@tavro.test')
  await expect(composer).toContainText('Thank you, it works.')
  await expect(composer.getByText('Saved to Drafts')).toBeVisible()
  // Signing in again to Mira repairs her session only. Jonas has to remain the current mailbox.
  await expect(accountButton(page)).toContainText('jonas@tavro.test')

  // The form must also be above the composer that was hidden until sending failed.
  await composer.getByLabel('Undo send').selectOption('5 seconds')
  // The same for sending: the first attempt is refused. Afterwards the composer has to offer a
  // check of the status instead of simply sending again.
  await page.route('**/api/send?*', (call) => call.fulfill(expired), { times: 1 })
  await composer.getByRole('button', { name: 'Send', exact: true }).click()
  await expect(page.getByText('Sign in again to save your changes in mira@tavro.test.')).toBeVisible()
  await signIn(page, 'mira@tavro.test')
  await expect(composer.getByRole('button', { name: 'Check send status' })).toBeVisible()
})

test('an unsaved form is hidden when the session expires, and returns only for the same mailbox', async ({
  page,
  tavro,
}) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const expired = await tavroResponse(page, 401, { code: 'SESSION_EXPIRED', message: 'Sign in again.' })
  const name = page.getByLabel('Display name')
  // Saves with a refused request, and checks that the sign-in form replaces everything: the
  // username is filled in, the contact form is hidden, and further typing does not reach the
  // password field. It is used twice, once for returning to the same mailbox and once for a
  // different one.
  const saveUnderEndedSignIn = async () => {
    await page.route('**/api/contact-action?*', (call) => call.fulfill(expired), { times: 1 })
    await page.getByRole('button', { name: 'Save contact' }).click()
    await expect(page.getByLabel('Email or username')).toHaveValue('mira@tavro.test')
    await expect(page.getByRole('button', { name: 'New Contact' })).toBeHidden()
    await expect(name).toBeHidden()
    await page.keyboard.type('and more')
    await expect(page.getByRole('textbox', { name: 'Password' })).toHaveValue('')
  }
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.getByRole('button', { name: 'New Contact' }).click()
  await name.fill('Bo Boatman')
  await saveUnderEndedSignIn()
  await page.getByRole('button', { name: 'Reconnect' }).click()
  // Types without clicking a field, so this works only if the button has moved the focus to the
  // password.
  await page.keyboard.type('tavro')
  await page.keyboard.press('Enter')
  await expect(name).toHaveValue('Bo Boatman')

  await saveUnderEndedSignIn()
  // Now someone else signs in on the same page, and must not get to see what Mira had typed.
  await signIn(page, 'jonas@tavro.test')
  await expect(accountButton(page)).toContainText('jonas@tavro.test')
  // Stricter than toBeHidden(): the form has to be gone from the document, not just invisible.
  await expect(name).not.toBeAttached()
})

test.describe('on a shared computer', () => {
  test.use({ hasSessionDirectory: true })

  test('people who do not want to stay signed in say so only once', async ({ page, context, tavro }) => {
    await page.goto(tavro.url)
    const staySignedIn = page.getByLabel('Keep me signed in for 30 days')
    await staySignedIn.uncheck()
    await signIn(page, 'mira@tavro.test')
    // Not staying signed in must still survive a reload. Only the loss of the cookies, further
    // down, ends the session.
    await page.reload()
    await expect(accountButton(page)).toBeVisible()
    await context.clearCookies()
    // The page notices it when it looks for new mail.
    await expect(page.getByLabel('Email or username')).toHaveValue('mira@tavro.test', { timeout: 30_000 })
    // The choice has to outlast the session, otherwise the next person at this computer would have
    // to uncheck it again.
    await expect(staySignedIn).not.toBeChecked()
  })
})

test('the keyboard alone can sign in, with a visible focus', async ({ page, tavro }) => {
  await page.goto(tavro.url)
  // This test never clicks, so the focus has to start in the first field. Each Tab then has to
  // lead to the next element: the password, then the button.
  await expect(page.getByLabel('Email or username')).toBeFocused()
  await page.keyboard.type('mira@tavro.test')
  await page.keyboard.press('Tab')
  await page.keyboard.type('tavro')
  await page.keyboard.press('Tab')
  const button = page.getByRole('button', { name: 'Connect mailbox' })
  await expect(button).toBeFocused()
  // Being focused is not enough. The browser must also draw an outline, and a computed style of
  // "none" would mean that nobody can see where the focus is.
  expect(await button.evaluate((element) => getComputedStyle(element).outlineStyle)).not.toBe('none')
  await page.keyboard.press('Enter')
  await expect(accountButton(page)).toContainText('mira@tavro.test')
})

/** Opens two idle tabs, shortly before the device signs out. */
async function idleTabs(context: BrowserContext, tavro: Tavro): Promise<[Page, Page]> {
  // Installed before the tabs open, so that their timers use the controlled clock from the start.
  await context.clock.install()
  const [one, other] = [await context.newPage(), await context.newPage()]
  await one.goto(tavro.url)
  await signIn(one, 'mira@tavro.test')
  await accountButton(one).click()
  await one.getByLabel('Sign out when idle').selectOption('After 15 minutes')
  // Opens after the limit was chosen in the first tab, and has to follow the same setting.
  await other.goto(tavro.url)
  await expect(accountButton(other)).toBeVisible()
  // Moves to 14 minutes and 5 seconds. That leaves about 55 seconds of the 15 minutes, when the
  // warning is already due but the sign-out is not.
  await context.clock.fastForward('14:05')
  return [one, other]
}

test('an idle device warns and signs out in every tab', { tag: ['@cyrus', '@dovecot'] }, async ({ context, tavro }) => {
  const [one, other] = await idleTabs(context, tavro)
  for (const tab of [one, other]) await expect(tab.getByRole('alertdialog', { name: 'Still there?' })).toBeVisible()
  // Activity in one tab has to count for the whole device, so the warning must disappear in both.
  await other.keyboard.press('Escape')
  for (const tab of [one, other]) await expect(tab.getByRole('alertdialog')).toBeHidden()

  // Running the clock step by step would time out the sign-out request before the server can respond.
  await context.clock.fastForward('15:01')
  for (const tab of [one, other]) await expect(tab.getByRole('heading', { name: 'Connect your mailbox' })).toBeVisible()
  // In this test, each tab has its own clock, so one of them signs out the other.
  const message = /You were signed out after 15 minutes without activity/
  // Counts the message in each tab. A maximum of 1 accepts [1, 0] as well as [1, 1], but neither a
  // message shown twice in one tab nor none at all.
  const messageCounts = () => Promise.all([one, other].map((tab) => tab.getByText(message).count()))
  await expect.poll(async () => Math.max(...(await messageCounts()))).toBe(1)
})

test('hides the mail if the sign-out could not reach the server, reports that, and retries', async ({
  context,
  tavro,
}) => {
  const [page, other] = await idleTabs(context, tavro)
  // With a second tab open, that one could take part in the sign-out. The test is about a single
  // page that has to cope alone.
  await other.close()
  // Set on the context rather than the page. It stays in force during the reload, until unroute()
  // below removes it.
  await context.route('**/api/logout*', (route) => route.abort())
  await page.getByRole('button', { name: 'Sign out now' }).click()
  await expect(page.getByRole('alert')).toContainText(NOT_SIGNED_OUT)
  // The failed sign-out has to be remembered beyond the reload. Otherwise the mailbox would simply
  // open again, although the user wanted to leave.
  await page.reload()
  await expect(page.getByRole('alert')).toContainText(NOT_SIGNED_OUT)
  await expect(accountButton(page)).toBeHidden()

  await context.unroute('**/api/logout*')
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect(page.getByText(SIGNED_OUT)).toBeVisible()
  // Requests of the context send its cookies, so the 401 shows that the session has ended for this
  // browser and not just that the page hides the mail.
  expect((await context.request.get(`${tavro.url}api/connections`)).status()).toBe(401)
})

test('opens the new session of a mailbox once a pending sign-out is completed', async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  // Describes a sign-out that was never completed, for the same connectionId but an earlier
  // version of the connection. Completing it must not end the session that Mira has just started.
  const missedSignOut = JSON.stringify([{ connectionId: 'default', connectionVersion: 'before' }])
  await page.evaluate((pending) => localStorage.setItem('tavro:pending-sign-outs', pending), missedSignOut)
  // Keeps the pending sign-out from being completed during the reload, so that the page has to
  // report it first.
  await page.route('**/api/connections*', (route) => route.abort())
  await page.reload()
  await expect(page.getByRole('alert')).toContainText(NOT_SIGNED_OUT)
  await page.unrouteAll()
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect(accountButton(page)).toContainText('mira@tavro.test')
})

test('a mailbox that could not open offline opens when the network is back', async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  // Only the API is cut off. The page and its scripts still load, so the app can start and show
  // what went wrong.
  await page.route('**/api/**', (route) => route.abort())
  await page.reload()
  await expect(page.getByText('Your mailbox could not open.')).toBeVisible()
  const retry = page.getByRole('button', { name: 'Retry connection settings' })
  await expect(retry).toBeVisible()
  // Must come before the click, or the retry would be cut off as well.
  await page.unrouteAll()
  await retry.click()
  await expect(accountButton(page)).toContainText('mira@tavro.test')
  await expect(page.getByRole('dialog')).toBeHidden()
})

test('a window that opens while the mail server limits requests shows mail as soon as possible', async ({
  context,
  page,
  mail,
  tavro,
}) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  // Closed so that only the new window talks to the server during the outage.
  await page.close()
  // The fault has no limit of its own and lasts until `faults.clear()`. Both the session and the
  // API are affected, so the new window gets nothing from the mail server at first.
  const busy = { effect: 'status', status: 429, times: Number.POSITIVE_INFINITY } as const
  mail.faults.add({ at: 'session', ...busy }, { at: 'api', ...busy })
  const other = await context.newPage()
  await other.goto(tavro.url)
  await expect(accountButton(other)).toContainText('mira@tavro.test')
  await expect(other.getByText('The mail server is busy.').first()).toBeVisible()
  mail.faults.clear()
  // There is no reload or click after the server has recovered, so the page must try again by
  // itself, within 15 seconds.
  await expect(other.getByText('Your sign-in code is 482 913').first()).toBeVisible({ timeout: 15_000 })
})

test('a mailbox that fails to open does not replace one that the user signed in to in the meantime', async ({
  page,
  tavro,
}) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const release = Promise.withResolvers<void>()
  let requests = 0
  await page.route('**/api/session*', async (route) => {
    // The first two requests fail at once, which makes the page report the failure. From the third
    // on, the answer waits for `release`, so that it arrives after Jonas has signed in.
    if (++requests > 2) await release.promise
    await route.fulfill({ status: 502, json: { code: 'UPSTREAM_UNAVAILABLE', message: 'No answer.' } })
  })
  await page.reload()
  await expect(page.getByText('Your mailbox could not open.')).toBeVisible()
  await signIn(page, 'jonas@tavro.test')
  // Registered before the release. It picks out the late failure, whose address ends in
  // `session?refresh=1`.
  const response = page.waitForResponse(/session\?refresh=1$/)
  release.resolve()
  await (await response).finished()
  // Gives the late failure time to have an effect. Otherwise the checks below could pass before a
  // dialog appears.
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 100)))
  await expect(page.getByRole('dialog')).toBeHidden()
  await expect(accountButton(page)).toContainText('jonas@tavro.test')
})

test('after signing in on the mail server’s page, the mailbox opens and stays the startup mailbox', async ({
  context,
  page,
  mail,
}) => {
  // Starts its own Tavro, since sign-in on the mail server's page needs a client registered with
  // this mail server. The test therefore closes it at the end.
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`, { oauth: await registerClient(mail) })])
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await addMailbox(page, 'jonas@tavro.test')
  await accountButton(page).click()
  const startup = page.getByLabel('Open Tavro with')
  await startup.selectOption({ label: 'jonas@tavro.test' })
  // Ends both sessions in the browser while the startup choice is kept. The reload then tries to
  // open Jonas and fails.
  await context.clearCookies()
  await page.reload()
  await expect(page.getByRole('alert')).toContainText('Your mailbox could not open.')

  await page.getByRole('button', { name: 'Sign in with your browser' }).click()
  // These fields are on the page of the mail server, which opens in the same tab here.
  await page.locator('[name=login]').fill('jonas@tavro.test')
  await page.locator('[name=password]').fill('tavro')
  await page.keyboard.press('Enter')
  await expect(accountButton(page)).toContainText('jonas@tavro.test')
  await accountButton(page).click()
  // The new sign-in has the connectionId "default". The startup choice has to point to this
  // connection, not to the one that was lost with the cookies.
  await expect(startup).toHaveValue(/"connectionId":"default"/)
  // Mira is no longer listed, because her session was lost too and only Jonas has signed in again.
  await expect(startup.locator('option')).toHaveText(['Last used mailbox', 'jonas@tavro.test'])
  await tavro.close()
})

test('signing in on the mail server’s page keeps unsaved changes', async ({ context, page, mail }) => {
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`, { oauth: await registerClient(mail) })])
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await page.getByRole('button', { name: 'New Contact' }).click()
  await page.getByLabel('Display name').fill('Bo Boatman')
  const expired = await tavroResponse(page, 401, { code: 'SESSION_EXPIRED', message: 'Sign in again.' })
  await page.route('**/api/contact-action?*', (call) => call.fulfill(expired), { times: 1 })
  await page.getByRole('button', { name: 'Save contact' }).click()

  // With unsaved changes, the sign-in opens in a new tab, and the page with the form stays as it
  // is. The wait for the tab starts before the click, so that it cannot be missed.
  const signInOnServer = async (login: string) => {
    const opened = context.waitForEvent('page')
    await page.getByRole('button', { name: 'Sign in with your browser' }).click()
    const tab = await opened
    await tab.locator('[name=login]').fill(login)
    await tab.locator('[name=password]').fill('tavro')
    await tab.keyboard.press('Enter')
    return tab
  }
  // Signing in as someone else does not bring back the form. The new tab simply opens the mailbox
  // of Jonas.
  await expect(accountButton(await signInOnServer('jonas@tavro.test'))).toContainText('jonas@tavro.test')
  const tab = await signInOnServer('mira@tavro.test')
  // For the same mailbox, the new tab has done its work after the sign-in and closes itself. The
  // first page then continues with the form.
  await expect.poll(() => tab.isClosed()).toBe(true)
  // In a test, each tab always has the focus.
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(page.getByLabel('Display name')).toHaveValue('Bo Boatman')
  await tavro.close()
})
