/*
 * Checks the reading pane in a browser, from the layout on small screens to messages that are
 * hostile or can't be rendered. Most tests first deliver a raw message to the sample server, then
 * sign in as Mira and open it from the list. The message is shown in an iframe, so the tests look
 * at its text through a frame locator and at the toolbar and buttons through the page itself.
 * Scripts that change the page's behaviour, and listeners for its events, have to be in place
 * before the page loads or the event happens.
 */
import { expect, type Page } from '@playwright/test'
import { HOSTILE_MESSAGE } from '../web/safe-html/test-hostile-message.ts'
import { pressEnter, signIn, test } from './page.ts'

const LINE = 'A quiet week by the lake, with long walks, good bread and no telephone at all. '
const column = `<td width="280" style="padding:0 30px"><h2>News from the lake</h2><p>${LINE.repeat(3)}</p></td>`
/**
 * Two columns side by side in a table with a fixed width of 640 pixels, which can't fit a phone's
 * screen unless it is scaled down.
 */
const NEWSLETTER = `<table width="640" role="presentation"><tr>${column.repeat(2)}</tr></table>`

function htmlMessage(subject: string, html: string): string {
  const headers = ['From: Stranger <stranger@example.net>', 'To: mira@tavro.test', `Subject: ${subject}`]
  // The empty strings produce the blank line between headers and body, and the line break at the
  // end. Line breaks inside `html` become CRLF too, so it must use plain `\n`.
  return [...headers, 'MIME-Version: 1.0', 'Content-Type: text/html; charset=utf-8', '', html, '']
    .join('\n')
    .replaceAll('\n', '\r\n')
}

async function open(page: Page, subject: string) {
  await page.getByText(subject).first().click()
  // Waits for the heading so that the returned locator is about this message and not about the one
  // that was open before.
  await expect(page.getByRole('heading', { name: subject })).toBeVisible()
  return page.frameLocator('iframe[title="Email content"]').locator('body')
}

test('on a small phone that lies on its side, people reach the buttons below the list and below a message', async ({
  page,
  tavro,
  sampleServer,
}) => {
  // Twenty repetitions make the message higher than the window, so the buttons below it start out
  // of view.
  await sampleServer.deliver('mira@tavro.test', htmlMessage('Long way', `<p>${LINE.repeat(20)}</p>`))
  await page.setViewportSize({ width: 640, height: 280 })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await page.getByRole('checkbox', { name: 'Select message from' }).first().check()
  // A ratio of 1 requires the whole button to be visible, not just an edge of it.
  await expect(page.getByRole('button', { name: 'Move selected to Trash' })).toBeInViewport({ ratio: 1 })
  await page.getByRole('button', { name: 'Clear selection' }).click()
  await open(page, 'Long way')
  const reply = page.getByRole('button', { name: 'Reply', exact: true })
  // The message may still grow after the first turn of the wheel, so the scrolling is repeated
  // until the button is in view. The short inner timeout leaves time for several attempts within
  // the 15 seconds.
  await expect(async () => {
    await page.mouse.move(320, 150)
    await page.mouse.wheel(0, 2000)
    await expect(reply).toBeInViewport({ ratio: 1, timeout: 700 })
  }).toPass({ timeout: 15_000 })
})

test('a malicious message can access neither the page nor the network', { tag: ['@cyrus', '@dovecot'] }, async ({
  page,
  tavro,
  sampleServer,
}) => {
  await sampleServer.deliver('mira@tavro.test', htmlMessage('You have won', HOSTILE_MESSAGE))
  const foreign: string[] = []
  // The listener is added before the page loads, so it sees requests from the start. The pattern
  // skips schemes such as `data:` and `blob:`, which don't reach the network.
  page.on('request', (request) => {
    if (/^https?:/.test(request.url()) && !request.url().startsWith(tavro.url)) foreign.push(request.url())
  })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const body = await open(page, 'You have won')
  await body.getByText('Press me').click()
  await expect(body).toContainText('The text.')
  // The address and this variable would show that the message had reached the page around its
  // frame.
  expect(await page.evaluate(() => 'hacked' in window)).toBe(false)
  expect(page.url().startsWith(tavro.url)).toBe(true)
  expect(foreign).toEqual([])

  await page.getByRole('button', { name: 'Show images' }).click()
  // Hosts under `.invalid` never resolve, but the browser reports a request before it fails. The
  // list is sorted because the order in which pictures are requested isn't fixed.
  await expect.poll(() => foreign.sort()).toEqual(['https://a.invalid/photo.png', 'https://a.invalid/pixel.gif'])
})

