/*
 * Runs email queries against the mailbox of a test account and compares the subjects found, in the
 * order of the result. mailboxWith delivers the messages and remembers their subjects, so that IDs
 * can be turned back into readable names. The tests then change how the server behaves, by
 * removing capabilities, replacing methods or adding faults, and they move the clock to let
 * remembered answers expire. Many also count the calls to the mailbox, as the results have to
 * arrive without needless work.
 */
import { expect, test } from 'vitest'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { domainForms } from '../../lib/international-domains.ts'
import { searchWords } from '../../lib/search-words.ts'
import { BridgeError } from '../bridge-error.ts'
import { mailboxId, parseEmailId } from '../ids.ts'
import { testAccount } from '../testing.ts'

const MINUTE = 60_000
/**
 * Months count from zero, so this is noon on 1 March 2026, the same moment as NOON.
 */
const start = Date.UTC(2026, 2, 1, 12)

interface TestMessage {
  subject: string
  folder?: string
  /**
   * Relative to `start`. Negative values make a message older.
   */
  minutes?: number
  flags?: string[]
  /**
   * Follows directly after the From line, so it can add header fields. It has to bring the empty
   * line before the body itself.
   */
  more?: string
}

function mailboxWith(
  messages: TestMessage[],
  folders: Parameters<typeof testAccount>[0] = { INBOX: {}, Projects: {} },
) {
  const { run, mailbox, ...rest } = testAccount(folders)
  // The keys combine folder and UID, because a UID is unique only within its folder.
  const subjects = new Map<string, string>()
  const deliver = ({ subject, folder = 'INBOX', minutes = 0, flags, more = '\r\nHello\r\n' }: TestMessage) => {
    const source = `Subject: ${subject}\r\nFrom: Ada <ada@tavro.test>\r\n${more}`
    const uid = mailbox.deliver(folder, source, flags, new Date(start + minutes * MINUTE))
    subjects.set(`${folder} ${uid}`, subject)
  }
  messages.forEach(deliver)
  // Asks for the total unless a test overrides it.
  const query = (args: JsonObject = {}) => run('Email/query', { calculateTotal: true, ...args })
  // Keeps the order of the returned IDs, so the tests check sorting along with matching. A message
  // that was not delivered through `deliver` would show up as undefined.
  const findSubjects = async (args?: JsonObject) =>
    ((await query(args)).ids as string[]).map((id) => {
      const { path, uid } = parseEmailId(id)!
      return subjects.get(`${path} ${uid}`)
    })
  return { ...rest, mailbox, deliver, query, findSubjects }
}

const FILE = 'Content-Type: application/pdf\r\nContent-Disposition: attachment\r\n\r\nx'
const NOON = '2026-03-01T12:00:00Z'

// Messages without an attachment fill the folder, and the few that matter are older than all of
// them. The one named `text` must not be found, although `multipart/` occurs in its Content-Type
// field as part of a file name.
test.each([
  ['a server that sorts', true, true],
  ['a server that does not', false, true],
  ['a server that finds nothing by header fields', true, false],
])('finds all attachments in a large folder (%s)', async (_, sorts, findsFields) => {
  const typed = (type: string) => `Content-Type: ${type}\r\n\r\nx`
  const more = typed('text/plain')
  // Their dates run from minute 0 to 1999, so the messages at minutes -1 to -4 come last in a list
  // that starts with the newest.
  const plain = Array.from({ length: 2000 }, (_, minutes): TestMessage => ({ subject: `${minutes}`, minutes, more }))
  const { mailbox, findSubjects } = mailboxWith([
    { subject: 'text', minutes: -1, more: typed('text/html; name="multipart/x"') },
    { subject: 'file', minutes: -2, more: FILE },
    { subject: 'sent as a file', minutes: -3, more: `Content-Disposition: attachment\r\n${typed('text/plain')}` },
    { subject: 'invitation', minutes: -4, more: typed('text/calendar') },
    ...plain,
  ])
  if (!sorts) mailbox.capabilities.delete('SORT')
  const { fetch } = mailbox
  // The search gives an empty answer although there are matches, so the result can't rely on it
  // alone.
  if (!findsFields) mailbox.search = async () => []
  let structures = 0
  // Adds up for how many messages the structure is fetched. With a working search, this must stay
  // below 1500 of the 2004 messages. Without one, the number is not checked.
  mailbox.fetch = (path, uids, request) => {
    if (request.bodyStructure) structures += uids.length
    return fetch.call(mailbox, path, uids, request)
  }
  expect(await findSubjects({ filter: { hasAttachment: true } })).toEqual(['file', 'sent as a file', 'invitation'])
  if (findsFields) expect(structures).toBeLessThan(1500)
})

