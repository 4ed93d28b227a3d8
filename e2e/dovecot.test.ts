import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { sampleAccounts } from '../mailserver/samples/sample-accounts.ts'
import { type Dovecot, startDovecot, testsDovecot, WRONG_PASSWORD } from './dovecot.ts'
import { ImapClient } from './imap.ts'

if (!testsDovecot)
  console.warn('SKIPPED: the tests with Dovecot, which is not installed. Run tools/install-dovecot.sh to install it.')

describe.runIf(testsDovecot)('Dovecot in tests', () => {
  const account = sampleAccounts(new Date())[0]!
  let dovecot: Dovecot

  beforeAll(async () => {
    dovecot = await startDovecot()
  }, 60_000)
  afterAll(() => dovecot?.close())

  test('contains the messages of an account', async () => {
    const messages = [...(account.messages ?? [])]
    await dovecot.addAccount({ ...account, messages })
    const [sent] = await dovecot.messagesIn(account.login, 'Sent Items')
    expect(sent?.source).toEqual(messages.find(({ mailboxes }) => mailboxes[0] === 'Sent Items')?.source)
  })

  test('offers the optional extensions that the bridge uses, and rejects a wrong password', async () => {
    const client = await ImapClient.connect(dovecot.imapPort, account.login, account.password)
    const extensions = ['CONDSTORE', 'SORT', 'UIDPLUS', 'MOVE', 'SPECIAL-USE']
    expect(await client.capabilities()).toEqual(expect.arrayContaining(extensions))
    await client.close()
    const attempt = ImapClient.connect(dovecot.imapPort, account.login, WRONG_PASSWORD)
    await expect(attempt).rejects.toThrow('AUTHENTICATIONFAILED')
  })
})