test('a wide newsletter fits a narrow pane, or scrolls at its actual size', {
  tag: ['@cyrus', '@dovecot'],
}, async ({ page, tavro, sampleServer }) => {
  await sampleServer.deliver('mira@tavro.test', htmlMessage('The lake letter', NEWSLETTER))
  await page.setViewportSize({ width: 440, height: 844 })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const body = await open(page, 'The lake letter')
  const pane = page.locator('.reader-scroll')
  // The number of pixels by which the content is wider than the pane. It is 0 if nothing has to be
  // scrolled sideways.
  const overflow = () => pane.evaluate((element) => element.scrollWidth - element.clientWidth)
  // An empty frame would not overflow either, so the text has to be there before the first
  // measurement.
  await expect(body.getByRole('heading').first()).toBeVisible()
  expect(await overflow()).toBe(0)
  await page.getByRole('button', { name: 'Actual size' }).click()
  // The table is 640 pixels wide and the pane at most 440, so at least 200 pixels don't fit. Space
  // around the table adds to that.
  await expect.poll(overflow).toBeGreaterThan(200)
  // A second click would be ignored as part of a slow double click.
  await pressEnter(page.getByRole('button', { name: 'Fit to pane' }))
  await expect.poll(overflow).toBe(0)
})

test('the text does not move on a phone while its pictures load', async ({ page, tavro }) => {
  await page.setViewportSize({ width: 360, height: 640 })
  // The handler neither answers nor forwards the request, so the pictures stay in the loading
  // state for the whole test.
  await page.route('**/api/inline-image?*', () => {})
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await open(page, 'Greetings from the lake')
  const { height } = (await page.locator('.reader-toolbar', { has: page.getByLabel('Loading images…') }).boundingBox())!
  // The notice about loading must fit into a toolbar of one row. A second row would vanish when
  // the pictures arrive, and the text would jump up.
  expect(height).toBeLessThan(60)
})

test('the message scrolls while the pointer is over the preview of a PDF file', async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await page.getByRole('searchbox').fill('Receipt for the rent')
  await page.getByRole('searchbox').press('Enter')
  await page.locator('.message-row').getByText('Receipt for the rent').click()
  const pdf = page.getByRole('region', { name: 'PDF page view' })
  // The preview has its final place only after the page has been drawn, so the position is read
  // after that.
  await expect(pdf.locator('canvas')).toBeVisible()
  await pdf.hover()
  const { y } = (await pdf.boundingBox())!
  await page.mouse.wheel(0, 60)
  // The top edge of the preview moves up if the message has scrolled, which means that the preview
  // passed the wheel on.
  await expect.poll(async () => (await pdf.boundingBox())!.y).toBeLessThan(y)
})