// Expected subjects are listed from the newest to the oldest: `read` at minute 10, `file` at 9,
// `draft` at 0 and `old` at -1. The times show that `after` includes its own moment and `before`
// does not: from 12:00 to 12:10, `draft` is in and `read` is out. For the size, the source of
// `file` has 110 bytes, and the others have fewer than 60.
test.each([
  ['nothing', null, 'read file draft old'],
  ['a folder', { inMailbox: mailboxId('Projects') }, 'file'],
  ['a folder that is gone', { inMailbox: mailboxId('Gone') }, ''],
  ['two folders at once', [{ inMailbox: mailboxId('INBOX') }, { inMailbox: mailboxId('Projects') }], ''],
  ['all but one', [{ operator: 'NOT', conditions: [{ inMailbox: mailboxId('INBOX') }] }], 'file draft'],
  ['what is unread', { notKeyword: '$seen' }, 'file draft old'],
  ['drafts', { hasKeyword: '$draft' }, 'draft'],
  ['attachments', { hasAttachment: true }, 'file'],
  ['no attachments', { hasAttachment: false }, 'read draft old'],
  ['a phrase', { text: '"subject: ol"' }, ''],
  ['a phrase that is there', { body: '"llo"' }, 'read draft old'],
  ['either', { operator: 'OR', conditions: [{ subject: 'OLD' }, { subject: 'read', notKeyword: '$seen' }] }, 'old'],
  ['neither', { operator: 'NOT', conditions: [{ subject: 'old' }, { subject: 'read' }] }, 'file draft'],
  ['a time', { after: NOON, before: '2026-03-01T12:10:00Z' }, 'file draft'],
  ['the time before', { before: NOON }, 'old'],
  ['its size', { minSize: 100 }, 'file'],
  ['a header field', { header: ['Content-Disposition'] }, 'file'],
])('finds by %s', async (_, filter, expected) => {
  const { findSubjects } = mailboxWith(
    [
      { subject: 'old', minutes: -1 },
      { subject: 'draft', folder: 'Drafts', flags: ['\\Draft'] },
      { subject: 'file', folder: 'Projects', minutes: 9, more: FILE },
      { subject: 'read', minutes: 10, flags: ['\\Seen'] },
    ],
    { INBOX: {}, Projects: {}, Drafts: { specialUse: '\\Drafts' } },
  )
  // A list in the table is short for conditions that must all be met. Null is passed on as no
  // filter.
  const fullFilter = Array.isArray(filter) ? { operator: 'AND', conditions: filter } : filter
  expect((await findSubjects({ filter: fullFilter })).join(' ')).toBe(expected)
})

