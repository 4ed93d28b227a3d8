/*
 * Runs the mail methods of the server from parsing and writing messages to threads, queries,
 * folders and sharing. A new server with two accounts starts before each test, so mailbox ids are
 * predictable and states don't carry over. Messages get in either as raw lines, which are handed
 * straight to the server, or as JMAP objects through Email/set. Results are mostly read back with
 * further method calls. Bob only acts where a test needs a second user.
 */
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import type { JsonObject } from '../shared/lib/json.ts'
import { type MailServer, startMailServer } from './server.ts'
import { TestClient } from './test-client.ts'

const accounts = ['ann@example.org', 'bob@example.org'].map((login) => ({
  login,
  password: 'secret',
  displayName: login,
}))
/**
 * A new account has its standard folders under fixed ids. The tests also use "d" for the drafts
 * and "e" for another folder without naming them here.
 */
const inbox = 'a'
const trash = 'b'

let server: MailServer
let ann: TestClient
let bob: TestClient

beforeEach(async () => {
  server = await startMailServer({ accounts, followsStandards: true, rateLimits: false })
  ann = new TestClient(server, 'ann@example.org', 'secret')
  bob = new TestClient(server, 'bob@example.org', 'secret')
})
afterEach(() => server.close())

/**
 * An empty line among the arguments separates the headers from the body. The result is the
 * server's own message object, not a snapshot: its id and thread can change later, as the test
 * about merged threads shows.
 */
const deliver = (...lines: string[]) => server.deliver('ann@example.org', lines.join('\r\n'))
/**
 * The arguments come after `ids` and can add properties or replace it. If the id isn't found, the
 * result is undefined despite the type.
 */
const get = async (id: string, args: JsonObject = {}) => {
  const { list } = await ann.call<{ list: JsonObject[] }>('Email/get', { ids: [id], ...args })
  return list[0]!
}

test('returns the headers of a message in every form, its parts and their values', async () => {
  // The subject consists of two encoded words on two lines. The whitespace between them doesn't
  // count, so they join to "Grüße". In the text part, the "=" at the end of a line is a soft
  // break, and "=80" is the euro sign in windows-1252.
  const { id } = deliver(
    'From: "Ann, A." <ann@example.org>, =?iso-8859-1?q?J=F6rg?= <j@example.org>',
    'To: Team: a@example.org, B <b@example.org>;, c@example.org (Cee)',
    'Subject: =?utf-8?b?R3LDvMOf?=',
    ' =?utf-8?b?ZQ==?=',
    'Date: Tue, 1 Jul 2025 10:00:00 +0200',
    'X-Two: 1',
    'X-Two: 2',
    'List-Unsubscribe: <https://example.org/u>, <mailto:u@example.org>',
    'Content-Type: multipart/mixed; boundary="outer"',
    '',
    '--outer',
    'Content-Type: multipart/alternative; boundary=inner',
    '',
    '--inner',
    'Content-Type: text/plain; charset=windows-1252',
    'Content-Transfer-Encoding: quoted-printable',
    '',
    '10 =80, soft=',
    ' break',
    '--inner',
    'Content-Type: text/html',
    '',
    '<p>10 &euro;</p>',
    '--inner--',
    '--outer',
    "Content-Type: application/pdf; name*0*=utf-8''R%C3%A9; name*1=sum.pdf",
    'Content-Disposition: attachment',
    'Content-Transfer-Encoding: base64',
    '',
    'aGVs',
    'bG8=',
    '--outer--',
  )
  // A header without ":all" gives a single value, and null if it is missing. With ":all" it gives
  // an array, here with the raw values, which keep the space after the colon.
  const email = await get(id, {
    properties: [
      'from',
      'subject',
      'sentAt',
      'preview',
      'hasAttachment',
      'bodyValues',
      'textBody',
      'htmlBody',
      'attachments',
      'header:To:asGroupedAddresses',
      'header:X-Two:all',
      'header:List-Unsubscribe:asURLs',
      'header:Nope:asText',
    ],
    bodyProperties: ['partId', 'type', 'name', 'size', 'blobId'],
    fetchTextBodyValues: true,
  })
  // The first part with text has the id 2 rather than 1, so code must take ids from the body lists
  // instead of counting. The size 5 is that of the decoded attachment, not of its base64 text.
  // Addresses outside a group are collected under a group whose name is null. The match ignores
  // additional properties.
  expect(email).toMatchObject({
    from: [
      { name: 'Ann, A.', email: 'ann@example.org' },
      { name: 'Jörg', email: 'j@example.org' },
    ],
    subject: 'Grüße',
    sentAt: '2025-07-01T10:00:00+02:00',
    preview: '10 €, soft break',
    hasAttachment: true,
    bodyValues: { 2: { value: '10 €, soft break', isEncodingProblem: false, isTruncated: false } },
    textBody: [{ partId: '2', type: 'text/plain' }],
    htmlBody: [{ partId: '3', type: 'text/html' }],
    attachments: [{ partId: '4', name: 'Résum.pdf', size: 5 }],
    'header:To:asGroupedAddresses': [
      {
        name: 'Team',
        addresses: [
          { name: null, email: 'a@example.org' },
          { name: 'B', email: 'b@example.org' },
        ],
      },
      { name: null, addresses: [{ name: 'Cee', email: 'c@example.org' }] },
    ],
    'header:X-Two:all': [' 1', ' 2'],
    'header:List-Unsubscribe:asURLs': ['https://example.org/u', 'mailto:u@example.org'],
    'header:Nope:asText': null,
  })
  // The blob of a part has its decoded content: the two base64 lines together give "hello".
  const [{ blobId }] = email.attachments as [{ blobId: string }]
  expect(await (await ann.fetch(`/jmap/download/${ann.accountId}/${blobId}/x`)).text()).toBe('hello')
})

