import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { launch, listed, officeSettings, withEditor } from './office.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

const all = {
  mayRead: true,
  mayAddChildren: true,
  mayRename: true,
  mayDelete: true,
  mayModifyContent: true,
  mayShare: true,
}
const ann = { login: 'ann@tavro.test', password: 'tavro', displayName: 'Ann' }
const ben = { login: 'ben@tavro.test', password: 'tavro', displayName: 'Ben' }

let mail: MailServer
let tavro: Tavro
let directory: string
let now: number
let owner: Client
let accountId: string

const start = (port?: number) =>
  startTavro([testServer(`${mail.url}/jmap/session`)], {
    port,
    settings: { office: officeSettings },
    fetcher: withEditor(),
    sessionDirectory: directory,
    now: () => now,
  })

beforeEach(async () => {
  now = Date.now()
  directory = mkdtempSync(join(tmpdir(), 'tavro-office-'))
  const files = [
    { path: 'Letter.odt', content: 'first text', type: 'application/vnd.oasis.opendocument.text' },
    { path: 'Shared', shareWith: { [ben.login]: all } },
    { path: 'Shared/Plan.odt', content: 'first plan', shareWith: { [ben.login]: all } },
    { path: 'Empty.odt', content: '' },
  ]
  mail = await startMailServer({ accounts: [{ ...ann, files }, ben], rateLimits: false })
  tavro = await start()
  owner = new Client(tavro.url)
  accountId = (await owner.signIn(ann.login, ann.password)).primaryFileAccountId!
})
afterEach(async () => {
  await tavro.close()
  await mail.close()
  rmSync(directory, { recursive: true })
})

const held = (path: string) => {
  const { files } = mail.account(ann.login)
  return files.contentOf(files.find(path)!)?.toString()
}
const open = async (name: string, action?: 'view' | 'edit') =>
  launch(owner, accountId, await listed(owner, accountId, name), action)

test('somebody opens a document, works on it, and finds the text in the file', async () => {
  const editor = await open('Letter.odt')
  expect(await editor.info()).toMatchObject({
    BaseFileName: 'Letter.odt',
    Size: 10,
    UserCanWrite: true,
    SupportsLocks: true,
  })
  expect((await editor.get()).bytes.toString()).toBe('first text')
  expect((await editor.lock('LOCK', 'L')).status).toBe(200)
  const first = await editor.put('second text', 'L')
  const second = await editor.put('third text', 'L')
  expect([first.status, second.status]).toEqual([200, 200])
  expect(second.headers.get('x-wopi-itemversion')).not.toBe(first.headers.get('x-wopi-itemversion'))
  expect((await editor.info()).Version).toBe(second.headers.get('x-wopi-itemversion'))
  expect((await editor.lock('UNLOCK', 'L')).status).toBe(200)
  expect(held('Letter.odt')).toBe('third text')
  // Nothing of it stays here.
  expect(readdirSync(join(directory, 'office-staging'))).toEqual([])
  expect(readdirSync(join(directory, 'office-temporary'))).toEqual([])
})

test('two people work on one document, and whoever has another editor waits', async () => {
  const other = new Client(tavro.url)
  await other.signIn(ben.login, ben.password)
  const folder = (await listed(owner, accountId, 'Shared')).id
  const plan = () => listed(other, accountId, 'Plan.odt', folder)
  const [first, second] = [await launch(owner, accountId, await plan()), await launch(other, accountId, await plan())]
  await first.lock('LOCK', 'L')
  const refused = await second.lock('LOCK', 'another')
  expect([refused.status, refused.headers.get('x-wopi-lock')]).toEqual([409, 'L'])
  expect((await second.put('by Ben', 'another')).status).toBe(409)
  for (const [editor, text] of [
    [second, 'by Ben'],
    [first, 'by Ann'],
    [second, 'by Ben again'],
  ] as const)
    expect((await editor.put(text, 'L')).status).toBe(200)
  expect(held('Shared/Plan.odt')).toBe('by Ben again')

  // Two saves that cross each other: the later one was written without knowing the other.
  const crossing = await Promise.all([first.put('one', 'L'), second.put('other', 'L')])
  expect(crossing.map(({ status }) => status).sort()).toEqual([200, 409])
  expect(['one', 'other']).toContain(held('Shared/Plan.odt'))
})