// Loose words match in any order, but a quoted phrase keeps its order, so `"Hans Müller"` does not
// match `Müller, Hans`. Apostrophes and quotation marks match in their straight and curly forms,
// and letters match regardless of case, of Greek accents and of cedilla or comma below. `"§ 27"`
// also matches with a line break, a non-breaking space or nothing in between. Input that has no
// words at all, such as `(?)`, finds nothing rather than everything.
test.each([
  [{ from: 'Hans Müller' }, 'list'],
  [{ from: 'Müller, Hans' }, 'list'],
  [{ from: '"Hans Müller"' }, ''],
  [{ from: '"Hans Müller, Hans Müller, Hans Müller"' }, ''],
  [{ text: 'O’Brien' }, 'straight curly'],
  [{ text: "o'brien" }, 'straight curly'],
  [{ text: '“at the pond”' }, 'straight'],
  [{ text: '"has a 27” screen and the pond at home"' }, 'curly'],
  [{ text: '27"' }, 'curly'],
  [{ text: '(screen) 27”? home.' }, 'curly'],
  [{ text: 'law.pdf.' }, 'list'],
  [{ text: '(?)' }, ''],
  [{ text: '[AT]' }, 'comma'],
  [{ text: '"§ 27"' }, 'comma list straight curly'],
  [{ text: '"§27"' }, 'comma list straight curly'],
  [{ from: 'Ștefan' }, 'cedilla comma'],
  [{ from: 'ŞTEFAN' }, 'cedilla comma'],
  [{ from: 'Λυδάκης' }, 'accent capitals'],
  [{ from: 'λυδακης' }, 'accent capitals'],
])('finds the words of %o', async (filter, expected) => {
  // Adds a second From field after the one of Ada that each message has, and ends the header.
  const from = (name: string) => `From: ${name} <x@tavro.test>\r\n\r\n`
  const { findSubjects } = mailboxWith([
    { subject: 'curly', more: '\r\nO’Brien has a 27” screen\r\nand the pond at home, §&nbsp;27\r\n' },
    { subject: 'straight', minutes: 1, more: "\r\nO'Brien is at the pond, §\r\n27\r\n" },
    { subject: 'list', minutes: 2, more: `${from('Müller, Hans')}§ 27 in law.pdf` },
    { subject: 'comma', minutes: 3, more: `${from('Ștefan')}[AT] §27` },
    { subject: 'cedilla', minutes: 4, more: from('Ştefan') },
    { subject: 'capitals', minutes: 5, more: from('ΛΥΔΑΚΗΣ') },
    { subject: 'accent', minutes: 6, more: from('Λυδάκης') },
  ])
  expect((await findSubjects({ filter })).join(' ')).toBe(expected)
})

// Keywords with capitals are refused, and so is an unusable condition inside an operator. An
// anchor that is not in the result has an error of its own.
test.each([
  [{ filter: { hasKeyword: '$Seen' } }, 'unsupportedFilter'],
  [{ filter: { operator: 'OR', conditions: [{ inMailbox: 'x' }] } }, 'unsupportedFilter'],
  [{ filter: { header: ['a:b'] } }, 'unsupportedFilter'],
  [{ filter: { someInThreadHaveKeyword: '$seen' } }, 'unsupportedFilter'],
  [{ sort: [{ property: 'sentAt' }] }, 'unsupportedSort'],
  [{ anchor: 'x' }, 'anchorNotFound'],
])('refuses %o', async (args, type) => {
  await expect(mailboxWith([{ subject: 'one' }]).query(args)).rejects.toMatchObject({ type })
})

test.each(['SORT', undefined])(
  'merges large folders by date, and reads them only as far as requested (%s)',
  async (sorts) => {
    // Messages that were moved into the folder are older than their UID suggests.
    const messages = Array.from({ length: 2600 }, (_, index) => ({
      subject: String(index),
      folder: index % 3 ? 'INBOX' : 'Projects',
      minutes: (index % 7 ? index : -index) * 60,
    }))
    // Every third message is in Projects, and every seventh is dated before `start`: number 7 is
    // seven hours older than it, number 8 eight hours newer. A high UID thus says little about the
    // date, and the two folders have to be interleaved.
    const { mailbox, query, findSubjects } = mailboxWith(messages)
    if (!sorts) mailbox.capabilities.delete('SORT')
    // No two messages share a date, so this order is the only correct one.
    const inOrder = messages.toSorted((a, b) => b.minutes - a.minutes).map(({ subject }) => subject)
    expect(await findSubjects({ limit: 50 })).toEqual(inOrder.slice(0, 50))
    const looks = mailbox.calls.length
    expect(looks).toBeLessThan(20)
    expect(await query({ position: 40, limit: 10 })).toMatchObject({ total: 2600 })
    // The next page and the total come from what the first query has learned, without another call
    // to the server.
    expect(mailbox.calls).toHaveLength(looks)
    expect(await findSubjects({ position: 1600 })).toEqual(inOrder.slice(1600))
    // A negative position counts from the end of the list.
    expect(await findSubjects({ position: -3 })).toEqual(inOrder.slice(-3))
    // Without a direction, the sort is ascending, which is why the expected list is reversed.
    const oldestFirst = { sort: [{ property: 'receivedAt' }], limit: 300 }
    expect(await findSubjects(oldestFirst)).toEqual(inOrder.toReversed().slice(0, 300))
  },
)

