/*
 * Drives the composer in a real browser and then checks what arrived on the mail server. The
 * fixtures build on each other: a backend with two accounts, a Tavro server connected to it, and a
 * page on which Mira is signed in. Most tests open a message with `writeMessage`, act like a user,
 * and compare the page with the parsed messages from `messagesInFolder`. To hit a certain moment,
 * they hold or abort requests with routes, delay the mail server, or move the page's clock.
 * Routes, clocks and listeners must therefore be set up before the action that they are meant to
 * affect.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, type Locator, type Page, type Request } from '@playwright/test'
import PostalMime, { type Email } from 'postal-mime'
import type { MailServer } from '../mailserver/server.ts'
import { type Backend, type DevelopmentBackend, startBackend } from './backend.ts'
import {
  accountButton,
  HUMAN_PRESS,
  loseResponse,
  test as pageTest,
  pressEnter,
  signIn,
  stableBox,
  tavroResponse,
} from './page.ts'
import { startTavro } from './tavro.ts'

const MIRA = 'mira@tavro.test'
const JONAS = 'jonas@tavro.test'
const HOUR = 3_600_000
/**
 * Several tests compare this exactly with the value of the text field, so it has no line break at
 * the end. It must not speak of an attachment either, because "Send" would then stop at the
 * question that "The plan is attached." leads to.
 */
const BODY = 'Hello Jonas,\n\nthe pond is frozen. Bring the long ladder.\n\nMira'

/** Each test has two empty mailboxes, and Mira is signed in. */
const test = pageTest.extend<{ server: Backend; developmentServer: MailServer; composer: Locator }>({
  server: async ({ backend }, use) => {
    const accounts = [MIRA, JONAS].map((login) => ({ login, password: 'tavro', displayName: login.split('@')[0]! }))
    const server = await startBackend(backend, accounts)
    await use(server)
    await server.close()
  },
  /** For features that only the development mail server has. */
  developmentServer: async ({ server }, use) => {
    if (!('mail' in server)) throw new Error('This test needs the development mail server.')
    await use((server as DevelopmentBackend).mail)
  },
  composer: async ({ page, server }, use) => {
    const tavro = await startTavro([server.entry])
    await page.goto(tavro.url)
    await signIn(page, MIRA)
    // A locator is looked up anew at each use. It can be handed over before the dialog exists, and
    // it still works after a reload.
    await use(page.locator('dialog.composer'))
    // The page goes first, so that it sends no more requests to a server that is shutting down.
    await page.close()
    await tavro.close()
  },
})

async function writeMessage(page: Page, composer: Locator, fields: { subject?: string; body?: string } = {}) {
  // The defaults only replace `undefined`. An empty string is kept, which is how tests write a
  // message without a subject or start with an empty text. The function returns once the fields
  // are filled, not once the draft is saved, so tests that need a stored draft wait for "Saved to
  // Drafts".
  const { subject = 'Saturday', body = BODY } = fields
  await page.getByRole('button', { name: 'Compose new message' }).click()
  await composer.getByLabel('Recipient').fill(JONAS)
  await composer.getByLabel('Subject').fill(subject)
  await composer.getByLabel('Message body').fill(body)
}

/** The browser's clipboard doesn't accept files. */
async function pastePicture(text: Locator, name: string): Promise<void> {
  // Arguments of `evaluate` are serialized on their way to the browser, so the picture travels as
  // base64 and is turned back into bytes there.
  const picture = readFileSync(join(import.meta.dirname, '../mailserver/samples/files/pond-sketch.png'), 'base64')
  await text.evaluate(
    (body, { data, name }) => {
      const clipboardData = new DataTransfer()
      const bytes = Uint8Array.from(atob(data), (letter) => letter.charCodeAt(0))
      clipboardData.items.add(new File([bytes], name, { type: 'image/png' }))
      // A synthetic paste event inserts nothing by itself. The page's own handler has to take the
      // file from `clipboardData`, and `cancelable` lets it prevent the default as it could with a
      // real paste.
      body.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
    },
    { data: picture, name },
  )
}

/** For scheduled messages. At that time, the clocks never change. */
const noonTomorrow = () => `${Temporal.Now.plainDateISO('Europe/Berlin').add({ days: 1 })}T12:00`

/** Returns the messages that the mail server has in a folder. */
async function messagesInFolder(server: Backend, login: string, path: string): Promise<Email[]> {
  return Promise.all((await server.messagesIn(login, path)).map((source) => PostalMime.parse(source)))
}

/** Returns a function that waits until no request to this route is running. */
function trackRequests(page: Page, route: string): () => Promise<void> {
  // Counts up when a request starts and down when it finishes or fails. The function must be
  // called before the first request of interest: one that is already running would only be
  // subtracted, and the count would fall below zero.
  let pending = 0
  const count = (change: number) => (request: Request) => {
    // Compares only the path, so the query string doesn't matter.
    if (new URL(request.url()).pathname === `/api/${route}`) pending += change
  }
  page.on('request', count(1)).on('requestfinished', count(-1)).on('requestfailed', count(-1))
  return async () => {
    // This sleep runs in Node, so it takes real time even if the page's clock is fake.
    while (pending > 0) await sleep(5)
  }
}

function requests(page: Page, route: string): Request[] {
  // The array is returned while it is still being filled. Call this before the action, and read
  // the array at the end of the test.
  const captured: Request[] = []
  page.on('request', (request) => {
    if (new URL(request.url()).pathname === `/api/${route}`) captured.push(request)
  })
  return captured
}

test('saves a formatted message with an image and a large file, opens it after a reload, and delivers it unchanged', {
  tag: '@dovecot',
}, async ({ page, server, composer }) => {
  const picture = readFileSync(join(import.meta.dirname, '../mailserver/samples/files/pond-sketch.png'))
  // Ten million bytes of a repeating pattern. A lost or reordered part would normally break the
  // comparison with the received file at the end.
  const film = Buffer.alloc(10_000_000, 'pond ')
  await writeMessage(page, composer, { body: '' })
  await composer.getByRole('button', { name: 'Formatting' }).click()
  await composer.getByRole('textbox', { name: 'Message body' }).click()
  await page.keyboard.type('The pond is ')
  // Nothing is selected, so this switches bold on for what is typed next: "frozen" becomes bold,
  // "The pond is " does not.
  await page.keyboard.press('Control+B')
  await page.keyboard.type('frozen')
  await composer
    .getByLabel('Choose inline images')
    .setInputFiles({ name: 'Pond.png', mimeType: 'image/png', buffer: picture })
  await expect(composer.getByRole('img', { name: 'Pond.png' })).toBeVisible()
  await composer
    .getByLabel('Choose attachments')
    .setInputFiles({ name: 'Pond.mp4', mimeType: 'video/mp4', buffer: film })
  await expect(composer.getByRole('button', { name: 'Remove Pond.mp4' })).toBeVisible()
  // Waits for the save, because the reload discards the composer and the rest of the test works
  // with the stored draft.
  await expect(composer.getByText('Saved to Drafts')).toBeVisible()
  await page.reload()

  await page.getByRole('button', { name: 'Drafts' }).click()
  await page.locator('.message-row').filter({ hasText: 'Saturday' }).click()
  const edit = page.getByRole('button', { name: 'Edit draft' })
  // In a window this low, the attachments are below the visible part. The button for editing must
  // be completely visible nevertheless.
  await page.setViewportSize({ width: 1440, height: 500 })
  await expect(page.locator('.attachments')).not.toBeInViewport()
  await expect(edit).toBeInViewport({ ratio: 1 })
  await edit.click()
  await page.setViewportSize({ width: 1440, height: 900 })
  await expect(composer.getByRole('img', { name: 'Pond.png' })).toBeVisible()
  await composer.getByRole('button', { name: 'Send' }).click()
  await expect(page.getByText('Submitted to your mail server.')).toBeVisible()

  const [received] = await messagesInFolder(server, JONAS, 'Inbox')
  expect(received).toMatchObject({ subject: 'Saturday', from: { address: MIRA }, to: [{ address: JONAS }] })
  // Looks up both files by name, so the order in which the message lists them doesn't matter.
  const [image, file] = ['Pond.png', 'Pond.mp4'].map((name) => {
    return received!.attachments.find(({ filename }) => filename === name)!
  })
  // The header has the form `<id>`, but a `cid:` link contains the bare id, so the angle brackets
  // are cut off.
  const cid = image!.contentId!.slice(1, -1)
  // A string passed to `toMatch` only has to occur somewhere in the HTML. The expected text ends
  // after the width, so further attributes may follow.
  expect(received!.html).toMatch(
    `<p>The pond is <strong>frozen</strong></p><img src="cid:${cid}" alt="Pond.png" width="480"`,
  )
  expect(Buffer.from(image!.content as ArrayBuffer).equals(picture)).toBe(true)
  expect(Buffer.from(file!.content as ArrayBuffer).equals(film)).toBe(true)
  // Sending must leave one copy in Sent Items and remove the draft. A leftover draft would look
  // like an unsent message.
  expect(await messagesInFolder(server, MIRA, 'Sent Items')).toHaveLength(1)
  expect(await messagesInFolder(server, MIRA, 'Drafts')).toHaveLength(0)
})

