/*
 * Checks in a real browser how the message view treats untrusted HTML, remote and embedded images,
 * encrypted messages and plain text. Most of it depends on the layout or on real requests, so the
 * tests look inside the message frame: at its elements, its computed styles and the requests it
 * has made. Mocked sources count the calls for embedded images and make some of them fail. Senders
 * are trusted either through the button in the view or directly through the stored list.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { buildMessageBody } from '../../api/message-body.ts'
import { ApiError } from '../../api/request.ts'
import type { MailFolder } from '../../api/source.ts'
import { reportReturn } from '../../lib/environment.ts'
import { HOSTILE_MESSAGE } from '../../safe-html/test-hostile-message.ts'
import { recoverFocus } from '../../ui/page/recover-focus.ts'
import { testWorkspace } from '../../workspace/test-workspace.ts'
import { testMessage, withMail } from '../test-mail.ts'
import { setSenderImageTrust } from './image-trust-lists.ts'
import { MessageBodyView } from './MessageBodyView.tsx'

recoverFocus()

// Stored choices, such as a trusted sender, must not carry over into the next test.
beforeEach(() => localStorage.clear())

const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAAAAACw='

/**
 * The frame loads its document asynchronously and gets its height later, so this waits for both
 * before a test looks inside.
 */
async function getFrame(container: HTMLElement): Promise<HTMLIFrameElement> {
  const frame = container.querySelector('iframe')!
  await expect.poll(() => frame.offsetHeight).toBeGreaterThan(0)
  await expect.poll(() => frame.contentDocument?.body?.childElementCount).toBeGreaterThan(0)
  return frame
}

/** The URLs that a frame has requested, including failed requests. */
async function getRequests(frame: HTMLIFrameElement): Promise<string[]> {
  // A request that isn't made can't be waited for, so the frame gets 400 ms in which it could make
  // one.
  await new Promise((resolve) => setTimeout(resolve, 400))
  return frame.contentWindow!.performance.getEntriesByType('resource').map(({ name }) => name)
}

test("a malicious message can't run scripts, load anything or leave its frame until images are shown", async () => {
  const message = testMessage({ html: HOSTILE_MESSAGE })
  const screen = await render(withMail({}, <MessageBodyView message={message} />))
  const frame = await getFrame(screen.container)
  const { body } = frame.contentDocument!
  // The click must not take the frame to another page. Its address is checked below.
  body.querySelector('a')!.click()
  expect(await getRequests(frame)).toEqual([])
  expect(window).not.toHaveProperty('hacked')
  // This is the address of a frame whose content comes from the srcdoc attribute, so the frame
  // hasn't navigated.
  expect(frame.contentWindow!.location.href).toBe('about:srcdoc')
  expect(body.querySelector('script, form, input, button, iframe, object, video, svg, meta, link, base')).toBeNull()
  // An element with a fixed position would stay in place over the rest of the message.
  expect([...body.querySelectorAll('*')].map((element) => getComputedStyle(element).position)).not.toContain('fixed')
  expect(body.textContent).toContain('The text.')

  await screen.getByRole('button', { name: 'Show images' }).click()
  await expect.element(screen.getByText('Images shown')).toBeVisible()
  // Showing the images changes the document, so the frame is looked up and awaited again.
  const shown = await getFrame(screen.container)
  // The full list of what may be requested once images are allowed. Any other request makes the
  // comparison fail. Names under .invalid never resolve, so these requests fail, but they are
  // still recorded.
  const images = ['https://a.invalid/photo.png', 'https://a.invalid/pixel.gif']
  await expect.poll(async () => (await getRequests(shown)).sort()).toEqual(images)
  await expect.element(screen.getByText('An image was blocked or unavailable.')).toBeVisible()
  expect(window).not.toHaveProperty('hacked')
})

test('embedded images are loaded automatically, 8 at a time, but in Junk only from trusted senders', async () => {
  // Ten images are two more than one batch: 8 are loaded automatically and 2 remain.
  const inlineImages = Array.from({ length: 10 }, (_, i) => ({ cid: `image${i}`, partId: String(i) }))
  // The remote image is needed for the bar with the button that trusts the sender, which appears
  // only if the message has remote images.
  const html = `<img src="https://a.invalid/a.png">${inlineImages.map(({ cid }) => `<img src="cid:${cid}">`).join('')}`
  const loadInlineImage = vi.fn(async (_: string, partId: string) => {
    // Answers one animation frame later, so that loading takes a moment, as it does with a real
    // source.
    await new Promise(requestAnimationFrame)
    return { cid: `image${partId}`, dataUrl: PIXEL }
  })
  const workspace = testWorkspace({ inlineImage: loadInlineImage })
  const mailboxes = [{ id: 'spam', role: 'junk' } as MailFolder]
  const show = (folder: string) => {
    const message = testMessage({ html, inlineImages, mailboxIds: { [folder]: true } })
    return render(withMail({ mailboxes }, <MessageBodyView message={message} />, workspace))
  }
  const inboxScreen = await show('inbox')
  await expect.element(inboxScreen.getByText('2 embedded images remaining.')).toBeVisible()
  await inboxScreen.unmount()
  // Forgets the calls from the inbox, so that the counts below are about the junk folder alone.
  loadInlineImage.mockClear()

  const screen = await show('spam')
  expect(loadInlineImage).not.toHaveBeenCalled()
  // Trusting the sender lifts the restriction for junk, so the first 8 images are loaded without
  // another click.
  await screen.getByRole('button', { name: 'Always show from this sender' }).click()
  await expect.element(screen.getByText('2 embedded images remaining.')).toBeVisible()
  expect(screen.container.textContent).not.toContain('Images hidden')
  await screen.getByRole('button', { name: 'Load remaining embedded images' }).click()
  // 8 calls from the automatic batch and 2 from the button. No image is requested twice.
  await expect.poll(() => loadInlineImage).toHaveBeenCalledTimes(10)
  await screen.getByRole('button', { name: 'Hide embedded images' }).click()
  await screen.getByRole('button', { name: 'Show embedded images' }).click()
  // The button is disabled while images are loading, which can cost it the focus, and its label
  // changes. A keyboard user still has to end up on it.
  await expect.element(screen.getByRole('button', { name: 'Hide embedded images' })).toHaveFocus()
})

