import { expect, test } from 'vitest'
import type { ContactExportPage, ContactPreviewItem } from '../../../shared/contacts/contact-files.ts'
import { ApiError } from '../../api/request.ts'
import { ContactFileReader, type ImportRow, type Transfer, withSelected } from './contact-file-reader.ts'
import { contactPieces } from './contact-ranges.ts'
import { exportFile } from './export-file.ts'
import { importContacts, previewContacts } from './import-run.ts'

const person = (uid: string, existing = false): ContactPreviewItem => ({
  card: { uid },
  uid,
  name: uid,
  email: '',
  operationId: `op-${uid}`,
  assignedUid: false,
  existing: existing ? { id: 'there', name: uid, revision: 'r' } : null,
})

function listening() {
  const told: string[] = []
  const shown: ImportRow[][] = []
  const after = (_: number, run: () => void) => {
    queueMicrotask(run)
    return () => {}
  }
  const context = {
    stop: new AbortController().signal,
    clock: { after },
    setStatus: (status: string) => told.push(status),
    setRows: (rows: ImportRow[]) => shown.push(rows),
  }
  return { told, shown, context }
}

const vcard = (uid: string) => `BEGIN:VCARD\r\nUID:${uid}\r\nEND:VCARD\r\n`

/** Knows the contacts of a file by their uids, and writes what `write` allows. */
function transferOf(write: (operationId: string) => void = () => {}, changes: Partial<Transfer> = {}) {
  return {
    prepare: async (_account: string, _format: string, content: string) => ({
      records: content.split(/(?<=END:VCARD\r\n)/).map((card) => ({ content: card })),
    }),
    preview: async (_account: string, _book: string, records: { content: string }[]) => ({
      items: records.map(({ content }) => {
        const uid = /UID:(.*)\r/.exec(content)![1]!
        if (uid === 'broken') return { error: 'No name' }
        return person(uid, uid === 'old')
      }),
    }),
    import: async (_account: string, { operationId }: { operationId: string }) => {
      write(operationId)
      return { id: 'new' }
    },
    ...changes,
  } as unknown as Transfer
}

const opened = (transfer: Transfer, uids: string[]) =>
  ContactFileReader.open(
    transfer,
    'a',
    'book',
    new File([uids.map(vcard).join('')], 'a.vcf'),
    new AbortController().signal,
  )

test('a file is looked at in batches, also when the mail server wants a rest, and each uid is taken once', async () => {
  const { told, shown, context } = listening()
  const uids = [...Array.from({ length: 11 }, (_, index) => `u${index}`), 'u3', 'old']
  let rested = false
  const { preview } = transferOf()
  const transfer = transferOf(undefined, {
    preview: async (...given: Parameters<typeof preview>) => {
      if (given[2].length < 10 && !rested) {
        rested = true
        throw Object.assign(new ApiError(429, 'RATE_LIMITED', 'Busy'), { retryAfter: 30 })
      }
      return preview(...given)
    },
  })
  await previewContacts(await opened(transfer, uids), context)
  const rows = shown.at(-1) ?? []
  expect(rows.filter(({ selected }) => selected)).toHaveLength(11)
  expect(rows[11]).toMatchObject({ duplicate: true, selected: false })
  const other = withSelected(rows, rows[11]!, true)
  expect([3, 4, 11].map((place) => other[place]?.selected)).toEqual([false, true, true])
  expect(told).toContainEqual(expect.stringMatching(/continues at/))
  expect(told.at(-1)).toBe('13 contacts reviewed. Nothing has been imported yet.')
})

test('the rest of a large file follows by itself, and what failed is sent again just as it was', async () => {
  const { told, shown, context } = listening()
  const sent: string[] = []
  const transfer = transferOf((operationId) => {
    sent.push(operationId)
    if (sent.length === 2) throw new ApiError(503, 'CONNECTION_FAILED', 'Lost')
  })
  const file = await opened(transfer, [...Array.from({ length: 1200 }, (_, index) => `u${index}`), 'broken', 'old'])
  await previewContacts(file, context)
  expect([shown.at(-1)?.length, file.left]).toEqual([1000, 202])
  await importContacts(transfer, 'a', 'book', file, shown.at(-1)!, context)
  expect(told).toContainEqual(expect.stringMatching(/^Importing 1101 of 1202: /))
  expect(told.at(-1)).toBe('1199 imported, 1 need attention, 1 could not be read.')
  expect(shown.at(-1)?.at(-1)).toMatchObject({ selected: false, status: 'ready', item: { name: 'old' } })
  await importContacts(transfer, 'a', 'book', file, shown.at(-1)!, context)
  expect([sent.length, new Set(sent).size, sent.at(-1)]).toEqual([1201, 1200, 'op-u1'])
  expect(told.at(-1)).toBe('1200 imported, 1 could not be read.')
})