test('returns a message as a client has written it', async () => {
  const upload = await ann.fetch(`/jmap/upload/${ann.accountId}/`, { method: 'POST', body: 'file' })
  const { blobId } = await upload.json()
  // The values need encoding on the way out and decoding on the way back: quotes and umlauts in
  // names, a subject longer than a header line, and a text with line breaks and equals signs, one
  // of them at its very end.
  const draft = {
    mailboxIds: { d: true },
    keywords: { $Draft: true, Urgent: true },
    from: [{ name: 'Ann "A" Ä', email: 'ann@example.org' }],
    subject: 'Ein langer Betreff mit Umlauten äöü, der sicher über eine Zeile hinausgeht und noch etwas weiter',
    inReplyTo: ['1@example.org'],
    'header:X-Mine:asText': 'yes',
    bodyValues: { t: { value: 'Grüße\nvon ='.repeat(20) }, h: { value: '<p>Grüße</p>' } },
    textBody: [{ partId: 't', type: 'text/plain' }],
    htmlBody: [{ partId: 'h', type: 'text/html' }],
    attachments: [{ blobId, type: 'image/png', name: 'Bild ü.png', cid: 'pic@x', disposition: 'inline' }],
  }
  const { created } = await ann.call<{ created: Record<string, { id: string }> }>('Email/set', { create: { k: draft } })
  const email = await get(created.k!.id, {
    fetchAllBodyValues: true,
    bodyProperties: ['partId', 'name', 'cid', 'type'],
  })
  const { textBody, bodyValues } = email as { textBody: [{ partId: string }]; bodyValues: Record<string, JsonObject> }
  // "$Draft" comes back in lower case, while "Urgent" keeps its spelling. The draft has no message
  // id, so the server makes one with the domain of the sender.
  expect(email).toMatchObject({
    mailboxIds: { d: true },
    keywords: { $draft: true, Urgent: true },
    from: draft.from,
    subject: draft.subject,
    inReplyTo: draft.inReplyTo,
    messageId: [expect.stringMatching(/@example\.org$/)],
  })
  // "t" is only valid within the request. The stored part has an id from the server, which has to
  // be looked up in `textBody`.
  expect(bodyValues[textBody[0].partId]!.value).toBe(draft.bodyValues.t.value)
  // The inline image follows the text in `textBody`. The type declares just one element, so the
  // cast lets the index 1 pass the type checker.
  expect(textBody[1 as 0]).toMatchObject({ name: 'Bild ü.png', cid: 'pic@x', type: 'image/png' })
})

