/*
 * Renders the attachment list in a real browser, with workspace functions replaced by mocks, and
 * checks it from outside through button names, visible text and recorded calls. The cases cover
 * which image opens by itself, how junk mail holds previews back, how one download blocks the
 * others, and how a double click counts once. Each test builds a message from file(), wraps the
 * component with withMail and passes the mocks through testWorkspace.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { MessageFile } from '../../api/message.ts'
import type { MailFolder } from '../../api/source.ts'
import { testWorkspace } from '../../workspace/test-workspace.ts'
import { testMessage, withMail } from '../test-mail.ts'
import { ReaderAttachments } from './ReaderAttachments.tsx'

/**
 * Sizes below are multiples of this, so 3 * MIB is 3,145,728 bytes and lies above the 2,097,152
 * byte limit for automatic previews.
 */
const MIB = 1_048_576
const GIF = Uint8Array.fromBase64('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7')

/**
 * The part id equals the name, so calls and inline images can be matched by file name. The size
 * text is fixed at 1 KB, while the limits are tested through bytes.
 */
function file(name: string, mediaType: string, bytes: number): MessageFile {
  return { name, mediaType, bytes, size: '1 KB', kind: 'file', partId: name }
}

test('previews the first small image that the message does not show itself, and offers the actions that each file supports', async () => {
  // The order matters. photo.gif is skipped because the message shows it inline, large.png is too
  // big to open by itself, and so small.gif is the first match. huge.png and program.bin must get
  // no preview button. The capitals and the trailing space in the fifth name must not hide that it
  // is a container.
  const files = [
    file('photo.gif', 'image/gif', GIF.length),
    file('large.png', 'image/png', 3 * MIB),
    file('small.gif', 'image/gif', GIF.length),
    file('huge.png', 'image/png', 30 * MIB),
    file('WINMAIL.DAT ', 'application/octet-stream', 100),
    file('program.bin', 'application/x-thing', 100),
  ]
  const previewAttachment = vi.fn(async () => ({ name: '', blob: new Blob([GIF]) }))
  const tnefFiles = vi.fn(async () => [{ index: 0, name: 'plan.txt', mediaType: 'text/plain', size: 1_025 }])
  const workspace = testWorkspace({ attachment: previewAttachment, tnefFiles, attachmentDownload: vi.fn() })
  const message = testMessage({ files, inlineImages: [{ cid: 'photo', partId: 'photo.gif' }] })
  const screen = await render(withMail({ message }, <ReaderAttachments />, workspace))

  await expect.element(screen.getByAltText('Preview of small.gif')).toBeVisible()
  // One call proves that neither the inline image nor the large one was fetched.
  expect(previewAttachment).toHaveBeenCalledExactlyOnceWith('m1', 'small.gif', expect.anything())
  const previews = screen.getByRole('button', { name: /^(Preview|Hide preview of) / }).elements()
  // A preview that is open changes the label of its button, so this list shows both which files
  // can be previewed and which one is open.
  expect(previews.map((button) => button.ariaLabel)).toEqual([
    'Preview photo.gif',
    'Preview large.png',
    'Hide preview of small.gif',
  ])
  await screen.getByRole('button', { name: 'Show files inside' }).click()
  // The inner file has 1,025 bytes, one more than 1,024, and must be shown as 2 KB, so sizes round
  // up.
  await expect.element(screen.getByText('2 KB')).toBeVisible()
})

test('attachments in Junk are only previewed on request', async () => {
  const previewAttachment = vi.fn(async () => ({ name: '', blob: new Blob([GIF]) }))
  const message = testMessage({ files: [file('small.gif', 'image/gif', GIF.length)], mailboxIds: { spam: true } })
  // Junk is recognized by the role of the mailbox, which is why its id can be any text, here spam.
  const mail = { message, mailboxes: [{ id: 'spam', role: 'junk' } as MailFolder] }
  const workspace = testWorkspace({ attachment: previewAttachment })
  const screen = await render(withMail(mail, <ReaderAttachments />, workspace))
  const preview = screen.getByRole('button', { name: 'Preview small.gif' })
  await expect.element(preview).toBeVisible()
  // Checked after the button is visible, when an automatic preview would already have been chosen.
  expect(previewAttachment).not.toHaveBeenCalled()
  await preview.click()
  await expect.element(screen.getByAltText('Preview of small.gif')).toBeVisible()
})

test('only one download is prepared at a time, and it can be canceled', async () => {
  // The promise never settles, so the download stays in preparation until it is canceled. The
  // parameter types let the test read the signal from the third argument.
  const downloadAttachment = vi.fn((..._: [string, string, AbortSignal?]) => new Promise<never>(() => {}))
  const workspace = testWorkspace({ attachmentDownload: downloadAttachment })
  const files = [file('a.bin', 'application/x-thing', 1), file('b.bin', 'application/x-thing', 1)]
  const screen = await render(withMail({ message: testMessage({ files }) }, <ReaderAttachments />, workspace))
  await screen.getByRole('button', { name: 'Download a.bin' }).click()
  await expect.element(screen.getByText('Preparing download…')).toBeVisible()
  await expect.element(screen.getByRole('button', { name: 'Download b.bin' })).toBeDisabled()
  await screen.getByRole('button', { name: 'Cancel download' }).click()
  await expect.element(screen.getByText('Download canceled.')).toBeVisible()
  expect(downloadAttachment.mock.lastCall![2]!.aborted).toBe(true)
})

test('a double click on a file downloads it once', async () => {
  // A rejection ends the task quickly, so the button can be enabled again before the second click.
  // The disabled state alone would then not prevent a second call.
  const downloadAttachment = vi.fn(() => Promise.reject(new Error('Offline')))
  const workspace = testWorkspace({ attachmentDownload: downloadAttachment })
  const message = testMessage({ files: [file('a.bin', 'application/x-thing', 1)] })
  const screen = await render(withMail({ message }, <ReaderAttachments />, workspace))
  await screen.getByRole('button', { name: 'Download a.bin' }).dblClick({ delay: 60 })
  expect(downloadAttachment).toHaveBeenCalledTimes(1)
})
