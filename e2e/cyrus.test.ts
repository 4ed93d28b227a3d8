/*
 * Checks the Cyrus test server itself, without Tavro in between: that a sample account is filled
 * completely, and that mail submitted to it ends up in `received`. One server and one account
 * serve both tests. `call` sends a single JMAP method through `request`, which signs in with each
 * request, while folders are also read over IMAP.
 */
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { sampleAccounts } from '../mailserver/samples/sample-accounts.ts'
import { type Cyrus, startCyrus, testsCyrus } from './cyrus.ts'

if (!testsCyrus)
  console.warn('SKIPPED: the tests with Cyrus, which is not installed. Run tools/install-cyrus.sh to install it.')

describe.runIf(testsCyrus)('Cyrus in tests', () => {
  const account = sampleAccounts(new Date())[0]!
  // The same list fills the account and serves as the expected content.
  const messages = [...(account.messages ?? [])]
  let cyrus: Cyrus

  beforeAll(async () => {
    cyrus = await startCyrus()
    await cyrus.addAccount({ ...account, messages })
  }, 60_000)
  afterAll(() => cyrus?.close())

  async function request<T>(path: string, body?: object): Promise<T> {
    const authorization = `Basic ${btoa(`${account.login}:${account.password}`)}`
    // An empty path resolves to the session address itself. Without a body, `JSON.stringify` gives
    // `undefined`, so the GET request carries none.
    const response = await fetch(new URL(path, cyrus.jmapUrl), {
      method: body ? 'POST' : 'GET',
      headers: { authorization, 'content-type': 'application/json' },
      body: JSON.stringify(body),
    })
    expect(response.status).toBe(200)
    return (await response.json()) as T
  }

  async function call<T>(method: string, parameters: object): Promise<T> {
    const session = await request<{ apiUrl: string; capabilities: object }>('')
    const { methodResponses } = await request<{ methodResponses: [string, T, string][] }>(session.apiUrl, {
      using: Object.keys(session.capabilities),
      methodCalls: [[method, { accountId: account.login, ...parameters }, '0']],
    })
    // JMAP reports a failed method with status 200 and the name `error`, so the status alone
    // wouldn't reveal it.
    expect(methodResponses[0]?.[0]).toBe(method)
    return methodResponses[0]![1]
  }

  test('contains all folders with their roles and messages', async () => {
    const { list } = await call<{ list: { name: string; role: string | null; totalEmails: number }[] }>(
      'Mailbox/get',
      {},
    )
    const roles = Object.fromEntries(list.map(({ name, role }) => [name, role]))
    expect(roles).toMatchObject({ Inbox: 'inbox', 'Deleted Items': 'trash', 'Sent Items': 'sent', Recipes: null })
    // The sum counts a message once per folder, so it equals the number of messages only while
    // each lies in a single folder.
    expect(list.reduce((sum, { totalEmails }) => sum + totalEmails, 0)).toBe(messages.length)
  })

  test('receives the messages that a client sends', async () => {
    const [sent] = await cyrus.messagesIn(account.login, 'Sent Items')
    expect(sent?.source).toEqual(messages.find(({ mailboxes }) => mailboxes[0] === 'Sent Items')?.source)

    // Any message from this account will do. The recipient is set by the envelope below, not by
    // the headers of the message.
    const { ids } = await call<{ ids: string[] }>('Email/query', { filter: { from: account.login }, limit: 1 })
    const { list } = await call<{ list: { id: string }[] }>('Identity/get', {})
    await call('EmailSubmission/set', {
      create: {
        one: {
          emailId: ids[0],
          identityId: list[0]?.id,
          envelope: { mailFrom: { email: account.login }, rcptTo: [{ email: 'jonas@tavro.test' }] },
        },
      },
    })
    // The lengths have to match too, so exactly one message may have arrived.
    expect(cyrus.received).toMatchObject([{ from: account.login, to: ['jonas@tavro.test'] }])
  })
})
