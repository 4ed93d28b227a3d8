/*
 * Follows signatures from stored HTML to the draft: normalizing and extracting images, uploading
 * them, placing or replacing the signature in a body, and storing the preferences. The tests build
 * HTML from tiny generated GIFs and pass it to the real functions, with a mock standing in for the
 * upload. Results of one call are often passed into the next, as when uploaded images return as
 * the attachments of the draft. Because recent uploads are remembered per upload function, tests
 * that count uploads make their own mock.
 */
import { expect, test, vi } from 'vitest'
import type { ComposerAttachment } from '../composer-draft.ts'
import { markReferencedImages } from '../composer-html.ts'
import { withSignatureImages } from '../inline-images.ts'
import { applySignature, bodyHtmlWithSignature, replaceSignature, restorePlainSignature } from './signature-block.ts'
import {
  extractSignatureImages,
  hasSignatureImages,
  inlineSignatureImages,
  normalizeSignatureHtml,
  signatureHtmlToText,
  storedSignatureHtml,
} from './signature-html.ts'
import { readSignaturePreferences, signatureWantedFor, writeSignaturePreferences } from './signature-preferences.ts'
import { uploadSignatureImages } from './signature-uploads.ts'

/** A fake GIF of the given size. */
function picture(size = 12, mark = 'A'): string {
  // The header takes six bytes and the mark fills the rest, so the decoded data has exactly the
  // given size: by default 6 + 6 = 12 bytes.
  return `data:image/gif;base64,${btoa(`GIF89a${mark.repeat(size - 6)}`)}`
}
const image = (source: string, alt = '') => `<img src="${source}" alt="${alt}">`
const upload = () =>
  vi.fn(async ({ name, type, size }: File) => ({ blobId: crypto.randomUUID(), uploadId: 'u', name, type, size }))
const { signal } = new AbortController()

// Each row gives the source, its normalized HTML and its plain text. The last row ends up empty
// because normalizing without attachments drops an embedded image.
test.each([
  ['<div style="color:#123456">Mira</div>', '<p style="color: #123456">Mira</p>', 'Mira'],
  ['<div><div>Mira</div><p>Tavro</p></div>', '<p>Mira</p><p>Tavro</p>', 'Mira\nTavro'],
  [
    '<table><tr><td>a</td><td>b</td></tr></table>',
    '<table><tbody><tr><td>a</td><td>b</td></tr></tbody></table>',
    'a\tb',
  ],
  ['<ul><li>a<ul><li>b</li></ul></li></ul>', '<ul><li>a<ul><li>b</li></ul></li></ul>', 'a\nb'],
  ['<a href="https://tavro.test/">site</a>', '<a href="https://tavro.test/">site</a>', 'site (https://tavro.test/)'],
  [image(picture()), '', ''],
])('normalizes the signature %s', (html, normalized, text) => {
  expect(normalizeSignatureHtml(html)).toBe(normalized)
  expect(signatureHtmlToText(html)).toBe(text)
})

test('extracts the images of a signature and embeds them again', () => {
  const html = `<p>Mira</p>${image(picture(), 'Logo')}${image('data:image/gif;base64,AAAA')}${image('https://x.test/a')}`
  const set = extractSignatureImages(html)
  // Only the first image is kept: the second decodes to three zero bytes, which is no GIF, and the
  // third is a web address.
  expect(set.images).toMatchObject([{ name: 'Logo', type: 'image/gif', size: 12 }])
  expect(set.html).toBe(`<p>Mira</p><img src="cid:${set.images[0]!.cid}" alt="Logo">`)
  expect(inlineSignatureImages(set.html, set)).toBe(`<p>Mira</p>${image(picture(), 'Logo')}`)
  expect(hasSignatureImages(html)).toBe(true)

  const limit = 'Use up to four signature images, totaling no more than 256 KiB.'
  // Copies count separately here, because duplicates are merged later, during the upload.
  expect(() => extractSignatureImages(image(picture()).repeat(5))).toThrow(limit)
  // Four images are allowed, but 4 × 70,000 = 280,000 bytes exceed 256 KiB, which is 262,144. The
  // total passes the limit at the fourth image.
  expect(() => extractSignatureImages(image(picture(70_000)).repeat(4))).toThrow(limit)
  // Displaying doesn't fail on too many images. The error is caught and the text is kept without
  // them.
  expect(storedSignatureHtml(`<p>Mira</p>${image(picture()).repeat(5)}`)).toBe('<p>Mira</p>')
})

