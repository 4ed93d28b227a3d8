/*
 * Checks ImapMailbox from outside, by connecting it to small TCP servers on this machine that
 * speak just enough IMAP to cause one peculiarity each. Many tests give mailboxAt a table of
 * responses, and read back the commands that arrived to see what the mailbox asked for, how often
 * and in what order. Tests about timing, floods or commands that arrive together write their own
 * socket handler and pass its server to startMailbox, which also registers the cleanup. The script
 * is looked up anew for each command, so a test can alter it, or a variable that its functions
 * read, while the mailbox is connected.
 */
import { once } from 'node:events'
import { type AddressInfo, createServer, type Server, type Socket } from 'node:net'
import { createInterface } from 'node:readline'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ImapMailbox } from './imap-mailbox.ts'

/**
 * Lines that begin with "* " are sent as they are. A last line without that beginning gets the tag
 * of the command and ends the response. A function is called for each matching command, so its
 * answer can change during a test.
 */
type Script = Record<string, string[] | ((command: string) => string[])>

/**
 * Starts a server with scripted responses, for cases that are hard to produce with a real server. Each key is the
 * beginning of a command.
 */
async function mailboxAt(script: Script, capabilities = 'IMAP4rev1') {
  // Commands of all connections in the order in which they arrive, without their tags. Tests get
  // this very array, so it goes on growing after mailboxAt has returned.
  const commands: string[] = []
  const sockets = new Set<Socket>()
  const defaults = {
    NAMESPACE: ['* NAMESPACE (("" "/")) NIL NIL'],
    SELECT: ['* 3 EXISTS', '* OK [UIDVALIDITY 7] x', '* OK [UIDNEXT 4] x'],
    CAPABILITY: [`* CAPABILITY ${capabilities}`],
  }
  let refusesConnections = false
  const server = createServer(async (socket) => {
    if (refusesConnections) return void socket.end()
    sockets.add(socket)
    // A socket error without a listener would be thrown as an uncaught exception and end the whole
    // test run, and clients that hang up are part of these tests.
    socket.on('error', () => {})
    socket.write(`* OK [CAPABILITY ${capabilities}] Hello\r\n`)
    for await (const line of createInterface({ input: socket })) {
      const [tag = '', ...words] = line.split(' ')
      const command = words.join(' ')
      commands.push(command)
      // Merged anew for each command, so that a key added to or deleted from the script later
      // takes effect. A key of the script that is also in the defaults replaces that response.
      const responses: Script = { ...defaults, ...script }
      // The first key that fits wins, in the order in which the keys were written, so a longer
      // beginning has to stand before a shorter one: "UID SEARCH RETURN" before "UID SEARCH". A
      // command without a key is answered with a plain OK.
      const [, response = []] = Object.entries(responses).find(([start]) => command.startsWith(start)) ?? []
      const lines = typeof response === 'function' ? response(command) : response
      // ['* SEARCH 2'] is sent as that line and then "OK Done" with the tag, whereas ['NO Too
      // slow'] becomes the tagged line itself. An empty list gives undefined here, which is not
      // false, and so "OK Done", too.
      const last = lines.at(-1)?.startsWith('* ') === false ? lines.at(-1) : 'OK Done'
      const untagged = lines.filter((each) => each.startsWith('* '))
      socket.write([...untagged, `${tag} ${last}`, ''].join('\r\n'))
    }
  })
  const mailbox = await startMailbox(server)
  // The first sign-in is over before the test gets the mailbox, so what a test changes about LOGIN
  // afterwards concerns only later connections.
  await mailbox.verify()
  const disconnect = () => sockets.forEach((socket) => void socket.destroy())
  // Later connections are ended before any greeting, while those that are already open go on
  // working.
  const refuseOthers = () => {
    refusesConnections = true
  }
  return { mailbox, commands, disconnect, refuseOthers }
}

async function startMailbox(server: Server): Promise<ImapMailbox> {
  // Port 0 lets the system choose a free one, so that tests can run side by side. The number is
  // known only once the server listens, hence the wait before address().
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  const mailbox = ImapMailbox.at({ host: '127.0.0.1', port, security: 'none' }, { user: 'ada', pass: 'x' })
  // Closing a server only stops it from accepting connections and does not end open ones, so the
  // mailbox has to be closed as well.
  onTestFinished(() => {
    mailbox.close()
    server.close()
  })
  return mailbox
}

/**
 * A conjunction without conditions, which every message meets; it is sent as ALL.
 */
const all = { and: [] }

