import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { sampleAccounts } from '../mailserver/samples/sample-accounts.ts'
import { type Dovecot, startDovecot, testsDovecot, WRONG_PASSWORD } from './dovecot.ts'
import { ImapClient } from './imap.ts'

if (!testsDovecot) console.warn('SKIPPED: the tests against Dovecot, which is missing (tools/install-dovecot.sh).')

describe.runIf(testsDovecot)('a real Dovecot', () => {
  const account = sampleAccounts(new Date())[0]!
  let dovecot: Dovecot

  beforeAll(async () => {
    dovecot = await startDovecot()
  }, 60_000)
  afterAll(() => dovecot?.close())

  test('keeps the mail of an account', async () => {
    const messages = [...(account.messages ?? [])]
    await dovecot.addAccount({ ...account, messages })
    const [sent] = await dovecot.messagesIn(account.login, 'Sent Items')
    expect(sent?.source).toEqual(messages.find(({ mailboxes }) => mailboxes[0] === 'Sent Items')?.source)
  })

  test('offers what the bridge uses where it can, and refuses a wrong password', async () => {
    const client = await ImapClient.connect(dovecot.imapPort, account.login, account.password)
    const wanted = ['CONDSTORE', 'SORT', 'UIDPLUS', 'MOVE', 'SPECIAL-USE']
    expect(await client.capabilities()).toEqual(expect.arrayContaining(wanted))
    await client.close()
    const refused = ImapClient.connect(dovecot.imapPort, account.login, WRONG_PASSWORD)
    await expect(refused).rejects.toThrow('AUTHENTICATIONFAILED')
  })
})
