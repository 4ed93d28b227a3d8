import { beforeEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import { buildMessageBody } from '../../api/message-body.ts'
import type { MailFolder } from '../../api/source.ts'
import { HOSTILE } from '../../safe-html/test-hostile-message.ts'
import { testWorkspace } from '../../workspace/test-workspace.ts'
import { testMessage, withMail } from '../test-mail.ts'
import { setSenderImageTrust } from './image-trust-lists.ts'
import { MessageBodyView } from './MessageBodyView.tsx'

beforeEach(() => localStorage.clear())

const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAAAAACw='

async function frameOf(container: HTMLElement): Promise<HTMLIFrameElement> {
  const frame = container.querySelector('iframe')!
  await expect.poll(() => frame.offsetHeight).toBeGreaterThan(0)
  await expect.poll(() => frame.contentDocument?.body?.childElementCount).toBeGreaterThan(0)
  return frame
}

/** What a frame asked the network for, also in vain. */
async function requestsOf(frame: HTMLIFrameElement): Promise<string[]> {
  await new Promise((resolve) => setTimeout(resolve, 400))
  return frame.contentWindow!.performance.getEntriesByType('resource').map(({ name }) => name)
}

test('a hostile message runs nothing, asks for nothing and stays in its frame, until images are shown', async () => {
  const message = testMessage({ html: HOSTILE })
  const screen = await render(withMail({}, <MessageBodyView message={message} />))
  const frame = await frameOf(screen.container)
  const { body } = frame.contentDocument!
  body.querySelector('a')!.click()
  expect(await requestsOf(frame)).toEqual([])
  expect(window).not.toHaveProperty('hacked')
  expect(frame.contentWindow!.location.href).toBe('about:srcdoc')
  expect(body.querySelector('script, form, input, button, iframe, object, video, svg, meta, link, base')).toBeNull()
  expect([...body.querySelectorAll('*')].map((element) => getComputedStyle(element).position)).not.toContain('fixed')
  expect(body.textContent).toContain('The text.')

  await screen.getByRole('button', { name: 'Show images' }).click()
  await expect.element(screen.getByText('Images shown')).toBeVisible()
  const shown = await frameOf(screen.container)
  const images = ['https://a.invalid/photo.png', 'https://a.invalid/pixel.gif']
  await expect.poll(async () => (await requestsOf(shown)).sort()).toEqual(images)
  await expect.element(screen.getByText('An image was blocked or unavailable.')).toBeVisible()
  expect(window).not.toHaveProperty('hacked')
})

test('pictures inside a letter are there at once, 8 at a time; in junk only from a sender who is always shown', async () => {
  const inlineImages = Array.from({ length: 10 }, (_, i) => ({ cid: `image${i}`, partId: String(i) }))
  const html = `<img src="https://a.invalid/a.png">${inlineImages.map(({ cid }) => `<img src="cid:${cid}">`).join('')}`
  const loadInlineImage = vi.fn(async (_: string, partId: string) => {
    await new Promise(requestAnimationFrame)
    return { cid: `image${partId}`, dataUrl: PIXEL }
  })
  const workspace = testWorkspace({ inlineImage: loadInlineImage })
  const mailboxes = [{ id: 'spam', role: 'junk' } as MailFolder]
  const show = (folder: string) => {
    const message = testMessage({ html, inlineImages, mailboxIds: { [folder]: true } })
    return render(withMail({ mailboxes }, <MessageBodyView message={message} />, workspace))
  }
  const usual = await show('inbox')
  await expect.element(usual.getByText('2 embedded images remaining.')).toBeVisible()
  await usual.unmount()
  loadInlineImage.mockClear()

  const screen = await show('spam')
  expect(loadInlineImage).not.toHaveBeenCalled()
  await screen.getByRole('button', { name: 'Always show from this sender' }).click()
  await expect.element(screen.getByText('2 embedded images remaining.')).toBeVisible()
  expect(screen.container.textContent).not.toContain('Images hidden')
  await screen.getByRole('button', { name: 'Load remaining embedded images' }).click()
  await expect.poll(() => loadInlineImage).toHaveBeenCalledTimes(10)
  await screen.getByRole('button', { name: 'Hide embedded images' }).click()
  await screen.getByRole('button', { name: 'Show embedded images' }).click()
  await expect.element(screen.getByRole('button', { name: 'Hide embedded images' })).toHaveFocus()
})

test('who forges a sender that is always shown gets no images', async () => {
  setSenderImageTrust('account', 'bo@example.org', true)
  const html = '<p>Look:</p><img src="https://a.invalid/a.png">'
  const message = testMessage({ html, authentication: { verdict: 'failed', server: 'mail.example.org', checks: [] } })
  const screen = await render(withMail({}, <MessageBodyView message={message} />))
  await expect.element(screen.getByRole('button', { name: 'Show images' })).toBeVisible()
  expect(await requestsOf(await frameOf(screen.container))).toEqual([])
})

test('plain text between pictures keeps its columns', async () => {
  const parts = [
    { partId: '1', type: 'text/plain' },
    { partId: '2', type: 'image/png', size: 9 },
  ]
  const body = buildMessageBody({ textBody: parts, htmlBody: parts, bodyValues: { 1: { value: 'Tea    2' } } })
  const screen = await render(withMail({}, <MessageBodyView message={testMessage(body)} />))
  const frame = await frameOf(screen.container)
  expect(getComputedStyle(frame.contentDocument!.querySelector('div')!).whiteSpace).toBe('pre-wrap')
})

test('plain text has safe links, which write through the composer', async () => {
  const composeEmailLink = vi.fn()
  const message = testMessage({ body: ['See https://example.org/a. Or ask cy@example.org!'] })
  const screen = await render(withMail({ composeEmailLink }, <MessageBodyView message={message} />))
  const web = screen.getByRole('link', { name: 'https://example.org/a' }).element() as HTMLAnchorElement
  expect([web.target, web.rel]).toEqual(['_blank', 'noopener noreferrer'])
  await screen.getByRole('link', { name: 'cy@example.org' }).click()
  expect(composeEmailLink).toHaveBeenCalledWith(expect.objectContaining({ to: 'cy@example.org' }))
})
