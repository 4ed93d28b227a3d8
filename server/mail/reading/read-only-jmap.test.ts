/*
 * Runs `ReadOnlyJmap` against a mail server that exists only as a fetcher function. A call goes
 * through a real `JmapConnection` to the fetcher, which reads `methodCalls` from the request body
 * and answers by method name. The tests then check the result, and often which methods or
 * properties were requested. Some depend on what an earlier call on the same session left behind,
 * such as the part counts that a list stores and `message` uses later. The tests about downloads
 * and paging bring a fetcher of their own.
 */
import { expect, test, vi } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import type { ServerEntry } from '../../config-types.ts'
import { MAIL, QUOTA, SUBMISSION } from '../../jmap/capabilities.ts'
import { JmapConnection } from '../../jmap/connection.ts'
import type { JmapDiscovery } from '../../jmap/discovery.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { ReadOnlyJmap } from './read-only-jmap.ts'

const server: ServerEntry = {
  id: 'mail',
  sessionUrl: 'https://mail.test/session',
  allowedOrigins: ['https://mail.test'],
  allowLoopbackHttp: false,
  drafts: true,
  sending: true,
}
const capabilities = [MAIL, QUOTA, SUBMISSION]
/**
 * Some expectations come from these limits: `batchSize` bounds a page if no limit is given, and
 * `maxSizeUpload` becomes `uploadBytes`. The cast allows leaving out fields that the tests don't
 * need.
 */
const session = {
  apiUrl: 'https://mail.test/api',
  uploadUrl: 'https://mail.test/upload',
  accounts: [{ id: 'a', name: 'Ada', readOnly: false, capabilities }],
  accountCapabilities: { a: { [SUBMISSION]: { maxRecipientsPerEmail: 500 } } },
  capabilities,
  coreLimits: { maxSizeUpload: 10_000_000 },
  batchSize: 50,
} as unknown as JmapDiscovery

/** Returns a service whose mail server gives fixed responses, and the list of all called methods. */
function withResponses(
  responses: Record<string, JsonObject | [string, JsonObject, string][] | ((args: JsonObject) => JsonObject)>,
  changes: Partial<JmapDiscovery> = {},
  settings: Partial<ServerEntry> = {},
) {
  const calledMethods: string[] = []
  const fetcher: Fetcher = async (_, { body }) => {
    const calls: [string, JsonObject, string][] = JSON.parse(String(body)).methodCalls
    const methodResponses = calls.flatMap(([method, args, callId]) => {
      calledMethods.push(method)
      // A method without an entry gets an empty object, so a test lists just the answers it cares
      // about. A function can choose its answer by the requested ids or properties.
      const fixed = responses[method] ?? {}
      const response = typeof fixed === 'function' ? fixed(args) : fixed
      if (!Array.isArray(response)) return [[method, { accountId: 'a', ...response }, callId]]
      // Arrays are sent as they are, without an added `accountId`, so that a test can return
      // errors or a wrong account. The id `tavro` is swapped for the id of the call being
      // answered; a different one stays and looks like the answer to another call.
      return response.map(([name, args, id]) => [name, args, id === 'tavro' ? callId : id])
    })
    return Response.json({ methodResponses })
  }
  const connection = new JmapConnection(
    { ...server, ...settings },
    { ...session, ...changes },
    async () => 'Basic x',
    fetcher,
  )
  return { mail: new ReadOnlyJmap(connection, 'a'), calledMethods }
}

test('rejects other accounts and writing methods without a request', async () => {
  const { mail, calledMethods } = withResponses({})
  const refusal = expect.objectContaining({ status: 400, code: 'INVALID_ACCOUNT' })
  // The constructor throws synchronously, so it needs a wrapper function, while `call` returns a
  // rejected promise.
  expect(() => new ReadOnlyJmap(mail.connection, 'b')).toThrow(refusal)
  await expect(mail.call('Email/set')).rejects.toMatchObject({ status: 405, code: 'READ_ONLY' })
  expect(calledMethods).toEqual([])
})

