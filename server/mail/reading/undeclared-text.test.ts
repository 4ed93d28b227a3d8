/*
 * Checks that decoding many texts again stays cheap: a message with 100 wrongly decoded texts gets
 * its first one corrected with fewer than ten blob reads.
 */
import { expect, test, vi } from 'vitest'
import type { StoredMessage } from './message-record.ts'
import { decodeUndeclaredTexts } from './undeclared-text.ts'

test('a message with any number of texts needs only a few requests', async () => {
  const textBody = Array.from({ length: 100 }, (_, index) => ({ partId: `${index}`, blobId: `b${index}` }))
  // These two characters are what the UTF-8 bytes of `ü` give when read as Latin-1.
  const bodyValues = Object.fromEntries(textBody.map(({ partId }) => [partId, { value: 'Ã¼' }]))
  const readBlob = vi.fn(async () => Buffer.from('ü'))
  const message = await decodeUndeclaredTexts({ textBody, bodyValues } as StoredMessage, 100, readBlob)
  expect(message.bodyValues![0]).toMatchObject({ value: 'ü' })
  expect(readBlob.mock.calls.length).toBeLessThan(10)
})