// Since all dates are equal, the UID decides, with the highest first. The dates can't narrow down
// which messages to read, yet fewer than 20 calls have to do.
test('quickly lists the newest messages of a folder with thousands from one day', async () => {
  const messages = Array.from({ length: 12_000 }, (_, index) => ({ subject: String(index), minutes: 1 }))
  const { mailbox, findSubjects } = mailboxWith(messages)
  mailbox.capabilities.delete('SORT')
  expect(await findSubjects({ limit: 300 })).toEqual(
    messages
      .map(({ subject }) => subject)
      .toReversed()
      .slice(0, 300),
  )
  expect(mailbox.calls.length).toBeLessThan(20)
})

test('changes the state of a list when mail arrives, and that of unread mail also when some is read', async () => {
  const { mailbox, query, deliver, advanceTime } = mailboxWith([{ subject: 'one' }])
  // Returns the states of two lists, that of all mail and that of unread mail. The clock moves on
  // before each look, so the equality checked first shows that time alone does not change a state.
  const states = async () => {
    advanceTime(5000)
    const unread = { filter: { notKeyword: '$seen' } }
    return [(await query()).queryState, (await query(unread)).queryState]
  }
  const first = await states()
  expect(await states()).toEqual(first)
  await mailbox.store('INBOX', [1], { add: ['\\Seen'] })
  const second = await states()
  // Reading a message removes it from the unread list only. The list of all mail contains the same
  // messages as before and keeps its state.
  expect([second[0] === first[0], second[1] === first[1]]).toEqual([true, false])
  deliver({ subject: 'two' })
  expect((await states())[0]).not.toBe(second[0])
})

test('a client that starts again sees new stars of others, and after a minute a corrected order', async () => {
  const { mailbox, findSubjects, advanceTime } = mailboxWith([{ subject: 'one' }, { subject: 'two' }])
  // Without this extension, the server offers no modification numbers that would tell of changed
  // flags. The new star must be found all the same, and with no time passing.
  mailbox.capabilities.delete('CONDSTORE')
  const starred = { filter: { hasKeyword: '$flagged' } }
  expect(await findSubjects(starred)).toEqual([])
  await mailbox.store('INBOX', [2], { add: ['\\Flagged'] })
  expect(await findSubjects(starred)).toEqual(['two'])

  const { sort } = mailbox
  // Simulates a server whose answer lacks the second message for a while.
  mailbox.sort = async () => [1]
  expect(await findSubjects()).toEqual(['one'])
  mailbox.sort = sort
  // The server is right again, but its earlier answer is still used. Only after the minute below
  // is it asked anew.
  expect(await findSubjects()).toEqual(['one'])
  advanceTime(60_000)
  expect(await findSubjects()).toEqual(['two', 'one'])
})

test('hides messages that another program has deleted but not removed yet', async () => {
  const { run, mailbox, advanceTime } = testAccount({ INBOX: {} })
  for (const subject of ['one', 'two']) mailbox.deliver('INBOX', `Subject: ${subject}\r\n\r\n`)
  const { ids } = await run('Email/query', {})
  const { list } = await run('Email/get', { ids, properties: ['subject', 'threadId'] })
  // Puts `one` first regardless of the order in the response. Looking at one argument is enough to
  // compare two elements.
  const [deleted, kept] = (list as JsonObject[]).toSorted((a) => (a.subject === 'one' ? -1 : 1))
  await mailbox.store('INBOX', [1], { add: ['\\Deleted'] })
  const threadIds = [deleted!.threadId, kept!.threadId]
  // Fetching by ID notices the deletion at once, whereas the list of IDs is checked only after the
  // clock has moved by a minute.
  expect(await run('Email/get', { ids })).toMatchObject({ list: [{ id: kept!.id }], notFound: [deleted!.id] })
  expect(await run('Thread/get', { ids: threadIds })).toMatchObject({ notFound: [deleted!.threadId] })
  advanceTime(60_000)
  expect((await run('Email/query', {})).ids).toEqual([kept!.id])
})