test('edits that conflict with another device become a draft with the same files', {
  tag: '@dovecot',
}, async ({ page, browser, server, composer }) => {
  await writeMessage(page, composer)
  const files = ['Claim.txt', 'Bill.txt'].map((name) => ({ name, mimeType: 'text/plain', buffer: Buffer.from(name) }))
  await composer.getByLabel('Choose attachments').setInputFiles(files)
  await expect(composer.getByRole('button', { name: 'Remove Bill.txt' })).toBeVisible()
  await expect(composer.getByText('Saved to Drafts')).toBeVisible()

  // `browser.newPage` creates a separate browser context without the cookies of the first page.
  // That makes it a second device, which has to sign in itself.
  const phone = await browser.newPage()
  await phone.goto(page.url())
  await signIn(phone, MIRA)
  await phone.getByRole('button', { name: 'Drafts' }).click()
  await phone.locator('.message-row').click()
  await phone.getByRole('button', { name: 'Edit draft' }).click()
  // Changes the stored draft while the first composer still has the older version open. The next
  // edit there can no longer simply replace it.
  await phone.getByRole('button', { name: 'Remove Bill.txt' }).click()
  await expect(phone.getByText('Saved to Drafts')).toBeVisible()
  await phone.close()

  await composer.getByLabel('Subject').fill('Sunday')
  await composer.getByRole('button', { name: 'Save my edits as a new draft' }).click()
  await expect(composer.getByText('Saved to Drafts')).toBeVisible()
  const drafts = await messagesInFolder(server, MIRA, 'Drafts')
  const copy = drafts.find(({ subject }) => subject === 'Sunday')
  // The copy must contain both files although the other device removed "Bill.txt", because it is
  // made from what this composer shows. The other device's version is in Drafts as well, which is
  // why the copy is found by its subject.
  expect(copy?.attachments.map(({ filename }) => filename)).toEqual(['Claim.txt', 'Bill.txt'])
})

test('an image that is deleted from the text is neither saved nor sent, but can be restored', {
  tag: '@dovecot',
}, async ({ page, server, composer }) => {
  // Reads the attachments from the server and not from the page. The tests poll it because the
  // automatic save follows an edit with some delay.
  const savedFiles = async () => (await messagesInFolder(server, MIRA, 'Drafts')).flatMap((draft) => draft.attachments)
  const picture = readFileSync(join(import.meta.dirname, '../mailserver/samples/files/pond-sketch.png'))
  await writeMessage(page, composer, { body: 'Hello' })
  await composer.getByRole('button', { name: 'Formatting' }).click()
  // The formatting editor must be ready before the image is chosen, and this button belongs to it.
  await composer.getByRole('button', { name: 'Insert image' }).waitFor()
  await composer
    .getByLabel('Choose inline images')
    .setInputFiles({ name: 'Secret.png', mimeType: 'image/png', buffer: picture })
  await expect(composer.getByRole('img', { name: 'Secret.png' })).toBeVisible()
  await expect.poll(savedFiles).toHaveLength(1)
  // Undoing the insertion takes the image out of the text. The upload itself had succeeded and was
  // saved, so the next save has to drop the file, and redoing has to bring it back.
  await page.keyboard.press('Control+Z')
  await expect(composer.getByText('Secret.png')).toBeHidden()
  await expect.poll(savedFiles).toEqual([])
  await page.keyboard.press('Control+Shift+Z')
  await expect(composer.getByText('Secret.png')).toBeVisible()
  await expect.poll(savedFiles).toHaveLength(1)
  // This time, "Send" follows without waiting for a save. The last state on the server that the
  // test has seen still has the image, so sending must go by the current text.
  await page.keyboard.press('Control+Z')
  await composer.getByRole('button', { name: 'Send' }).click()
  await expect(page.getByText('Submitted to your mail server.')).toBeVisible()
  const [received] = await messagesInFolder(server, JONAS, 'Inbox')
  expect(received!.attachments).toEqual([])
})

test('text keeps its image when it is cut and pasted into another message', async ({ page, server, composer }) => {
  const picture = readFileSync(join(import.meta.dirname, '../mailserver/samples/files/pond-sketch.png'))
  // Opens a new message with the formatting editor and puts the cursor into its empty text. It is
  // used for both the message that the image is cut from and the one that it is pasted into.
  const write = async (subject: string) => {
    await writeMessage(page, composer, { subject, body: '' })
    await composer.getByRole('button', { name: 'Formatting' }).click()
    await composer.getByRole('textbox', { name: 'Message body' }).click()
  }
  await write('Sunday')
  await composer
    .getByLabel('Choose inline images')
    .setInputFiles({ name: 'Pond.png', mimeType: 'image/png', buffer: picture })
  await expect(composer.getByRole('img', { name: 'Pond.png' })).toBeVisible()
  await page.keyboard.press('ControlOrMeta+A')
  await page.keyboard.press('ControlOrMeta+X')
  await composer.getByRole('button', { name: 'Close composer' }).click()
  // The first message is closed before the paste, so the image can't depend on the composer that
  // it was uploaded in.
  await expect(composer).toBeHidden()
  await write('Saturday')
  await page.keyboard.press('ControlOrMeta+V')
  await expect(composer.getByRole('img', { name: 'Pond.png' })).toBeVisible()
  await composer.getByRole('button', { name: 'Send' }).click()
  await expect(page.getByText('Submitted to your mail server.')).toBeVisible()
  const [received] = await messagesInFolder(server, JONAS, 'Inbox')
  const [image] = received!.attachments
  // The link in the HTML must name the content id of the file that was delivered with this
  // message. A link left over from the first message would show a broken image.
  expect(received!.html).toContain(`src="cid:${image!.contentId!.slice(1, -1)}"`)
  expect(Buffer.from(image!.content as ArrayBuffer).equals(picture)).toBe(true)
})

test('the keyboard removes one file after the other, also if the draft is saved', async ({
  page,
  server,
  composer,
}) => {
  const savedFiles = async () => (await messagesInFolder(server, MIRA, 'Drafts')).flatMap((draft) => draft.attachments)
  await writeMessage(page, composer)
  const files = ['One', 'Two', 'Three'].map((name) => ({ name, mimeType: 'text/plain', buffer: Buffer.from(name) }))
  await composer.getByLabel('Choose attachments').setInputFiles(files)
  // Starts from a saved draft with all three files, so that the removal below leads to another
  // save while the focus is in the list.
  await expect.poll(savedFiles).toHaveLength(3)
  // Screen readers announce the end of an upload, but no other automatic save.
  await expect(composer.getByText('Saved to Drafts')).not.toHaveAttribute('aria-live')
  // Otherwise, the browser assumes a mouse.
  await page.keyboard.press('Tab')
  await pressEnter(composer.getByRole('button', { name: 'Remove Two' }))
  await expect.poll(savedFiles).toHaveLength(2)
  await expect(composer.getByText('Saved to Drafts')).toBeVisible()
  // After "Two" is gone, the focus belongs on the button of the file that took its place. It is
  // checked after the save, because redrawing the list could lose the focus, and the next key
  // press would then go nowhere.
  await expect(composer.getByRole('button', { name: 'Remove Three' })).toBeFocused()
})

test('a double click removes only one of several files with the same name', async ({ page, composer }) => {
  await writeMessage(page, composer)
  const file = { name: 'Screenshot', mimeType: 'text/plain', buffer: Buffer.from('Pond') }
  // The three files have the same name, type and content, so only their position can tell the page
  // which one was meant.
  await composer.getByLabel('Choose attachments').setInputFiles([file, file, file])
  const buttons = composer.getByRole('button', { name: 'Remove Screenshot' })
  await expect(buttons).toHaveCount(3)
  // After the first click, the next file can move up under the pointer, and the second click would
  // hit its button. Three files must become two, not one.
  await buttons.first().dblclick({ delay: 50 })
  await expect(buttons).toHaveCount(2)
})

