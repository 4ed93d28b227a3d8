import { expect, test } from 'vitest'
import type { ContactExportPage, ContactPreviewItem } from '../../../shared/contact-files.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { ApiError } from '../../api/request.ts'
import { exportFile } from './export-file.ts'
import { type ImportRow, importRows, previewFile } from './import-run.ts'

type Transfer = ContactsSource['transfer']

const person = (uid: string, existing = false): ContactPreviewItem => ({
  card: { uid },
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
  const telling = {
    stop: new AbortController().signal,
    clock: { after },
    tell: (status: string) => told.push(status),
    show: (rows: ImportRow[]) => shown.push(rows),
  }
  return { told, shown, telling }
}

test('a file is looked at in batches, also when the mail server wants a rest, and each uid is taken once', async () => {
  const { told, shown, telling } = listening()
  const uids = [...Array.from({ length: 11 }, (_, index) => `u${index}`), 'u3', 'old']
  let rested = false
  const transfer = {
    prepare: async () => ({ records: uids.map((content) => ({ content })) }),
    preview: async (_account: string, records: { content: string }[]) => {
      if (records.length < 10 && !rested) {
        rested = true
        throw Object.assign(new ApiError(429, 'RATE_LIMITED', 'Busy'), { retryAfter: 30 })
      }
      return { items: records.map(({ content }) => person(content, content === 'old')) }
    },
  } as unknown as Transfer
  await previewFile(transfer, 'a', new File(['x'], 'a.vcf'), telling)
  const rows = shown.at(-1) ?? []
  expect(rows.filter(({ selected }) => selected)).toHaveLength(11)
  expect(rows[11]).toMatchObject({ duplicate: true, selected: false })
  expect(told).toContainEqual(expect.stringMatching(/goes on at/))
  expect(told.at(-1)).toBe('13 contacts reviewed. Nothing has been imported yet.')
})

test('what failed is sent again just as it was, and the rest is not', async () => {
  const { told, shown, telling } = listening()
  const sent: string[] = []
  const transfer = {
    import: async (_account: string, { operationId }: { operationId: string }) => {
      sent.push(operationId)
      if (sent.length === 2) throw new ApiError(503, 'CONNECTION_FAILED', 'Lost')
      return { id: 'new' }
    },
  } as unknown as Transfer
  const row = (uid: string) => ({ item: person(uid), selected: true, status: 'ready' }) as ImportRow
  await importRows(transfer, 'a', 'book', [row('x'), row('y'), row('z')], telling)
  expect(told.at(-1)).toBe('2 imported, 1 need attention.')
  await importRows(transfer, 'a', 'book', shown.at(-1) ?? [], telling)
  expect(sent).toEqual(['op-x', 'op-y', 'op-z', 'op-y'])
  expect(told.at(-1)).toBe('3 imported.')
})

test('a contact that the mail server made wait is left as it was when the import is stopped', async () => {
  const { told, shown, telling } = listening()
  const stopping = new AbortController()
  const after = () => {
    queueMicrotask(() => stopping.abort())
    return () => {}
  }
  const transfer = {
    import: async () => {
      throw new ApiError(429, 'RATE_LIMITED', 'Busy')
    },
  } as unknown as Transfer
  const row = { item: person('x'), selected: true, status: 'ready' } as ImportRow
  await importRows(transfer, 'a', 'book', [row], { ...telling, stop: stopping.signal, clock: { after } })
  expect(shown).toEqual([])
  expect(told.at(-1)).toBe('0 imported. Stopped. Remaining contacts are still selected.')
})

test('the pages of an export become one list; one that stands still gives no file', async () => {
  const page = (text: string, nextPosition: number | null): ContactExportPage => {
    return { text, count: 1, queryState: 'q', state: 's', nextPosition }
  }
  const pages = [page('[{"a":1}]', 1), page('[]', 2), page('[{"b":2}]', null)]
  const { signal } = new AbortController()
  const run = (answers: ContactExportPage[]) =>
    exportFile({ export: async () => answers.shift()! }, 'a', { format: 'json' }, signal, () => {})
  const { file, count } = await run(pages)
  expect([await file.text(), count]).toEqual(['[{"a":1},{"b":2}]', 3])
  await expect(run([page('[]', 1), page('[]', 1)])).rejects.toThrow('did not advance')
})
