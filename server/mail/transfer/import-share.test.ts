/*
 * Plays the uploads of one session through seven hours of passed-in time. Each step builds on the
 * counts and limits that the earlier ones left, so their order matters.
 */
import { expect, test } from 'vitest'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import { Failure } from '../../lib/failure.ts'
import { uploadWithinShare } from './import-share.ts'

test('after an import has reached the upload limit, it leaves a part of it to the user in each hour', async () => {
  const session = {} as JmapDiscovery
  const upload = (now: number, size: number, send = async () => 'uploaded') =>
    uploadWithinShare(session, { size, now }, send)
  expect(await upload(0, 100)).toBe('uploaded')
  const limits = { retryAfter: 60, uploadLimits: { files: 10, bytes: 100 } }
  const limitReached = Object.assign(new Failure(429, 'FILE_UPLOAD_LIMIT', 'Wait.'), limits)
  await expect(upload(0, 1, () => Promise.reject(limitReached))).rejects.toBe(limitReached)

  const HOUR = 3_600_000
  expect(await upload(60_000, 60)).toBe('uploaded')
  // 60 + 11 exceeds 70, the share of 100 bytes. The wait ends two minutes before the hour: 3600 -
  // 120 = 3480 seconds.
  await expect(upload(60_000, 11)).rejects.toMatchObject({ code: 'FILE_UPLOAD_LIMIT', retryAfter: 3480 })
  for (let count = 0; count < 7; count++) expect(await upload(60_000 + 5 * HOUR, 1)).toBe('uploaded')
  await expect(upload(61_000 + 5 * HOUR, 1)).rejects.toMatchObject({ retryAfter: 3479 })
  expect(await upload(60_000 + 6 * HOUR, 90)).toBe('uploaded')

  // The operator has raised the limit.
  await expect(upload(60_000 + 6.9 * HOUR, 20)).rejects.toMatchObject({ retryAfter: 240 })
  // The wait is now 0. As 90 + 20 = 110 bytes succeed despite the known limit of 100, that limit
  // is forgotten.
  expect(await upload(300_000 + 6.9 * HOUR, 20)).toBe('uploaded')
  for (let count = 0; count < 7; count++) expect(await upload(60_000 + 7 * HOUR, 90)).toBe('uploaded')
})
