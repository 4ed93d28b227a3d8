/*
 * Checks that the mail server reads the source of a message only when a response needs it. The
 * test wraps 20,000 generated messages to count these reads, then requests one page of
 * conversations and compares the count with the size of the page.
 */
import { expect, test } from 'vitest'
import { bulkMessages } from './bulk-messages.ts'
import type { SeedMessage } from './seed.ts'
import { startMailServer } from './server.ts'
import { TestClient } from './test-client.ts'

test('a page of a large folder creates only the sources of its own messages', async () => {
  let readCount = 0
  const countReads = (message: SeedMessage): SeedMessage => ({
    mailboxes: message.mailboxes,
    receivedAt: message.receivedAt,
    threading: message.threading,
    // This has to be a getter. Copying the message with a spread would read each source right
    // away.
    get source() {
      readCount++
      return message.source
    },
  })
  const messages = bulkMessages({ count: 20_000, until: new Date() }).map(countReads)
  const account = { login: 'ann@example.org', password: 'secret', displayName: 'Ann', messages }
  const server = await startMailServer({ accounts: [account] })
  const ann = new TestClient(server, account.login, account.password)
  const { accountId } = ann
  const [query, get] = await ann.request(
    [
      'Email/query',
      {
        accountId,
        filter: { inMailbox: 'a' },
        sort: [{ property: 'receivedAt', isAscending: false }],
        collapseThreads: true,
        calculateTotal: true,
        limit: 50,
      },
      'q',
    ],
    ['Email/get', { accountId, '#ids': { resultOf: 'q', name: 'Email/query', path: '/ids' } }, 'g'],
  )
  await server.close()
  // Eight messages belong to three conversations, so there are 20,000 / 8 * 3 = 7500.
  expect(query![1].total).toBe(7500)
  expect(get![1].list).toHaveLength(50)
  expect(readCount).toBeLessThanOrEqual(100)
})