test.each([
  ['before the sign-in', 'LOGIN', '* 5 EXISTS\r\n'],
  ['instead of its folders', 'LIST "" "*"', `* LIST () "/" ${'x'.repeat(200)}\r\n`],
])(
  'disconnects from a server that sends data without end %s, and other requests go on',
  async (_, command, response) => {
    const server = createServer((socket) => {
      const flood = () => {
        // Writes until the socket's buffer is full, and goes on at "drain". The data has no end,
        // but the test process does not have to hold more than a few blocks of it: 10,000 times "*
        // 5 EXISTS" with its line end are 120,000 bytes.
        while (socket.writable && socket.write(response.repeat(10_000)));
      }
      socket.on('error', () => {}).on('drain', flood)
      socket.write('* OK [CAPABILITY IMAP4rev1] Hello\r\n')
      createInterface({ input: socket })
        .on('error', () => {})
        .on('line', (line) => {
          const [tag = ''] = line.split(' ', 1)
          if (line.startsWith(`${tag} ${command}`)) flood()
          else socket.write(`${tag} OK Done\r\n`)
        })
    })
    const mailbox = await startMailbox(server)
    let turns = 0
    // Counts how often other work gets a turn while the flood is read. About one turn in 200 ms is
    // demanded of a timer that is due every 10 ms: if the rejection takes 1000 ms, 5 turns are
    // enough, and below 200 ms none is needed.
    const others = setInterval(() => turns++, 10)
    const start = Date.now()
    await expect(mailbox.list()).rejects.toMatchObject({ kind: 'unavailable' })
    clearInterval(others)
    // If the connection is closed immediately, a busy machine may not have had a single turn.
    expect(turns).toBeGreaterThanOrEqual(Math.floor((Date.now() - start) / 200))
  },
  40_000,
)

test('a search without a result is empty, and a refused one fails', async () => {
  expect(await (await mailboxAt({})).mailbox.search('INBOX', all)).toEqual([])
  const { mailbox } = await mailboxAt({ 'UID SEARCH': ['NO Too slow'] })
  await expect(mailbox.search('INBOX', all)).rejects.toMatchObject({ kind: 'rejected' })
})

// The server accepts the extended form but leaves out the UIDs, which must not be taken for an
// empty result.
test('repeats a search in the traditional form if the server returns only a count', async () => {
  const counts = ['* ESEARCH (TAG "1") UID COUNT 2']
  const script = { 'UID SEARCH RETURN': counts, 'UID SORT RETURN': counts }
  const traditional = { 'UID SEARCH': ['* SEARCH 1 3'], 'UID SORT': ['* SORT 1 3'] }
  // The order of the spreads matters: the keys with RETURN have to come first, as the shorter
  // traditional ones fit those commands, too.
  const { mailbox, commands } = await mailboxAt({ ...script, ...traditional }, 'IMAP4rev1 SORT ESEARCH ESORT')
  const results = await Promise.all([mailbox.search('INBOX', all), mailbox.search('Drafts', all)])
  // The sorted result is the reverse of what the server sends: "SORT 1 3" becomes [3, 1]. Searches
  // keep their order.
  expect([...results, await mailbox.sort('INBOX', all)]).toEqual([
    [1, 3],
    [1, 3],
    [3, 1],
  ])
  // Two searches and a sort were requested, so fewer than three commands with RETURN mean that
  // what was learned from one response spares a later request the detour.
  expect(commands.filter((command) => command.includes('RETURN')).length).toBeLessThan(3)
})

test('a provider that allows only one connection is not mistaken for a wrong password', async () => {
  const script: Record<string, string[]> = { 'UID SEARCH': ['* SEARCH 2'] }
  const { mailbox, commands } = await mailboxAt(script)
  // Set after the first connection has signed in, so only a second one is refused. The code looks
  // like that of a wrong password, but the first connection still works.
  script.LOGIN = ['NO [AUTHENTICATIONFAILED] Login failed']
  const search = () => mailbox.search('INBOX', { field: 'text', value: 'x' })
  expect([await search(), await search()]).toEqual([[2], [2]])
  // One sign-in for the main connection and one refused attempt: the second search does not try
  // another connection again.
  expect(commands.filter((command) => command.startsWith('LOGIN'))).toHaveLength(2)
})

test('uses the main connection if the provider silently closes a second one', async () => {
  const { mailbox, commands, refuseOthers } = await mailboxAt({ 'UID SEARCH': ['* SEARCH 2'] })
  refuseOthers()
  const search = () => mailbox.search('INBOX', { field: 'text', value: 'x' })
  expect([await search(), await search()]).toEqual([[2], [2]])
  // The closed connection never got as far as LOGIN, so only that of the main connection is
  // counted.
  expect(commands.filter((command) => command.startsWith('LOGIN'))).toHaveLength(1)
})

test('connects again after the provider was unavailable for a moment', async () => {
  const script: Record<string, string[]> = {}
  const { mailbox, disconnect } = await mailboxAt(script)
  // This refusal is a passing one, so the searches have to fail with "busy" and not with "auth",
  // which would say that the password is wrong.
  script.LOGIN = ['NO [UNAVAILABLE] Later']
  disconnect()
  // The first try finds the lost connection.
  for (let tries = 0; tries < 2; tries++)
    await expect(mailbox.search('INBOX', all)).rejects.toMatchObject({ kind: 'busy' })
  // Without the key LOGIN gets the plain OK again, and the same mailbox has to recover without
  // being created anew.
  delete script.LOGIN
  expect(await mailbox.search('INBOX', all)).toEqual([])
})

