import { afterAll, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import { anna } from '../../../mailserver/test-people.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { scopeManifest } from './export-manifest.ts'
import { TransferMail } from './transfer-mail.ts'

const mail = await startMailServer({ accounts: [anna], rateLimits: false })
const connection = await connectionFor(mail, anna)
const messages = Array.from({ length: 12 }, (_, index) =>
  mail.deliver(anna.login, `Subject: ${index}\r\n\r\nHello\r\n`),
)
afterAll(() => mail.close())

test.each([
  ['counts too many messages', /"total":\d+/g, '"total":1000', { status: 502 }],
  [
    'lists one that it never returns',
    `"id":"${messages[5]!.id}"`,
    '"id":"zzz"',
    { status: 409, code: 'EXPORT_CHANGED' },
  ],
])('stops preparing an export if the index of the mail server %s', async (_, pattern, replacement, error) => {
  const fetcher: Fetcher = async (url, init) => {
    const response = await fetch(url, init)
    return new Response((await response.text()).replaceAll(pattern, replacement), response)
  }
  const account = new TransferMail(withChanges(connection, { fetcher }), mail.account(anna.login).id)
  const manifest = scopeManifest(account, { kind: 'account' }, AbortSignal.timeout(5000))
  await expect(manifest).rejects.toMatchObject(error)
})
