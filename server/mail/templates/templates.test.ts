import { randomUUID } from 'node:crypto'
import { mkdtempSync, readdirSync, renameSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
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

test('a template is saved once, found again after a restart, and changed only by who has seen it', () => {
  const { directory, store } = open()
  expect(store.list(ada)).toEqual({ version: 1, items: [] })
  const id = randomUUID()
  const save = (template: object, expectedRevision: string | null) =>
    store.act(ada, { kind: 'save', id, expectedRevision, template })
  const first = save(content({ title: '  Thanks ', body: 'a\r\nb', html: '<p onclick="x()">a<br>b</p>' }), null)
  expect(first.items).toMatchObject([{ title: 'Thanks', body: 'a\nb', html: '<p>a<br />b</p>', lastUsedAt: 0 }])
  const { revision } = first.items[0]!
  expect(save(content({ body: 'a\nb', html: '<p>a<br />b</p>' }), null)).toEqual({ ...first, unchanged: true })
  expect(() => save(content(), randomUUID())).toThrow(refused('TEMPLATE_CHANGED'))
  store.act(ada, { kind: 'use', id })
  expect(save(content({ favorite: true }), revision).items).toMatchObject([{ favorite: true, lastUsedAt: 1000 }])

  const again = mailTemplateStore(directory, Buffer.alloc(32, 7), () => 2000)
  expect(again.list(ada).items).toHaveLength(1)
  expect(again.list(ben).items).toEqual([])
  expect(() => again.act(ada, { kind: 'delete', id, expectedRevision: revision })).toThrow(refused('TEMPLATE_CHANGED'))
  again.act(ada, { kind: 'delete', id, expectedRevision: again.list(ada).items[0]!.revision })
  expect(again.list(ada).items).toEqual([])
})

test.each([
  ['a title of spaces', { title: '  ' }, 'INVALID_TEMPLATE'],
  ['a subject of two lines', { subject: 'a\nb' }, 'INVALID_TEMPLATE'],
  ['tags without a text', { body: ' ', html: '<p>&nbsp;<br></p>' }, 'INVALID_TEMPLATE'],
  ['an image', { html: '<img src="cid:a">' }, 'INVALID_INLINE_IMAGE'],
  ['a text that cleaning makes too long', { html: '&'.repeat(60_000) }, 'INVALID_TEMPLATE'],
])('%s is refused, and the others stay readable', (_, change, code) => {
  const { store } = open()
  const action = { kind: 'save', expectedRevision: null }
  store.act(ada, { ...action, id: randomUUID(), template: content() })
  expect(() => store.act(ada, { ...action, id: randomUUID(), template: content(change) })).toThrow(refused(code))
  expect(store.list(ada).items).toHaveLength(1)
})

test('an import adds what is new, all of it or nothing, and a second time nothing', () => {
  const { store } = open()
  const items = ['One', 'Two', 'One'].map((title) => ({ id: randomUUID(), template: content({ title }) }))
  const act = (entries: object[]) => store.act(ada, { kind: 'import', items: entries })
  expect(() => act([...items, { id: randomUUID(), template: content({ title: '' }) }])).toThrow(
    refused('INVALID_TEMPLATE'),
  )
  expect(act(items)).toMatchObject({ added: 2, skipped: 1 })
  expect(act(items)).toMatchObject({ added: 0, skipped: 3, unchanged: true })
  const many = Array.from({ length: 99 }, (_, n) => ({ id: randomUUID(), template: content({ title: `${n}` }) }))
  expect(() => act(many)).toThrow(refused('TEMPLATE_LIMIT'))
  expect(() => act([{ ...items[0], template: content() }])).toThrow(refused('TEMPLATE_CHANGED'))
  expect(store.list(ada).items).toHaveLength(2)
})

test("another account's file does not open, and never looks empty", () => {
  const { directory, store } = open()
  const save = { kind: 'save', expectedRevision: null, template: content() }
  store.act(ada, { ...save, id: randomUUID() })
  const [mine] = readdirSync(directory)
  store.act(ben, { ...save, id: randomUUID() })
  const other = readdirSync(directory).find((name) => name !== mine)
  renameSync(join(directory, mine!), join(directory, other!))
  expect(() => store.list(ben)).toThrow(refused('TEMPLATE_STORAGE'))
  expect(() => store.act(ben, { ...save, id: randomUUID() })).toThrow(refused('TEMPLATE_STORAGE'))
})