test('scrolls to a new attachment below a long text', async ({ page, composer }) => {
  // Eighty lines push the list of attachments out of the visible part, so it can only be seen if
  // the composer scrolls to it.
  await writeMessage(page, composer, { body: 'Line\n'.repeat(80) })
  const file = { name: 'Plan.txt', mimeType: 'text/plain', buffer: Buffer.from('At nine') }
  await composer.getByLabel('Choose attachments').setInputFiles(file)
  await expect(composer.getByRole('button', { name: 'Remove Plan.txt' })).toBeInViewport()

  // It also scrolls if the focus stays in the text.
  await composer.getByRole('button', { name: 'Formatting' }).click()
  const body = composer.getByRole('textbox', { name: 'Message body' })
  await expect(body).toBeFocused()
  // Moves the cursor and the view to the top. The check below makes sure that the first file is
  // really out of sight again before the second one is added.
  await page.keyboard.press('Control+Home')
  await expect(composer.getByRole('button', { name: 'Remove Plan.txt' })).not.toBeInViewport()
  await body.evaluate((element) => {
    const clipboardData = new DataTransfer()
    // Pasting a file, unlike choosing one, leaves the focus in the text. This covers the second
    // case, in which the cursor at the top could hold the view there.
    clipboardData.items.add(new File(['Eggs'], 'List.txt', { type: 'text/plain' }))
    element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  })
  await expect(composer.getByRole('button', { name: 'Remove List.txt' })).toBeInViewport()
})

test('an upload can be repeated as soon as the connection is back', async ({ page, composer }) => {
  await writeMessage(page, composer)
  // The draft exists on the server before the connection is cut, so the failures below come from
  // being offline and not from a first save that never happened.
  await expect(composer.getByText('Saved to Drafts')).toBeVisible()
  await page.context().setOffline(true)
  const file = { name: 'Plan.txt', mimeType: 'text/plain', buffer: Buffer.from('At nine') }
  await composer.getByLabel('Choose attachments').setInputFiles(file)
  const retry = composer.getByRole('button', { name: 'Retry upload' })
  await expect(retry).toBeVisible()
  // Editing while offline makes a save fail too. The upload then has to be repeatable on its own,
  // without waiting for the next attempt to save.
  await composer.getByLabel('Message body').fill('At nine')
  await expect(composer.getByText('Tavro could not connect.')).toBeVisible()
  await page.context().setOffline(false)
  // A failed save is only repeated after 15 seconds.
  await retry.click({ timeout: 5000 })
  // The button being enabled is the sign that the upload has completed.
  await expect(composer.getByRole('button', { name: 'Remove Plan.txt' })).toBeEnabled()
})

test('a long message with a failed upload shows why it does not close', async ({ page, composer }) => {
  await writeMessage(page, composer, { body: 'Line\n'.repeat(80) })
  await page.route('**/api/draft-upload?*', (call) => call.abort())
  const file = { name: 'Plan.txt', mimeType: 'text/plain', buffer: Buffer.from('At nine') }
  await composer.getByLabel('Choose attachments').setInputFiles(file)
  const alert = composer.getByRole('alert')
  await expect(alert).toBeInViewport()
  // Scrolls back up to the subject, so that the error is out of sight when the user tries to close
  // the message. Without this step, the last check would pass even if closing didn't scroll.
  await composer.getByLabel('Subject').click()
  await expect(alert).not.toBeInViewport()
  await composer.getByRole('button', { name: 'Close composer' }).click()
  await expect(alert).toBeInViewport()
})

test('an upload that completes does not scroll to an earlier error', async ({ page, composer }) => {
  // A gate for the upload: the route below waits for this promise, so the test decides when the
  // request goes on.
  const upload = Promise.withResolvers<void>()
  await page.route('**/api/draft-upload?*', async (call) => {
    await upload.promise
    await call.continue()
  })
  await writeMessage(page, composer, { body: 'Line\n'.repeat(80) })
  const file = { name: 'Plan.txt', mimeType: 'text/plain', buffer: Buffer.from('At nine') }
  const files = composer.getByLabel('Choose attachments')
  await files.setInputFiles(file)
  // One hundred more files bring up the error while the first upload is still held back. This
  // gives an error that is older than the end of the upload.
  await files.setInputFiles(Array(100).fill(file))
  const alert = composer.getByRole('alert')
  await expect(alert).toBeInViewport()
  await composer.getByLabel('Subject').click()
  await expect(alert).not.toBeInViewport()
  // Lets the first file finish while the user is at the top. The completed upload may update the
  // page, but must not scroll to the error that the user has already seen.
  upload.resolve()
  await expect(composer.getByRole('button', { name: 'Remove Plan.txt' })).toBeEnabled()
  await expect(alert).not.toBeInViewport()
})

test('pasting an image into a long message does not scroll', async ({ page, composer }) => {
  await writeMessage(page, composer, { body: `Top\n${'Line\n'.repeat(80)}` })
  await composer.getByRole('button', { name: 'Formatting' }).click()
  const text = composer.getByRole('textbox', { name: 'Message body' })
  // The editor opens with the cursor at the end.
  await expect(text).toBeFocused()
  // Puts the cursor at the start of the text. The image therefore belongs at the top, and
  // scrolling to the list of files below would take the reader away from it.
  await composer.getByText('Top').click({ position: { x: 5, y: 5 } })
  // Returns a handle to an array that stays in the page, so positions are still added after this
  // call, and `jsonValue` copies them at the end. Looking only at the final position would miss a
  // jump there and back.
  const scrollPositions = await text.evaluateHandle((body) => {
    const positions: number[] = []
    const onScroll = ({ target }: Event) => positions.push((target as Element).scrollTop)
    // Scroll events of elements don't bubble. Listening in the capture phase lets the dialog
    // notice scrolling in any element inside it.
    body.closest('dialog')!.addEventListener('scroll', onScroll, { capture: true })
    return positions
  })
  await pastePicture(text, 'Pond.png')
  await expect(composer.getByRole('img', { name: 'Pond.png' })).toBeVisible()
  // The editor may scroll by a few lines itself.
  expect(Math.max(0, ...((await scrollPositions.jsonValue()) as number[]))).toBeLessThan(500)
})

test('a screenshot that is pasted while another one is uploading is uploaded next, and stays at its place', async ({
  page,
  composer,
}) => {
  const upload = Promise.withResolvers<void>()
  await page.route('**/api/draft-upload?*', async (call) => {
    await upload.promise
    await call.continue()
  })
  await writeMessage(page, composer, { body: '' })
  await composer.getByRole('button', { name: 'Formatting' }).click()
  const text = composer.getByRole('textbox', { name: 'Message body' })
  await text.click()
  // Both images are pasted before any upload may continue. The typing in between moves the cursor
  // on, so an image that is inserted at the cursor when its upload ends would land in the wrong
  // place.
  for (const step of ['First', 'Second']) {
    await page.keyboard.type(step)
    await page.keyboard.press('Enter')
    await pastePicture(text, `${step}.png`)
  }
  await page.keyboard.type('Done')
  // The footer shows why the message can't be sent yet.
  await expect(composer.locator('footer').getByText('Uploading…')).toBeVisible()
  // One call is enough for both uploads, because a request that waits for a resolved promise
  // continues at once.
  upload.resolve()
  await expect(composer.getByRole('img', { name: 'Second.png' })).toBeVisible()
  // The expected order is "First", its image, "Second", its image, "Done". That makes five
  // elements, with the images at index 1 and 3.
  const lines = text.locator('p, img')
  await expect(lines.nth(1)).toHaveAttribute('alt', 'First.png')
  await expect(lines.nth(3)).toHaveAttribute('alt', 'Second.png')
  await expect(lines).toHaveCount(5)
})

test('an image that splits a line does not repeat the word that is being typed on a phone', async ({
  page,
  composer,
}) => {
  const upload = Promise.withResolvers<void>()
  await page.route('**/api/draft-upload?*', async (call) => {
    await upload.promise
    await call.continue()
  })
  await writeMessage(page, composer, { body: '' })
  await composer.getByRole('button', { name: 'Formatting' }).click()
  const text = composer.getByRole('textbox', { name: 'Message body' })
  await text.click()
  await page.keyboard.type('See ')
  await pastePicture(text, 'Pond.png')
  // Playwright's keyboard can't leave a word half typed, so the test talks to Chromium directly.
  // `imeSetComposition` creates the state in which a phone's keyboard still owns the word "the"
  // and may replace it.
  const keyboard = await page.context().newCDPSession(page)
  await keyboard.send('Input.imeSetComposition', { text: 'the', selectionStart: 3, selectionEnd: 3 })
  // Starts waiting before the upload is released. Otherwise, the response could arrive before
  // anybody listens.
  const uploaded = page.waitForResponse('**/api/draft-upload?*')
  upload.resolve()
  await uploaded
  // Gives the editor time to insert the image in the middle of the composition, which is the
  // moment that could go wrong. The word is completed only afterwards.
  await sleep(500)
  await keyboard.send('Input.insertText', { text: 'these' })
  await expect(composer.getByRole('img', { name: 'Pond.png' })).toBeVisible()
  // The final "these" replaces the unfinished "the". If inserting the image had broken the
  // composition, the word could appear twice, as in "thethese". The image stands between the two
  // paragraphs.
  await expect(text.locator('p')).toHaveText(['See ', 'these'])
})

