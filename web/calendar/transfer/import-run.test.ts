/*
 * Runs the review and the import against an account simulated in memory, then checks the batches,
 * the selection, the status texts and what was sent. The steps returned by start share one rows
 * variable, which the context replaces after each run. A test must therefore review the file
 * before it selects or imports anything.
 */
import { expect, test } from 'vitest'
import type { CalendarImportAction, CalendarImportRecord } from '../../../shared/calendar/calendar-files.ts'
import type { CalendarSource } from '../../api/calendar-source.ts'
import { type ImportRow, importSelectedEntries, reviewImportFile } from './import-run.ts'

/** An account that accepts entries by title. For those in `unconfirmed`, the first response gets lost. */
function start(count: number, existingTitles: string[] = [], unconfirmed = new Set<string>()) {
  const statusTexts: string[] = []
  const batches: number[] = []
  const sent: string[] = []
  let rows: ImportRow[] = []
  // Minutes start at 10, so they have two digits and sort as text in the order of the index.
  const record = (index: number): CalendarImportRecord => {
    const title = `e${index}`
    return { title, entry: { title }, kind: 'Event', start: `2031-03-03T10:${10 + index}:00`, recurring: false }
  }
  // Stalwart returns the entries of a file in no particular order.
  const records = [
    ...Array.from({ length: count - 1 }, (_, at) => record(at)).reverse(),
    { title: 'broken', error: '' },
  ]
  const source = {
    prepareImport: async () => ({ records }),
    previewImport: async (_: string, entries: { title: string }[]) => {
      batches.push(entries.length)
      const existing = (title: string) => (existingTitles.includes(title) ? { id: title, title, revision: 'r' } : null)
      return { items: entries.map(({ title }) => ({ existing: existing(title) })) }
    },
    importEntry: async (_: string, { entry, mode }: CalendarImportAction) => {
      const title = String(entry.title)
      sent.push(`${mode} ${title}`)
      // Deleting succeeds only once per title, so the first attempt throws and the retry goes
      // through. The title is recorded before that, so both attempts appear in sent.
      if (unconfirmed.delete(title)) throw new Error('Lost')
      return { id: title }
    },
  } as unknown as CalendarSource
  // The signal is never aborted and the clock never calls back, so nothing here may depend on a
  // wait.
  const context = {
    stop: new AbortController().signal,
    clock: { after: () => () => {} },
    setStatus: (status: string) => statusTexts.push(status),
    setRows: (next: ImportRow[]) => {
      rows = next
    },
    setProgress: () => {},
  }
  return {
    ...{ statusTexts, batches, sent },
    rows: () => rows,
    review: () => reviewImportFile(source, 'a', new File(['x'], 'walks.ics'), context),
    run: () => importSelectedEntries(source, 'a', { calendarId: 'c', reminders: false }, rows, context),
    select: (title: string) => {
      rows = rows.map((row) => (row.record.title === title ? { ...row, selected: true } : row))
    },
  }
}

// The 25 records are 24 readable ones and a broken one. The broken one has no start and sorts into
// the first batch, but it isn't sent for preview, hence 9, 10 and 5.
test('reviews a file in batches and selects only new, valid entries', async () => {
  const file = start(25, ['e3'])
  await file.review()
  expect(file.batches).toEqual([9, 10, 5])
  expect(file.rows().flatMap(({ selected, record }) => (selected ? [] : [record.title]))).toEqual(['broken', 'e3'])
  expect(file.rows()[0]?.record.title).toBe('broken')
  expect(file.statusTexts.at(-1)).toBe('25 entries reviewed. Nothing has been imported yet.')
})

// The first run imports e0 and stops at e1. The second sends e1, e2 and e3, and its status counts
// all finished rows, including e0, which makes 4.
test('resumes an interrupted import at the failed entry, and sends no other entry twice', async () => {
  const file = start(5, ['e3'], new Set(['e1']))
  await file.review()
  file.select('e3')
  await file.run()
  expect(file.statusTexts.at(-1)).toBe('1 imported. Stopped. Remaining entries are still selected.')
  // The unconfirmed entry has moved to the top, ahead of the broken one.
  expect(file.rows()[0]).toMatchObject({ record: { title: 'e1' }, error: 'Lost' })
  await file.run()
  expect(file.statusTexts.at(-1)).toBe('4 imported.')
  expect(file.sent).toEqual(['create e0', 'create e1', 'create e1', 'create e2', 'replace e3'])
})