test.each<[string, [string, JsonObject, string][], string]>([
  ['a response for another account', [['Email/changes', { accountId: 'b' }, 'tavro']], 'METHOD_FAILED'],
  ['a response for another call', [['Email/changes', { accountId: 'a' }, 'other']], 'METHOD_FAILED'],
  ['an expired state', [['error', { type: 'cannotCalculateChanges' }, 'tavro']], 'CHANGES_EXPIRED'],
  ['a missing permission', [['error', { type: 'forbidden' }, 'tavro']], 'PERMISSION_DENIED'],
  ['an account that is no longer shared', [['error', { type: 'accountNotFound' }, 'tavro']], 'PERMISSION_DENIED'],
])('reports %s', async (_, response, code) => {
  await expect(withResponses({ 'Email/changes': response }).mail.call('Email/changes')).rejects.toMatchObject({ code })
})

test('tells the operator what the mail server cannot do, such as a search without an index', async () => {
  // `serverFail` has no entry of its own in `readFailures`, so the user's message is the general
  // one. The name of the method has to reach the operator through `logMessage`.
  const { mail } = withResponses({ 'Email/query': [['error', { type: 'serverFail' }, 'tavro']] })
  await expect(mail.messages()).rejects.toMatchObject({ logMessage: expect.stringContaining('Email/query') })
})

test('ignores messages beyond the requested number', async () => {
  const ids = Array.from({ length: 500 }, (_, index) => `m${index}`)
  const { mail, calledMethods } = withResponses({ 'Email/query': { ids, queryState: '1' }, 'Email/get': { list: [] } })
  // The server sends 500 ids although a page has 50. The next page must start at 50, or 450
  // messages would be skipped. The empty list of rows has no influence on the position.
  expect(await mail.messages()).toMatchObject({ nextPosition: 50 })
  expect(calledMethods).toEqual(['Email/query', 'Email/get'])
})

test('never requests the parts of a message that has too many for Stalwart', async () => {
  // The sizes choose the path. Up to 196,605 bytes (3 × 65,535), parts are read with `Email/get`;
  // from 2,000,000, the list assumes attachments without a check; in between, it asks
  // `Email/parse`. So `short` is read, `film` is skipped, and `photos` and `endless` are parsed.
  const sizes = { short: 1000, photos: 400_000, endless: 400_000, film: 9_000_000 }
  const ids = Object.keys(sizes)
  const idsWithParts = new Set<unknown>()
  const part = (partId: number) => ({ partId: String(partId), type: 'image/jpeg', disposition: 'attachment' })
  const { mail } = withResponses(
    {
      'Email/query': { ids, queryState: 's', total: ids.length },
      'Email/get': ({ ids: requestedIds = ids, properties }) => {
        if ((properties as string[]).includes('attachments'))
          for (const id of requestedIds as string[]) idsWithParts.add(id)
        // `photos` claims to have no attachment, so only the image in its `htmlBody` can turn its
        // flag to true.
        const row = (id: string) => ({ id, blobId: id, size: sizes[id as 'film'], hasAttachment: id !== 'photos' })
        return { list: (requestedIds as string[]).map(row) }
      },
      'Email/parse': ({ blobIds }) => ({
        parsed: Object.fromEntries(
          (blobIds as string[]).map((id) => [
            id,
            { attachments: [part(id === 'endless' ? 65_536 : 3)], htmlBody: [part(2)] },
          ]),
        ),
      }),
    },
    { legacyCalendarAlerts: true },
  )
  const { items } = await mail.messages()
  expect(items.map(({ hasAttachment }) => hasAttachment)).toEqual([true, true, true, true])
  expect([...idsWithParts]).toEqual(['short'])
  // The list has already stored that `endless` has a part numbered 65,536, one above the highest
  // allowed. It did not inspect `film`, so opening that message parses it first, and its part
  // numbers 2 and 3 let the read go on.
  await expect(mail.message('endless')).rejects.toMatchObject({ code: 'TOO_MANY_PARTS' })
  for (const id of ['photos', 'film']) await mail.message(id)
  expect([...idsWithParts]).toEqual(['short', 'photos', 'film'])
})