test('the context menu pastes addresses, lines and formatting like the keyboard does', async ({
  page,
  context,
  composer,
}) => {
  // Without these permissions, the page could neither fill the clipboard for the test nor read it
  // when "Paste" is chosen from its menu.
  await context.grantPermissions(['clipboard-read', 'clipboard-write'])
  await writeMessage(page, composer, { body: '' })
  const paste = async (field: Locator, text: string) => {
    await page.evaluate((copied) => navigator.clipboard.writeText(copied), text)
    await field.click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Paste' }).click()
  }
  const recipient = composer.getByLabel('Recipient')
  // `writeMessage` has already entered Jonas, who would otherwise be part of the value compared
  // below.
  await recipient.fill('')
  await paste(recipient, 'Ann <ann@far.test>\nben@far.test')
  await expect(recipient).toHaveValue('ann@far.test, ben@far.test, ')
  await composer.getByRole('button', { name: 'Formatting' }).click()
  const body = composer.getByRole('textbox', { name: 'Message body' })
  // Leaves the typed text selected, so that the following menu command has to replace it. This
  // only works if the right click doesn't clear the selection.
  const replaceText = async (text: string) => {
    await body.pressSequentially(text)
    await page.keyboard.press('ControlOrMeta+A')
  }
  const word = body.locator('p').first()
  await replaceText('List')
  await paste(word, 'Bring:\neggs\n\nThanks')
  // A single line break stays within a paragraph, and an empty line starts a new one. "Bring:" and
  // "eggs" are therefore one paragraph, and "Thanks" is the second.
  await expect(body.locator('p')).toHaveCount(2)
  await page.keyboard.press('ControlOrMeta+A')
  await page.keyboard.press('ControlOrMeta+B')
  const chooseFromMenu = async (name: string) => {
    await word.click({ button: 'right', position: { x: 5, y: 9 } })
    await page.getByRole('menuitem', { name }).click()
  }
  await chooseFromMenu('Cut')
  await expect(body).toHaveText('')
  await replaceText('List')
  await chooseFromMenu('Paste')
  // The line break between "Bring:" and "eggs" is an element without text, so the two words are
  // joined here. Both paragraphs must still be bold after they were cut and pasted.
  await expect(body.locator('strong')).toHaveText(['Bring:eggs', 'Thanks'])
})

test("the browser's own menu opens in a text, so that misspelled words can be corrected", async ({
  page,
  composer,
}) => {
  await writeMessage(page, composer, { body: 'Helo Ann' })
  const body = composer.getByLabel('Message body')
  // On macOS, a right click selects the word below it, which is still selected at the next one.
  for (const word of [
    [0, 0],
    [0, 4],
    [5, 8],
  ] as const) {
    // Not awaited yet, because the promise resolves only when the right click below opens a menu.
    // The listeners have to be in place before that click.
    const replacesMenu = body.evaluate((field: HTMLTextAreaElement, [start, end]) => {
      // Imitates the selection made by a right click on macOS. `preventDefault` keeps the browser
      // from placing the cursor itself. In "Helo Ann", 0 to 4 is "Helo", 5 to 8 is "Ann", and 0 to
      // 0 is no selection.
      const selectWord = (event: Event) => {
        event.preventDefault()
        field.setSelectionRange(start, end)
      }
      field.addEventListener('mousedown', selectWord, { once: true })
      // The event reaches the window after the handlers on the elements below it, so
      // `defaultPrevented` tells whether one of them has replaced the browser's menu.
      return new Promise((resolve) =>
        window.addEventListener('contextmenu', (event) => resolve(event.defaultPrevented), { once: true }),
      )
    }, word)
    await body.click({ button: 'right', position: { x: 10, y: 10 } })
    expect(await replacesMenu).toBe(false)
  }
  await expect(page.getByRole('menuitem')).toHaveCount(0)

  // The desktop application doesn't check spelling.
  await page.evaluate(() => Object.defineProperty(navigator, 'userAgent', { value: 'TavroDesktop/1' }))
  await body.click({ button: 'right', position: { x: 10, y: 10 } })
  await expect(page.getByRole('menuitem', { name: 'Paste' })).toBeVisible()
})

test('the keyboard leads from the subject to the text, and the cursor never hides behind the buttons', async ({
  page,
  composer,
}) => {
  await page.getByRole('button', { name: 'Compose new message' }).press('Enter')
  await expect(composer.getByLabel('Recipient')).toBeFocused()
  // Tab must lead straight to the text, because the lines are inserted wherever the focus is. Any
  // button in between would swallow them.
  await composer.getByLabel('Subject').press('Tab')
  await page.keyboard.insertText(Array.from({ length: 90 }, (_, line) => `Line ${line}\n\n`).join(''))
  // The next stop after the text is the button for formatting, and Enter activates it. The group
  // of formatting buttons appearing below confirms that.
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await expect(composer.getByRole('group', { name: 'Message formatting' })).toBeVisible()
  await page.keyboard.press('Control+End')
  await page.keyboard.press('Enter')
  // Measures the new empty line at the end and the buttons below the text. The lower edge of the
  // line must be above the upper edge of the buttons, or the cursor would be hidden.
  const [emptyLine, files] = await Promise.all([
    composer.locator('.rich-text > :last-child').boundingBox(),
    composer.getByRole('button', { name: 'Attach files' }).boundingBox(),
  ])
  expect(emptyLine!.y + emptyLine!.height).toBeLessThan(files!.y)
  // Checks the other direction: on the way up, the line with the cursor must stop below the
  // formatting buttons and not disappear behind them.
  for (let line = 0; line < 60; line++) await page.keyboard.press('ArrowUp')
  await page.keyboard.type('here')
  const [line, tools] = await Promise.all([
    composer.getByText('here').boundingBox(),
    composer.getByRole('group', { name: 'Message formatting' }).boundingBox(),
  ])
  expect(line!.y).toBeGreaterThan(tools!.y + tools!.height)
})

test('people can go on writing after they have inserted a signature', async ({ page, composer, developmentServer }) => {
  // Changes the identity directly on the mail server. The page has already loaded without a
  // signature, so the reload is needed to offer the button.
  developmentServer.account(MIRA).identities.all()[0]!.textSignature = 'Mira'
  await page.reload()
  await page.getByRole('button', { name: 'Compose new message' }).click()
  const body = composer.getByLabel('Message body')
  await body.fill('Hello!\nBelow')
  // The cursor goes from the end of "Below" to the start of that line, and then one step left to
  // the end of "Hello!". The signature is thus inserted in the middle of the text.
  await body.press('Home')
  await body.press('ArrowLeft')
  await composer.getByRole('button', { name: 'Insert signature' }).click()
  await expect(body).toHaveValue(/Mira/)
  await page.keyboard.type('PS')
  // The signature is set off by an empty line, and "PS" lands on the line after it but before
  // "Below". The cursor must therefore follow the inserted text, without another click.
  await expect(body).toHaveValue('Hello!\n\nMira\nPS\nBelow')
})

test('a long message shows that it already contains the signature', async ({ page, composer, developmentServer }) => {
  developmentServer.account(MIRA).identities.all()[0]!.textSignature = 'Mira'
  await page.reload()
  await writeMessage(page, composer, { body: 'Line\n'.repeat(80) })
  const insert = composer.getByRole('button', { name: 'Insert signature' })
  await insert.click()
  await expect(composer.getByLabel('Message body')).toHaveValue(/Mira/)
  // The second click must not insert the signature again. Its only effect is a notice, which would
  // go unnoticed in a long message if it appeared outside the visible part.
  await insert.click()
  await expect(composer.getByText('This signature is already present in the message.')).toBeInViewport()
})

test.describe('above the keyboard of a phone', () => {
  test.use({ isMobile: true, hasTouch: true, viewport: { width: 280, height: 350 } })

  test('the line that is being written is visible', async ({ page, composer, developmentServer }) => {
    // With a signature, the buttons below the text need more space.
    developmentServer.account(MIRA).identities.all()[0]!.textSignature = 'Mira'
    await page.reload()
    await writeMessage(page, composer)
    await expect(composer.getByRole('button', { name: 'Insert signature' })).toBeVisible()
    const body = composer.getByLabel('Message body')
    await body.press('Control+End')
    for (let line = 0; line < 20; line++) await page.keyboard.press('Enter')
    await page.keyboard.type('here')
    const isLastLineVisible = () =>
      body.evaluate((text) => {
        // Tests a point just inside the last line, above the padding at the bottom of the field.
        // `elementFromPoint` returns the topmost element there, or null outside the window, so the
        // result is true only if the line is visible and no button covers it.
        const { left, bottom } = text.getBoundingClientRect()
        return document.elementFromPoint(left, bottom - parseFloat(getComputedStyle(text).paddingBottom) - 5) === text
      })
    await expect.poll(isLastLineVisible).toBe(true)
  })
})