test('embedded images that failed without a connection are loaded as soon as there is one again', async () => {
  const inlineImage = vi.fn(async () => ({ cid: 'roof', dataUrl: PIXEL }))
  // Only the first call fails. Later ones use the implementation above and succeed.
  inlineImage.mockRejectedValueOnce(new ApiError(503, 'CONNECTION_FAILED', 'No connection'))
  const message = testMessage({ html: '<img src="cid:roof">', inlineImages: [{ cid: 'roof', partId: '1' }] })
  const screen = await render(withMail({}, <MessageBodyView message={message} />, testWorkspace({ inlineImage })))
  await expect.element(screen.getByText('1 embedded image could not load.')).toBeVisible()
  // Reports that the app is back without pressing a button, so the second attempt has to start by
  // itself.
  reportReturn()
  await expect.element(screen.getByRole('button', { name: 'Hide embedded images' })).toBeVisible()
})

test('says that a message is encrypted instead of empty, and offers to download it', async () => {
  // The body is empty and this container is the only file, which is all the view has to recognize
  // an encrypted message by.
  const files = [{ name: 'smime.p7m', size: '9 KB', kind: 'file' as const, mediaType: 'application/pkcs7-mime' }]
  // The download button renders nothing unless the source has originalMessage.
  const workspace = testWorkspace({ originalMessage: vi.fn() })
  const screen = await render(withMail({}, <MessageBodyView message={testMessage({ body: [], files })} />, workspace))
  await expect.element(screen.getByText(/^This message is encrypted/)).toBeVisible()
  await expect.element(screen.getByRole('button', { name: 'Download original (.eml)' })).toBeVisible()
})

test('images of a trusted sender stay hidden if the sender is forged', async () => {
  // With the permission in place, the failed authentication is the one reason left to hide the
  // images.
  setSenderImageTrust('account', 'bo@example.org', true)
  const html = '<p>Look:</p><img src="https://a.invalid/a.png">'
  const message = testMessage({ html, authentication: { verdict: 'failed', server: 'mail.example.org', checks: [] } })
  const screen = await render(withMail({}, <MessageBodyView message={message} />))
  await expect.element(screen.getByRole('button', { name: 'Show images' })).toBeVisible()
  expect(await getRequests(await getFrame(screen.container))).toEqual([])
})

test('plain text between images keeps its spaces', async () => {
  const parts = [
    { partId: '1', type: 'text/plain' },
    { partId: '2', type: 'image/png', size: 9 },
  ]
  // The same parts serve as text and as HTML, so the plain text is shown inside the frame. As
  // ordinary HTML, the four spaces between "Tea" and "2" would collapse into one.
  const body = buildMessageBody({ textBody: parts, htmlBody: parts, bodyValues: { 1: { value: 'Tea    2' } } })
  const screen = await render(withMail({}, <MessageBodyView message={testMessage(body)} />))
  const frame = await getFrame(screen.container)
  expect(getComputedStyle(frame.contentDocument!.querySelector('div')!).whiteSpace).toBe('pre-wrap')
})

test('links in plain text are safe, and email addresses open the composer', async () => {
  const composeEmailLink = vi.fn()
  // The period and the exclamation mark belong to the sentences. The links below are looked up by
  // names without them.
  const message = testMessage({ body: ['See https://example.org/a. Or ask cy@example.org!'] })
  const screen = await render(withMail({ composeEmailLink }, <MessageBodyView message={message} />))
  const web = screen.getByRole('link', { name: 'https://example.org/a' }).element() as HTMLAnchorElement
  expect([web.target, web.rel]).toEqual(['_blank', 'noopener noreferrer'])
  await screen.getByRole('link', { name: 'cy@example.org' }).click()
  expect(composeEmailLink).toHaveBeenCalledWith(expect.objectContaining({ to: 'cy@example.org' }))
})

test('a phone number below a Hebrew line keeps its order', async () => {
  const message = testMessage({ body: ['מרים כץ\n052 123 4567'] })
  const { container } = await render(withMail({}, <MessageBodyView message={message} />))
  // Finds the text node itself, because a range needs offsets into text. The text may or may not
  // be wrapped in a bdi element.
  const number = document
    .createTreeWalker(container.querySelector('bdi') ?? container, NodeFilter.SHOW_TEXT)
    .nextNode()!
  // Measures where the first and the last group of digits are drawn. The order in the text says
  // nothing about the order on the screen.
  const [start, end] = ['052', '4567'].map((digits) => {
    const range = new Range()
    range.setStart(number, number.nodeValue!.indexOf(digits))
    range.setEnd(number, range.startOffset + digits.length)
    return range.getBoundingClientRect()
  })
  // In the right-to-left direction of the Hebrew line, the groups would be drawn in reverse, with
  // 052 on the right.
  expect(start!.right).toBeLessThan(end!.left)
})
