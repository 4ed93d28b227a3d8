/*
 * Checks the errors of the parser directly and the rest from the outside: a script is saved
 * through JMAP requests, a message is handed to a running server, and the resulting folders, flags
 * or sent mails are compared. A script acts when a message arrives, so activateScript has to come
 * before deliverAndDescribe. Each test gets its own server and client, so messages, scripts and
 * replies don't carry over.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { asText, last } from '../../server/mime/headers.ts'
import { messageHeaders } from '../../server/mime/parse.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { type MailServer, startMailServer } from '../server.ts'
import { TestClient } from '../test-client.ts'
import { parseScript } from './parse-script.ts'

// Lines count from 1 and columns from 0. A missing token is reported at the end of the source, so
// "keep" alone gives column 4. A quote that is never closed fits no kind of token, so the error
// points at the quote.
test.each([
  ['fileinto "X";', 'Undeclared extension "fileinto" at line 1, column 0.'],
  ['if true {\n  keep;', 'Unexpected end of file at line 2, column 7.'],
  ['keep', 'Unexpected end of file at line 1, column 4.'],
  ['if size 5 { keep "x"; }', 'Wrong number of arguments for "keep" at line 1, column 12.'],
  ['keep "x', 'Unexpected character at line 1, column 5.'],
])('rejects the script %j: %s', (script, error) => {
  expect(() => parseScript(script)).toThrow(error)
})

const accounts = ['ann', 'ben'].map((name) => ({
  login: `${name}@example.org`,
  password: 'secret',
  displayName: name,
  mailboxes: [{ path: 'Work/Plans' }],
}))
let server: MailServer
let ann: TestClient

beforeEach(async () => {
  server = await startMailServer({ accounts })
  ann = new TestClient(server, 'ann@example.org', 'secret')
})
afterEach(() => server.close())

/** Saves and activates a script. */
async function activateScript(script: string): Promise<JsonObject> {
  const { accountId } = ann
  // Both calls go out in one request: "#b" refers to the blob that the first one creates, "#k"
  // below to the script that the second one creates.
  const create = { k: { name: '', blobId: '#b' } }
  const [, [, response]] = (await ann.request(
    ['Blob/upload', { accountId, create: { b: { data: [{ 'data:asText': script }] } } }, 'b'],
    ['SieveScript/set', { accountId, create, onSuccessActivateScript: '#k' }, 's'],
  )) as [unknown, [string, JsonObject]]
  return response
}

/**
 * The plus in the sender gives the tests for "user" and "detail" something to split, and the euro
 * sign puts a character outside ASCII into the body. The empty line ends the headers, so
 * additional ones must come before it.
 */
const createMessage = (subject: string, ...headers: string[]) =>
  [
    'From: Cleo <cleo+news@example.net>',
    'To: ann@example.org',
    `Subject: ${subject}`,
    ...headers,
    '',
    'Bread, 5 €',
  ].join('\r\n')

/** Delivers a message. Returns its folders and flags. */
function deliverAndDescribe(...parts: Parameters<typeof createMessage>): string {
  const message = server.receive('ann@example.org', createMessage(...parts))
  if (!message) return 'nothing'
  const { mailboxes } = server.account('ann@example.org')
  return [...[...message.mailboxIds].map((id) => mailboxes.get(id)!.name), ...message.keywords].join(' ')
}

// The expected flags are those of the last filing: in the fifth row Work is filed with a and b,
// then the Inbox with a, and only a remains. An unknown variable expands to nothing, which every
// subject contains, hence Work. The result of an expansion isn't expanded again, so the key built
// around "_" stays literal. The score 10 is at least 9 only as a number, since as text it sorts
// before 9.
test.each([
  ['keep;', 'Inbox'],
  ['discard;', 'nothing'],
  ['keep; discard;', 'nothing'],
  ['keep; fileinto "Work";', 'Work'],
  ['addflag "a"; keep; addflag "b"; fileinto "Work";', 'Work Inbox a'],
  ['fileinto :copy "INBOX"; addflag "a"; discard;', 'Inbox'],
  ['addflag "a"; fileinto :copy "INBOX"; addflag "b";', 'Inbox a b'],
  ['fileinto "work/plans";', 'Plans'],
  ['fileinto "Nowhere";', 'Inbox'],
  ['fileinto :create "New/Deep";', 'Deep'],
  ['fileinto :copy "Work"; fileinto "Work/Plans";', 'Work Plans'],
  ['addflag "\\\\Seen"; fileinto :copy :mailboxid "d" "INBOX"; addflag "\\\\Flagged";', 'Drafts Inbox $seen $flagged'],
  ['if mailboxidexists "zz" { discard; } elsif mailboxexists "Work" { fileinto "Work"; } else { discard; }', 'Work'],
  ['if header :contains "subject" ["x", "BREAD"] { fileinto "Work"; stop; } discard;', 'Work'],
  ['if not header :is "subject" "bread" { discard; }', 'nothing'],
  // biome-ignore lint/suspicious/noTemplateCurlyInString: variables of the script
  ['if header :matches "subject" "* and *" { set :lower "p" "${2}"; fileinto "Work/${p}"; }', 'Plans'],
  // biome-ignore lint/suspicious/noTemplateCurlyInString: a variable of the script
  ['if header :contains "subject" "${unknown}" { fileinto "Work"; }', 'Work'],
  ['if header :contains "subject" ["$${_}{unknown}", "b\\\\read"] { fileinto "Work"; }', 'Inbox'],
  ['if allof (address :user "from" "cleo", address :detail "from" "news") { fileinto "Work"; }', 'Work'],
  ['if anyof (size :over 1K, body :contains "5 €", exists "X-Nothing") { fileinto "Work"; }', 'Work'],
  ['if header :value "ge" :comparator "i;ascii-numeric" "X-Score" "9" { discard; }', 'nothing'],
  ['if envelope :domain "from" "example.net" { fileinto "Work"; }', 'Work'],
  ['if date :value "lt" "date" "year" "2020" { fileinto "Work"; }', 'Work'],
  ['# fileinto "Work";\nif duplicate { discard; }', 'Inbox'],
])('%s files a message in: %s', async (script, expected) => {
  const extensions =
    'fileinto copy mailbox mailboxid imap4flags variables body envelope relational subaddress date duplicate ' +
    'comparator-i;ascii-numeric'
  const required = extensions.split(' ').map((name) => `"${name}"`)
  // Without this check, a script that was never activated could pass the rows that expect the
  // Inbox for the wrong reason.
  expect(await activateScript(`require [${required.join(', ')}];\r\n${script}`)).toHaveProperty(
    'created.k.isActive',
    true,
  )
  expect(deliverAndDescribe('Bread and Plans', 'X-Score: 10', 'Date: Fri, 1 Mar 2019 10:00:00 +0100')).toBe(expected)
})