test.describe('on a small phone', () => {
  test.use({ isMobile: true, hasTouch: true, viewport: { width: 360, height: 640 } })

  test('photos can be told apart by their names', async ({ page, composer }) => {
    await writeMessage(page, composer)
    const name = 'Screenshot_20261230-153000_WhatsApp.jpg'
    const photo = { name, mimeType: 'image/jpeg', buffer: Buffer.alloc(9) }
    await composer.getByLabel('Choose attachments').setInputFiles(photo)
    const label = composer.getByRole('listitem').getByText(name)
    // Text that is wider than its box is cut off. Names like this one differ from each other only
    // in a few characters, so a shortened name could fit several photos.
    const isCut = await label.evaluate((element) => element.scrollWidth > element.clientWidth)
    expect(isCut).toBe(false)
  })

  test('the answers to the question about removing formatting are visible', async ({ page, composer }) => {
    await writeMessage(page, composer)
    await composer.getByRole('button', { name: 'Formatting', exact: true }).tap()
    const plain = composer.getByRole('button', { name: 'Plain text' })
    // Moves the button to the lower edge of the window, the least favorable place: a question that
    // opens below it would start outside the visible part.
    await plain.evaluate((button) => button.scrollIntoView({ block: 'end' }))
    await plain.tap()
    await expect(composer.getByRole('button', { name: 'Remove formatting and switch' })).toBeInViewport({ ratio: 1 })
  })
})

test('people go on writing where they were after removing the formatting', async ({ page, composer }) => {
  await writeMessage(page, composer, { body: '' })
  await composer.getByRole('button', { name: 'Formatting', exact: true }).click()
  await composer.getByLabel('Message body').click()
  // The editor turns "- " at the start of a line into a list, and the next line becomes its second
  // item. ArrowLeft then puts the cursor between "rope" and "s".
  await page.keyboard.type('Bring:\n- nails\nropes')
  await page.keyboard.press('ArrowLeft')
  await composer.getByRole('button', { name: 'Plain text' }).click()
  await expect(composer.getByRole('alert')).toContainText('Switch to plain text?')
  await composer.getByRole('button', { name: 'Remove formatting and switch' }).click()
  await page.keyboard.type(' ladder')
  // The plain text has an extra empty line and a "- " before each item, so the cursor's offset
  // differs from the one in the editor. Typing " ladder" must still hit the gap in "rope|s", which
  // gives "rope ladders".
  await expect(composer.getByLabel('Message body')).toHaveValue('Bring:\n\n- nails\n- rope ladders')
})

test('people go on writing below a list after removing the formatting', async ({ page, composer }) => {
  await writeMessage(page, composer, { body: '' })
  await composer.getByRole('button', { name: 'Formatting', exact: true }).click()
  await composer.getByLabel('Message body').click()
  await page.keyboard.type('- nails\n\n\nMira')
  // The repeated line breaks end the list and leave an empty line above "Mira". ArrowUp moves to
  // that line, which has no text that could mark the cursor's place after the switch.
  await page.keyboard.press('ArrowUp')
  await composer.getByRole('button', { name: 'Plain text' }).click()
  await composer.getByRole('button', { name: 'Remove formatting and switch' }).click()
  await page.keyboard.type('Bye')
  await expect(composer.getByLabel('Message body')).toHaveValue(/^- nails\n\nBye\n\nMira/)
})

test.describe('on an iPhone SE', () => {
  test.use({ isMobile: true, hasTouch: true, viewport: { width: 375, height: 548 } })

  test('the reason why Back does not close a message is visible', async ({ page, composer }) => {
    await writeMessage(page, composer)
    await composer.getByLabel('Message body').fill('Long\n'.repeat(20))
    // An incomplete address keeps the message from being closed. The long text makes sure that the
    // reason isn't visible merely because everything fits on the screen.
    await composer.getByLabel('Recipient').fill('nobody')
    await page.goBack()
    await expect(composer.getByRole('alert')).toBeInViewport({ ratio: 1 })
  })
})

test('a quick reply is sent with the quoted message', { tag: '@dovecot' }, async ({ page, server, composer }) => {
  // A raw message: headers that end with CRLF, an empty line, then the text. It is delivered
  // behind the page's back, so the page is reloaded to list it.
  await server.deliver(MIRA, `From: ${JONAS}\r\nTo: ${MIRA}\r\nSubject: Ladder\r\n\r\nLong or short?\r\n`)
  await page.reload()
  await page.locator('.message-row').filter({ hasText: 'Ladder' }).click()
  const field = page.getByRole('textbox', { name: `Quick reply to ${JONAS}` })
  await field.fill('The long one.')
  // `dispatchEvent` returns false if a listener has called `preventDefault`, which is how a page
  // asks the browser to confirm leaving. So false means that the reply would be lost, and true
  // that nothing is waiting.
  const mayLeave = () => page.evaluate(() => dispatchEvent(new Event('beforeunload', { cancelable: true })))
  expect(await mayLeave()).toBe(false)
  await field.press('Control+Enter')
  await expect(page.getByText('Submitted to your mail server.')).toBeVisible()
  await expect(composer).toBeHidden()
  await expect(field).toHaveValue('')
  expect(await mayLeave()).toBe(true)
  // If the reply has joined the conversation, the field is gone and the row has the focus.
  await expect(page.locator('.message-row.selected').or(field).and(page.locator(':focus'))).toBeVisible()
  const [received] = await messagesInFolder(server, JONAS, 'Inbox')
  expect(received?.subject).toBe('Re: Ladder')
  // The reply comes first, followed by the line that introduces the quotation and the original
  // text after "> ".
  expect(received?.text).toMatch(/^The long one\.\s+On .* wrote:\n> Long or short\?/)
})

test('new mail during two minutes of typing neither interrupts saving nor causes alerts', async ({
  page,
  server,
  developmentServer,
  composer,
}) => {
  // Has to come before the composer opens, so that the timers for saving already run on the clock
  // that the test moves.
  await page.clock.install()
  await writeMessage(page, composer, { body: '' })
  // Counts saves that the server rejects as conflicts. New mail changes the mailbox but not the
  // draft, so none is expected.
  let conflicts = 0
  page.on('response', (response) => {
    if (response.url().includes('/api/draft-save') && response.status() === 409) conflicts++
  })
  // The page's clock must not run ahead of the server's responses. Otherwise seconds would pass in the page before one
  // arrives.
  const allFinished = trackRequests(page, 'draft-save')
  let alerts = 0
  let text = ''
  for (let block = 0; block < 12; block++) {
    // Deliver the message during the next save, which is the critical moment.
    developmentServer.faults.add({ at: 'Email/set', effect: 'delay', milliseconds: 40 })
    let hasStarted = false
    // Sets a flag instead of only waiting, because the loop below has to keep moving the page's
    // clock until the save goes out.
    const save = page.waitForRequest('**/api/draft-save?*').then(() => {
      hasStarted = true
    })
    const words = `Line ${block} of a long letter.\n`
    text += words
    await composer.getByLabel('Message body').pressSequentially(words)
    // A save may wait for the previous one, and then needs the clock to continue.
    while (!hasStarted) await page.clock.runFor(500)
    await save
    // Twenty milliseconds of real time fall into the delay of 40 that was added for this save, so
    // the new message arrives while the save is still running.
    await sleep(20)
    await server.deliver(MIRA, `From: ${JONAS}\r\nSubject: News ${block}\r\n\r\nNews.\r\n`)
    // Eight steps of one second for each block. Waiting for the running saves after each step
    // keeps the clock and the server together, and checking for alerts at each step also finds
    // those that disappear again.
    for (let second = 1; second < 9; second++) {
      await page.clock.runFor(1000)
      await allFinished()
      alerts += await composer.getByRole('alert').count()
    }
  }
  // Screen readers must not announce this whenever somebody stops typing.
  await expect(composer.getByText('Saved to Drafts')).toHaveAttribute('aria-live', 'off')
  await expect(composer.locator('.status-line')).toHaveText(['', 'Saved to Drafts'])
  expect(conflicts).toBe(0)
  expect(alerts).toBe(0)
  const drafts = await messagesInFolder(server, MIRA, 'Drafts')
  // Comparing the whole list proves two things: repeated saves left a single draft, and it
  // contains the words of all twelve blocks. Line breaks at the end are ignored.
  expect(drafts.map((draft) => draft.text?.trimEnd())).toEqual([text.trimEnd()])
  expect(await messagesInFolder(server, MIRA, 'Inbox')).toHaveLength(12)
})

test('people can go on writing after a click that misses a button', async ({ page, composer }) => {
  await page.getByRole('button', { name: 'Compose new message' }).click()
  const text = composer.getByLabel('Message body')
  await text.click()
  const button = await stableBox(composer.getByRole('button', { name: 'Attach files' }))
  // Two pixels to the left of the button, so the click hits the space beside it. The focus must
  // stay in the text, or the words typed next would be lost or taken for commands.
  await page.mouse.click(button.x - 2, button.y + 5)
  await page.keyboard.type('the robes')
  await expect(text).toHaveValue('the robes')
})