test('does not count unread messages that another program has deleted but not removed yet', async () => {
  const { run, mailbox, advanceTime } = testAccount({ INBOX: {} })
  const uids = ['one', 'two', 'three'].map((subject) => mailbox.deliver('INBOX', `Subject: ${subject}\r\n\r\n`))
  // The order matters: the messages are listed and fetched first, and the folder is counted after
  // 10 more seconds, so the count can make use of what the fetch has noticed.
  const countUnread = async () => {
    const { ids } = await run('Email/query', {})
    await run('Email/get', { ids })
    advanceTime(10_000)
    return ((await run('Mailbox/get')).list as JsonObject[])[0]!.unreadEmails
  }
  await mailbox.store('INBOX', [uids[0]!], { add: ['\\Deleted'] })
  expect(await countUnread()).toBe(2)
  await mailbox.store('INBOX', [uids[1]!], { add: ['\\Deleted'] })
  expect(await countUnread()).toBe(1)
  // Of three unread messages, two are marked as deleted, which leaves one. Removing those two for
  // good must not subtract them a second time.
  await mailbox.expunge('INBOX', [uids[0]!, uids[1]!])
  expect(await countUnread()).toBe(1)
})

test('stops counting all deleted messages as soon as one of them is noticed, without a search after each star', async () => {
  const { run, mailbox, advanceTime } = testAccount({ INBOX: {} })
  const uids = ['one', 'two', 'three'].map((subject) => mailbox.deliver('INBOX', `Subject: ${subject}\r\n\r\n`))
  // With a limit of 1, only a single message is fetched, so the deletion of the others can't be
  // noticed by fetching them.
  const refresh = async () => {
    advanceTime(5000)
    const { ids } = await run('Email/query', { limit: 1 })
    await run('Email/get', { ids })
    return ((await run('Mailbox/get')).list as JsonObject[])[0]!.unreadEmails
  }
  expect(await refresh()).toBe(3)
  const searches = () => mailbox.calls.filter((call) => call === 'search' || call === 'sort').length
  const before = searches()
  await mailbox.store('INBOX', [uids[0]!], { add: ['\\Flagged'] })
  await refresh()
  // A star changes flags but deletes nothing, so it must not cause another search or sort.
  expect(searches()).toBe(before)
  await mailbox.store('INBOX', uids, { add: ['\\Deleted'] })
  // The first refresh gives the deletion a chance to be noticed, and its count is not checked. The
  // second one has to show 0, though the other two messages were not fetched.
  await refresh()
  expect(await refresh()).toBe(0)
})

test('continues an aborted search without losing messages', async () => {
  // The messages are an hour apart, so a limit of 1000 returns numbers 1499 down to 500.
  const messages = Array.from({ length: 1500 }, (_, index) => ({
    subject: String(index),
    minutes: 60 * index,
    more: FILE,
  }))
  for (const sorts of [true, false]) {
    const { mailbox, findSubjects } = mailboxWith(messages)
    if (!sorts) mailbox.capabilities.delete('SORT')
    const { fetch } = mailbox
    let calls = 0
    // The counter runs on across attempts, so among any three fetches in a row one fails.
    mailbox.fetch = (path, uids, request) => {
      if (++calls % 3 === 0) throw new BridgeError('unavailable')
      return fetch.call(mailbox, path, uids, request)
    }
    // Starts again after each failure. An attempt that needs three or more fetches can't succeed
    // in one go, so the search ends only if later attempts build on the earlier ones.
    const search = (): Promise<unknown[]> =>
      findSubjects({ filter: { hasAttachment: true }, limit: 1000 }).catch(search)
    expect(await search()).toEqual(
      messages
        .slice(500)
        .map(({ subject }) => subject)
        .reverse(),
    )
  }
})

