/*
 * Opens the preview dialog in a real browser with small files built in memory, and checks what the
 * user sees as well as the markup handed to the isolated frames. Each test goes through `show`,
 * which mounts the dialog with a `load` that resolves at once. `frameDocument` reads the source of
 * a frame from outside, because locators for the page's text don't reach into it.
 */
import { expect, test } from 'vitest'
import { render } from 'vitest-browser-react'
import { FilePreviewDialog } from './FilePreviewDialog.tsx'

/**
 * Pass `size` to report another size than the content has. Otherwise, it is the blob's real
 * length, so that the size check of the dialog passes. The blob has no type, so the format depends
 * on the name and the media type alone.
 */
function show(name: string, mediaType: string, content: BlobPart, size?: number) {
  const blob = new Blob([content])
  const file = { name, mediaType, size: size ?? blob.size, kind: 'file', downloadable: true }
  return render(<FilePreviewDialog file={file} load={async () => blob} onClose={() => {}} />)
}

const frameDocument = (title: string) => document.querySelector<HTMLIFrameElement>(`iframe[title="${title}"]`)?.srcdoc

test('shows text as it is, and formats Markdown on request in an isolated frame', async () => {
  // The media type is only `text/plain`, so the ending of the name has to be what offers the
  // Markdown formatting.
  const screen = await show(
    'notes.md',
    'text/plain',
    '# Title\n\n[link](https://a.invalid)<img src="https://a.invalid/a.png">',
  )
  await expect.element(screen.getByText('# Title')).toBeVisible()
  await screen.getByRole('button', { name: 'Formatted preview' }).click()
  // Polls, because the formatter is loaded on demand and its frame appears some time after the
  // click.
  await expect.poll(() => frameDocument('Markdown file preview')).toMatch('Title</h1>')
  expect(document.querySelector('iframe')!.sandbox.value).toBe('')
  // The target of the link and the address of the image must be missing from the markup itself,
  // not just blocked by the frame.
  expect(frameDocument('Markdown file preview')).not.toMatch(/ href="|a\.png/)
  await screen.getByRole('button', { name: 'Show source' }).click()
  await expect.element(screen.getByText('# Title')).toBeVisible()
})

test('shows a file as text if formatting it would block the page', async () => {
  // These 600,003 bytes still pass the size check, so it is the formatting that gives up, and the
  // source stays available.
  const screen = await show('endless.html', 'text/html', '<p>'.repeat(200_001))
  await screen.getByRole('button', { name: 'Formatted preview' }).click()
  await expect.element(screen.getByText(/^This document could not be formatted/)).toBeVisible()
  await screen.getByRole('button', { name: 'Show source' }).click()
  await expect.element(screen.getByRole('region', { name: 'File text' })).toBeVisible()
})

test('shows text in UTF-16, and rejects other text that is not Unicode, although mail servers report other sizes', async () => {
  // After the byte order mark `ff fe`, `48 00` is H and `e9 00` is é. The blob has 6 bytes, but
  // the reported size is 3, the length of "Hé" in UTF-8.
  const notes = await show('notes.txt', 'text/plain', new Uint8Array([0xff, 0xfe, 0x48, 0, 0xe9, 0]), 3)
  await expect.element(notes.getByText('Hé')).toBeVisible()
  await notes.unmount()
  // This is "café" in Latin-1. In UTF-8, `e9` would have to be followed by more bytes. The
  // reported 5 is again the UTF-8 length, while the blob has 4 bytes.
  const menu = await show('menu.txt', 'text/plain', new Uint8Array([0x63, 0x61, 0x66, 0xe9]), 5)
  await expect.element(menu.getByText(/not supported Unicode text/)).toBeVisible()
  await expect.element(menu.getByRole('button', { name: 'Retry preview' })).toBeVisible()
})

test('shows a saved message with its images, and previews its attachments', async () => {
  const message = [
    'From: bo@example.org',
    'Subject: Saved',
    'Content-Type: multipart/mixed; boundary=b',
    '',
    '--b',
    'Content-Type: text/html',
    '',
    '<p>Hello</p><img src="cid:a@x"><a href="https://a.invalid">x</a>',
    '--b',
    'Content-Type: application/octet-stream',
    'Content-ID: <a@x>',
    'Content-Transfer-Encoding: base64',
    '',
    'R0lGODlhAQABAAAAACw=',
    '--b',
    'Content-Type: text/plain',
    'Content-Disposition: attachment; filename="a/b.txt"',
    '',
    'Inside',
    '--b--',
    '',
  ].join('\r\n')
  const screen = await show('mail.eml', 'message/rfc822', message)
  await expect.element(screen.getByRole('heading', { name: 'Saved', exact: true })).toBeVisible()
  // The part is declared as `application/octet-stream`, so `image/gif` can't come from its header.
  // `cid:a@x` finds it by its Content-ID.
  expect(frameDocument('Saved email body')).toContain('src="data:image/gif;base64,')
  expect(frameDocument('Saved email body')).not.toMatch(/ href="|a\.png/)
  const link = screen.getByRole('link', { name: /^Download .*txt/ })
  // The slash in `a/b.txt` must not reach the download name.
  await expect.element(link).toHaveAttribute('download', 'a_b.txt')
  // Opened in a new tab, an HTML file would run with the origin of this page.
  const opened = await fetch((link.element() as HTMLAnchorElement).href)
  expect(opened.headers.get('content-type')).toBe('application/octet-stream')
  await screen.getByRole('button', { name: /^Preview .*txt/ }).click()
  await expect.element(screen.getByText('Inside')).toBeVisible()
  // The attachment opens in a second dialog, above the one of the email.
  expect(document.querySelectorAll('dialog[open]')).toHaveLength(2)
})

test('lets the user try another password after a wrong one', async () => {
  const key = `<${'00'.repeat(32)}>`
  // The document needs no pages, because the test ends at the password form.
  const source = [
    '%PDF-1.4',
    '1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj',
    '2 0 obj << /Type /Pages /Kids [] /Count 0 >> endobj',
    `3 0 obj << /Filter /Standard /V 1 /R 2 /O ${key} /U ${key} /P -4 >> endobj`,
    'trailer << /Size 4 /Root 1 0 R /Encrypt 3 0 R /ID [<00> <00>] >>',
  ].join('\n')
  const screen = await show('locked.pdf', 'application/pdf', source)
  const field = screen.getByLabelText('PDF password')
  await field.fill('wrong')
  await screen.getByRole('button', { name: 'Unlock preview' }).click()
  await expect.element(screen.getByText('That password did not unlock this PDF.')).toBeVisible()
  await expect.element(field).toHaveFocus()
})
