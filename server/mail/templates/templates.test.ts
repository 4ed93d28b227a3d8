/*
 * Runs the store against real files in temporary directories, with a fixed clock and key, and
 * checks what callers see: the returned library, the failure codes and what `list` reads
 * afterwards. Each test makes its own store, so they share no files and can run in any order.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync, readdirSync, renameSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Scope } from '../../vault/scope-files.ts'
import { mailTemplateStore } from './mail-templates.ts'

const ada: Scope = ['https://mail.test/', 'ada', 'a']
const ben: Scope = ['https://mail.test/', 'ben', 'b']
/**
 * Valid as it stands, so a test that changes one field fails because of that field.
 */
const content = (more = {}) => ({
  title: 'Thanks',
  category: '',
  subject: '',
  body: 'Thank you!',
  favorite: false,
  ...more,
})

function createStore() {
  const directory = join(mkdtempSync(join(tmpdir(), 'tavro-')), 'templates')
  return { directory, store: mailTemplateStore(directory, Buffer.alloc(32, 7), () => 1000) }
}

const failure = (code: string) => expect.objectContaining({ code })

test('saves a template once, keeps it after a restart, and rejects outdated changes', async () => {
  const { directory, store } = createStore()
  expect(store.list(ada)).toEqual({ version: 1, items: [] })
  const id = randomUUID()
  const save = (template: object, expectedRevision: string | null) =>
    store.act(ada, { kind: 'save', id, expectedRevision, template })
  const first = await save(content({ title: '  Thanks ', body: 'a\r\nb', html: '<p onclick="x()">a<br>b</p>' }), null)
  expect(first.items).toMatchObject([{ title: 'Thanks', body: 'a\nb', html: '<p>a<br />b</p>', lastUsedAt: 0 }])
  const { revision } = first.items[0]!
  // The first input was normalized, so its stored form sent again counts as the same. That holds
  // even with the outdated null revision.
  expect(await save(content({ body: 'a\nb', html: '<p>a<br />b</p>' }), null)).toEqual({ ...first, unchanged: true })
  await expect(save(content(), randomUUID())).rejects.toThrow(failure('TEMPLATE_CHANGED'))
  // Using it keeps the revision, so the save below still succeeds with the first one, and
  // `lastUsedAt` survives that save.
  await store.act(ada, { kind: 'use', id })
  expect((await save(content({ favorite: true }), revision)).items).toMatchObject([
    { favorite: true, lastUsedAt: 1000 },
  ])

  const reopened = mailTemplateStore(directory, Buffer.alloc(32, 7), () => 2000)
  expect(reopened.list(ada).items).toHaveLength(1)
  expect(reopened.list(ben).items).toEqual([])
  await expect(reopened.act(ada, { kind: 'delete', id, expectedRevision: revision })).rejects.toThrow(
    failure('TEMPLATE_CHANGED'),
  )
  await reopened.act(ada, { kind: 'delete', id, expectedRevision: reopened.list(ada).items[0]!.revision })
  expect(reopened.list(ada).items).toEqual([])
})

// The last text grows while it is sanitized: with `&` written as `&amp;`, 60,000 characters become
// 300,000.
test.each([
  ['a blank title', { title: '  ' }, 'INVALID_TEMPLATE'],
  ['a subject with a line break', { subject: 'a\nb' }, 'INVALID_TEMPLATE'],
  ['HTML without text', { body: ' ', html: '<p>&nbsp;<br></p>' }, 'INVALID_TEMPLATE'],
  ['an image', { html: '<img src="cid:a">' }, 'INVALID_INLINE_IMAGE'],
  ['a text that is too long after sanitizing', { html: '&'.repeat(60_000) }, 'INVALID_TEMPLATE'],
])('rejects %s, and keeps the other templates', async (_, change, code) => {
  const { store } = createStore()
  const action = { kind: 'save', expectedRevision: null }
  await store.act(ada, { ...action, id: randomUUID(), template: content() })
  await expect(store.act(ada, { ...action, id: randomUUID(), template: content(change) })).rejects.toThrow(
    failure(code),
  )
  expect(store.list(ada).items).toHaveLength(1)
})

test('imports either all new templates or none, and nothing when repeated', async () => {
  const { store } = createStore()
  // The third has the text of the first under another ID.
  const items = ['One', 'Two', 'One'].map((title) => ({ id: randomUUID(), template: content({ title }) }))
  const act = (entries: object[]) => store.act(ada, { kind: 'import', items: entries })
  await expect(act([...items, { id: randomUUID(), template: content({ title: '' }) }])).rejects.toThrow(
    failure('INVALID_TEMPLATE'),
  )
  expect(await act(items)).toMatchObject({ added: 2, skipped: 1 })
  expect(await act(items)).toMatchObject({ added: 0, skipped: 3, unchanged: true })
  // 2 stored and 99 new templates make 101, one above the limit.
  const many = Array.from({ length: 99 }, (_, n) => ({ id: randomUUID(), template: content({ title: `${n}` }) }))
  await expect(act(many)).rejects.toThrow(failure('TEMPLATE_LIMIT'))
  // A stored ID with another text is a conflict, not a new template.
  await expect(act([{ ...items[0], template: content() }])).rejects.toThrow(failure('TEMPLATE_CHANGED'))
  expect(store.list(ada).items).toHaveLength(2)
})

test('reports the file of another account as unreadable, both to the user and in the log', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { directory, store } = createStore()
  const save = { kind: 'save', expectedRevision: null, template: content() }
  await store.act(ada, { ...save, id: randomUUID() })
  // Read before the other account saves, while there is just one file.
  const [mine] = readdirSync(directory)
  await store.act(ben, { ...save, id: randomUUID() })
  const other = readdirSync(directory).find((name) => name !== mine)
  // Overwrites the file of `ben` with that of `ada`, which is intact but belongs to another scope.
  renameSync(join(directory, mine!), join(directory, other!))
  expect(() => store.list(ben)).toThrow(failure('TEMPLATE_STORAGE'))
  // A save reads the library first, so it fails too instead of replacing the file.
  await expect(store.act(ben, { ...save, id: randomUUID() })).rejects.toThrow(failure('TEMPLATE_STORAGE'))
  // Two failures, but one line in the log, which names the file.
  expect(log.mock.calls).toEqual([[expect.stringContaining(other!)]])
  log.mockRestore()
})

test('sanitizes large templates without blocking others', async () => {
  const { store } = createStore()
  // 8 characters 15,000 times are 120,000 per template, well above the 10,000 up to which no
  // thread is used.
  const html = '<p>x</p>'.repeat(15_000)
  const items = Array.from({ length: 8 }, () => ({ id: randomUUID(), template: content({ html }) }))
  let turns = 0
  const timer = setInterval(() => turns++, 5)
  await store.act(ada, { kind: 'import', items })
  clearInterval(timer)
  // The timer only ticks while the event loop is free, so sanitizing in this thread would leave
  // the count near zero.
  expect(turns).toBeGreaterThan(20)
  // All eight have the same text, so one is added.
  expect(store.list(ada).items).toHaveLength(1)
})