test('searches for unread mail only in folders that have some', async () => {
  const messages = ['INBOX', 'Projects'].map((folder, index) => ({
    subject: folder,
    folder,
    flags: index ? ['\\Seen'] : [],
  }))
  const { mailbox, findSubjects } = mailboxWith(messages)
  expect(await findSubjects({ filter: { notKeyword: '$seen' } })).toEqual(['INBOX'])
  // A single sort for two folders shows that Projects, where all is read, was not searched.
  expect(mailbox.calls).toEqual(['list', 'sort'])
})

test.each([
  ['sorts', true],
  ['does not', false],
])('finds messages that users have moved to Important, but none twice (%s)', async (_, sorts) => {
  const messages = ['one', 'two', 'three'].map((subject, minutes): TestMessage => ({ subject, minutes }))
  // Copies with the same subject and date in the folder for all mail. Each pair must be listed
  // once, so 4 of the 7 delivered messages remain.
  const again = messages.map((message) => ({ ...message, folder: 'All' }))
  const { mailbox, query, findSubjects } = mailboxWith(
    [...messages, ...again, { subject: 'kept', folder: 'Kept', minutes: 1 }],
    { All: { specialUse: '\\All' }, Kept: { specialUse: '\\Important' }, INBOX: {} },
  )
  if (!sorts) mailbox.capabilities.delete('SORT')
  expect(await findSubjects()).toEqual(['three', 'two', 'kept', 'one'])
  expect(await query()).toMatchObject({ total: 4 })
  // The total has to be right even if only one message is requested, in a list that starts with
  // the oldest.
  expect(await query({ limit: 1, calculateTotal: true, sort: [{ property: 'receivedAt' }] })).toMatchObject({
    total: 4,
  })
})

// `answer` is both in All and in INBOX, and its ID has to name INBOX. The message in Trash is in
// no other folder, but a search without a folder still finds it.
test('lists conversations at Gmail, and finds each message once, also in Trash and Junk', async () => {
  const inThread = (thread: number) => `X-Thread: ${thread}\r\n\r\nHello\r\n`
  const { mailbox, query, findSubjects } = mailboxWith(
    [
      { subject: 'first', folder: 'All', more: inThread(7) },
      { subject: 'other', folder: 'All', minutes: 1, more: inThread(8) },
      { subject: 'answer', folder: 'All', minutes: 2, more: inThread(7) },
      { subject: 'answer', folder: 'INBOX', minutes: 2, more: inThread(7) },
      { subject: 'thrown away', folder: 'Trash', minutes: 3, more: inThread(9) },
    ],
    { INBOX: {}, All: { specialUse: '\\All' }, Trash: { specialUse: '\\Trash' } },
  )
  mailbox.capabilities.delete('SORT')
  // This capability announces Gmail's own extensions, and with them conversations.
  mailbox.capabilities.add('X-GM-EXT-1')
  expect(await findSubjects()).toEqual(['thrown away', 'answer', 'other', 'first'])
  const { ids } = await query()
  expect((ids as string[]).map((id) => parseEmailId(id)?.path)).toEqual(['Trash', 'INBOX', 'All', 'All'])
  const folder = { filter: { inMailbox: mailboxId('All') }, collapseThreads: true }
  // `first` and `answer` share conversation 7, which is represented by its newest message. The
  // total counts conversations, too.
  expect(await findSubjects(folder)).toEqual(['answer', 'other'])
  expect(await query(folder)).toMatchObject({ total: 2 })
  expect(await findSubjects({ filter: { hasAttachment: true } })).toEqual([])
})

