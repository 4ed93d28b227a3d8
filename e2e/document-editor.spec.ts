/*
 * Tests the document editor's dialog in a browser, with a small page in place of a real editor. A
 * route answers requests to the editor's origin with that page and keeps a WopiClient with the
 * access token of each. A test can thus act as the editor's page, which exchanges messages with
 * Tavro, and as its server, which locks and writes the file. Typed text lives in the page's text
 * field, so finding it unchanged shows that the frame was not reloaded. Two clocks are moved
 * separately: the fixture's for the server, and page.clock for the browser.
 */
import { expect, type Frame, type Page } from '@playwright/test'
import type { PublicSession } from '../shared/accounts/session.ts'
import { pushScope } from '../web/app/notifications/preferences.ts'
import { officeSettings, WopiClient, withOfficeDiscovery } from './office.ts'
import { test as base, pressEnter, signIn } from './page.ts'
import { startTavro, type Tavro } from './tavro.ts'

const MINUTE = 60_000
/** After this time, users have to sign in again. */
const SIGN_IN_LIFETIME = 30 * 24 * 60 * MINUTE

/**
 * Tavro with a document editor. The editor's page has another origin. It contains a text field, and records the
 * messages that it receives.
 */
const test = base.extend<{ clock: { elapsed: number }; editors: WopiClient[] }>({
  // Milliseconds that a test adds to the server's time. The object is changed in place and read at
  // each call of now, so a running server follows at once.
  clock: async ({ page: _ }, use) => use({ elapsed: 0 }),
  tavro: async ({ sampleServer, clock, directory }, use) => {
    const now = () => Date.now() + clock.elapsed
    const settings = { office: officeSettings }
    const tavro = await startTavro([sampleServer.entry], {
      sessionDirectory: directory,
      settings,
      fetcher: withOfficeDiscovery(),
      now,
    })
    await use(tavro)
    await tavro.close()
  },
  // Has to be named by each test that opens a document, even if unused, because Playwright sets up
  // a fixture only on request and the route would otherwise be absent.
  editors: async ({ page, tavro }, use) => {
    const opened: WopiClient[] = []
    await page.context().route('https://office.test/**', async (route) => {
      const request = route.request()
      const accessToken = new URLSearchParams(request.postData() ?? '').get('access_token')!
      opened.push(WopiClient.of(tavro.url, { url: request.url(), accessToken }))
      await route.fulfill({ contentType: 'text/html', body: EDITOR_PAGE })
    })
    await use(opened)
  },
})

const EDITOR_PAGE = `<!doctype html><textarea aria-label="Document" style="width: 90%; height: 80vh"></textarea><script>
  document.querySelector('textarea').focus()
  window.received = []
  onmessage = ({ data, origin }) => received.push({ ...JSON.parse(data), origin })
</script>`

/**
 * Exact, because "Close document" would otherwise also match "Close document editor".
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
const editor = (page: Page) => page.getByRole('dialog', { name: 'Document editor: Letter.odt' })
const text = (page: Page) => editor(page).frameLocator('iframe').getByLabel('Document')

/**
 * Uses the keyboard for the last two steps, which also checks that the focus moves to "Edit
 * document". Waiting for the text field ensures that the frame has loaded its address before it is
 * looked up.
 */
async function open(page: Page): Promise<Frame> {
  await button(page, 'Files').click()
  await page.locator('.file-row', { hasText: 'Letter.odt' }).click()
  await pressEnter(button(page, 'Open in document editor'))
  await expect(button(page, 'Edit document')).toBeFocused()
  await page.keyboard.press('Space')
  await expect(text(page)).toBeVisible()
  return page.frame({ url: /^https:\/\/office\.test/ })!
}

// Replaces a letter left from before, so that each test finds a single row with that name. The
// entry takes its other fields from an existing file.
test.beforeEach(({ mail }) => {
  const { files } = mail.account('mira@tavro.test')
  const existing = files.find('Letter.odt')
  if (existing) files.remove(existing)
  files.add({
    ...files.find('Books to read.txt')!,
    name: 'Letter.odt',
    type: 'application/vnd.oasis.opendocument.text',
  })
})

/** Sends a message from the editor's page to Tavro. */
const postToTavro = (frame: Frame, MessageId: string, Values: object = {}) =>
  frame.evaluate((message) => parent.postMessage(message, '*'), JSON.stringify({ MessageId, Values }))

async function receivedMessages(frame: Frame, id: string) {
  const all = await frame.evaluate(() => (window as unknown as { received: { MessageId: string }[] }).received)
  return all.filter(({ MessageId }) => MessageId === id)
}

/**
 * Dispatches the message on the page's service worker container, so no real notification is
 * needed. The scope is computed from the current session by the app's own function, so the page
 * has to be signed in.
 */