test('messages whose parts are too large for one response are not parsed for every list', async () => {
  const list = ['a', 'b'].map((id) => ({ id, blobId: id, size: 400_000, hasAttachment: true }))
  const { mail, calledMethods } = withResponses(
    {
      'Email/query': { ids: ['a', 'b'], queryState: 's', total: 2 },
      'Email/get': { list },
      'Email/parse': ({ blobIds }) => ({
        parsed: Object.fromEntries((blobIds as string[]).map((id) => [id, { cid: 'x'.repeat(6_000_000) }])),
      }),
    },
    { legacyCalendarAlerts: true },
  )
  for (let time = 0; time < 2; time++) await mail.messages()
  // The first list makes three calls: one for both messages, whose answer of about 12,000,000
  // characters is refused, and then one for each alone. The results are cached, so the second list
  // makes none.
  expect(calledMethods.filter((method) => method === 'Email/parse')).toHaveLength(3)
})

test('opens a large message even if the server does not permit Email/parse', async () => {
  // At 400,000 bytes the message is too large to skip the check, so `Email/parse` is tried.
  // `checkPartCount` passes over `PERMISSION_DENIED` but throws other failures. The count stays
  // unknown, and the message opens.
  const { mail } = withResponses(
    {
      'Email/get': { list: [{ id: 'photos', blobId: 'b', size: 400_000, subject: 'Photos' }] },
      'Email/parse': [['error', { type: 'forbidden' }, 'tavro']],
    },
    { legacyCalendarAlerts: true },
  )
  expect(await mail.message('photos')).toMatchObject({ subject: 'Photos' })
})

test('lists messages with extremely long headers', async () => {
  // The fake server sends a subject only if the call asks for it, so a row can still be fetched
  // without one. The subjects of `a` and `c` arrive and are shortened to 1000 characters. `d` is
  // too long even alone, and keeps its row and thread size without a subject.
  const subjects = { a: 'x'.repeat(6_000_000), b: 'Hello', c: 'x'.repeat(6_000_000), d: 'x'.repeat(11_000_000) }
  const ids = Object.keys(subjects)
  const { mail } = withResponses({
    'Email/query': { ids, queryState: 's', total: ids.length },
    'Email/get': ({ ids: requestedIds = ids, properties }) => ({
      list: (requestedIds as string[]).map((id) => ({
        ...{ id, threadId: id },
        ...((properties as string[]).includes('subject') && { subject: subjects[id as 'a'] }),
      })),
    }),
    'Thread/get': { list: ids.map((id) => ({ id, emailIds: [id] })) },
  })
  const { items } = await mail.messages({ mailboxId: 'inbox', collapse: true })
  expect(items.map(({ id, subject, threadSize }) => [id, subject?.length, threadSize])).toEqual([
    ['a', 1000, 1],
    ['b', 5, 1],
    ['c', 1000, 1],
    ['d', undefined, 1],
  ])
})

test('counts photos between two texts as attachments, but not logos', async () => {
  const logo = { type: 'image/png', disposition: 'inline', cid: 'logo@firm.test' }
  // Without a `cid`, the HTML can't refer to this image, so it counts as a file although it is
  // inline.
  const photo = { type: 'image/png', disposition: 'inline', cid: null }
  const list = [
    { hasAttachment: true, attachments: [logo] },
    { hasAttachment: true, attachments: [logo, photo] },
    { hasAttachment: true, attachments: [photo] },
    { hasAttachment: false, attachments: [logo], htmlBody: [{ type: 'text/plain' }, logo] },
    { hasAttachment: true, attachments: [{ type: 'text/x-amp-html', disposition: null }] },
  ].map((row, index) => ({ id: `m${index}`, ...row }))
  const ids = list.map(({ id }) => id)
  const { mail } = withResponses({ 'Email/query': { ids, queryState: '1' }, 'Email/get': { list } })
  // The server's flag is overruled in both directions. The first row has only a logo, and the last
  // only an AMP version of the text, so true becomes false. In the fourth, an image stands in
  // `htmlBody` itself, so false becomes true.
  expect((await mail.messages()).items.map(({ hasAttachment }) => hasAttachment)).toEqual([
    false,
    true,
    true,
    true,
    false,
  ])
})