test('reads ranges in their order, unless they contain too many messages', async () => {
  // The range "7,9:11" stands for 7, 9, 10 and 11. "1:4294967295" is just as short, but would
  // expand to more than four thousand million numbers, so it has to be refused before it is
  // expanded.
  const ranges = (range: string) => ({ 'UID SEARCH': [`* ESEARCH (TAG "x") UID ALL ${range}`] })
  const { mailbox, commands } = await mailboxAt(ranges('7,9:11'), 'IMAP4rev1 ESEARCH')
  expect(await mailbox.search('INBOX', all)).toEqual([7, 9, 10, 11])
  expect(commands.at(-1)).toBe('UID SEARCH RETURN (ALL) ALL')
  const hostile = await mailboxAt(ranges('1:4294967295'))
  await expect(hostile.mailbox.search('INBOX', all)).rejects.toMatchObject({ kind: 'limit' })
})

test.each([
  ['returns the new flags', ['* 2 FETCH (FLAGS (x) UID 5 MODSEQ (9))'], []],
  ['reports that somebody else was first', ['OK [MODIFIED 5] Done'], [5]],
  ['compares first and writes later, and returns no flags', ['OK Done'], [5]],
])('knows who was first to set a flag when the server %s', async (_, response, skipped) => {
  // The result lists the UIDs that were not changed. With isFirst, a bare OK is no proof of having
  // been first, so UID 5 counts as skipped there; only the response that shows the new flags gives
  // an empty list.
  const { mailbox } = await mailboxAt({ 'UID STORE': response }, 'IMAP4rev1 CONDSTORE')
  expect(await mailbox.store('INBOX', [5], { add: ['x'], unchangedSince: '8', isFirst: true })).toEqual(skipped)
})

test('opens a large folder once, and refreshes it with NOOP from then on', async () => {
  // Replaces the default SELECT with its 3 messages, as the size decides whether the folder stays
  // open.
  const { mailbox, commands } = await mailboxAt({ SELECT: ['* 90000 EXISTS', '* OK [UIDVALIDITY 7] x'] })
  await mailbox.search('INBOX', all)
  await mailbox.search('INBOX', all)
  await mailbox.list()
  const sent = commands.filter((command) => /^(SELECT|NOOP|UID SEARCH|LIST "" "\*")/.test(command))
  // There is a single SELECT, although a list is requested at the end as well: each later request
  // begins with NOOP, which lets the server report changes in the folder that is still open.
  expect(sent).toEqual(['SELECT INBOX', 'UID SEARCH ALL', 'NOOP', 'UID SEARCH ALL', 'NOOP', 'LIST "" "*"'])
})

test('understands a server that responds to many reads in any order', async () => {
  /** The largest number of lines that arrived together. */
  let mostLines = 0
  /** How many more times the second folder has the same UIDVALIDITY as when it was listed. */
  let isSame = Number.POSITIVE_INFINITY
  const server = createServer((socket) => {
    socket.on('data', (data) => {
      // A block of four complete lines splits into five pieces, as an empty one follows the last
      // line end. So the later demand for more than four pieces is met by four lines in one block.
      mostLines = Math.max(mostLines, String(data).split('\r\n').length)
    })
    let [folder, isFast] = ['', false]
    // All lines of a response go out in a single write, so responses can overtake each other but
    // never mix.
    const send = (lines: string[], delay = 0) => void setTimeout(() => socket.write(`${lines.join('\r\n')}\r\n`), delay)
    socket.on('error', () => {})
    send(['* OK [CAPABILITY IMAP4rev1 ESEARCH LITERAL+] Hello'])
    createInterface({ input: socket })
      .on('error', () => {})
      .on('line', (line) => {
        const [tag = '', command = '', name = ''] = line.replaceAll('"', '').split(' ')
        const done = `${tag} OK Done`
        const [, field = ''] = /HEADER\.FIELDS \((F\d+)\)/.exec(line) ?? []
        // The second of two commands gets the first response.
        const delay = isFast ? 0 : 5
        // Changes with every line, whatever the command: the first waits 5 ms, the next 0, and so
        // on. Only searches and fetches use the delay, so that the answer to an earlier one can
        // come after that to a later one.
        isFast = !isFast
        if (command === 'SELECT' || command === 'EXAMINE') {
          // Responses depend on the folder that is open when the command arrives, not when the
          // delay is over. A result of the wrong folder therefore shows up as a wrong UID or size.
          folder = name
          // Infinity stays infinite when it is decreased, so "Mine" keeps the value 8 until the
          // test sets isSame to 1. Then the next opening still gives 8 and leaves 0, and the one
          // after that gives 9. Other folders do not use up the count.
          const uidValidity = name === 'INBOX' ? 7 : name === 'Mine' && isSame-- <= 0 ? 9 : 8
          send([`* OK [UIDVALIDITY ${uidValidity}] x`, done])
        } else if (line.includes('LIST "" "*"')) send(['* LIST () "/" Mine', done])
        else if (command === 'STATUS') send([`* STATUS ${name} (MESSAGES 1 UNSEEN 0 UIDNEXT 3 UIDVALIDITY 8)`, done])
        else if (command === 'UID' && name === 'SEARCH')
          send([`* ESEARCH (TAG "${tag}") UID ALL ${folder === 'INBOX' ? 1 : 2}`, done], delay)
        else if (command === 'UID' && name === 'FETCH')
          send(
            [`* 1 FETCH (UID 1 RFC822.SIZE ${folder.length}${field && ` BODY[HEADER.FIELDS (${field})] ""`})`, done],
            delay,
          )
        else send([done])
      })
  })
  const mailbox = await startMailbox(server)
  const folders = ['INBOX', 'Mine', 'INBOX', 'Yours']
  for (let times = 0; times < 3; times++) {
    // Reset for each round, so that every round has to send its commands together, not just the
    // first.
    mostLines = 0
    expect(await Promise.all(folders.map((path) => mailbox.search(path, all)))).toEqual([[1], [2], [1], [2]])
    const read = await Promise.all(folders.map((path) => mailbox.fetch(path, [1], { size: true })))
    expect(read.flat().map(({ size }) => size)).toEqual([5, 4, 5, 5])
    expect(mostLines).toBeGreaterThan(folders.length)
  }
  // Lets the mailbox learn the UIDVALIDITY 8 from STATUS. When the folder then changes from 8 to 9
  // between two openings, UIDs read meanwhile may belong to other messages, so both searches have
  // to fail instead of returning them.
  await mailbox.list()
  isSame = 1
  for (const { status } of await Promise.allSettled([mailbox.search('Mine', all), mailbox.search('Mine', all)]))
    expect(status).toBe('rejected')
})