test('attaches and uploads the same image only once', async () => {
  const sender = { id: 'me', htmlSignature: image(picture()) + image(picture()) }
  const send = upload()
  const first = await uploadSignatureImages(sender, send, signal)
  const [attached] = first.images
  // Extraction gives both copies different ids. The hash of their equal bytes then gives them one
  // id, so one record remains while the HTML still refers to it twice.
  expect(first.images).toHaveLength(1)
  expect(attached!.cid).toMatch(/^signature-[0-9a-f]{64}@/)
  expect(first.identity.htmlSignature).toBe(image(`cid:${attached!.cid}`).repeat(2))
  expect(first.alreadyPresent).toBe(false)

  // The first repeat finds the recent upload of the same function. The second needs no function at
  // all, because the attachment already matches by id, type and size.
  await uploadSignatureImages(sender, send, signal)
  const again = await uploadSignatureImages(sender, undefined, signal, first.images)
  expect(again).toMatchObject({ alreadyPresent: true, images: first.images })
  expect(send).toHaveBeenCalledOnce()
  // Uploads belong to a session, so another one has to upload the image again.
  const other = upload()
  await uploadSignatureImages(sender, other, signal)
  expect(other).toHaveBeenCalledOnce()
})

test('a logo that was removed from the body is inserted again as the same file', async () => {
  const sender = { htmlSignature: image(picture()) }
  const { images } = await uploadSignatureImages(sender, upload(), signal)
  // No HTML is passed, so no image counts as referenced. The records can still be matched by their
  // image key, though not by cid, which is why alreadyPresent is false below.
  const hidden = markReferencedImages(images)
  const again = await uploadSignatureImages(sender, undefined, signal, hidden)
  expect(again.alreadyPresent).toBe(false)
  expect(withSignatureImages({ localImages: new Map() }, hidden, again)).toEqual(images)
})

test('rejects images that exceed the limits before uploading any', async () => {
  const sender = { htmlSignature: image(picture()) }
  const send = upload()
  // These files total only 100 bytes, so it is their number that leaves no room.
  const full = Array<ComposerAttachment>(100).fill({ blobId: 'b', size: 1, name: 'a', type: 'text/plain' })
  const refused = expect.objectContaining({ message: expect.stringContaining('exceed the attachment limit') })
  await expect(uploadSignatureImages(sender, send, signal, full)).rejects.toEqual(refused)
  await expect(uploadSignatureImages(sender, undefined, signal)).rejects.toThrow('require attachment uploads')
  // The signal is checked before the first image is hashed, so an aborted call never reaches the
  // upload.
  await expect(uploadSignatureImages(sender, send, AbortSignal.abort())).rejects.toThrow('abort')
  expect(send).not.toHaveBeenCalled()
  // Without a sender there are no images, so a missing upload function is no error.
  await expect(uploadSignatureImages(undefined, undefined, signal)).resolves.toMatchObject({ alreadyPresent: false })
})

/**
 * The Windows line break must become a plain one in the body. The other sender has no text
 * signature, so its text has to come from the HTML.
 */
const plain = { textSignature: 'Mira\r\nTavro\n', htmlSignature: '' }
const rich = { textSignature: '', htmlSignature: '<p><b>Mira</b></p>' }

test('adds the signature before or after the text', () => {
  const block = '\n\nMira\nTavro\n'
  expect(applySignature('> Hi', plain, true, false)).toEqual({ body: `${block}> Hi`, appliedSignature: block })
  expect(applySignature('> Hi', plain, false, false)).toEqual({ body: '> Hi', appliedSignature: null })
  expect(applySignature('> Hi', rich, true, false)).toEqual({
    body: '\n\nMira\n> Hi',
    html: '<p></p><p><b>Mira</b></p><p>&gt; Hi</p>',
    appliedSignature: '\n\nMira\n',
  })
  expect(applySignature('> Hi', rich, true, true).html).toBe('<p>&gt; Hi</p><p><b>Mira</b></p>')
  // The first line sets the direction of the paragraph, and a line that runs the other way gets
  // its own.
  const hebrew = '<p dir="rtl">שלום<br><span dir="ltr">Hall B</span></p>'
  expect(applySignature('שלום\nHall B', rich, true, true).html).toBe(`${hebrew}<p><b>Mira</b></p>`)
})