// In the last case, the line break in the raw value would start a Bcc header of its own. The whole
// message is refused instead of being stored without that line.
test.each([
  ['no mailbox', { mailboxIds: {} }, 'invalidProperties'],
  ['an unknown blob', { attachments: [{ blobId: 'zzzzzzz' }] }, 'blobNotFound'],
  ['two kinds of body', { bodyStructure: { partId: '1' }, textBody: [{ partId: '1' }] }, 'invalidProperties'],
  ['raw headers', { headers: [{ name: 'X', value: 'y' }] }, 'invalidProperties'],
  ['a header within a header', { subject: 'x', 'header:X:asRaw': ' y\r\nBcc: z@example.org' }, 'invalidProperties'],
])('rejects a message with %s', async (_, email, expectedType) => {
  // The properties of the case come last, so the empty `mailboxIds` of the first case replaces the
  // default.
  const response = await ann.call('Email/set', { create: { k: { mailboxIds: { a: true }, ...email } } })
  expect(response).toMatchObject({ notCreated: { k: { type: expectedType } } })
  // `created` is left out entirely, rather than empty, if nothing was created.
  expect(response).not.toHaveProperty('created')
})

test('changing a message changes only the states of the affected types', async () => {
  const { id } = deliver('Subject: x', '', 'x')
  const getStates = async () => {
    // With an empty list of ids, a get method returns no objects but still the current state of
    // its type.
    const responses = await ann.request(
      ...['Email', 'Mailbox', 'Thread'].map((type): [string, JsonObject, string] => [
        `${type}/get`,
        { accountId: ann.accountId, ids: [] },
        type,
      ]),
    )
    return responses.map(([, { state }]) => state as string)
  }
  const [email, mailbox, thread] = await getStates()
  await ann.call('Email/set', { update: { [id]: { 'keywords/$flagged': true } } })
  const flagged = await getStates()
  // A flag affects neither the counts of a mailbox nor the thread, so only the first state
  // differs.
  expect(flagged.map((state, index) => state === [email, mailbox, thread][index])).toEqual([false, true, true])

  // Marks the message as read and moves it in one update. In a patch, null removes the message
  // from a mailbox.
  const update = { [id]: { 'keywords/$seen': true, [`mailboxIds/${inbox}`]: null, [`mailboxIds/${trash}`]: true } }
  await ann.call('Email/set', { ifInState: flagged[0], update })
  // The previous update has already replaced this state. The call fails as a whole, so the message
  // is still there for the checks below.
  expect(await ann.call('Email/set', { ifInState: flagged[0], destroy: [id] })).toMatchObject({ type: 'stateMismatch' })
  expect(await ann.call('Email/changes', { sinceState: email })).toMatchObject({ created: [], updated: [id] })
  // An unread message left the inbox and arrived in the trash as a read one, which affects both
  // mailboxes. Only their counts are listed, so a client needn't fetch the other properties again.
  expect(await ann.call('Mailbox/changes', { sinceState: mailbox })).toMatchObject({
    updated: [inbox, trash],
    updatedProperties: ['totalEmails', 'unreadEmails', 'totalThreads', 'unreadThreads'],
  })
  expect(await get(id, { properties: ['mailboxIds', 'keywords'] })).toEqual({
    id,
    mailboxIds: { [trash]: true },
    keywords: { $flagged: true, $seen: true },
  })
})

