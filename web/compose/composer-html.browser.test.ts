/*
 * Tests in a browser how the body of a composed message and its list of attachments are kept in
 * agreement. The cases sanitize HTML against the attachments, mark images as shown or deleted,
 * recognize image files by their bytes, merge attachments after a save and find a caret position
 * in changed text. Two fixtures supply the data: `file` is a plain stored file, and `photo` is the
 * same file with a content id, which makes it an image of the body.
 */
import { expect, test } from 'vitest'
import { mergeSavedAttachments, sniffInlineImageFile } from './attachments.ts'
import type { ComposerAttachment } from './composer-draft.ts'
import { markReferencedImages, positionAfter, sanitizeComposerHtml } from './composer-html.ts'
import { isStoredUnchanged } from './test-server-rules.ts'

const file = { blobId: 'b1', size: 3, name: 'photo.png', type: 'image/png' }
const photo: ComposerAttachment = { ...file, cid: 'photo@tavro.test' }

test.each([
  ['', ''],
  ['<div onclick="x"><h1>Big</h1><script>alert(1)</script></div>', 'Big'],
  ['<a href="ftp://tavro.test/a">ftp</a> <a href="https://me:pw@tavro.test">login</a>', 'ftp login'],
  ['<a href="MAILTO:mira@tavro.test" target="_blank">m</a>', '<a href="MAILTO:mira@tavro.test">m</a>'],
  ['<a href="https://tavro.test/a b">a b</a>', 'a b'],
  ['<p style="color:red;background-color:#ABC;position:fixed">x</p>', '<p style="background-color: #aabbcc">x</p>'],
  ['<img src="https://track.test/x.png"><img src="data:image/png;base64,AA"><img src="x.png">', ''],
  ['<img src="cid:other@tavro.test">', ''],
  [
    `<img alt="${'a'.repeat(600)}" style="width:9px" width="600" src="cid:photo@tavro.test">`,
    `<img src="cid:photo@tavro.test" alt="${'a'.repeat(500)}" width="600">`,
  ],
  ['<img src="cid:photo@tavro.test" width="1201">', '<img src="cid:photo@tavro.test" alt="">'],
])('%s is sanitized to %s', async (html, clean) => {
  expect(sanitizeComposerHtml(html, [photo])).toBe(clean)
  // The result must also pass the storage rules as it is. The photo is only handed over if the
  // clean HTML still refers to it.
  expect(await isStoredUnchanged(clean, clean.includes('cid:') ? [photo] : [])).toBe(true)
})

test('an image removed from the body keeps its editor id, and the fields keep their order', () => {
  // The body no longer refers to the photo, so it loses its `cid` and is marked as deleted. Its
  // key survives in `editorImageId`, which is why the sanitizer still accepts the image if it
  // comes back.
  const [hidden] = markReferencedImages([photo], '<p></p>')
  expect(hidden).toEqual({ ...file, editorImageId: photo.cid, isDeleted: true })
  expect(sanitizeComposerHtml(`<img src="cid:${photo.cid}">`, [hidden!])).toContain('<img')
  const shown = markReferencedImages([photo], `<img src="cid:${photo.cid}" alt="">`)
  // Drafts are compared as text.
  expect(JSON.stringify(markReferencedImages(shown, `<img src="cid:${photo.cid}">`))).toBe(JSON.stringify(shown))
})

test('in plain text, images become files, except those that were deleted before', () => {
  const isSent = (attachment: ComposerAttachment) => !markReferencedImages([attachment])[0]!.isDeleted
  // An empty string is a formatted body without images, so the photo counts as deleted. Leaving
  // the argument out, as `isSent` does, means plain text, which deletes nothing new.
  const [deleted] = markReferencedImages([photo], '')
  const [kept] = markReferencedImages([{ ...photo, isFile: true }], '')
  expect([photo, deleted!, kept!].map(isSent)).toEqual([true, false, true])
})

test.each([
  ['image/png', '\x89PNG\r\n\x1a\n', 0, true],
  ['image/webp', 'RIFF0000WAVE', 0, false],
  ['image/webp', 'RIFF\r\n00WEBP', 0, true],
  ['image/gif', 'GIF88a', 0, false],
  ['image/svg+xml', '<svg>', 0, false],
  ['image/png', '\x89PNG\r\n\x1a\n', 1_048_569, false],
])(
  'a file of type %s that starts with %j and %i more bytes is an inline image: %s',
  async (type, content, more, expected) => {
    // Each character becomes one byte, so '\x89' stays a single byte. With UTF-8 encoding it would
    // become two, and the signature would not match.
    const bytes = Uint8Array.from(content, (character) => character.charCodeAt(0))
    // In the last case, 8 bytes of signature and 1,048,569 more make 1,048,577, one byte over 1
    // MiB.
    expect(await sniffInlineImageFile(new Blob([bytes, new Uint8Array(more)], { type }))).toBe(expected)
  },
)

test('after a save, attachments refer to their stored copies, and newer changes are kept', () => {
  // Twins differ in nothing but their blob id, so only their order can tell which stored copy
  // belongs to which.
  const twin = (blobId: string) => ({ ...file, name: 'twin.txt', type: 'text/plain', blobId })
  const added = twin('late')
  const sent = [twin('1'), twin('2'), photo]
  const returned = [{ ...photo, blobId: 'r3' }, twin('r1'), twin('r2')]
  const { saved, current } = mergeSavedAttachments(sent, returned, [
    added,
    twin('2'),
    { ...photo, cid: undefined, editorImageId: photo.cid },
  ])
  expect(saved.map(({ blobId, cid }) => [blobId, cid])).toEqual([
    ['r1', undefined],
    ['r2', undefined],
    ['r3', photo.cid],
  ])
  // The file that was added during the save is untouched, the remaining twin gets the second copy
  // although the first twin is gone, and the photo stays removed from the body.
  expect(current).toEqual([added, twin('r2'), { ...file, blobId: 'r3', cid: undefined, editorImageId: photo.cid }])
})

test.each([
  ['Ola    5 ', 'Ola\t5 and', 'Ola\t5 '],
  ['Ola    ', 'Ola\t5', 'Ola\t'],
  ['- nails\n\n', '- nails', '- nails'],
  ['See our big (https://tavro.test/)', 'See our big page (https://tavro.test/)', 'See our big '],
  ['Something else', 'Ola', ''],
])('a text continues after "%s"', (beginning, text, before) => {
  // For 'Ola    ', four trailing spaces meet a single tab, so the position stops at 4, behind the
  // tab.
  expect(positionAfter(beginning, text)).toBe(before.length)
})