test.each([
  ['an ordinary message', 'Hello', 'Hello', 0],
  ['a message without its text', '', 'Hello', 1],
  ['a missing text with many lines of dashes', '', `${'-'.repeat(72)}\n`.repeat(200), 1],
  ['a missing text among too many parts', '', '--x\n'.repeat(10_000), 0],
  ['a missing text among too many parts whose boundaries are only dashes', '', '-----\n'.repeat(10_000), 0],
])('only requests the structure from Stalwart if needed and safe: %s', async (...testCase) => {
  const [, value, source, times] = testCase
  // The longest source has 60,000 bytes, so the check of the part count returns early and can't
  // decide the outcome. An empty value for a part whose size is 5 counts as a missing text.
  const email = { id: 'm', blobId: 'b', size: source.length, keywords: {}, bodyValues: { 1: { value } } }
  const requestedProperties: unknown[] = []
  const { mail } = withResponses({
    'Email/get': ({ properties }) => {
      requestedProperties.push(...(properties as string[]))
      return { list: [{ ...email, textBody: [{ partId: '1', type: 'text/plain', size: 5 }] }] }
    },
  })
  const { server, authorization, fetcher } = mail.connection
  const stalwartSession = { ...session, legacyCalendarAlerts: true, downloadUrl: 'https://mail.test/{blobId}' }
  // JMAP calls are POST requests and keep their fixed answers. Other requests are downloads of the
  // message and get `source`.
  const connection = new JmapConnection(server, stalwartSession, authorization, async (url, init) =>
    init?.method === 'POST' ? fetcher(url, init) : new Response(source),
  )
  await new ReadOnlyJmap(connection, 'a').message('m')
  // A run of hyphens counts once, so 200 lines of dashes are 200 possible boundaries, below the
  // bound of 5000. The last two cases have 10,000 each, so the structure is not requested even
  // though the text is missing.
  expect(requestedProperties.filter((name) => name === 'bodyStructure')).toHaveLength(times)
})

test('excludes messages that are also in the trash, but only changes the filter if there are any', async () => {
  const options = { mailboxId: 'inbox', excludeMailboxId: 'trash' }
  const queries: JsonObject[] = []
  const inTrash = new Set(['m3'])
  const all = ['m1', 'm2', 'm3', 'm4', 'm5', 'm6']
  const fetcher: Fetcher = async (_, { body }) => {
    const [[, query]]: [[string, JsonObject]] = JSON.parse(String(body)).methodCalls
    // The trash id appears in the query only if the filter excludes that folder. The two filters
    // report different query states, which the loop below passes back.
    const isExact = JSON.stringify(query).includes('trash')
    queries.push(query)
    const matches = all.filter((id) => !isExact || !inTrash.has(id))
    const ids = matches.slice(Number(query.position), Number(query.position) + 2)
    // `mailboxIds` shows the service that a row is also in the trash.
    const list = ids.map((id) => ({ id, mailboxIds: { inbox: true, ...(inTrash.has(id) && { trash: true }) } }))
    const responses = [{ ids, total: matches.length, queryState: isExact ? 'exact' : 'all' }, { list }]
    return Response.json({
      methodResponses: responses.map((answer, index) => [
        index ? 'Email/get' : 'Email/query',
        { accountId: 'a', ...answer },
        `tavro${index}`,
      ]),
    })
  }
  const mail = new ReadOnlyJmap(new JmapConnection(server, { ...session, batchSize: 2 }, async () => 'x', fetcher), 'a')
  const pageIds: string[] = []
  let next: { position: number; queryState?: string } | undefined = { position: 0 }
  while (next) {
    // The first page is m1 and m2. Position 2 gives m3 and m4; since m3 is in the trash, the query
    // is repeated with the exclusion and gives m4 and m5. The position still fits, as nothing
    // before it was removed. At position 4, the state `exact` leads straight to the exclusion, and
    // m6 is left.
    const { items, queryState, nextPosition } = await mail.messages({ ...options, ...next })
    pageIds.push(...items.map(({ id }) => id))
    next = nextPosition === null ? undefined : { position: nextPosition, queryState }
  }
  expect(pageIds).toEqual(['m1', 'm2', 'm4', 'm5', 'm6'])
  // One for the first page, two for the second, one for the last.
  expect(queries).toHaveLength(4)
})