async function clickNotice(page: Page, tavro: Tavro, messageId: string): Promise<void> {
  const session: PublicSession = await (await page.request.get(`${tavro.url}api/session`)).json()
  const scope = await pushScope(session.serverId, session.username)
  const data = { type: 'tavro-open-mail', scope, accountId: session.primaryAccountId, id: messageId }
  await page.evaluate((notice) => {
    navigator.serviceWorker.dispatchEvent(new MessageEvent('message', { data: notice }))
  }, data)
}

test('a document keeps its text when the file list changes, a notification is clicked and the session expires', async ({
  page,
  tavro,
  mail,
  clock,
  editors,
}) => {
  const { files } = mail.account('mira@tavro.test')
  const addedRow = page.locator('.file-row', { hasText: 'Added.txt' })
  const focusWindow = () => page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const message = page.locator('.message-row').nth(2)
  const messageId = await message.getAttribute('data-scroll-id')
  // The session starts at 0 and ends after 43,200 minutes. At 43,190 the document is opened with
  // ten minutes left, and the later step to 43,200 ends the session while it is open.
  clock.elapsed = SIGN_IN_LIFETIME - 10 * MINUTE
  await open(page)
  const [document] = editors
  expect((await document!.lock('LOCK', 'L')).status).toBe(200)
  // Typing goes to the document, without a click.
  await page.keyboard.type('Dear Jonas')

  const added = files.add({ ...files.find('Books to read.txt')!, name: 'Added.txt' })
  await focusWindow()
  await expect(addedRow).toBeAttached()
  files.remove(added)
  await focusWindow()
  await expect(addedRow).not.toBeAttached()
  // The notice must wait while the document is open. The typing that follows has no click before
  // it, so it would go astray if the notice took the focus.
  await clickNotice(page, tavro, messageId!)
  await page.keyboard.type(', see you')
  await expect(text(page)).toHaveValue('Dear Jonas, see you')

  clock.elapsed = SIGN_IN_LIFETIME
  await focusWindow()
  await signIn(page, 'mira@tavro.test')
  await expect(text(page)).toHaveValue('Dear Jonas, see you')
  await text(page).press('End')
  await page.keyboard.type(' soon')
  await expect(text(page)).toHaveValue('Dear Jonas, see you soon')
  // Uses the client from before the session expired, and the lock "L" it took then. WOPI refuses a
  // write whose lock differs from the current one.
  expect((await document!.put(await text(page).inputValue(), 'L')).status).toBe(200)
  expect(files.contentOf(files.find('Letter.odt')!)?.toString()).toBe('Dear Jonas, see you soon')

  // The notification is opened only after the document was closed.
  await editor(page).getByRole('button', { name: 'Close document editor' }).click()
  await button(page, 'Close document').click()
  await expect(message).toBeVisible()
})

test('warns before an idle sign-out while the user types in a document, who can then continue', async ({
  page,
  tavro,
  editors,
}) => {
  await page.clock.install()
  await page.goto(tavro.url)
  await page.evaluate(() => localStorage.setItem('tavro:idle-signout-minutes', '15'))
  await signIn(page, 'mira@tavro.test')
  await open(page)
  expect(editors).toHaveLength(1)
  await page.keyboard.type('Dear Jonas,')
  const warning = page.getByRole('alertdialog', { name: 'Still there?' })
  for (const word of [' one', ' two']) {
    // Each round ends 55 seconds before the limit of 15 minutes. Together they make 28:10, so the
    // user would be signed out in the second if the first had not started the time anew.
    await page.clock.runFor('14:05')
    await expect(warning).toBeVisible()
    await page.keyboard.press('Enter')
    await expect(warning).toBeHidden()
    await text(page).press('End')
    await page.keyboard.type(word)
  }
  await expect(text(page)).toHaveValue('Dear Jonas, one two')
})