test('a late message merges two threads, and the moved messages get new ids', async () => {
  const first = deliver('Subject: Plan', 'Message-ID: <1@x>', '', 'x')
  // Has the same base subject as the first message but doesn't refer to it, so it starts its own
  // thread. The next message refers to the first, but has another subject and stays separate too.
  const second = deliver('Subject: Re: Plan', 'Message-ID: <2@x>', '', 'x')
  const other = deliver('Subject: Other', 'Message-ID: <3@x>', 'References: <1@x>', '', 'x')
  // Has to be saved before the merge, which changes the id in the same object.
  const before = second.id
  // Refers to both messages, and its subject without "AW:" is also "Plan", so it connects their
  // threads.
  const late = deliver('Subject: AW: Plan', 'Message-ID: <4@x>', 'References: <1@x> <2@x>', '', 'x')
  expect(second.id).not.toBe(before)
  expect(new Set([first, second, late].map(({ threadId }) => threadId)).size).toBe(1)
  expect(other.threadId).not.toBe(first.threadId)
  // The old id can still be read, but with the old thread id. A client that holds it gets no
  // error, only outdated data.
  const old = await get(before, { properties: ['threadId', 'subject'] })
  expect(old).toMatchObject({ id: before, subject: 'Re: Plan' })
  expect(old.threadId).not.toBe(second.threadId)
  expect(await ann.call('Thread/get', { ids: [first.threadId] })).toMatchObject({
    list: [{ emailIds: [first.id, second.id, late.id] }],
  })
})