test("counts the user's own unread messages in folders that are shared at Cyrus", async () => {
  const folder = { id: 'm', totalEmails: 9, unreadEmails: 5 }
  const emptyFolder = { id: 'n', totalEmails: 0, unreadEmails: 0 }
  const responses = {
    'Mailbox/query': { ids: ['m'], total: 1, queryState: 's' },
    'Mailbox/get': { list: [folder, emptyFolder], state: 's' },
    'Email/query': { total: 2 },
  }
  // This capability marks the server as Cyrus, and an account that isn't the primary one as
  // shared. There the total of an `Email/query`, 2, replaces the 5 unread messages. The same fixed
  // answer would give 2 for the empty folder, so its 0 shows that the count isn't applied there.
  const cyrus = { capabilities: [...capabilities, 'https://cyrusimap.org/ns/jmap/mail'] }
  const shared = withResponses(responses, { ...cyrus, primaryAccountId: 'b' })
  expect((await shared.mail.mailboxes()).items).toEqual([{ ...folder, unreadEmails: 2 }, emptyFolder])
  const own = withResponses(responses, { ...cyrus, primaryAccountId: 'a' })
  expect((await own.mail.mailboxes()).items).toEqual([folder, emptyFolder])
})

test('returns at most four quotas, starting with the fullest storage', async () => {
  // With a limit of 100, `used` is the percentage, and also tells the quotas apart in the
  // expectations.
  const quota = (used: number, more: JsonObject = {}) => ({
    resourceType: 'octets',
    scope: 'account',
    used,
    hardLimit: 100,
    ...more,
  })
  const { mail } = withResponses({
    'Quota/get': {
      list: [
        quota(1, { resourceType: 'count' }),
        quota(2, { scope: 'domain' }),
        quota(3, { types: ['Email'], warnLimit: 100, softLimit: 100 }),
        quota(4, { types: ['Calendar'] }),
        quota(5, { types: ['Mail'], warnLimit: 90 }),
        quota(6, { hardLimit: 0 }),
        quota(7, { resourceType: 'count', scope: 'global' }),
        quota(8, { resourceType: 'count' }),
      ],
    },
  })
  const { items } = await mail.quota()
  // Quota 4 is for calendars and 6 has a limit of 0, so both drop out. Storage of the account
  // ranks first (5, 3), then storage of the domain (2), message counts of the account (8, 1) and
  // the shared count (7). Cut to four, that is 5, 3, 2, 8.
  expect(items.map(({ used }) => used)).toEqual([5, 3, 2, 8])
  // A warning must lie below the limit, so a `warnLimit` of 100 is dropped, while a soft limit may
  // equal it and stays.
  expect(items.slice(0, 2)).toEqual([
    { resource: 'octets', scope: 'account', used: 5, limit: 100, warnAt: 90 },
    { resource: 'octets', scope: 'account', used: 3, limit: 100, softLimit: 100 },
  ])
})

const rights = { mayReadItems: true, mayAddItems: true, mayRemoveItems: true, maySetKeywords: true }
const folders = [
  { id: 's', role: 'sent', myRights: rights },
  { id: 'd', name: 'Drafts', role: 'drafts', myRights: rights },
]
const mailboxes = {
  'Mailbox/query': { ids: ['s', 'd'], total: 2, queryState: '1' },
  'Mailbox/get': { list: folders },
}