test('the name of a photo takes one line beside "Hide preview", and a long name is complete', async ({
  page,
  tavro,
  sampleServer,
}) => {
  // The name serves as subject and as file name, so the same text finds the row in the list and
  // the download button. The second string ends with a line break of its own, and `join` adds
  // another, which gives the blank line before the content.
  const photo = (name: string) =>
    [
      `From: Cy <cy@shop.example>\r\nTo: mira@tavro.test\r\nSubject: ${name}\r\nContent-Type: image/gif`,
      `Content-Disposition: attachment; filename="${name}"\r\nContent-Transfer-Encoding: base64\r\n`,
      'R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7\r\n',
    ].join('\r\n')
  // Twelve times nine characters and "10.gif" make a name of 114 characters. The number comes
  // last, so a shortened name would lose it.
  const draft = `${'Contract '.repeat(12)}10.gif`
  for (const name of ['IMG_0001.jpg', draft]) await sampleServer.deliver('mira@tavro.test', photo(name))
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  // Measures the text inside the button and not the button, whose padding would hide the number of
  // lines.
  const nameOf = (file: string) => page.getByRole('button', { name: `Download ${file}` }).getByText(file)
  await page.locator('.message-row', { hasText: 'IMG_0001.jpg' }).click()
  await expect(page.getByRole('button', { name: 'Hide preview of IMG_0001.jpg' })).toBeVisible()
  for (const width of [1280, 1920]) {
    await page.setViewportSize({ width, height: 900 })
    // A height below 30 pixels leaves room for a single line of text.
    expect((await nameOf('IMG_0001.jpg').boundingBox())!.height).toBeLessThan(30)
  }
  await page.setViewportSize({ width: 1280, height: 900 })
  await page.locator('.message-row', { hasText: draft }).click()
  // More than 50 pixels means that the long name wraps onto further lines instead of being cut
  // off.
  expect((await nameOf(draft).boundingBox())!.height).toBeGreaterThan(50)
})

test('a picture in the text can be downloaded, and the message printed', async ({ page, tavro, sampleServer }) => {
  const lines = [
    'From: Stranger <stranger@example.net>',
    'Subject: Our pond',
    'Content-Type: multipart/related; boundary=b',
    '',
    '--b',
    'Content-Type: text/html',
    '',
    '<a href="https://example.net"><img src="cid:pond@x" width="100" height="100"></a>',
    '--b',
    'Content-Type: image/jpg',
    'Content-ID: <pond@x>',
    'Content-Transfer-Encoding: base64',
    '',
    'R0lGODlhAQABAAAAACw=',
    '--b--',
    '',
  ]
  await sampleServer.deliver('mira@tavro.test', lines.join('\r\n'))
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const body = await open(page, 'Our pond')
  // The picture is inside a link, so the menu has to offer the file although the click also hits
  // the link.
  await body.locator('img').click({ button: 'right' })
  // The wait starts before the click, since the download event could otherwise come before anyone
  // listens.
  const download = page.waitForEvent('download')
  await page.getByRole('menuitem', { name: 'Download file' }).click()
  // The part has no file name, so the app has to make one up, with an extension that fits
  // `image/jpg`.
  expect((await download).suggestedFilename()).toBe('Image.jpg')

  await page.emulateMedia({ media: 'print' })
  await expect(page.getByRole('complementary', { name: 'Mailbox navigation' })).toBeHidden()
  // The navigation must not leave an empty column on paper, so the message starts at the left
  // edge.
  expect((await page.getByRole('main').boundingBox())?.x).toBe(0)
})

/** Rendering messages with this text fails, or never ends if `hangs` is set. */
function breakRendering({ text, hangs }: { text: string; hangs: boolean }): void {
  // Keeps the original method, which still handles the attributes that aren't affected. The
  // function runs in the page, so it gets what it needs through its argument.
  const { setAttribute } = Element.prototype
  Element.prototype.setAttribute = function (name, value) {
    const isTarget = name === 'srcDoc' && value.includes(text)
    // The log entry has to come before the loop, since a page that hangs can't report anything
    // afterwards.
    if (isTarget) console.info('Rendering')
    // Blocks the page's thread for good, as a message would that the browser can't cope with.
    while (isTarget && hangs);
    if (isTarget) throw new Error('Rendering failed.')
    setAttribute.call(this, name, value)
  }
}

