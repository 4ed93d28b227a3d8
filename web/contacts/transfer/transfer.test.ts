/*
 * Runs the contact file reader, the preview and import runs and the export functions against fake
 * servers held in memory. The longer import tests open a file with `openFile`, let
 * `previewContacts` report its rows, and hand the last reported rows to `importContacts`, which
 * continues with what the file still holds. `testTransfer` plays the server, and
 * `recordingContext` collects statuses and row lists in the order they arrive. Its clock doesn't
 * really wait, so a rate limit of many seconds passes at once.
 */
import { expect, test } from 'vitest'
import type {
  ContactExportOptions,
  ContactExportPage,
  ContactPreviewItem,
} from '../../../shared/contacts/contact-files.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { ApiError } from '../../api/request.ts'
import { ContactFileReader, type ImportRow, type Transfer, withSelected } from './contact-file-reader.ts'
import { findContactRanges } from './contact-ranges.ts'
import { exportFile } from './export-file.ts'
import { importContacts, previewContacts } from './import-run.ts'
import { withMembers } from './with-members.ts'

/**
 * The operation id is derived from the uid, so that a test can tell from the sent ids which
 * contact a request was for: `u1` becomes `op-u1`.
 */
const person = (uid: string, existing = false): ContactPreviewItem => ({
  card: { uid },
  uid,
  name: uid,
  email: '',
  operationId: `op-${uid}`,
  assignedUid: false,
  existing: existing ? { id: 'there', name: uid, revision: 'r' } : null,
})

function recordingContext() {
  const statuses: string[] = []
  const rowUpdates: ImportRow[][] = []
  // Ignores the delay and runs the callback in a microtask, which is after the caller has received
  // the cancel function. Cancelling has no effect here.
  const after = (_: number, run: () => void) => {
    queueMicrotask(run)
    return () => {}
  }
  // This signal isn't aborted by anything. The test that stops an import replaces both the signal
  // and the clock.
  const context = {
    stop: new AbortController().signal,
    clock: { after },
    setStatus: (status: string) => statuses.push(status),
    // Every reported list is kept, so `rowUpdates.at(-1)` is the current state of the rows.
    setRows: (rows: ImportRow[]) => rowUpdates.push(rows),
  }
  return { statuses, rowUpdates, context }
}

/**
 * The CRLF line ends matter: `prepare` splits after `END:VCARD\r\n`, and `preview` reads the uid
 * up to the `\r`.
 */
const vcard = (uid: string) => `BEGIN:VCARD\r\nUID:${uid}\r\nEND:VCARD\r\n`

/** A server that identifies contacts by uid. `write` can make an import fail. */
function testTransfer(write: (operationId: string) => void = () => {}, changes: Partial<Transfer> = {}) {
  return {
    // The lookbehind splits after each card without consuming its last line, so two cards give two
    // complete records and no empty one at the end.
    prepare: async (_account: string, _format: string, content: string) => ({
      records: content.split(/(?<=END:VCARD\r\n)/).map((card) => ({ content: card })),
    }),
    preview: async (_account: string, _book: string, records: { content: string }[]) => ({
      items: records.map(({ content }) => {
        // Two uids are special: `broken` gives an entry that can't be read, and `old` one that
        // already exists on the server. Other uids are new contacts.
        const uid = /UID:(.*)\r/.exec(content)![1]!
        if (uid === 'broken') return { error: 'No name' }
        return person(uid, uid === 'old')
      }),
    }),
    // `write` runs before the result is returned, so an error that it throws rejects the request
    // as a failed import would.
    import: async (_account: string, { operationId }: { operationId: string }) => {
      write(operationId)
      return { id: 'new' }
    },
    ...changes,
  } as unknown as Transfer
}

const openFile = (transfer: Transfer, uids: string[]) =>
  ContactFileReader.open(
    transfer,
    'a',
    'book',
    new File([uids.map(vcard).join('')], 'a.vcf'),
    new AbortController().signal,
  )

test('previews a file in batches, continues after a rate limit and selects each uid once', async () => {
  const { statuses, rowUpdates, context } = recordingContext()
  // 13 contacts: `u0` to `u10`, a second `u3` at index 11, and `old`, which exists already.
  const uids = [...Array.from({ length: 11 }, (_, index) => `u${index}`), 'u3', 'old']
  let wasLimited = false
  const { preview } = testTransfer()
  const transfer = testTransfer(undefined, {
    preview: async (...args: Parameters<typeof preview>) => {
      // Refuses the first batch of fewer than 10 records, once. The same batch has to be requested
      // again for the preview to reach 13 rows.
      if (args[2].length < 10 && !wasLimited) {
        wasLimited = true
        throw Object.assign(new ApiError(429, 'RATE_LIMITED', 'Busy'), { retryAfter: 30 })
      }
      return preview(...args)
    },
  })
  await previewContacts(await openFile(transfer, uids), context)
  const rows = rowUpdates.at(-1) ?? []
  // The 11 new uids are selected. The repeated `u3` and the existing `old` are not.
  expect(rows.filter(({ selected }) => selected)).toHaveLength(11)
  expect(rows[11]).toMatchObject({ duplicate: true, selected: false })
  const changedRows = withSelected(rows, rows[11]!, true)
  // Selecting the second `u3` deselects the first one at index 3, since a uid can be selected
  // once. Row 4 has another uid and keeps its selection.
  expect([3, 4, 11].map((index) => changedRows[index]?.selected)).toEqual([false, true, true])
  expect(statuses).toContainEqual(expect.stringMatching(/will continue at/))
  expect(statuses.at(-1)).toBe('13 contacts reviewed. Nothing has been imported yet.')
})