test.each<[string, (command: { socket: Socket; tag: string; isAlone: boolean; count: number }) => unknown]>([
  [
    'closes the connection when it gets several commands at the same time',
    ({ socket, isAlone }) => isAlone || socket.destroy(),
  ],
  [
    'rejects commands that arrive before the previous one is done',
    ({ socket, tag, isAlone }) => isAlone || socket.write(`${tag} BAD Invalid state\r\n`),
  ],
  ['closes each connection after ten commands', ({ socket, count }) => count <= 10 || socket.destroy()],
])('adapts to a server that %s', async (_, isAccepted) => {
  const server = createServer((socket) => {
    let [folder, count] = ['', 0]
    let last = Promise.resolve()
    socket.on('error', () => {}).write('* OK [CAPABILITY IMAP4rev1] Hello\r\n')
    socket.on('data', (data) => {
      // Lines in one block count as sent at the same time. Only the first of them is "alone"; the
      // others arrived before it was answered.
      for (const [index, line] of String(data).trimEnd().split('\r\n').entries()) {
        const [tag = '', command = '', name = ''] = line.replaceAll('"', '').split(' ')
        // Each line waits for the one before, also across blocks, so the folder that a search
        // refers to is the one selected just before it.
        last = last.then(() => {
          if (isAccepted({ socket, tag, isAlone: index === 0, count: ++count }) !== true) return
          if (command === 'SELECT') folder = name
          const response = command === 'UID' ? `* SEARCH ${folder.length}\r\n` : ''
          socket.write(`${response}${tag} OK Done\r\n`)
        })
      }
    })
  })
  const mailbox = await startMailbox(server)
  // Names of one to nine letters, and the server answers a search with the length of the open
  // folder's name. So [4] can only come from "FFFF". Nine folders take at least 18 commands, more
  // than a connection that ends after ten can do.
  const folders = Array.from({ length: 9 }, (_, index) => 'F'.repeat(index + 1))
  // The second round shows that the mailbox still works after it has adapted.
  for (let times = 0; times < 2; times++)
    expect(await Promise.all(folders.map((path) => mailbox.search(path, all)))).toEqual(
      folders.map(({ length }) => [length]),
    )
})

test('ranges of millions of messages in a few bytes block no other request', async () => {
  // All UIDs that fit into 32 bits. Expanding this even once would take gigabytes.
  const everything = '1:4294967295'
  const responses = Array.from({ length: 50 }, () => `* OK [COPYUID 7 ${everything} ${everything}] x`)
  const { mailbox } = await mailboxAt(
    {
      NOOP: Array.from({ length: 50 }, () => `* VANISHED ${everything}`),
      'UID MOVE': [...responses, `OK [COPYUID 7 ${everything} ${everything}] Done`],
      'UID STORE': [`OK [MODIFIED ${everything}] Done`],
      'UID SEARCH': Array.from({ length: 200 }, () => '* ESEARCH (TAG "x") UID ALL 1:999999'),
    },
    'IMAP4rev1 ESEARCH MOVE UIDPLUS CONDSTORE',
  )
  let [longest, last] = [0, performance.now()]
  const others = setInterval(() => {
    // The longest gap between two turns of a timer that is due every 5 ms, and so the longest time
    // for which the mailbox kept everything else waiting.
    longest = Math.max(longest, performance.now() - last)
    last = performance.now()
  }, 5)
  const { heapUsed } = process.memoryUsage()
  expect(await mailbox.move('INBOX', [1, 2], 'Archive')).toEqual({ gone: [] })
  expect(await mailbox.store('INBOX', [1], { add: ['x'], unchangedSince: '1' })).toEqual([])
  // Each of the 200 lines names 999,999 messages, together almost 200 million. The sum has to be
  // limited, not just the single range.
  await expect(mailbox.search('INBOX', all)).rejects.toMatchObject({ kind: 'limit' })
  clearInterval(others)
  expect(longest).toBeLessThan(1000)
  expect(process.memoryUsage().heapUsed - heapUsed).toBeLessThan(200_000_000)
})

