/*
 * Tests the three steps of a preview separately: choosing a format from the name and type, reading
 * the response within its limits, and decoding the content. Blobs and responses are built in
 * memory, so each case controls the exact bytes.
 */
import { expect, test } from 'vitest'
import { decodePreviewBlob, previewFormatOf, readPreviewResponse } from './preview.ts'

// Rows list only the properties that matter to them. A name ending in .html counts only when the
// type is unknown, while .md also counts for text/plain.
test.each([
  ['notes.md', 'text/plain', { kind: 'text', formattedMarkdown: true, formattedHtml: false, limit: 2_097_152 }],
  ['page.html', 'text/plain', { kind: 'text', formattedHtml: false }],
  ['page.html', '', { kind: 'text', formattedHtml: true }],
  ['logo.svg', 'image/svg+xml', { kind: 'text', type: 'text/plain' }],
  ['letter.EML', 'application/octet-stream', { kind: 'email' }],
  ['scan', 'Application/PDF; name=x', { kind: 'pdf', type: 'application/pdf', limit: 33_554_432 }],
  ['Invoice.PDF', 'application/octet-stream', { kind: 'pdf', type: 'application/pdf' }],
  ['holiday.mp4', 'application/octet-stream', { kind: 'video', type: 'video/mp4' }],
  ['photo', 'image/pjpeg', { kind: 'image', type: 'image/jpeg' }],
  ['talk', 'audio/x-m4a', { kind: 'audio', type: 'audio/mp4' }],
  ['members.csv', 'application/vnd.ms-excel', { kind: 'text', formattedMarkdown: false }],
  ['members.xls', 'application/vnd.ms-excel', null],
  ['archive.zip', 'application/zip', null],
  ['constructor', 'constructor', null],
])('detects the preview format of %s with the type "%s"', (name, mediaType, expected) => {
  const format = previewFormatOf({ name, mediaType, size: 1, kind: 'file', downloadable: true })
  // `toMatchObject` needs an object, so formats that must be null are compared separately.
  if (expected) expect(format).toMatchObject(expected)
  else expect(format).toBeNull()
})

test('accepts only Unicode text', async () => {
  const decode = async (...bytes: number[]) =>
    (await decodePreviewBlob(new Blob([new Uint8Array(bytes)]), 'text/plain', 'text')).text
  // The first two bytes are the UTF-16LE byte order mark, which the decoder drops.
  expect(await decode(0xff, 0xfe, 0x41, 0x00)).toBe('A')
  expect(await decode(0xc3, 0xa9, 0x0d, 0x0a)).toBe('é\r\n')
  // Valid UTF-8, but the null character counts as binary.
  await expect(decode(0x41, 0x00)).rejects.toThrow('binary data')
  // This is é in Latin-1. In UTF-8 it starts a longer sequence, so strict decoding fails.
  await expect(decode(0xe9)).rejects.toThrow('not supported Unicode text')
})

test('rejects media whose content does not match the type', async () => {
  const pdf = new Blob(['%PDF-1.7'])
  expect((await decodePreviewBlob(pdf, 'application/pdf', 'pdf')).blob.type).toBe('application/pdf')
  await expect(decodePreviewBlob(pdf, 'image/png', 'image')).rejects.toThrow('do not match')
  // For images the content decides, so a GIF declared as PNG gets its actual type.
  expect((await decodePreviewBlob(new Blob(['GIF89a']), 'image/png', 'image')).blob.type).toBe('image/gif')
})

test('rejects a download with a different size than expected', async () => {
  expect((await readPreviewResponse(new Response('four'), 4, 10)).size).toBe(4)
  // Five bytes are within the limit of 10, but more than the expected 4.
  await expect(readPreviewResponse(new Response('fives'), 4, 10)).rejects.toThrow('exceeded')
  await expect(readPreviewResponse(new Response('one'), 4, 10)).rejects.toThrow('incomplete')
  await expect(readPreviewResponse(new Response(), 11, 10)).rejects.toThrow('too large')
  // The header contradicts the expected 11 bytes, which fails before the body is read.
  const headers = { 'content-length': '10' }
  await expect(readPreviewResponse(new Response('x', { headers }), 11, 20)).rejects.toThrow('was incomplete')
})