test('imports the rest of a large file automatically, and repeats failed requests unchanged', async () => {
  const { statuses, rowUpdates, context } = recordingContext()
  const sent: string[] = []
  const transfer = testTransfer((operationId) => {
    sent.push(operationId)
    // The second request, for `u1`, fails. The requests after it succeed.
    if (sent.length === 2) throw new ApiError(503, 'CONNECTION_FAILED', 'Lost')
  })
  const file = await openFile(transfer, [...Array.from({ length: 1200 }, (_, index) => `u${index}`), 'broken', 'old'])
  await previewContacts(file, context)
  // The preview stops at 1000 rows, which leaves 202 of the 1202 contacts for the import to read.
  expect([rowUpdates.at(-1)?.length, file.remaining]).toEqual([1000, 202])
  await importContacts(transfer, 'a', 'book', file, rowUpdates.at(-1)!, context)
  expect(statuses).toContainEqual(expect.stringMatching(/^Importing 1101 of 1202: /))
  // Of the 1202 contacts, 1199 were imported, `u1` failed and `broken` had no readable card. `old`
  // was not selected, so it appears in none of these numbers.
  expect(statuses.at(-1)).toBe('1199 imported, 1 need attention, 1 could not be read.')
  expect(rowUpdates.at(-1)?.at(-1)).toMatchObject({ selected: false, status: 'ready', item: { name: 'old' } })
  await importContacts(transfer, 'a', 'book', file, rowUpdates.at(-1)!, context)
  // The second run sends `u1` alone, with the same operation id as before. That makes 1201
  // requests with 1200 different ids.
  expect([sent.length, new Set(sent).size, sent.at(-1)]).toEqual([1201, 1200, 'op-u1'])
  expect(statuses.at(-1)).toBe('1200 imported, 1 could not be read.')
})

test('imports what was previewed before a long rate limit, then waits for the mail server', async () => {
  const { statuses, rowUpdates, context } = recordingContext()
  const { preview } = testTransfer()
  // The wait of 3000 seconds is what makes the preview end early, unlike the 30 seconds in the
  // first test.
  const failures: ApiError[] = [Object.assign(new ApiError(429, 'RATE_LIMITED', 'Busy'), { retryAfter: 3000 })]
  const transfer = testTransfer(undefined, {
    preview: async (...args: Parameters<typeof preview>) => {
      // Fails the batch that contains `u100` for as long as `failures` has an entry, and each
      // entry is used once. The test adds the second one between preview and import.
      const failure = JSON.stringify(args[2]).includes('UID:u100') ? failures.shift() : undefined
      if (failure) throw failure
      return preview(...args)
    },
  })
  const file = await openFile(
    transfer,
    Array.from({ length: 150 }, (_, index) => `u${index}`),
  )
  await previewContacts(file, context)
  // The 100 contacts before the refused batch stay usable, and the other 50 remain in the file.
  expect([statuses.at(-1), file.remaining]).toEqual([
    '100 of 150 contacts reviewed. Nothing has been imported yet.',
    50,
  ])
  // The import meets this failure when it reads the remaining 50. It shows the message, tries
  // again and completes all 150.
  failures.push(new ApiError(502, 'CONNECTION_FAILED', 'Out of reach'))
  await importContacts(transfer, 'a', 'book', file, rowUpdates.at(-1)!, context)
  expect(statuses).toContain('Out of reach')
  expect(statuses.at(-1)).toBe('150 imported.')
})

test('keeps a contact unchanged if the import is stopped during a rate limit', async () => {
  const { statuses, rowUpdates, context } = recordingContext()
  const stopping = new AbortController()
  // Aborts at the moment when the import starts to wait, so the stop falls within the rate limit
  // and not before the request.
  const after = () => {
    queueMicrotask(() => stopping.abort())
    return () => {}
  }
  const transfer = testTransfer(() => {
    throw new ApiError(429, 'RATE_LIMITED', 'Busy')
  })
  const file = await openFile(transfer, ['x'])
  const rows = await file.next(context)
  await importContacts(transfer, 'a', 'book', file, rows, { ...context, stop: stopping.signal, clock: { after } })
  // No row list is reported, which means that the contact wasn't marked as imported or failed and
  // can be sent again.
  expect(rowUpdates).toEqual([])
  expect(statuses.at(-1)).toBe('0 imported. Stopped. Remaining contacts are still selected.')
})