test('disconnects from a server that sends far more than was requested', async () => {
  // The server announces 50 million bytes but sends only a few, so the test needs no large amount
  // of data.
  const { mailbox } = await mailboxAt({ 'UID FETCH': [`* 1 FETCH (UID 1 BODY[] {50000000}`] })
  await expect(mailbox.fetch('INBOX', [1], { flags: true })).rejects.toMatchObject({ kind: 'unavailable' })
})

test('disconnects from a server that responds to many reads with far more than messages contain', async () => {
  // One response has 250 headers of 60,000 bytes, about 15 MB. The 40 requests below would add up
  // to 600 MB, and the test allows less than half of that to be sent.
  const rows = Array.from(
    { length: 250 },
    (_, n) => `* ${n + 1} FETCH (UID ${n + 1} BODY[HEADER] "${'x'.repeat(60_000)}")`,
  )
  let sent = 0
  const server = createServer((socket) => {
    socket.on('error', () => {}).write('* OK [CAPABILITY IMAP4rev1] Hello\r\n')
    const respond = async (line: string) => {
      for (const each of [...(line.includes('UID FETCH') ? rows : []), `${line.split(' ', 1)[0]} OK Done`]) {
        if (socket.destroyed) return
        sent += each.length
        // Waits until the client has taken the data, so "sent" grows only about as fast as the
        // mailbox reads, and shows how much it accepted before it hung up.
        if (!socket.write(`${each}\r\n`)) await new Promise((resolve) => socket.once('drain', resolve))
      }
    }
    // A closed socket never drains. Without this a response that waits for that would hang for
    // ever; so it wakes up, finds the socket destroyed and stops.
    socket.on('close', () => socket.emit('drain'))
    let last = Promise.resolve()
    createInterface({ input: socket })
      .on('error', () => {})
      .on('line', (line) => {
        last = last.then(() => respond(line))
      })
  })
  const mailbox = await startMailbox(server)
  const uids = rows.map((_, index) => index + 1)
  const read = Array.from({ length: 40 }, (_, number) => mailbox.fetch(`F${number}`, uids, { headers: true }))
  const outcomes = await Promise.allSettled(read)
  expect(outcomes.some(({ status }) => status === 'rejected')).toBe(true)
  expect(sent).toBeLessThan(300_000_000)
})

test('a message with thousands of parts blocks no other request, and is returned without them', async () => {
  // Contains what misleads a parser that merely counts brackets: a literal of the four bytes "{(a
  // with its quote, and a quoted text with an escaped quote and an open bracket.
  const part = '("text" "plain" ("name" {4}\r\n"{(a) NIL NIL "7bit" 5 1 NIL ("inline" ("filename" "\\"(")) NIL NIL)'
  // The literal {5} fits "A: ", one digit and a line feed, so the UID must have a single digit.
  const row = (uid: number, parts: number) =>
    `* ${uid} FETCH (UID ${uid} FLAGS (a) BODYSTRUCTURE (${part.repeat(parts)} "mixed") BODY[HEADER] {5}\r\nA: ${uid}\n)`
  const sorted = Array.from({ length: 150_000 }, (_, index) => 150_000 - index)
  const { mailbox } = await mailboxAt(
    { 'UID FETCH': [row(1, 2), row(2, 20_000), row(3, 2)], 'UID SORT': [`* SORT ${sorted.join(' ')}`] },
    'IMAP4rev1 SORT',
  )
  const rows = await mailbox.fetch('INBOX', [1, 2, 3], { flags: true, headers: true, bodyStructure: true })
  expect(rows.map(({ flags, headers }) => [...flags!, String(headers)])).toEqual([
    ['a', 'A: 1\n'],
    ['a', 'A: 2\n'],
    ['a', 'A: 3\n'],
  ])
  // Only the structure with 20,000 parts is left out; the flags and header of that message, and
  // both its neighbours, are complete.
  expect(rows.map(({ bodyStructure }) => bodyStructure?.childNodes?.length)).toEqual([2, undefined, 2])
  expect(await mailbox.sort('INBOX', all)).toEqual(sorted.toReversed())
})

test.each([
  ['one word', 'a'.repeat(2_000_000)],
  ['many words', `[A ${'a '.repeat(150_000)}]`],
])('disconnects from a server that sends %s without end', async (_, text) => {
  // A valid result follows the endless line, but the request has to fail all the same, as the
  // connection is given up before.
  const { mailbox } = await mailboxAt({ NOOP: [], 'UID SEARCH': [`* OK ${text}`, '* SEARCH 1'] })
  await expect(mailbox.search('INBOX', all)).rejects.toMatchObject({ kind: 'unavailable' })
})

test('reads a whole message while its flags and those of others change', async () => {
  // Servers may report changed flags at any time, in the same form as requested data. The line of
  // message 1 must not become a result, and the three of message 2 have to become one row, in
  // which the last flags count.
  const { mailbox } = await mailboxAt({
    'UID FETCH': [
      '* 1 FETCH (UID 1 FLAGS (\\Flagged))',
      '* 2 FETCH (UID 2 FLAGS (tavro-send-pending))',
      '* 2 FETCH (UID 2 BODY[] "Hello")',
      '* 2 FETCH (UID 2 FLAGS (\\Seen))',
    ],
  })
  const flags = new Set(['\\Seen'])
  expect(await mailbox.fetch('INBOX', [2], { source: true })).toMatchObject([
    { uid: 2, source: Buffer.from('Hello'), flags },
  ])
})

