/*
 * Checks readContactText in a real browser, because shrinking photos needs image decoding and a
 * canvas. The cases cover oversized contacts in both formats, contacts that must be rejected, and
 * text in a declared charset other than UTF-8.
 */
import { expect, test } from 'vitest'
import { readContactText } from './read-contact-text.ts'

/** An image of 1000 × 1000 random pixels, which can't be compressed well. */
function noise(): string {
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = 1000
  const context = canvas.getContext('2d')!
  const image = context.createImageData(1000, 1000)
  // The image has 4,000,000 bytes, but getRandomValues accepts at most 65,536 per call, so it is
  // filled in 80 steps.
  for (let from = 0; from < image.data.length; from += 50_000)
    crypto.getRandomValues(image.data.subarray(from, from + 50_000))
  context.putImageData(image, 0, 0)
  return canvas.toDataURL('image/png').slice('data:image/png;base64,'.length)
}

const photo = noise()
/**
 * Folds with a doubled carriage return, so the photo is only found whole if continuation lines
 * after such breaks are recognized.
 */
const folded = photo.replace(/.{74}/g, '$&\r\r\n ')
const vcard = (version: string, line: string) =>
  `BEGIN:VCARD\r\r\nVERSION:${version}\r\r\nitem1.${line}\r\r\nNOTE:after\r\r\nEND:VCARD\r\r\n`

// A JPEG starts with the bytes FF D8 FF, which are "/9j/" in Base64, so the patterns prove that
// the PNG was converted.
test.each([
  [
    'an old vCard',
    'vcard',
    vcard('2.1', `PHOTO;PNG;ENCODING=BASE64:${folded}\r\r\n`),
    /^item1\.PHOTO;ENCODING=b;TYPE=JPEG:\/9j/m,
  ],
  [
    'a new vCard',
    'vcard',
    vcard('4.0', `PHOTO:data:image/png;base64,${folded}`),
    /^item1\.PHOTO:data:image\/jpeg;base64,\/9j/m,
  ],
  [
    'JSContact',
    'json',
    JSON.stringify({ media: { p: { uri: `data:image/png;base64,${photo}` } }, note: 'after' }),
    /"uri":"data:image\/jpeg;base64,\/9j/,
  ],
] as const)('shrinks the photo of %s if the contact is too large', async (_, format, text, expected) => {
  const file = new Blob([text])
  expect(file.size).toBeGreaterThan(524_288)
  const small = await readContactText(file, [0, file.size], format)
  expect(small.length).toBeLessThan(524_288)
  expect(small).toMatch(expected)
  // This text follows the photo, so it would be missing if the replacement had swallowed too much.
  expect(small).toContain('after')
})

test('rejects a contact that is too large without its photos', async () => {
  const file = new Blob([`BEGIN:VCARD\nNOTE:${'long '.repeat(200_000)}\nEND:VCARD\n`])
  await expect(readContactText(file, [0, file.size], 'vcard')).rejects.toThrow('exceeds the 512 KiB import limit')
  // Byte 233 starts a multi-byte sequence in UTF-8 that never continues here, and no charset is
  // declared that could explain it.
  await expect(readContactText(new Blob([new Uint8Array([66, 233])]), [0, 2], 'vcard')).rejects.toThrow('UTF-8')
})

test('reads names from Outlook in the charset that they declare', async () => {
  const vcard =
    'BEGIN:VCARD\nN;LANGUAGE=tr;CHARSET=Windows-1254:\xdeahin;\xd6mer\nX-DESIGN;CHARSET=utf-8:card\nEND:VCARD\n'
  // Turns each character into one byte. A Blob made from the string itself would encode it as
  // UTF-8.
  const file = new Blob([Uint8Array.from(vcard, (character) => character.charCodeAt(0))])
  await expect(readContactText(file, [0, file.size], 'vcard')).resolves.toContain(':Şahin;Ömer\n')
})