test('people can copy the name of an attachment while they are writing', async ({ page, composer }) => {
  await page.getByRole('button', { name: 'Compose new message' }).click()
  const fileChooser = page.waitForEvent('filechooser')
  await composer.getByRole('button', { name: 'Attach files' }).click()
  await (await fileChooser).setFiles({ name: 'robes.txt', mimeType: 'text/plain', buffer: Buffer.from('Robes') })
  const name = composer.getByText('robes.txt', { exact: true })
  await expect(name).toBeVisible()
  await composer.getByLabel('Message body').click()
  // The counterpart to the previous test: the text has the focus, but a click on a file name must
  // still be able to select it. A composer that simply ignored clicks outside its controls would
  // fail here.
  await name.click({ clickCount: 3 })
  expect(await page.evaluate(() => String(getSelection()).trim())).toBe('robes.txt')
})

test('people can go on writing after they have added a missing attachment', async ({ page, composer }) => {
  await writeMessage(page, composer, { body: 'The plan is attached.' })
  await composer.getByRole('button', { name: 'Send' }).click()
  const plan = { name: 'plan.txt', mimeType: 'text/plain', buffer: Buffer.from('Plan') }
  const fileChooser = page.waitForEvent('filechooser')
  await composer.getByRole('button', { name: 'Add attachment' }).click()
  // The file comes from the question about the missing attachment, not from the usual button. The
  // message isn't sent by this, so the user is led back to the text.
  await (await fileChooser).setFiles(plan)
  await expect(composer.getByRole('button', { name: 'Remove plan.txt' })).toBeEnabled()
  await expect(composer.getByLabel('Message body')).toBeFocused()
})

test('asks about a missing subject, then a missing attachment, and keeps the draft if sending is undone in time', {
  tag: '@dovecot',
}, async ({ page, server, composer }) => {
  await page.clock.install()
  // Starts recording before the first click on "Send", so that the check for no requests at the
  // end covers the whole test.
  const sends = requests(page, 'send')
  await writeMessage(page, composer, { subject: '', body: 'The plan is attached.' })
  await composer.getByLabel('Undo send').selectOption('5 seconds')
  await composer.getByRole('button', { name: 'Send' }).click()
  await expect(composer.getByRole('group', { name: 'Missing subject' })).toBeFocused()
  await composer.getByRole('button', { name: 'Send without subject' }).click()
  await expect(composer.getByRole('group', { name: 'Missing attachment' })).toBeFocused()
  // Stop the clock. Otherwise a slow machine would send the message before it can be undone.
  await page.clock.pauseAt(Date.now() + 60_000)
  // From here on, the page's time only moves when the test says so. The countdown therefore shows
  // exactly five seconds now and loses one with each step below.
  await composer.getByRole('button', { name: 'Send without attachment' }).click()

  await expect(page.getByText('Sending in 5 s.')).toBeVisible()
  await expect(composer).toBeHidden()
  for (const secondsLeft of [4, 3, 2, 1]) {
    await page.clock.runFor(1000)
    await expect(page.getByText(`Sending in ${secondsLeft} s.`)).toBeVisible()
    // Screen readers don't announce each second.
    await expect(page.getByText(`${secondsLeft}`, { exact: true }).and(page.locator('[aria-live="off"]'))).toBeVisible()
  }
  await page.getByRole('button', { name: 'Undo send' }).click()
  await expect(composer.getByText('Sending undone. Your message is still a saved draft.')).toBeVisible()
  // Runs well past the original five seconds. A countdown that was hidden but not stopped would
  // send the message in this time.
  await page.clock.runFor(10_000)
  expect(sends).toHaveLength(0)
  expect(server.sentCount()).toBe(0)
  expect(await messagesInFolder(server, MIRA, 'Drafts')).toHaveLength(1)
})

test('the user can go on typing after undoing to send a reply', async ({ page, server, composer }) => {
  await server.deliver(MIRA, `From: ${JONAS}\r\nTo: ${MIRA}\r\nSubject: Ladder\r\n\r\nLong or short?\r\n`)
  await page.reload()
  await page.locator('.message-row').filter({ hasText: 'Ladder' }).click()
  await page.getByRole('button', { name: 'Reply', exact: true }).click()
  const body = composer.getByLabel('Message body')
  // Both rounds use the same reply, first as plain text and then with formatting. The test doesn't
  // click into the text, so the words arrive only if the focus and the cursor come back after
  // undoing.
  for (const format of ['plain', 'formatted']) {
    if (format === 'formatted') await composer.getByRole('button', { name: 'Formatting' }).click()
    await expect(body).toBeFocused()
    await page.keyboard.type('Long')
    await composer.getByLabel('Undo send').selectOption('30 seconds')
    await composer.getByRole('button', { name: 'Send' }).click()
    await page.getByRole('button', { name: 'Undo send' }).click()
    await expect(body).toBeFocused()
    await page.keyboard.type('er.')
  }
  // Each round types "Long" before sending and "er." after undoing. An interrupted cursor position
  // would separate the parts or put them in the wrong order.
  await expect(body).toContainText('Longer.Longer.')
})

test('a message that is rejected after the countdown takes no words that are typed elsewhere', async ({
  page,
  composer,
}) => {
  await writeMessage(page, composer)
  await composer.getByLabel('Recipient').fill('nobody@tavro.test')
  await composer.getByLabel('Undo send').selectOption('5 seconds')
  await composer.getByRole('button', { name: 'Send' }).click()
  // The user is already in the search field when the countdown ends. The composer then opens again
  // with the error, at a moment the user doesn't expect.
  await page.getByPlaceholder('Search all mail').click()
  await expect(composer.getByRole('alert')).toContainText('nobody@tavro.test', { timeout: 15_000 })
  // These keys must not reach the message, which is compared with its original text below, and
  // they must not dismiss the error before it was read.
  await page.keyboard.type('ladder')
  await expect(composer.getByRole('alert')).toBeVisible()
  await expect(composer.getByLabel('Message body')).toHaveValue(BODY)
})

test('editing a long message that is being sent undoes that', async ({ page, server, composer }) => {
  await writeMessage(page, composer, { body: `${BODY}\n`.repeat(20) })
  await composer.getByLabel('Undo send').selectOption('30 seconds')
  await composer.getByRole('button', { name: 'Send' }).click()
  await page.getByTitle('Drafts').click()
  // The message is still in Drafts during the countdown. Opening it there has to stop the
  // countdown, since the version being edited would otherwise be sent at the same time.
  await page.getByRole('button', { name: 'Edit draft' }).click()
  await expect(composer.getByText('Sending undone. Your message is still a saved draft.')).toBeVisible()
  expect(server.sentCount()).toBe(0)
})

test('words that are typed before the composer opens are not taken for shortcuts', async ({ page, composer }) => {
  await writeMessage(page, composer)
  await composer.getByLabel('Undo send').selectOption('30 seconds')
  await composer.getByRole('button', { name: 'Send' }).click()
  await page.getByTitle('Sent Items').click()
  const release = Promise.withResolvers<void>()
  // Holds back the request that sends the first message. A new message has to wait for it, which
  // creates a gap between the click and the moment the composer opens.
  await page.route('**/api/send?*', (route) => release.promise.then(() => route.continue()))
  await page.getByRole('button', { name: 'Compose new message' }).click()
  // The slash normally leads to the search field. In the gap, it must be treated as the start of
  // the user's text instead.
  await page.keyboard.type('/')
  await expect(page.getByPlaceholder('Search all mail')).not.toBeFocused()
  release.resolve()
  await expect(composer.getByLabel('Recipient')).toBeFocused()
})

test('the page can be used while sending can be undone, and the message is sent before the next one or a sign-out', {
  tag: '@dovecot',
}, async ({ page, server, composer }) => {
  await writeMessage(page, composer, { subject: 'First' })
  await composer.getByLabel('Undo send').selectOption('30 seconds')
  await composer.getByRole('button', { name: 'Send' }).click()
  await expect(page.getByText(/^Sending in \d+ s\./)).toBeVisible()
  await page.getByTitle('Sent Items').click()
  expect(server.sentCount()).toBe(0)

  await writeMessage(page, composer, { subject: 'Second' })
  // Opening a second message ends the countdown of the first one early. The count on the server
  // shows that it was really sent, long before its 30 seconds were over.
  expect(server.sentCount()).toBe(1)
  await composer.getByRole('button', { name: 'Send' }).click()
  await expect(page.getByText(/^Sending in \d+ s\./)).toBeVisible()
  await accountButton(page).click()
  // Signing out has the same effect on the second message. It would otherwise stay unsent, as no
  // page would be left to finish the countdown.
  await page.getByRole('button', { name: 'Sign out', exact: true }).click()
  await expect(page.getByLabel('Password')).toBeVisible()
  expect((await messagesInFolder(server, JONAS, 'Inbox')).map(({ subject }) => subject).sort()).toEqual([
    'First',
    'Second',
  ])
})