test("uses Gmail's conversations and search syntax", async () => {
  const script = { 'UID FETCH': ['* 1 FETCH (UID 1 X-GM-MSGID 5 X-GM-THRID 1278455344230334865)'] }
  const { mailbox, commands } = await mailboxAt(script, 'IMAP4rev1 X-GM-EXT-1')
  // Compared as a string, because the number is beyond 2^53 and would be rounded as a JavaScript
  // number.
  expect(await mailbox.fetch('INBOX', [1], { threadId: true })).toMatchObject([{ threadId: '1278455344230334865' }])
  await mailbox.search('INBOX', { and: [{ thread: '12' }, { gmraw: 'has:attachment' }] })
  expect(commands.at(-1)).toBe('UID SEARCH X-GM-THRID 12 X-GM-RAW "has:attachment"')
})

test('a text that the server does not return hides no other message', async () => {
  // NIL stands for a text that is not there. The row has to stay, with undefined in place of the
  // text, and the row after it must not be lost.
  const { mailbox } = await mailboxAt({
    'UID FETCH': ['* 1 FETCH (UID 1 BODY[1]<0> NIL BODY[HEADER] NIL)', '* 2 FETCH (UID 2 BODY[1]<0> "Hello")'],
  })
  const rows = await mailbox.fetch('INBOX', [1, 2], { headers: true, parts: [{ key: '1', maxLength: 9 }] })
  expect(rows.map(({ headers, parts }) => [headers, parts?.get('1')?.toString()])).toEqual([
    [undefined, undefined],
    [undefined, 'Hello'],
  ])
})

test('a message that the server cannot parse hides no others, and is returned as far as it can be read', async () => {
  const row = (uid: number) =>
    `* ${uid} FETCH (UID ${uid} FLAGS (a) BODYSTRUCTURE ("text" "plain" NIL NIL NIL "7bit" 5 1))`
  // What happens to 1:6: message 1 arrives before the error and is kept, and the rest is split
  // into 2:4 and 5:6. As 2:4 fails, 2:3 and 4 are tried. Message 4 fails even alone, so it is
  // requested once more without its structure. The longer key for 4 has to stand before the
  // shorter one.
  const { mailbox } = await mailboxAt({
    'UID FETCH 1:6 ': [row(1), 'NO Internal error'],
    'UID FETCH 2:4 ': ['NO Internal error'],
    'UID FETCH 2:3 ': [row(2), row(3)],
    'UID FETCH 4 (UID FLAGS BODYSTRUCTURE': ['NO Internal error'],
    'UID FETCH 4 ': ['* 4 FETCH (UID 4 FLAGS (a))'],
    'UID FETCH 5:6 ': [row(5), row(6)],
  })
  const rows = await mailbox.fetch('INBOX', [1, 2, 3, 4, 5, 6], { flags: true, bodyStructure: true })
  const structures = new Map(rows.map(({ uid, bodyStructure }) => [uid, bodyStructure?.type]))
  expect(structures.size).toBe(6)
  expect([...structures].filter(([, type]) => type !== 'text/plain')).toEqual([[4, undefined]])
})

test('soon gives up on a server that refuses to return any message', async () => {
  const { mailbox, commands } = await mailboxAt({ 'UID FETCH': ['NO Internal error'] })
  const uids = Array.from({ length: 250 }, (_, index) => index + 1)
  await expect(mailbox.fetch('INBOX', uids, { flags: true })).rejects.toMatchObject({ kind: 'rejected' })
  // Halving 250 messages down to single ones would take 499 requests. The limit demands that the
  // mailbox stops long before that when nothing at all succeeds.
  expect(commands.filter((command) => command.startsWith('UID FETCH')).length).toBeLessThan(25)
})

test.each([
  ['reports it', true],
  ['does not report it', false],
])(
  'finds all messages of a folder when a search is limited to the newest hundred, and the server %s',
  async (_, isReported) => {
    // The UIDs of older messages are closer together.
    const uids = Array.from({ length: 2000 }, (_, index) => index + 1 + Math.max(0, index - 1000) * 5)
    // Acts like a server that looks at the newest hundred matches only. Without a range all 2000
    // messages match, and it returns those from 6401 to 6995; if it reports the limit, it names
    // 6401, the lowest UID returned.
    const search = (command: string) => {
      const [, first = 1, last = Number.POSITIVE_INFINITY] = /UID (\d+):(\d+)/.exec(command.slice(3)) ?? []
      const matches = uids.filter((uid) => uid >= Number(first) && uid <= Number(last))
      const newestMatches = matches.slice(-100)
      const end = isReported && matches.length > 100 ? `OK [MESSAGELIMIT 100 ${newestMatches[0]}] Partial` : 'OK Done'
      return [`* SEARCH ${newestMatches.join(' ')}`, end]
    }
    const { mailbox, commands } = await mailboxAt({ 'UID SEARCH': search }, 'IMAP4rev1 MESSAGELIMIT=100')
    expect(await mailbox.search('INBOX', all)).toEqual(uids)
    // Finding 2000 messages by hundreds takes at least 20 searches, so the folder cannot have been
    // opened again for each.
    expect(commands.filter((command) => command.startsWith('SELECT')).length).toBeLessThan(6)
  },
)