test('a message that cannot be rendered stays in the list and can be deleted', async ({
  page,
  tavro,
  sampleServer,
}) => {
  await sampleServer.deliver('mira@tavro.test', htmlMessage('The newest message', '<p>Broken</p>'))
  await page.addInitScript(breakRendering, { text: 'Broken', hangs: false })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const reader = page.getByLabel('Reading pane')
  await expect(reader.getByRole('alert')).toContainText("This message can't be shown")
  // Moving away and back shows that the failure stays limited to this one message and doesn't take
  // down the reading pane.
  await reader.getByRole('button', { name: 'Next message' }).click()
  await expect(reader.getByRole('heading').first()).toBeVisible()
  await reader.getByRole('button', { name: 'Previous message' }).click()
  await reader.getByRole('button', { name: 'Move to Trash' }).first().click()
  await expect(page.getByText('The newest message')).toHaveCount(0)
  // The row disappears from the list before the server has necessarily moved the message, so the
  // folder is polled.
  await expect
    .poll(async () => String(await sampleServer.messagesIn('mira@tavro.test', 'Deleted Items')))
    .toContain('Broken')
})

test('a message that has crashed the page is not opened again without a click', async ({
  context,
  page,
  tavro,
  sampleServer,
}) => {
  await sampleServer.deliver('mira@tavro.test', htmlMessage('The newest message', '<p>Endless</p>'))
  await page.addInitScript(breakRendering, { text: 'Endless', hangs: true })
  await page.goto(tavro.url)
  // The session is opened before the page hangs.
  const browser = await context.newCDPSession(page)
  // Signing in opens the newest message and so starts the endless loop. The wait has to be set up
  // before that.
  const hasHung = page.waitForEvent('console', (message) => message.text() === 'Rendering')
  await signIn(page, 'mira@tavro.test')
  await hasHung
  const crashed = page.waitForEvent('crash')
  // The page dies before it can answer this command, so the call isn't awaited and its failure is
  // ignored. The crash event tells when it is done.
  browser.send('Page.crash').catch(() => {})
  await crashed

  // The new tab shares cookies and storage with the crashed one, but not its init script. The
  // message could be rendered here, so the error is due to what the first tab has stored.
  const next = await context.newPage()
  await next.goto(tavro.url)
  const reader = next.getByLabel('Reading pane')
  const errorText = reader.getByText("This message can't be shown")
  await expect(errorText).toBeVisible()
  await next.keyboard.press('j')
  await expect(reader.getByRole('heading').first()).toBeVisible()
  // Returning to the message with the keyboard doesn't count as a request to open it, so it stays
  // closed.
  await next.keyboard.press('k')
  await expect(errorText).toBeVisible()
  await expect(reader.getByRole('button', { name: 'Archive' }).first()).toBeEnabled()
  await reader.getByRole('button', { name: 'Try again' }).click()
  await expect(next.frameLocator('iframe[title="Email content"]').getByText('Endless')).toBeVisible()
  // A successful attempt must also remove the stored mark. Otherwise the message would be blocked
  // again after this reload.
  await next.reload()
  await expect(next.frameLocator('iframe[title="Email content"]').getByText('Endless')).toBeVisible()
})

test('closing a page before its first message has loaded does not block that message', async ({
  context,
  page,
  tavro,
}) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const next = await context.newPage()
  // Logs each attempt to store a mark for an unfinished message, so the test notices a mark even
  // if it is removed soon after.
  await next.addInitScript(() => {
    const { setItem } = Storage.prototype
    Storage.prototype.setItem = function (key, value) {
      if (key.includes('unfinished')) console.info('Marked')
      setItem.call(this, key, value)
    }
  })
  const marks: string[] = []
  next.on('console', (message) => {
    if (message.text() === 'Marked') marks.push(message.text())
  })
  // The page still runs for a moment after that.
  const closed = Promise.withResolvers<void>()
  // Holds the message back until the page has been told that it is closing, which fixes the order
  // of the two events.
  await next.route('**/api/message?*', async (call) => {
    await closed.promise
    await call.continue()
  })
  await next.goto(tavro.url)
  // The event is dispatched by hand, so the page keeps running and the test can still watch what
  // it does when the message arrives.
  await next.evaluate(() => window.dispatchEvent(new Event('pagehide')))
  closed.resolve()
  // The message must have been rendered before the marks are checked, since an earlier check would
  // find none in any case.
  await expect(next.getByLabel('Reading pane').getByRole('article').first()).toBeVisible()
  expect(marks).toEqual([])
})
