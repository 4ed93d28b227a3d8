/*
 * Runs tests against a real Dovecot server: what it stores, what it offers, and how Tavro's search
 * works on top of it. All tests talk to one server, which is started before them and closed after
 * them. The first two use a sample account directly over IMAP, while the last one stores its own
 * messages under a separate login and searches them through a Tavro instance that it starts
 * itself.
 */
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import { sampleAccounts } from '../mailserver/samples/sample-accounts.ts'
import type { MessagePage } from '../shared/mail/mail.ts'
import { type Dovecot, startDovecot, testsDovecot, WRONG_PASSWORD } from './dovecot.ts'
import { ImapClient } from './imap.ts'
import { Client, startTavro, testProvider } from './tavro.ts'

// In CI this is not reached, because testsDovecot is true there even without an installation, and
// startDovecot() then fails the suite instead of skipping it.
if (!testsDovecot)
  console.warn('SKIPPED: the tests with Dovecot, which is not installed. Run tools/install-dovecot.sh to install it.')

describe.runIf(testsDovecot)('Dovecot in tests', () => {
  const account = sampleAccounts(new Date())[0]!
  let dovecot: Dovecot

  beforeAll(async () => {
    dovecot = await startDovecot()
  }, 60_000)
  // The server is undefined if it couldn't be started, and this hook runs nevertheless.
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

  test('finds phrases with a line break, umlauts that HTML writes as "&uuml;", and names without accents', async () => {
    const types = ['text/plain', 'text/plain; format=flowed', 'text/html']
    const texts = [
      'zahlbar in\r\ndrei Raten für',
      'zahlbar in drei \r\nRaten für',
      '<p>zahlbar\r\nin drei Raten f&uuml;r',
    ]
    // Each text becomes two messages with the same subject, one written as it is and one in
    // base64. Three texts therefore give the subjects 0, 0, 1, 1, 2 and 2, which is what each
    // phrase below has to find.
    const sources = texts.flatMap((text, index) => {
      const header = `Subject: ${index}\r\nContent-Type: ${types[index]}; charset=utf-8\r\nContent-Transfer-Encoding:`
      return [`${header} 8bit\r\n\r\n${text}`, `${header} base64\r\n\r\n${Buffer.from(text).toString('base64')}`]
    })
    // Has the same words in another order, and in plain text "&uuml;" is not an umlaut. So none of
    // the three German queries may find it.
    const other = 'Subject: other\r\nContent-Type: text/plain\r\n\r\nRaten in drei\r\nzahlbar, f&uuml;r'
    const fromGarcia = 'From: José García <jg@tavro.test>\r\nSubject: réunion'
    const messages = [...sources, other, fromGarcia].map((source) => ({
      mailboxes: ['INBOX'],
      receivedAt: new Date(),
      source: Buffer.from(source),
    }))
    const login = 'phrases@tavro.test'
    await dovecot.addAccount({ login, displayName: '', password: 'any', messages })
    const tavro = await startTavro([testProvider(dovecot.imapPort)])
    onTestFinished(tavro.close)
    const client = new Client(tavro.url)
    const { primaryAccountId } = await client.signIn(login, 'any')
    const find = async (query: string) => {
      const { body } = await client.get<MessagePage>('api/messages', { accountId: primaryAccountId!, query })
      return body.items.map(({ subject }) => subject).toSorted()
    }
    for (const query of ['"zahlbar in drei Raten"', 'für', '"Raten für"'])
      expect(await find(query), query).toEqual(['0', '0', '1', '1', '2', '2'])
    expect(await find('jose garcia reunion')).toEqual(['réunion'])
  })
})