test('searches without UIDs if the server does not support them', async () => {
  const { mailbox } = await mailboxAt({
    'UID SEARCH UID': ['BAD Syntax'],
    'UID SEARCH UNSEEN': ['* SEARCH 1 2 3 5 9 12'],
  })
  // The server refuses the condition on UIDs, so only the one for unread messages is left to it,
  // and the UIDs are compared here: of 1, 2, 3, 5, 9 and 12, "2:4,9" leaves 2, 3 and 9, and "9:*"
  // leaves 9 and 12.
  const searchAmong = (uid: string) => mailbox.search('INBOX', { and: [{ uid }, { flag: '\\Seen', set: false }] })
  expect([await searchAmong('2:4,9'), await searchAmong('9:*')]).toEqual([
    [2, 3, 9],
    [9, 12],
  ])
})

test.each([
  ['Stalwart', 'Stalwart', 'IMAP4rev1 ID', true],
  ['Yahoo', 'YahooMailProxy', 'IMAP4rev1 ID XYMHIGHESTMODSEQ', true],
  ['Dovecot', 'Dovecot', 'IMAP4rev1 ID', false],
])('knows whether the new UIDs of moved messages are mixed up at %s', async (_, name, capabilities, isExpected) => {
  // Either sign is enough: the name that the server gives in response to ID, or the capability
  // XYMHIGHESTMODSEQ. The sign-in has determined it, so it can be read without waiting.
  const { mailbox } = await mailboxAt({ ID: [`* ID ("name" "${name}")`] }, capabilities)
  expect(mailbox.mixesUpMovedUids).toBe(isExpected)
})

test('reads the whole header at Yahoo if its index lacks a field', async () => {
  // The key for the whole header comes first, as "UID FETCH" fits that command, too. The short
  // response lacks X-Own, which makes the mailbox ask again; for From alone it is enough.
  const { mailbox } = await mailboxAt(
    {
      'UID FETCH 1 (UID BODY.PEEK[HEADER])': ['* 1 FETCH (UID 1 BODY[HEADER] "From: a, X-Own: b")'],
      'UID FETCH': ['* 1 FETCH (UID 1 BODY[HEADER.FIELDS (FROM)] "From: a")'],
    },
    'IMAP4rev1 XYMHIGHESTMODSEQ',
  )
  const read = async (headers: string[]) => String((await mailbox.fetch('INBOX', [1], { headers }))[0]?.headers)
  expect([await read(['From', 'X-Own']), await read(['From'])]).toEqual(['From: a, X-Own: b', 'From: a'])
})

test('lists the folders of a server that responds to XLIST with LIST', async () => {
  const folders = ['* LIST () "/" INBOX', '* LIST (\\Sent) "/" Out']
  const { mailbox } = await mailboxAt({ XLIST: folders, 'LIST "" "*"': folders }, 'IMAP4rev1 XLIST')
  expect((await mailbox.list()).folders.map(({ path }) => path)).toEqual(['INBOX', 'Out'])
})

test('shows a folder again when the user gets access to it', async () => {
  let hasAccess = false
  const { mailbox } = await mailboxAt({
    'LIST "" "*"': ['* LIST () "/" Theirs'],
    // A function, so that the second list sees the new rights. The folder is listed both times,
    // but without a status at first, and a refusal must not keep the mailbox from asking again.
    STATUS: () => (hasAccess ? ['* STATUS Theirs (MESSAGES 2 UNSEEN 1 UIDVALIDITY 5)'] : ['NO Permission denied']),
    SELECT: ['NO Permission denied'],
  })
  expect((await mailbox.list()).folders[0]?.status).toBeUndefined()
  hasAccess = true
  expect((await mailbox.list()).folders[0]?.status?.messages).toBe(2)
})

test('connects to Dovecot again after a while, as it lists folders of new colleagues only then', async () => {
  const namespaces = ['* NAMESPACE (("" "/")) (("shared/" "/")) NIL']
  const connect = (laterResponse: string) => {
    // The first LOGIN takes the only entry, and every later one gets laterResponse.
    const responses = ['OK Welcome']
    const script = { ID: ['* ID ("name" "Dovecot")'], NAMESPACE: namespaces }
    return mailboxAt({ ...script, LOGIN: () => [responses.pop() ?? laterResponse] }, 'IMAP4rev1 ID NAMESPACE')
  }
  const replaced = await connect('OK Welcome')
  const kept = await connect('NO [UNAVAILABLE] Try again later')
  // Only the date is moved, by ten minutes. Timers stay real, as the sockets and the waiting below
  // depend on them.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 600_000 })
  onTestFinished(() => void vi.useRealTimers())
  await Promise.all([replaced, kept].map(({ mailbox }) => mailbox.select('INBOX')))
  // The new connection takes over, and the old one is signed out properly.
  await vi.waitFor(() => expect(replaced.commands).toContain('LOGOUT'), { timeout: 8000 })
  const signIns = () => kept.commands.filter((command) => command.startsWith('LOGIN'))
  await vi.waitFor(() => expect(signIns()).toHaveLength(2))
  await kept.mailbox.select('Projects')
  // The refused attempt leaves the old connection in use, and the next request does not try to
  // sign in again at once.
  expect(signIns()).toHaveLength(2)
})