describe('a query', () => {
  const runQuery = async (filter: JsonObject, args: JsonObject = {}) =>
    await ann.call<{ ids: string[]; total?: number }>('Email/query', { filter, ...args })

  test('finds whole words, sizes and threads, and collapses threads', async () => {
    const hello = deliver('Subject: Hello boats', 'Message-ID: <1@x>', '', 'The meeting is on Friday.')
    const reply = deliver('Subject: Re: Hello boats', 'In-Reply-To: <1@x>', '', 'Yes')
    // Makes the next message strictly newer, so that sorting by `receivedAt` puts it first.
    server.clock.advance(1000)
    const other = deliver('Subject: Other', 'From: Boatman <b@example.org>', '', 'x'.repeat(500))
    const findIds = async (filter: JsonObject) => (await runQuery(filter)).ids
    // Words match by their stem: "boat" finds "boats" but not "Boatman", and "meet" finds
    // "meeting". A part from within a word, such as "eeting", finds nothing.
    expect(await findIds({ text: 'boat' })).toEqual([hello.id, reply.id])
    expect(await findIds({ text: 'meet' })).toEqual([hello.id])
    expect(await findIds({ text: 'eeting' })).toEqual([])
    // `minSize` is inclusive and `maxSize` exclusive: a message of exactly `hello.size` bytes is
    // found, one of exactly `other.size` bytes isn't. The reply is smaller than both.
    expect(await findIds({ minSize: hello.size, maxSize: other.size })).toEqual([hello.id])
    expect(await findIds({ operator: 'NOT', conditions: [{ inThread: hello.threadId }] })).toEqual([other.id])
    const newest = {
      sort: [{ property: 'receivedAt', isAscending: false }],
      collapseThreads: true,
      calculateTotal: true,
    }
    // There are three messages in two threads. The total is 2, so it is counted after collapsing.
    expect(await runQuery({ inMailbox: inbox }, newest)).toMatchObject({ ids: [other.id, hello.id], total: 2 })
    const { list } = await ann.call<{ list: JsonObject[] }>('SearchSnippet/get', {
      filter: { text: 'meeting' },
      emailIds: [hello.id],
    })
    // The subject is null because the word doesn't occur in it.
    expect(list).toEqual([{ emailId: hello.id, subject: null, preview: 'The <mark>meeting</mark> is on Friday.' }])
  })

  // The expected ids are indexes into the three delivered messages. Position -1 counts from the
  // end, so 3 - 1 = 2. A position past the end gives an empty page at 0, and a limit of 0 returns
  // everything.
  test.each([
    [
      { position: 1, limit: 1 },
      { ids: [1], position: 1, limit: 1 },
    ],
    [{ position: -1 }, { ids: [2], position: 2 }],
    [{ position: 9 }, { ids: [], position: 0 }],
    [{ limit: 0 }, { ids: [0, 1, 2], position: 0, limit: 0 }],
  ])('returns the page %j', async (args, expected) => {
    const ids = ['1', '2', '3'].map((subject) => deliver(`Subject: ${subject}`, '', 'x').id)
    const response = await runQuery({}, args)
    // Removes what differs between runs or isn't of interest. The rest is compared exactly, so an
    // unexpected `total` would fail the test.
    const { accountId: _, queryState: __, canCalculateChanges: ___, ...page } = response as unknown as JsonObject
    expect(page).toEqual({ ...expected, ids: expected.ids.map((index) => ids[index]) })
  })

  test('returns changes that turn an old result into the new one', async () => {
    const args = { filter: { inMailbox: inbox }, sort: [{ property: 'receivedAt', isAscending: false }] }
    const messages = ['1', '2', '3'].map((n) => deliver(`Subject: ${n}`, `Message-ID: <${n}@x>`, '', 'x'))
    const before = await ann.call<{ ids: string[]; queryState: string }>('Email/query', args)
    // One message arrives and another disappears between the two queries, so both lists of the
    // changes matter.
    deliver('Subject: Re: 1', 'References: <1@x>', '', 'x')
    await ann.call('Email/set', { destroy: [messages[1]!.id] })
    const changes = await ann.call<{ removed: string[]; added: { id: string; index: number }[] }>(
      'Email/queryChanges',
      {
        ...args,
        sinceQueryState: before.queryState,
      },
    )
    // Removals have to come first, because an id may be in both lists if it moved. The indexes are
    // positions in the new result, so the additions are inserted in the order given. Comparing
    // with a new query leaves open which ids the server reports.
    const ids = before.ids.filter((id) => !changes.removed.includes(id))
    for (const { id, index } of changes.added) ids.splice(index, 0, id)
    expect(ids).toEqual((await runQuery(args.filter, args)).ids)
  })
})