test('what was read before a long limit can be imported at once; the rest waits, also for the connection', async () => {
  const { told, shown, context } = listening()
  const { preview } = transferOf()
  const failures: ApiError[] = [Object.assign(new ApiError(429, 'RATE_LIMITED', 'Busy'), { retryAfter: 3000 })]
  const transfer = transferOf(undefined, {
    preview: async (...given: Parameters<typeof preview>) => {
      const failure = JSON.stringify(given[2]).includes('UID:u100') ? failures.shift() : undefined
      if (failure) throw failure
      return preview(...given)
    },
  })
  const file = await opened(
    transfer,
    Array.from({ length: 150 }, (_, index) => `u${index}`),
  )
  await previewContacts(file, context)
  expect([told.at(-1), file.left]).toEqual(['100 of 150 contacts reviewed. Nothing has been imported yet.', 50])
  failures.push(new ApiError(502, 'CONNECTION_FAILED', 'Out of reach'))
  await importContacts(transfer, 'a', 'book', file, shown.at(-1)!, context)
  expect(told).toContain('Out of reach')
  expect(told.at(-1)).toBe('150 imported.')
})

test('a contact that the mail server made wait is left as it was when the import is stopped', async () => {
  const { told, shown, context } = listening()
  const stopping = new AbortController()
  const after = () => {
    queueMicrotask(() => stopping.abort())
    return () => {}
  }
  const transfer = transferOf(() => {
    throw new ApiError(429, 'RATE_LIMITED', 'Busy')
  })
  const file = await opened(transfer, ['x'])
  const rows = await file.next(context)
  await importContacts(transfer, 'a', 'book', file, rows, { ...context, stop: stopping.signal, clock: { after } })
  expect(shown).toEqual([])
  expect(told.at(-1)).toBe('0 imported. Stopped. Remaining contacts are still selected.')
})

test('whoever has a table of contacts learns which file to export instead', async () => {
  const table = new File(['First Name,Last Name\r\nAnna,Berg\r\n'], 'contacts.csv')
  const opening = ContactFileReader.open(transferOf(), 'a', 'book', table, new AbortController().signal)
  await expect(opening).rejects.toThrow('as vCard (.vcf)')
})

test.each([
  ['vcard', 'BEGIN:VCARD\r\r\nEND:VCARD\r\r\n\nbegin:vcard\nend:vcard\nBEGIN:VCARD', ['BEGIN', 'begin', 'BEGIN']],
  ['json', ' [{"a":"}\\"{"}, {"é":{}},\n{"c"', ['{"a":"}\\"{"}', '{"é":{}}', '{"c"']],
  ['vcard', 'BEGIN:VCARD\nEND:VCARDBEGIN:VCARD\nEND:VCARD', ['BEGIN', 'BEGIN']],
  ['json', '{"a":[{}]}', ['{"a":[{}]}']],
] as const)('a %s file is taken apart without reading it whole', async (format, text, expected) => {
  const file = new Blob([text])
  const pieces = await contactPieces(file, format, new AbortController().signal)
  const texts = await Promise.all(pieces.map(([from, to]) => file.slice(from, to).text()))
  expect(texts.map((piece) => (format === 'json' ? piece : piece.slice(0, 5)))).toEqual(expected)
})

test('the pages of an export become one list; one that stands still gives no file', async () => {
  const page = (text: string, nextPosition: number | null): ContactExportPage => {
    return { text, count: 1, leftOut: [], queryState: 'q', state: 's', nextPosition }
  }
  const pages = [page('[{"a":1}]', 1), page('[]', 2), page('[{"b":2}]', null)]
  const run = (answers: ContactExportPage[]) =>
    exportFile({ export: async () => answers.shift()! }, 'a', { format: 'json' }, listening().context)
  const { file, count } = await run(pages)
  expect([await file.text(), count]).toEqual(['[{"a":1},{"b":2}]', 3])
  await expect(run([page('[]', 1), page('[]', 1)])).rejects.toThrow('did not advance')
})