test('an editor that does not respond, sends invalid messages or wants to close does not lose any text', async ({
  page,
  tavro,
  editors,
}) => {
  await page.clock.install()
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const frame = await open(page)
  expect(editors).toHaveLength(1)
  await text(page).fill('Dear Jonas')
  await expect(editor(page).getByText('Waiting for the editor')).toBeVisible()
  expect(await frame.evaluate(() => document.fullscreenEnabled)).toBe(true)
  await page.clock.runFor(30_000)
  await expect(editor(page).getByText('The editor has not reported ready.')).toBeVisible()
  // Broken JSON, JSON of the wrong shape and values that are not strings all come from the
  // editor's origin, so they can't be told from real messages by origin. The valid ones sent next
  // still have to work.
  await frame.evaluate(() => {
    for (const nonsense of ['{', '[]', 'null', '{"MessageId":"Close"}', 7, {}, null]) parent.postMessage(nonsense, '*')
  })
  await postToTavro(frame, 'App_LoadingStatus', { Status: 'Frame_Ready' })
  await expect.poll(() => receivedMessages(frame, 'Host_PostmessageReady')).toHaveLength(2)
  await postToTavro(frame, 'App_LoadingStatus', { Status: 'Document_Loaded' })
  await expect(editor(page).getByText('Document loaded.')).toBeVisible()

  await postToTavro(frame, 'UI_Close')
  await button(page, 'Keep editing').click()
  await expect(editor(page).getByRole('group')).toBeHidden()
  // Listens before the reload, which isn't awaited because the dialog holds it up. Dismissing the
  // dialog cancels the reload, and the catch takes the error that this may cause.
  const leaveWarning = page.waitForEvent('dialog')
  page.reload().catch(() => {})
  await (await leaveWarning).dismiss()

  await postToTavro(frame, 'UI_SaveAs')
  const name = page.getByRole('dialog', { name: 'Save a copy' }).getByLabel('File name')
  await expect(name).toHaveValue('Letter copy.odt')
  await name.press('Escape')
  await expect(name).toBeHidden()
  await postToTavro(frame, 'UI_SaveAs')
  await name.fill('a/b')
  await expect(button(page, 'Save copy')).toBeDisabled()
  await name.fill(' Second.odt ')
  await name.press('Enter')
  // The array has to match in length too, so the dialog left with Escape must have sent nothing.
  // The spaces around the name are gone.
  await expect
    .poll(() => receivedMessages(frame, 'Action_SaveAs'))
    .toMatchObject([{ origin: new URL(tavro.url).origin, Values: { Filename: 'Second.odt', Notify: true } }])
  await page.clock.runFor(45_000)
  await expect(editor(page).getByText('The copy has not been confirmed.')).toBeVisible()
  await postToTavro(frame, 'UI_SaveAs')
  await postToTavro(frame, 'Action_Save_Resp', { success: true, fileName: 'Second.odt' })
  await expect(editor(page).getByText('The editor reports that the copy was saved.')).toBeVisible()
  await expect(editor(page).getByText('Second.odt')).toBeVisible()
  await expect(name).toBeHidden()
  await expect(text(page)).toHaveValue('Dear Jonas')
})

test('a read-only document closes without confirmation, and an unsupported format is reported', async ({
  page,
  tavro,
  editors,
}) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  // Fails the first request alone, so the retry button appears and then succeeds.
  await page.route('**/api/office-options?*', (route) => route.abort(), { times: 1 })
  await button(page, 'Files').click()
  await page.locator('.file-row', { hasText: 'Letter.odt' }).click()
  await button(page, 'Open in document editor').click()
  await button(page, 'Retry availability').click()
  await button(page, 'View document').click()
  await expect(text(page)).toBeVisible()
  expect(await editors[0]!.info()).toMatchObject({ UserCanWrite: false })
  const frame = page.frame({ url: /^https:\/\/office\.test/ })!
  await postToTavro(frame, 'UI_SaveAs')
  await postToTavro(frame, 'UI_Close')
  // Covers both messages: neither a name for a copy nor a confirmation is asked for, and the
  // editor is gone.
  await expect(page.getByRole('dialog')).toHaveCount(0)

  await page.locator('.file-row', { hasText: 'Books to read.txt' }).click()
  await button(page, 'Open in document editor').click()
  await expect(page.getByText('This file format is not supported by your configured editor.')).toBeVisible()
})

test('the editor can open a new tab, for example with a PDF to print', async ({ page, tavro, editors }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const frame = await open(page)
  expect(editors).toHaveLength(1)
  // Set on the context, as a route on the page wouldn't reach the new tab. Playwright tries the
  // latest matching route first, so this one comes before that of the editor's page.
  await page
    .context()
    .route('**/letter.pdf', (route) => route.fulfill({ contentType: 'application/pdf', body: '%PDF-1.1' }))
  const tab = page.waitForEvent('popup')
  await frame.evaluate(() => void window.open('https://office.test/letter.pdf'))
  // Browsers block it if the frame's sandbox also applies to new tabs.
  await expect(await tab).toHaveURL('https://office.test/letter.pdf')
})

test('warns if an open document can no longer be saved', async ({ page, tavro, editors: _ }) => {
  await page.clock.install()
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await open(page)
  await expect(editor(page).getByRole('alert')).toBeHidden()
  // Moves just the browser's time. The server's clock stays, so the warning comes from the page's
  // own reckoning.
  await page.clock.fastForward('07:46:00')
  await expect(editor(page).getByRole('alert')).toContainText('Changes can be saved here until')
  // Real answers pass through with another start value, from which the page concludes that there
  // was a restart.
  await page.route('**/api/**', async (route) => {
    const response = await route.fetch().catch(() => null)
    if (!response) return
    await route.fulfill({ response, headers: { ...response.headers(), 'x-tavro-start': 'later' } }).catch(() => {})
  })
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(editor(page).getByRole('alert')).toContainText('Tavro was restarted')
  await page.unrouteAll({ behavior: 'ignoreErrors' })
})
