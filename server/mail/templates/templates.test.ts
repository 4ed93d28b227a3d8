import { randomUUID } from 'node:crypto'
import { mkdtempSync, readdirSync, renameSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { Scope } from '../../vault/scope-files.ts'
import { mailTemplateStore } from './mail-templates.ts'

const ada: Scope = ['https://mail.test/', 'ada', 'a']
const ben: Scope = ['https://mail.test/', 'ben', 'b']
const content = (more = {}) => ({
  title: 'Thanks',
  category: '',
  subject: '',
  body: 'Thank you!',
  favorite: false,
  ...more,
})

function open() {
  const directory = join(mkdtempSync(join(tmpdir(), 'tavro-')), 'templates')
  return { directory, store: mailTemplateStore(directory, Buffer.alloc(32, 7), () => 1000) }
}

const refused = (code: string) => expect.objectContaining({ code })

test('a template is saved once, found again after a restart, and changed only by who has seen it', async () => {
  const { directory, store } = open()
  expect(store.list(ada)).toEqual({ version: 1, items: [] })
  const id = randomUUID()
  const save = (template: object, expectedRevision: string | null) =>
    store.act(ada, { kind: 'save', id, expectedRevision, template })
  const first = await save(content({ title: '  Thanks ', body: 'a\r\nb', html: '<p onclick="x()">a<br>b</p>' }), null)
  expect(first.items).toMatchObject([{ title: 'Thanks', body: 'a\nb', html: '<p>a<br />b</p>', lastUsedAt: 0 }])
  const { revision } = first.items[0]!
  expect(await save(content({ body: 'a\nb', html: '<p>a<br />b</p>' }), null)).toEqual({ ...first, unchanged: true })
  await expect(save(content(), randomUUID())).rejects.toThrow(refused('TEMPLATE_CHANGED'))
  await store.act(ada, { kind: 'use', id })
  expect((await save(content({ favorite: true }), revision)).items).toMatchObject([
    { favorite: true, lastUsedAt: 1000 },
  ])

  const again = mailTemplateStore(directory, Buffer.alloc(32, 7), () => 2000)
  expect(again.list(ada).items).toHaveLength(1)
  expect(again.list(ben).items).toEqual([])
  await expect(again.act(ada, { kind: 'delete', id, expectedRevision: revision })).rejects.toThrow(
    refused('TEMPLATE_CHANGED'),
  )
  await again.act(ada, { kind: 'delete', id, expectedRevision: again.list(ada).items[0]!.revision })
  expect(again.list(ada).items).toEqual([])
})

test.each([
  ['a title of spaces', { title: '  ' }, 'INVALID_TEMPLATE'],
  ['a subject of two lines', { subject: 'a\nb' }, 'INVALID_TEMPLATE'],
  ['tags without a text', { body: ' ', html: '<p>&nbsp;<br></p>' }, 'INVALID_TEMPLATE'],
  ['an image', { html: '<img src="cid:a">' }, 'INVALID_INLINE_IMAGE'],
  ['a text that cleaning makes too long', { html: '&'.repeat(60_000) }, 'INVALID_TEMPLATE'],
])('%s is refused, and the others stay readable', async (_, change, code) => {
  const { store } = open()
  const action = { kind: 'save', expectedRevision: null }
  await store.act(ada, { ...action, id: randomUUID(), template: content() })
  await expect(store.act(ada, { ...action, id: randomUUID(), template: content(change) })).rejects.toThrow(
    refused(code),
  )
  expect(store.list(ada).items).toHaveLength(1)
})

test('an import adds what is new, all of it or nothing, and a second time nothing', async () => {
  const { store } = open()
  const items = ['One', 'Two', 'One'].map((title) => ({ id: randomUUID(), template: content({ title }) }))
  const act = (entries: object[]) => store.act(ada, { kind: 'import', items: entries })
  await expect(act([...items, { id: randomUUID(), template: content({ title: '' }) }])).rejects.toThrow(
    refused('INVALID_TEMPLATE'),
  )
  expect(await act(items)).toMatchObject({ added: 2, skipped: 1 })
  expect(await act(items)).toMatchObject({ added: 0, skipped: 3, unchanged: true })
  const many = Array.from({ length: 99 }, (_, n) => ({ id: randomUUID(), template: content({ title: `${n}` }) }))
  await expect(act(many)).rejects.toThrow(refused('TEMPLATE_LIMIT'))
  await expect(act([{ ...items[0], template: content() }])).rejects.toThrow(refused('TEMPLATE_CHANGED'))
  expect(store.list(ada).items).toHaveLength(2)
})

test("another account's file does not open, never looks empty, and is told to whoever looks after Tavro", async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { directory, store } = open()
  const save = { kind: 'save', expectedRevision: null, template: content() }
  await store.act(ada, { ...save, id: randomUUID() })
  const [mine] = readdirSync(directory)
  await store.act(ben, { ...save, id: randomUUID() })
  const other = readdirSync(directory).find((name) => name !== mine)
  renameSync(join(directory, mine!), join(directory, other!))
  expect(() => store.list(ben)).toThrow(refused('TEMPLATE_STORAGE'))
  await expect(store.act(ben, { ...save, id: randomUUID() })).rejects.toThrow(refused('TEMPLATE_STORAGE'))
  expect(log.mock.calls).toEqual([[expect.stringContaining(other!)]])
  log.mockRestore()
})

test('large templates are cleaned while others are served', async () => {
  const { store } = open()
  const html = '<p>x</p>'.repeat(15_000)
  const items = Array.from({ length: 8 }, () => ({ id: randomUUID(), template: content({ html }) }))
  let turns = 0
  const others = setInterval(() => turns++, 5)
  await store.act(ada, { kind: 'import', items })
  clearInterval(others)
  expect(turns).toBeGreaterThan(20)
  expect(store.list(ada).items).toHaveLength(1)
})