test('notices that the password has changed when it signs in again', async () => {
  let response = 'OK Welcome'
  const { mailbox } = await mailboxAt({ LOGIN: () => [response] })
  response = 'NO [AUTHENTICATIONFAILED] Wrong password'
  await mailbox.verify()
  mailbox.signInAgain()
  // Still succeeds, as the refusal of the new sign-in does not show at once. It has to appear
  // within the 8 seconds below.
  await mailbox.verify()
  await vi.waitFor(() => expect(mailbox.verify()).rejects.toMatchObject({ kind: 'auth' }), {
    timeout: 8000,
    interval: 4000,
  })
})

test('hides a shared folder that the user may see but not read, until its owner allows that', async () => {
  let rights = 'l'
  const path = 'Other Users/costa/Exams'
  // The server reports a status even for the folder that may not be read, so only the rights tell
  // the difference: "l" lets the user see a folder, and "r" read it.
  const script = {
    NAMESPACE: ['* NAMESPACE (("" "/")) (("Other Users/" "/")) NIL'],
    LIST: ['* LIST () "/" INBOX', `* LIST () "/" "${path}"`, `* STATUS "${path}" (MESSAGES 2 UNSEEN 1 UIDVALIDITY 5)`],
    MYRIGHTS: () => [`* MYRIGHTS "${path}" ${rights}`],
  }
  const { mailbox, commands } = await mailboxAt(script, 'IMAP4rev1 NAMESPACE ACL LIST-EXTENDED LIST-STATUS')
  expect((await mailbox.list()).folders[1]?.status).toBeUndefined()
  rights = 'lrs'
  expect((await mailbox.list()).folders[1]?.status?.messages).toBe(2)
  // One question per list, and none for INBOX, which is the user's own. Asking each time is what
  // makes the new rights take effect.
  expect(commands.filter((command) => command.startsWith('MYRIGHTS'))).toEqual(Array(2).fill(`MYRIGHTS "${path}"`))
})

test("opens a folder if the server doesn't report its size, unless it is a lock folder", async () => {
  const { mailbox, commands } = await mailboxAt({
    'LIST "" "*"': ['* LIST () "/" INBOX', '* LIST () "/" Secret', '* LIST () "/" tavro-sending-1'],
    'STATUS "INBOX"': ['* STATUS INBOX (MESSAGES 9 UNSEEN 1 UIDNEXT 10 UIDVALIDITY 5)'],
    STATUS: ['NO Not now'],
    'UID SEARCH': ['* SEARCH 2 3'],
  })
  const { folders } = await mailbox.list()
  // STATUS fails for "Secret", so its numbers come from opening it: 3 messages from the default
  // SELECT, and 2 unread ones from the search. The lock folder stays without numbers.
  expect(folders.map(({ path, status }) => [path, status?.messages, status?.unseen])).toEqual([
    ['INBOX', 9, 1],
    ['Secret', 3, 2],
    ['tavro-sending-1', undefined, undefined],
  ])
  expect(commands.filter((command) => command.startsWith('SELECT'))).not.toContain('SELECT tavro-sending-1')
})

test('returns the owners of folders that are shared with the user', async () => {
  const script = {
    NAMESPACE: ['* NAMESPACE (("" "/")) (("Other Users/" "/")) (("Shared Folders/" "/"))'],
    LIST: ['INBOX', 'Other Users/costa/Exams/2026', 'Shared Folders/News'].map((path) => `* LIST () "/" "${path}"`),
  }
  const { mailbox } = await mailboxAt(script, 'IMAP4rev1 NAMESPACE')
  // The owner is the first name after the prefix of other users' folders, however deep the folder
  // lies. Folders in the third group of NAMESPACE are shared, too, but belong to no single user.
  expect((await mailbox.list()).folders.map(({ owner }) => owner)).toEqual([undefined, 'costa', undefined])
})

test("lists and opens shared folders also if the user's own folders have a prefix", async () => {
  const script = {
    NAMESPACE: ['* NAMESPACE (("INBOX." ".")) (("user." ".")) NIL'],
    'LIST "" "*"': ['INBOX', 'INBOX.Sent', 'user.costa'].map((path) => `* LIST () "." ${path}`),
  }
  const { mailbox, commands } = await mailboxAt(script, 'IMAP4rev1 NAMESPACE')
  const { folders, prefix } = await mailbox.list()
  expect([prefix, ...folders.map(({ path }) => path)]).toEqual(['INBOX.', 'INBOX', 'INBOX.Sent', 'user.costa'])
  await mailbox.select('user.costa')
  // The path must reach the server as it was listed, without the user's own prefix "INBOX." before
  // it.
  expect(commands).toContain('SELECT user.costa')
})