test('a message to an unknown address stays a draft, the error names the address, and it is sent after a correction', {
  tag: '@dovecot',
}, async ({ page, server, composer }) => {
  await writeMessage(page, composer)
  await composer.getByLabel('Recipient').fill('nobody@tavro.test')
  await composer.getByLabel('Undo send').selectOption('Off')
  // Observes the body of the dialog from before the click and reports whether its first change of
  // attributes made it inert. The state is too short to look for afterwards, so the result is only
  // awaited once the error is shown.
  const isInertWhileSending = composer.locator('.dialog-body').evaluate(
    (body) =>
      new Promise((resolve) => {
        new MutationObserver(() => resolve(body.matches('[inert]'))).observe(body, { attributes: true })
      }),
  )
  await composer.getByRole('button', { name: 'Send' }).click()
  await expect(composer.getByRole('alert')).toContainText('nobody@tavro.test')
  expect(await isInertWhileSending).toBe(true)
  // Everything has already been saved.
  await expect(composer.getByRole('button', { name: 'Save draft' })).toBeEnabled()
  await expect(composer.getByRole('button', { name: 'Close without saving changes' })).toBeHidden()
  // One draft and no sent message: the rejected attempt must neither lose the text nor leave a
  // copy that looks as if it had been sent.
  expect([
    (await messagesInFolder(server, MIRA, 'Drafts')).length,
    (await messagesInFolder(server, MIRA, 'Sent Items')).length,
  ]).toEqual([1, 0])

  await composer.getByLabel('Recipient').fill(JONAS)
  await composer.getByRole('button', { name: 'Send' }).click()
  await expect(composer).toBeHidden()
  expect(await messagesInFolder(server, JONAS, 'Inbox')).toHaveLength(1)
  expect(await messagesInFolder(server, MIRA, 'Drafts')).toHaveLength(0)
})

test('reports lost responses correctly, and recovers without a second copy', { tag: '@dovecot' }, async ({
  page,
  server,
  composer,
}) => {
  await loseResponse(page, 'draft-save')
  // The response to the first save is lost, so the page can't know whether the draft was stored.
  // The retry must end with one draft, not two.
  await writeMessage(page, composer)
  const alert = composer.getByRole('alert')
  await expect(alert).toContainText('Tavro could not connect.')
  await expect(composer.getByLabel('Message body')).toHaveValue(BODY)
  await composer.getByRole('button', { name: 'Retry save' }).click()
  await expect(composer.getByText('Saved to Drafts', { exact: true })).toBeVisible()
  expect(await messagesInFolder(server, MIRA, 'Drafts')).toHaveLength(1)

  await loseResponse(page, 'send')
  await composer.getByRole('button', { name: 'Send' }).click()
  await expect(alert).toContainText('Sending could not be confirmed.')
  // As long as the result is unknown, the text is locked. An edited message could otherwise be
  // sent in addition to the one that may already be on its way.
  await expect(composer.getByLabel('Message body')).not.toBeEditable()
  // Asks for the result instead of sending again. The count of one at the end proves that no
  // second copy was sent.
  await composer.getByRole('button', { name: 'Check send status' }).click()
  await expect(page.getByText('Submitted to your mail server.')).toBeVisible()
  await expect(composer).toBeHidden()
  expect(server.sentCount()).toBe(1)
})

test.describe('in Berlin', () => {
  test.use({ timezoneId: 'Europe/Berlin' })

  test('a scheduled message that is canceled, changed and sent immediately arrives once', async ({
    page,
    server,
    developmentServer,
    composer,
  }) => {
    await writeMessage(page, composer)
    await composer.getByLabel('Delivery', { exact: true }).selectOption('Send later')
    // Used for both an invalid and a valid time, since the composer stays open when it rejects
    // one.
    const schedule = async (time: string) => {
      await composer.getByLabel('Send at').fill(time)
      await composer.getByRole('button', { name: 'Schedule send' }).click()
    }
    await composer.getByLabel('Send at').focus()
    // The digits fill the date and the time but not the part for AM or PM. The browser gives an
    // incomplete field no value, so the message has to explain what is missing.
    await page.keyboard.type('030320310815')
    await composer.getByRole('button', { name: 'Schedule send' }).click()
    await expect(composer.getByRole('alert')).toContainText('such as AM or PM')
    // The clocks are set back that night.
    await schedule('2027-10-31T02:30')
    await expect(composer.getByRole('alert')).toContainText('That time is missing or occurs twice')
    await schedule(noonTomorrow())
    await expect(page.getByText(/^Scheduled for .* Manage it under Scheduled\.$/)).toBeVisible()

    const [waiting] = await messagesInFolder(server, MIRA, 'Sent Items')
    // The copy in Sent Items bears the planned time of delivery. Noon tomorrow is at least about
    // eleven hours away, so this limit holds at any hour of the day.
    expect(Date.parse(waiting?.date ?? '') - Date.now()).toBeGreaterThan(1.9 * HOUR)

    await page.getByRole('button', { name: 'Scheduled' }).click()
    const expired = await tavroResponse(page, 401, { code: 'SESSION_EXPIRED', message: 'Sign in again.' })
    // Only the first attempt to cancel is answered with an expired session. After signing in
    // again, the user has to find the message still scheduled, and the second attempt reaches the
    // server.
    await page.route('**/api/scheduled-cancel?*', (call) => call.fulfill(expired), { times: 1 })
    await page.getByRole('button', { name: 'Cancel delivery' }).click()
    await signIn(page, MIRA)
    await page.getByRole('button', { name: 'Cancel delivery' }).click()
    // A second click would be ignored as part of a slow double click on "Cancel delivery".
    await pressEnter(page.getByRole('button', { name: 'Edit / reschedule' }))
    await composer.getByLabel('Message body').fill('Now, please.')
    await composer.getByRole('button', { name: 'Send' }).click()
    await expect(page.getByText('Submitted to your mail server.')).toBeVisible()
    // Noon tomorrow is less than 48 hours away. If the canceled delivery still existed, it would
    // be carried out now and the old text would arrive as well.
    developmentServer.clock.advance(48 * HOUR)
    const received = await messagesInFolder(server, JONAS, 'Inbox')
    expect(received.map(({ text }) => text?.trim())).toEqual(['Now, please.'])
    // The message must not keep the date of the canceled schedule. It was sent immediately, so its
    // date is close to the present.
    expect(Date.parse(received[0]?.date ?? '')).toBeLessThan(Date.now() + HOUR)
    expect(await messagesInFolder(server, MIRA, 'Drafts')).toHaveLength(0)
  })
})

test('text is kept when the session expires', { tag: '@dovecot' }, async ({ page, server, composer }) => {
  const expired = await tavroResponse(page, 401, { code: 'SESSION_EXPIRED', message: 'Sign in again.' })
  // The first save fails as if the session had expired, and later ones reach the server. At that
  // point, the text exists only in the browser.
  await page.route('**/api/draft-save?*', (call) => call.fulfill(expired), { times: 1 })
  await writeMessage(page, composer)
  await signIn(page, MIRA)
  await expect(composer.getByRole('heading', { name: 'Recovered draft' })).toBeVisible()
  await expect(composer.getByLabel('Message body')).toHaveValue(BODY)
  // Typed without clicking into the text, so the recovered draft must have the focus, with the
  // cursor at the end.
  await page.keyboard.type(' Go on.')
  await expect(composer.getByLabel('Message body')).toHaveValue(`${BODY} Go on.`)
  await expect(composer.getByText('Saved to Drafts')).toBeVisible()
  expect(await messagesInFolder(server, MIRA, 'Drafts')).toHaveLength(1)
})

test('text that could not be saved is kept when an idle device signs out', async ({ page, composer }) => {
  await page.clock.install()
  await accountButton(page).click()
  await page.getByLabel('Sign out when idle').selectOption('After 15 minutes')
  await page.keyboard.press('Escape')
  await writeMessage(page, composer)
  // An incomplete address keeps the draft from being saved, so the server has no copy to restore
  // it from when the device signs out.
  await composer.getByLabel('Recipient').fill('jonas@')
  // Fifteen minutes and one second, just past the limit chosen above.
  await page.clock.runFor('15:01')
  await signIn(page, MIRA)
  await expect(composer.getByLabel('Message body')).toHaveValue(BODY)
})

/** Returns the number of messages in Mira's Drafts and Trash. */
async function countDrafts(server: Backend): Promise<number[]> {
  const folders = await Promise.all(['Drafts', 'Deleted Items'].map((path) => messagesInFolder(server, MIRA, path)))
  // Drafts come first: [1, 0] is a message that can be edited, and [0, 1] one that was deleted.
  return folders.map(({ length }) => length)
}