// `Müller` also lists `Aller`, which has just the letters `ller` in common with it, but `für` does
// not list `fur O`. The expected order is by UID, the highest first, as the messages have the same
// date.
test.each([
  ['text', 'Müller', 'Müllers Hüte,Aller'],
  ['text', 'für', 'für Ö'],
  ['subject', '"für Ö"', 'für Ö'],
  ['from', 'für', ''],
  ['text', 'привет', 'Привет'],
  ['text', 'Hüte Müller', 'Müllers Hüte'],
  ['text', 'Piața', 'Piaţa'],
  ['text', 'Αθήνα', 'ΑΘΗΝΑ'],
  ['text', 'anna@bücher.test', 'Plan'],
  ['text', '"treffen uns für das Foto an der Mühle"', 'Plan'],
  ['text', '"§ 311"', 'Plan'],
  ['text', '"§ 40" treffen', 'Plan'],
])('finds %s %s on a server that supports only ASCII: %s', async (field, value, expected) => {
  const messages = ['Aller', 'Müllers Hüte', 'für Ö', 'fur O', 'Привет', 'Piaţa', 'ΑΘΗΝΑ'].map(
    (subject): TestMessage => ({ subject }),
  )
  const plan = {
    subject: 'Plan',
    more: '\r\nWir treffen uns für das Foto\r\nan der Mühle.\r\n§311 und §40\r\nanna@xn--bcher-kva.test\r\n',
  }
  const { mailbox, findSubjects } = mailboxWith([...messages, plan])
  for (const method of ['sort', 'search'] as const) {
    const { [method]: ask } = mailbox
    mailbox[method] = async (path, node) => {
      // Refuses any condition with a character outside printable ASCII, both when sorting and when
      // searching, so matches have to be found with what is left of the words.
      if (/[^ -~]/.test(JSON.stringify(node))) throw new BridgeError('rejected')
      return ask.call(mailbox, path, node)
    }
  }
  const words = searchWords(value)
  // An address may have several spellings of its domain, and one match is enough. `Plan` contains
  // only the encoded form of `bücher.test`, so the form with the umlaut would not find it.
  const conditions = words.map((word) => {
    const forms = domainForms(word).map((form) => ({ [field]: form }))
    return forms.length > 1 ? { operator: 'OR', conditions: forms } : forms[0]
  })
  const filter = { operator: 'AND', conditions }
  expect((await findSubjects({ filter })).join()).toBe(expected)
})

test('a refused search is an error, not an empty list', async () => {
  const { mailbox, query } = mailboxWith([{ subject: 'one' }])
  // Both methods are refused, so searching in place of sorting does not help either.
  for (const method of ['sort', 'search']) mailbox.faults.push({ method, kind: 'rejected' })
  await expect(query()).rejects.toMatchObject({ kind: 'rejected' })
})

test.each([
  ['all mail', {}, ['read']],
  ['unread mail, which only that folder has', { filter: { notKeyword: '$seen' } }, []],
])('leaves out a folder that the user may see, but not open, from %s', async (_, args, subjects) => {
  const read = { subject: 'read', folder: 'Projects', flags: ['\\Seen'] }
  const { mailbox, findSubjects } = mailboxWith([{ subject: 'locked' }, read])
  // Here the folder can't be selected either, which sets it apart from the refused search above:
  // it is skipped without an error. If it is the only one with unread mail, the list is empty.
  for (const method of ['sort', 'search', 'select']) mailbox.faults.push({ method, kind: 'rejected' })
  expect(await findSubjects(args)).toEqual(subjects)
})

test('does not try again to sort on a server that refuses it', async () => {
  const { mailbox, findSubjects } = mailboxWith([{ subject: 'one' }, { subject: 'two' }])
  mailbox.faults.push({ method: 'sort', kind: 'rejected' })
  // Sorted by name, since this test is about finding both messages, not about their order.
  const inOrder = (await findSubjects()).toSorted()
  expect([inOrder, (await findSubjects({ filter: { subject: 'two' } })).join()]).toEqual([['one', 'two'], 'two'])
  // The first query notices the refusal and still succeeds. The second one must not ask for a sort
  // again, so there is one such call for both.
  expect(mailbox.calls.filter((method) => method === 'sort')).toHaveLength(1)
})
