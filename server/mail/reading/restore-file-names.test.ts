/*
 * Checks that a garbled file name is recovered from the source of the message, and that nothing is
 * read when the garbled part isn't the requested one.
 */
import { expect, test, vi } from 'vitest'
import { originalParts } from './original-parts.ts'
import { restoreFileNames } from './restore-file-names.ts'

test('restores a file name that a web shop has not written in UTF-8', async () => {
  // In latin1, "\xfc" becomes the single byte 0xFC, which isn't valid UTF-8 at this place.
  const source = Buffer.from(
    'Content-Type: multipart/mixed; boundary=b\r\n\r\n--b\r\nContent-Disposition: attachment; filename="M\xfcller.pdf"\r\n\r\nx\r\n--b--',
    'latin1',
  )
  const part = { partId: '1', name: 'M\ufffdller.pdf' }
  // The header is garbled as well, so `readHeaders` can't give the name and the test reaches
  // `readParts`.
  const headers = { ...part, 'header:Content-Disposition': 'attachment; filename="M\ufffdller.pdf"' }
  const readHeaders = async () => ({ attachments: [headers] })
  const readParts = (ids: string[]) => originalParts(source, { subParts: [part] }, ids)
  const email = await restoreFileNames({ attachments: [part] }, { readHeaders, readParts })
  expect(email.attachments).toMatchObject([{ name: 'Müller.pdf' }])
})

test('reads nothing for the names of other files than the requested one', async () => {
  const email = { attachments: [{ partId: '1', name: 'M\ufffdller.pdf' }] }
  const readHeaders = vi.fn()
  expect(await restoreFileNames(email, { partId: '2', readHeaders, readParts: vi.fn() })).toEqual(email)
  expect(readHeaders).not.toHaveBeenCalled()
})