test('an account with an identity and folders can save drafts and send', async () => {
  const { mail } = withResponses({ ...mailboxes, 'Identity/get': { list: [{ id: 'i', email: 'ada@mail.test' }] } })
  // The identity has only an id and an address, so its other fields are filled with empty values.
  // `maxRecipients` is 100 although the session permits 500, so a lower bound applies. The session
  // names no delay and no number of objects per set, hence 0 and null.
  expect(await mail.writingOptions()).toMatchObject({
    sendingEnabled: true,
    draftsEnabled: true,
    identityEditingEnabled: true,
    sentMailbox: { id: 's' },
    maxRecipients: 100,
    maxDelayedSend: 0,
    identities: [{ id: 'i', name: '', email: 'ada@mail.test', replyTo: [], textSignature: '' }],
    draftMailboxes: [{ id: 'd', name: 'Drafts', rights }],
    limits: { uploadBytes: 10_000_000, attachmentsBytes: 26_214_400, objectsPerSet: null },
  })
})

test('users without a domain in their names send from the domain in the settings', async () => {
  const responses = { ...mailboxes, 'Identity/get': { list: [{ id: 'ada', email: '' }] } }
  const addressAt = async (emailDomain?: string) => {
    const { mail } = withResponses(responses, { username: 'ada' }, { emailDomain })
    return (await mail.writingOptions()).identities.map(({ email }) => email)
  }
  expect(await addressAt('mail.test')).toEqual(['ada@mail.test'])
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(await addressAt()).toEqual([])
  expect(log.mock.calls).toEqual([[expect.stringContaining('set its emailDomain')]])
})

test('reads a file name whose sections Stalwart has decoded separately', async () => {
  // `%C3` and `%A9` are the two UTF-8 bytes of "é", one in each section. Decoded separately, each
  // is invalid and becomes U+FFFD, as in `name`. The bytes must be joined before decoding, which
  // takes the raw header.
  const disposition = " attachment; filename*0*=UTF-8''sign%C3; filename*1*=%A9e.pdf"
  const part = { partId: '2', name: 'sign\ufffd\ufffde.pdf', 'header:Content-Disposition': disposition }
  const { mail } = withResponses({ 'Email/get': { list: [{ id: 'm', attachments: [part] }] } })
  expect(await mail.email('m', { properties: ['attachments'] })).toMatchObject({
    attachments: [{ name: 'signée.pdf' }],
  })
})

test('new messages are sent from the address of the account, not from an alias or a group', async () => {
  const list = ['info@mail.test', 'ada@mail.test', 'sales@mail.test'].map((email) => ({ id: email, email }))
  // The username matches the second identity although its case differs. That identity moves to the
  // front, and the others keep their order.
  const { mail } = withResponses({ ...mailboxes, 'Identity/get': { list } }, { username: 'Ada@mail.test' })
  const { identities } = await mail.writingOptions()
  expect(identities.map(({ email }) => email)).toEqual(['ada@mail.test', 'info@mail.test', 'sales@mail.test'])
})

test('new messages in the mailbox of a group are sent from its main address, not from an alias', async () => {
  const list = ['post@mail.test', 'info@mail.test'].map((email) => ({ id: email, email }))
  const accounts = [{ id: 'a', name: 'Info@mail.test', readOnly: false, capabilities }]
  // The username matches neither identity here. The name of the account does, again without regard
  // to case, and decides which comes first.
  const { mail } = withResponses({ ...mailboxes, 'Identity/get': { list } }, { username: 'ada@mail.test', accounts })
  const { identities } = await mail.writingOptions()
  expect(identities[0]?.email).toBe('info@mail.test')
})

test('an account with hidden identities can be read, but not write', async () => {
  // A refused list of identities doesn't fail the whole call. Drafts and sending are off, while
  // labels stay on and the sent folder is still found.
  const { mail } = withResponses({ ...mailboxes, 'Identity/get': [['error', { type: 'forbidden' }, 'tavro']] })
  expect(await mail.writingOptions()).toMatchObject({
    identities: [],
    identityEditingEnabled: false,
    draftsEnabled: false,
    topFoldersEnabled: false,
    labelsEnabled: true,
    sendingEnabled: false,
    sentMailbox: { id: 's' },
  })
})