test('the next draft has the focus after one was sent or deleted', async ({ page, composer, developmentServer }) => {
  // The last one written is the newest, so the list shows "One", "Two", "Three" from the top.
  for (const subject of ['Three', 'Two', 'One']) {
    await writeMessage(page, composer, { subject })
    await page.keyboard.press('Escape')
    await expect(composer).toBeHidden()
    // Drafts of the same second have no order.
    developmentServer.clock.advance(1000)
  }
  await page.getByRole('button', { name: /^Drafts/ }).click()
  const rows = page.locator('.message-row')
  await rows.filter({ hasText: 'One' }).press('Enter', HUMAN_PRESS)
  // Sending "One" must move the focus to "Two", and deleting "Two" must move it to "Three". The
  // second round starts from the row that the first one left focused and opened, without choosing
  // a message again.
  for (const [button, next] of [
    ['Send', 'Two'],
    ['Move draft to Trash', 'Three'],
  ] as const) {
    await pressEnter(page.getByRole('button', { name: 'Edit draft' }))
    await pressEnter(composer.getByRole('button', { name: button, exact: true }))
    await expect(rows.first()).toContainText(next)
    await expect(rows.first()).toBeFocused()
  }
})

test('a draft has the focus after it was changed', async ({ page, composer, developmentServer }) => {
  for (const subject of ['Two', 'One']) {
    await writeMessage(page, composer, { subject })
    await page.keyboard.press('Escape')
    await expect(composer).toBeHidden()
    // Drafts of the same second have no order.
    developmentServer.clock.advance(1000)
  }
  await page.getByRole('button', { name: /^Drafts/ }).click()
  // The filter finds the row both as "Two" and as "Two!", so the same locator works before and
  // after the change.
  const row = page.locator('.message-row').filter({ hasText: 'Two' })
  await row.press('Enter', HUMAN_PRESS)
  await pressEnter(page.getByRole('button', { name: 'Edit draft' }))
  // Nobody changes a draft faster than this.
  await composer.getByLabel('Subject').press('End', { delay: 1000 })
  await page.keyboard.type('!')
  await page.keyboard.press('Escape')
  await expect(row).toContainText('Two!')
  await expect(row).toBeFocused()
})

test('a deleted draft can be restored', { tag: '@dovecot' }, async ({ page, server, composer }) => {
  const counts = () => countDrafts(server)
  await writeMessage(page, composer)
  await composer.getByRole('button', { name: 'Move draft to Trash' }).click()
  await expect(composer).toBeHidden()
  expect(await counts()).toEqual([0, 1])
  // The first way back: undoing right after deleting in the composer. The part below deletes the
  // draft from the list and restores it from the folder instead.
  await page.getByRole('button', { name: 'Undo' }).click()
  await expect.poll(counts).toEqual([1, 0])

  const row = page.locator('.message-row').filter({ hasText: 'Saturday' })
  await page.getByRole('button', { name: 'Drafts' }).click()
  await row.click()
  await page.getByRole('toolbar', { name: 'Message' }).getByRole('button', { name: 'Move to Trash' }).click()
  await expect.poll(counts).toEqual([0, 1])
  await page.getByRole('button', { name: 'Deleted Items' }).click()
  await row.click()
  // A draft in Trash has to be moved back before it can be edited.
  await expect(page.getByRole('button', { name: 'Edit draft' })).toBeHidden()
  await page.getByRole('button', { name: 'Move back to Drafts' }).click()
  await expect.poll(counts).toEqual([1, 0])
})

test('a draft can be deleted while it is being saved', async ({ page, composer, developmentServer }) => {
  await writeMessage(page, composer)
  developmentServer.faults.add({ at: 'Email/set', effect: 'delay', milliseconds: 3000 })
  await composer.getByLabel('Message body').press('x')
  await expect(composer.getByText('Saving to Drafts…')).toBeVisible()
  // The time limit is shorter than the delay of three seconds for the save. The click only
  // succeeds if the button can be used while the save is still running.
  await composer.getByRole('button', { name: 'Move draft to Trash' }).click({ timeout: 2000 })
  await expect(composer).toBeHidden()
})

test('a scheduled message cannot be moved to Trash before it is canceled', async ({ page, server, composer }) => {
  await writeMessage(page, composer)
  await composer.getByLabel('Delivery', { exact: true }).selectOption('Send later')
  await composer.getByLabel('Send at').fill(noonTomorrow())
  await composer.getByRole('button', { name: 'Schedule send' }).click()
  await expect(composer).toBeHidden()
  await page.getByRole('button', { name: 'Sent Items' }).click()
  await page.locator('.message-row').filter({ hasText: 'Saturday' }).click()
  // For a message that is still waiting, this must not delete anything. It leads to the question
  // whether to cancel the delivery, because a deleted message could otherwise still be sent.
  await page.getByRole('toolbar', { name: 'Message' }).getByRole('button', { name: 'Move to Trash' }).click()
  await expect(page.getByRole('button', { name: 'Cancel delivery' })).toBeVisible()
  await page.getByRole('button', { name: 'Cancel delivery' }).click()
  await expect(page.getByText('Delivery canceled. The message is back in Drafts.')).toBeVisible()
  // Canceling returns the message to Drafts. Zero in Trash shows that the earlier click didn't
  // move it there afterwards.
  expect(await countDrafts(server)).toEqual([1, 0])
})

test('a message that only has Bcc recipients has a "To" header, which spam filters expect', {
  tag: ['@cyrus', '@dovecot'],
}, async ({ page, server, composer }) => {
  await writeMessage(page, composer)
  await composer.getByLabel('Recipient').fill('')
  await composer.getByLabel('Bcc').fill(JONAS)
  await composer.getByRole('button', { name: 'Send' }).click()
  await expect(page.getByText('Submitted to your mail server.')).toBeVisible()
  const [sent] = await messagesInFolder(server, MIRA, 'Sent Items')
  // The header is an address group without members, which the parser returns as a name with an
  // empty list. It tells recipients nothing about who else received the message.
  expect(sent!.to).toEqual([{ name: 'undisclosed-recipients', group: [] }])
  await page.getByRole('button', { name: 'Sent Items' }).click()
  await expect(page.locator('.message-row')).toContainText(`Bcc: ${JONAS}`)
})

test('a message that only has Bcc recipients shows them to its sender', async ({ page, composer }) => {
  await writeMessage(page, composer)
  await composer.getByLabel('Recipient').fill('')
  await composer.getByLabel('Bcc').fill(JONAS)
  await composer.getByLabel('Delivery', { exact: true }).selectOption('Send later')
  await composer.getByLabel('Send at').fill(noonTomorrow())
  await composer.getByRole('button', { name: 'Schedule send' }).click()
  await page.getByRole('button', { name: 'Scheduled' }).click()
  // Checks the first of three places in which the sender can see the address: the list of
  // scheduled messages, the row in Sent Items and the details of the message.
  await expect(page.getByRole('dialog').getByRole('listitem')).toContainText(JONAS)
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Sent Items' }).click()
  const row = page.locator('.message-row')
  await expect(row).toContainText(`Bcc: ${JONAS}`)
  await row.click()
  await page.getByRole('button', { name: 'Sender details' }).click()
  // The label and the address are separate elements without a space in between, so their texts are
  // joined here.
  await expect(page.getByLabel('Message addresses')).toContainText(`Bcc${JONAS}`)
})

test('loads a missing part of the page automatically once the server is available', async ({ page, composer }) => {
  // The composer is loaded as a separate script when it is needed. The reload makes sure that the
  // page doesn't have it already.
  await page.route('**/assets/LiveComposer*', (route) => route.abort())
  await page.reload()
  await page.getByRole('button', { name: 'Compose new message' }).click()
  await expect(page.getByText('This part of Tavro could not be loaded.')).toBeVisible()
  // Nothing else helps in Firefox.
  await expect(page.getByRole('button', { name: 'Reload' })).toBeVisible()
  // Makes the script available again. The test doesn't click anything after this, so the page has
  // to try again by itself.
  await page.unrouteAll()
  await expect(composer).toBeVisible()
})

test('the text stays visible if the formatting editor cannot be loaded', async ({ page, composer }) => {
  await page.route('**/assets/RichTextEditor*', (route) => route.abort())
  await page.reload()
  await writeMessage(page, composer)
  await composer.getByRole('button', { name: 'Formatting' }).click()
  await expect(composer).toContainText('could not be loaded')
  const body = composer.getByRole('textbox', { name: 'Message body' })
  // The text was written before the switch to formatting failed. The plain field must still show
  // it, and the button below makes it editable again.
  await expect(body).toHaveValue(BODY)
  await composer.getByRole('button', { name: 'Write without formatting' }).click()
  await body.fill('Hello')
  await expect(body).toHaveValue('Hello')
})