test('a script that requires an unknown extension has no effect', async () => {
  // Saving succeeds, as the extension matters only when the script runs. If "discard" were carried
  // out, the result below would be "nothing".
  expect(await activateScript('require "nonsense"; discard;')).toHaveProperty('created')
  expect(deliverAndDescribe('Hello')).toBe('Inbox')
})

test('only one redirect is executed, and never in a loop', async () => {
  await activateScript('redirect "ben@example.org"; redirect "cleo@example.net";')
  // A redirect cancels the implicit keep, so nothing is stored, although the second redirect isn't
  // sent either.
  expect(deliverAndDescribe('Hello')).toBe('nothing')
  expect(server.sent()).toMatchObject([{ from: 'cleo+news@example.net', to: ['ben@example.org'] }])
  await activateScript('redirect "ann@example.org";')
  deliverAndDescribe('Hello')
  // The first message wasn't stored, so this is the second one, which stays instead of being sent
  // to its own recipient again.
  expect(server.account('ann@example.org').messages.inOrder()).toHaveLength(1)
})

test('the vacation response is a script, and only one script is active', async () => {
  const created = (await activateScript('discard;')).created as { k: { id: string } }
  const getActiveScripts = async () => {
    const { list } = await ann.call<{ list: JsonObject[] }>('SieveScript/get', { ids: null })
    // The id of the vacation script isn't known here, so its name stands for it.
    return list.filter(({ isActive }) => isActive).map(({ id, name }) => (name === 'vacation' ? name : id))
  }
  expect(await getActiveScripts()).toEqual([created.k.id])
  const vacation = { isEnabled: true, subject: 'Away "until" May', textBody: 'Back soon' }
  await ann.call('VacationResponse/set', { update: { singleton: vacation } })
  expect(await ann.call('VacationResponse/get')).toMatchObject({
    list: [{ id: 'singleton', toDate: null, ...vacation }],
  })
  expect(await getActiveScripts()).toEqual(['vacation'])
  await ann.call('VacationResponse/set', { update: { singleton: { isEnabled: false } } })
  // Switching the vacation response off doesn't bring the earlier script back.
  expect(await getActiveScripts()).toEqual([])
})

test('a sender gets only one vacation response until its text changes, and programs get none', async () => {
  const getReplies = () =>
    server.sent().map(({ to, source }) => [to[0], asText(last(messageHeaders(source), 'Subject') ?? '')])
  const set = (patch: JsonObject) => ann.call('VacationResponse/set', { update: { singleton: patch } })
  await set({ isEnabled: true, textBody: 'Away', htmlBody: '<p>Away</p>', fromDate: '2021-03-01T09:00:00Z' })
  for (const headers of [[], [], ['List-Id: <x>'], ['Precedence: bulk'], ['To: others@example.org']]) {
    expect(deliverAndDescribe('Bröt', ...headers)).toBe('Inbox')
  }
  // Five deliveries lead to one reply. As no subject is set, the reply takes that of the message,
  // with "Auto: " before it.
  expect(getReplies()).toEqual([['cleo+news@example.net', 'Auto: Bröt']])
  await set({ isEnabled: false })
  await set({ isEnabled: true })
  deliverAndDescribe('Again')
  // Switching the response off and on doesn't make the server forget who got a reply.
  expect(getReplies()).toHaveLength(1)
  await set({ subject: 'Gone' })
  deliverAndDescribe('Again')
  expect(getReplies().slice(1)).toEqual([['cleo+news@example.net', 'Gone']])
  await set({ textBody: 'Still away', toDate: '2021-04-01T09:00:00Z' })
  deliverAndDescribe('Again')
  // The changed text alone would bring a third reply, but the end date has passed.
  expect(getReplies()).toHaveLength(2)
})