test.each([
  ['that arrived', { effect: 'apply-then-drop' }, 200],
  ['that is still open', { effect: 'drop', times: 2 }, 409],
] as const)('after a save without an answer %s, other text can be saved', async (_, fault, status) => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'FileNode/set', ...fault })
  expect((await editor.put('second text', 'L')).status).toBe(status)
  expect((await editor.lock('REFRESH_LOCK', 'L')).status).toBe(200)
  expect((await editor.put('third text', 'L')).status).toBe(200)
  expect((await editor.put('third text', 'L')).status).toBe(200)
  expect(held('Letter.odt')).toBe('third text')
  expect(readdirSync(join(directory, 'office-staging'))).toEqual([])
})

test('who closes a document and signs out at once finds the last text in the file', async () => {
  const editor = await open('Letter.odt')
  const reader = await open('Letter.odt', 'view')
  await editor.lock('LOCK', 'L')
  await owner.post('api/logout', {})
  expect((await reader.get()).status).toBe(401)
  now += 10_000
  expect((await editor.put('last text', 'L')).status).toBe(200)
  expect((await editor.lock('UNLOCK', 'L')).status).toBe(200)
  expect(held('Letter.odt')).toBe('last text')
  expect((await editor.get()).status).toBe(401)
})

test('an editor that never lets go has a minute after the end of the sign-in', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  await owner.post('api/logout', {})
  // Somebody who signs out has ended it, whoever signs in then.
  await owner.signIn(ann.login, ann.password)
  now += 61_000
  expect((await editor.put('too late', 'L')).status).toBe(401)
})

test('who signs in again after the end of the day goes on in the open document', async () => {
  now += 5 * 60 * 60_000
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  for (let minutes = 0; minutes < 200; minutes += 20) {
    now += 20 * 60_000
    const { status } = await editor.lock('REFRESH_LOCK', 'L')
    if (status === 401) await owner.signIn(ann.login, ann.password)
  }
  expect((await editor.put('in the evening', 'L')).status).toBe(200)
  expect(held('Letter.odt')).toBe('in the evening')
})

test('what the mail server refuses for now arrives later, also after a restart', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'upload', effect: 'status', status: 429 })
  expect((await editor.put('over the quota', 'L')).status).toBe(429)
  await editor.lock('UNLOCK', 'L')
  expect(held('Letter.odt')).toBe('first text')
  const { port } = new URL(tavro.url)
  await tavro.close()
  tavro = await start(Number(port))
  owner = new Client(tavro.url)
  await owner.signIn(ann.login, ann.password)
  await expect.poll(() => held('Letter.odt'), { timeout: 5000 }).toBe('over the quota')
})

test('another person who opens the document gets what was still on its way', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'upload', effect: 'status', status: 429 })
  await editor.put('over the quota', 'L')
  await editor.lock('UNLOCK', 'L')
  await expect(open('Letter.odt')).rejects.toThrow('OFFICE_FILE_CHANGED')
  expect((await (await open('Letter.odt')).get()).bytes.toString()).toBe('over the quota')
})

test('a document keeps its contents for its editor, and its place for everybody', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  const { id, revision } = await listed(owner, accountId, 'Letter.odt')
  const action = { kind: 'update', operationId: crypto.randomUUID(), id, revision, name: 'Note.odt', parentId: null }
  const renamed = () => owner.post('api/file-action', { accountId, action })
  expect((await renamed()).body).toMatchObject({ code: 'OFFICE_LOCK_MISMATCH' })
  // Another program does not ask.
  const { files } = mail.account(ann.login)
  const node = files.find('Letter.odt')!
  files.change(node, { name: 'Renamed.odt' })
  expect((await editor.put('after the new name', 'L')).status).toBe(200)
  expect(held('Renamed.odt')).toBe('after the new name')
  files.change(node, { name: 'Letter.odt' })
  files.setContent(node, { source: Buffer.from('of another program') })
  files.change(node, {})
  const refused = await editor.put('over it', 'L')
  expect([refused.status, refused.headers.get('x-wopi-lock')]).toEqual([409, 'L'])
  expect(held('Letter.odt')).toBe('of another program')
  expect((await editor.lock('UNLOCK', 'L')).status).toBe(200)
})
