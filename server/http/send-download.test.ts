/*
 * Checks that `sendFile` gives up its reserved memory before the client has read anything, and
 * that the content still arrives unchanged.
 */
import { PassThrough } from 'node:stream'
import { expect, test } from 'vitest'
import { ATTACHMENT_LIMIT } from '../../shared/lib/attachment-limit.ts'
import type { SignedInExchange } from './route.ts'
import { sendFile } from './send-download.ts'
import { Transfers } from './transfers.ts'

test('a large file does not stay in memory during a slow download, and arrives completely', async () => {
  const transfers = new Transfers()
  const person = (username: string) => ({ server: { id: 'home' }, jmap: { username, primaryAccountId: 'home' } })
  const begin = (session: ReturnType<typeof person>) =>
    transfers.begin('download', session, 'BUSY', { bufferedBytes: ATTACHMENT_LIMIT })
  const slow = person('slow')
  const transfer = await begin(slow)
  // Together with the slow download, 16 transfers now have a whole attachment reserved each.
  for (let index = 0; index < 15; index++) await begin(person(`person ${index}`))

  const response = Object.assign(new PassThrough(), { setTimeout() {}, writeHead() {} })
  const exchange = { session: slow, transfer, response } as unknown as SignedInExchange
  const bytes = Buffer.alloc(3_000_000, 'large ')
  // Not awaited, because it can't finish yet: 3,000,000 bytes are more than the PassThrough
  // buffers, and nothing reads from it until the loop below.
  const sent = sendFile(exchange, 'Attachment', async () => ({ name: 'film', bytes }))
  await begin(person('another'))

  const chunks: Buffer[] = []
  for await (const chunk of response) chunks.push(chunk as Buffer)
  await sent
  expect(Buffer.concat(chunks).equals(bytes)).toBe(true)
})