describe('folders', () => {
  const createMailbox = (mailbox: JsonObject) => ann.call('Mailbox/set', { create: { k: mailbox } })

  test.each([
    ['the name of a sibling', { name: 'DRAFTS' }, { type: 'alreadyExists', existingId: 'd' }],
    ['a role that is taken', { name: 'X', role: 'sent' }, { type: 'invalidProperties' }],
    ['no parent', { name: 'X', parentId: 'zz' }, { type: 'invalidProperties' }],
  ])('with %s are rejected', async (_, mailbox, error) => {
    expect(await createMailbox(mailbox)).toMatchObject({ notCreated: { k: error } })
  })

  test('can be created before their parents, sorted as a tree, and destroyed when they are empty', async () => {
    // "#top" refers to the creation id of another folder in the same call, which comes after the
    // child here.
    const { created } = await ann.call<{ created: Record<string, { id: string }> }>('Mailbox/set', {
      create: { child: { name: 'A', parentId: '#top' }, top: { name: 'Projects' } },
    })
    const [top, child] = [created.top!.id, created.child!.id]
    const sorted = await ann.call<{ ids: string[] }>('Mailbox/query', {
      sort: [{ property: 'name' }],
      sortAsTree: true,
    })
    // By name alone, "A" would come near the start. As a tree, it follows its parent "Projects"
    // and precedes the folder "e".
    expect(sorted.ids.slice(-2)).toEqual([child, 'e'])
    const { id } = server.deliver('ann@example.org', 'Subject: x\r\n\r\n', 'Projects/A')
    // Each folder is refused for a reason of its own: the parent has a child, the child has a
    // message, and the inbox can't be destroyed.
    const notDestroyed = {
      [top]: { type: 'mailboxHasChild' },
      [child]: { type: 'mailboxHasEmail' },
      a: { type: 'forbidden' },
    }
    expect(await ann.call('Mailbox/set', { destroy: [top, child, 'a'] })).toMatchObject({ notDestroyed })
    // The child comes first, so the parent is empty when its turn comes.
    const destroyed = [child, top]
    expect(await ann.call('Mailbox/set', { destroy: destroyed, onDestroyRemoveEmails: true })).toMatchObject({
      destroyed,
    })
    // The message was in no other mailbox, so it is destroyed along with the folder.
    expect(await ann.call('Email/get', { ids: [id] })).toMatchObject({ notFound: [id] })
  })

  test('can be shared, and the rights are enforced', async () => {
    const { id } = deliver('Subject: ours', '', 'x')
    // By default, the patch replaces everything that Bob may do. A longer path changes a single
    // right.
    const share = (value: unknown, path = `shareWith/${bob.accountId}`) =>
      ann.call('Mailbox/set', { update: { [inbox]: { [path]: value } } })
    await share({ mayReadItems: true })
    const shared = { accountId: ann.accountId }
    expect(await bob.call('Email/query', shared)).toMatchObject({ ids: [id] })
    expect(await bob.call('Mailbox/get', shared)).toMatchObject({
      list: [{ id: inbox, myRights: { mayReadItems: true, mayAddItems: false } }],
    })
    const markSeen = { ...shared, update: { [id]: { 'keywords/$seen': true } } }
    // Reading doesn't include changing keywords. The error concerns this message only, not the
    // whole call.
    expect(await bob.call('Email/set', markSeen)).toMatchObject({ notUpdated: { [id]: { type: 'forbidden' } } })
    await share(true, `shareWith/${bob.accountId}/maySetSeen`)
    expect(await bob.call('Email/set', markSeen)).toMatchObject({ updated: { [id]: null } })
    await share(null)
    // Without any share left, Bob loses access to the account, so he gets an error instead of an
    // empty list.
    expect(await bob.call('Email/query', shared)).toMatchObject({ type: 'forbidden' })
  })

  test('have private metadata for each user, but only with the extension', async () => {
    const path = 'privateMetadata/example.org:tags'
    const update = { [inbox]: { [path]: { version: 1 } } }
    // Without the extension in `using`, the property counts as invalid.
    expect(await ann.call('Mailbox/set', { update })).toMatchObject({
      notUpdated: { a: { type: 'invalidProperties' } },
    })
    for (const client of [ann, bob]) client.using = [...client.using, 'urn:ietf:params:jmap:metadata']
    expect(await ann.call('Mailbox/set', { update })).toMatchObject({ updated: { a: null } })
    const getMetadata = async (client: TestClient) => {
      const args = { accountId: ann.accountId, ids: [inbox], properties: [path, 'role'] }
      return (await client.call<{ list: JsonObject[] }>('Mailbox/get', args)).list[0]
    }
    // The path asks for a single entry, but the response nests it in `privateMetadata`.
    expect(await getMetadata(ann)).toEqual({
      id: inbox,
      role: 'inbox',
      privateMetadata: { 'example.org:tags': { version: 1 } },
    })
    await ann.call('Mailbox/set', { update: { [inbox]: { [`shareWith/${bob.accountId}`]: { mayReadItems: true } } } })
    // Bob needs the share to read the mailbox at all. He gets an empty object, so Ann's entry
    // isn't revealed to him.
    expect(await getMetadata(bob)).toEqual({ id: inbox, role: 'inbox', privateMetadata: {} })
  })
})