// Both formats are recognised as unsupported when the file is opened, before a preview, and the
// error names the format to export instead.
test.each([
  ['contacts.csv', 'First Name,Last Name\r\nAnna,Berg\r\n'],
  ['contacts.ldif', 'dn: cn=Anna Berg\r\ncn: Anna Berg\r\n'],
])('explains which file to export instead of %s', async (name, content) => {
  const file = new File([content], name)
  const opening = ContactFileReader.open(testTransfer(), 'a', 'book', file, new AbortController().signal)
  await expect(opening).rejects.toThrow('as vCard (.vcf)')
})

// The cases cover doubled carriage returns, lower case, a card that starts without a line break,
// and braces within a JSON string or a nested object. A last contact that is cut off still gets a
// range, so it isn't dropped silently.
test.each([
  ['vcard', 'BEGIN:VCARD\r\r\nEND:VCARD\r\r\n\nbegin:vcard\nend:vcard\nBEGIN:VCARD', ['BEGIN', 'begin', 'BEGIN']],
  ['json', ' [{"a":"}\\"{"}, {"é":{}},\n{"c"', ['{"a":"}\\"{"}', '{"é":{}}', '{"c"']],
  ['vcard', 'BEGIN:VCARD\nEND:VCARDBEGIN:VCARD\nEND:VCARD', ['BEGIN', 'BEGIN']],
  ['json', '{"a":[{}]}', ['{"a":[{}]}']],
] as const)('finds the contacts in a %s file without loading all of it', async (format, text, expected) => {
  const file = new Blob([text])
  const pieces = await findContactRanges(file, format, new AbortController().signal)
  // `Blob.slice` counts bytes, not characters. `é` takes two bytes in UTF-8, so ranges counted in
  // characters would be off from there on.
  const texts = await Promise.all(pieces.map(([from, to]) => file.slice(from, to).text()))
  expect(texts.map((piece) => (format === 'json' ? piece : piece.slice(0, 5)))).toEqual(expected)
})

test("combines the pages of an export, and fails if the export doesn't advance", async () => {
  const page = (text: string, nextPosition: number | null): ContactExportPage => {
    return { text, count: 1, leftOut: [], queryState: 'q', state: 's', nextPosition }
  }
  // The middle page is empty but has a next position, so the export must go on. The arrays are
  // merged into one, and the counts add up to 3.
  const pages = [page('[{"a":1}]', 1), page('[]', 2), page('[{"b":2}]', null)]
  const run = (responses: ContactExportPage[]) =>
    exportFile({ export: async () => responses.shift()! }, 'a', { format: 'json' }, recordingContext().context)
  const { file, count } = await run(pages)
  expect([await file.text(), count]).toEqual(['[{"a":1},{"b":2}]', 3])
  // The second page names position 1 again, which was just requested. Without the error, the
  // export would repeat that page forever.
  await expect(run([page('[]', 1), page('[]', 1)])).rejects.toThrow('did not advance')
})

test('exports more contacts than the server accepts in one selection', async () => {
  const ids = Array.from({ length: 201 }, (_, index) => `c${index}`)
  const sizes: unknown[] = []
  const exportContacts = async (_: string, options: ContactExportOptions) => {
    sizes.push(options.ids?.length)
    return { text: 'x', count: 1, leftOut: [], queryState: 'q', state: 's', nextPosition: null }
  }
  const options = { format: 'vcard' as const, ids }
  const { file } = await exportFile({ export: exportContacts }, 'a', options, recordingContext().context)
  // 201 ids are sent as 200 and 1, and the vCard texts of both requests are joined as they are.
  expect([await file.text(), sizes]).toEqual(['xx', [200, 1]])
})

test('a group is exported with all its members, and those of groups in it', async () => {
  // The two groups contain each other, so the search would not end if it visited a group twice.
  const groups: Record<string, string[]> = { class: ['ann', 'teachers', 'ben'], teachers: ['cy', 'class'] }
  const group = async (accountId: string, groupId: string, { position = 0 }) => {
    const members = groups[groupId]!
    const id = members[position]!
    const contacts = [{ accountId, id, kind: id in groups ? 'group' : 'individual' }]
    // Each page holds a single member, so `class` takes three pages: positions 0, 1 and 2, then
    // null.
    return { items: [{ contacts }], nextPosition: position + 1 < members.length ? position + 1 : null }
  }
  const source = { group } as unknown as ContactsSource
  const ids = await withMembers(source, 'a', [{ id: 'class', kind: 'group' }], new AbortController().signal)
  // The ids are in the order in which they were found. `cy` comes last because `teachers` is read
  // after all pages of `class`.
  expect(ids).toEqual(['class', 'ann', 'teachers', 'ben', 'cy'])
})