// The old signature is replaced only where it occurs exactly once. An empty one allows insertion
// into a blank body, while null never does. In the other cases the body stays as it is and needs
// review.
test.each([
  ['hello [old] bye', '[old]', { body: 'hello [new] bye', applied: '[new]', review: false }],
  ['[old] and [old]', '[old]', { body: '[old] and [old]', applied: null, review: true }],
  ['edited', '[old]', { body: 'edited', applied: null, review: true }],
  [' ', '', { body: '[new] ', applied: '[new]', review: false }],
  ['text', '', { body: 'text', applied: null, review: true }],
  ['text', null, { body: 'text', applied: null, review: true }],
])('in %j, replaces the signature %j: %o', (body, applied, expected) => {
  expect(replaceSignature(body, applied, '[new]')).toEqual(expected)
})

// Text made from HTML has blank lines between paragraphs and labels for images. The label of the
// given logo disappears, but Pond isn't in the list and stays. Tavrova merely begins like the
// signature, so nothing changes.
test.each([
  ['[Image: Logo]\n\nMira\n\nTavro', '\n\nMira\nTavro\n'],
  ['[Image: Pond]\n\nMira\n\nTavro\n\n[Image: Logo]\n\n\n\nOn', '[Image: Pond]\n\nMira\nTavro\n\n\nOn'],
  ['Hi\n\nMira\nTavro\n\n\nOn', 'Hi\n\nMira\nTavro\n\n\nOn'],
  ['Hi\n\nMira\n\nTavro\n\nPS', 'Hi\n\nMira\nTavro\n\nPS'],
  ['Hi\n\nMira Tavrova', 'Hi\n\nMira Tavrova'],
])('in %j, restores the plain signature: %j', (text, restored) => {
  const logo = { name: 'Logo', type: 'image/png', size: 1, blobId: 'b' }
  expect(restorePlainSignature(text, '\n\nMira\nTavro\n', [logo])).toBe(restored)
})

test('converts a plain body to HTML with the formatted signature', () => {
  // The line break before the signature stays with the first paragraph, and the formatted
  // signature takes the place of its text.
  expect(bodyHtmlWithSignature('a<b\r\n[s]c', '[s]', rich)).toBe('<p>a&lt;b<br><br></p><p><b>Mira</b></p><p>c</p>')
  expect(bodyHtmlWithSignature('Hi\n\n  > you\n\n\n', null, rich)).toBe(
    '<p>Hi</p><p>\u00a0 &gt; you</p><p><br><br></p>',
  )
  // Two occurrences are ambiguous, and a sender without a formatted signature has nothing to
  // insert, so both bodies keep the text.
  expect(bodyHtmlWithSignature('[s][s]', '[s]', rich)).toBe('<p>[s][s]</p>')
  expect(bodyHtmlWithSignature('a[s]', '[s]', plain)).toBe('<p>a[s]</p>')
})

test('stores the preferences per account, and ignores invalid ones', () => {
  const stored = { newMessages: false, replies: true, forwards: false, placement: 'after' } as const
  expect(writeSignaturePreferences('a', stored)).toBe(true)
  expect(readSignaturePreferences('a')).toEqual(stored)
  expect(signatureWantedFor(stored, 'reply-all')).toBe(true)
  expect(signatureWantedFor(stored)).toBe(false)
  expect(writeSignaturePreferences('', stored)).toBe(false)
  // Written directly, because the function for writing refuses this placement. One invalid field
  // discards the whole object: newMessages is true again although false was stored.
  localStorage.setItem('tavro.signature-preferences.v1:b', JSON.stringify({ ...stored, placement: 'below' }))
  expect(readSignaturePreferences('b')).toMatchObject({ newMessages: true, placement: 'before' })
})
