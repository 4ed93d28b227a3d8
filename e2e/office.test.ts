import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { ann, ben } from '../mailserver/test-people.ts'
import type { FileItem } from '../shared/files/files.ts'
import { findFile, officeSettings, openInEditor, WopiClient, withOfficeDiscovery } from './office.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

const all = {
  mayRead: true,
  mayAddChildren: true,
  mayRename: true,
  mayDelete: true,
  mayModifyContent: true,
  mayShare: true,
}

let mail: MailServer
let tavro: Tavro
let directory: string
let now: number
let owner: Client
let accountId: string
/** Who has asked the mail server too often. */
let refused: typeof ben | undefined

const asked: typeof fetch = async (input, init) => {
  const isRefused =
    refused && new Headers(init?.headers).get('authorization')?.endsWith(btoa(`${refused.login}:${refused.password}`))
  return isRefused ? new Response(null, { status: 429 }) : fetch(input, init)
}

const start = (port?: number) =>
  startTavro([testServer(`${mail.url}/jmap/session`)], {
    port,
    settings: { office: officeSettings },
    fetcher: withOfficeDiscovery(asked),
    sessionDirectory: directory,
    now: () => now,
  })

async function restart(): Promise<void> {
  const { port } = new URL(tavro.url)
  await tavro.close()
  tavro = await start(Number(port))
  owner = new Client(tavro.url)
  await owner.signIn(ann.login, ann.password)
}

beforeEach(async () => {
  now = Date.now()
  refused = undefined
  directory = mkdtempSync(join(tmpdir(), 'tavro-office-'))
  const files = [
    { path: 'Letter.odt', content: 'first text', type: 'application/vnd.oasis.opendocument.text' },
    { path: 'Shared', shareWith: { [ben.login]: all } },
    { path: 'Shared/Plan.odt', content: 'first plan', shareWith: { [ben.login]: all } },
    { path: 'Private/Alone.odt', content: 'alone', shareWith: { [ben.login]: all } },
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
  const node = files.find(path)
  return node && files.contentOf(node)?.toString()
}
/** Another program does not ask. */
function rewrite(path: string, text: string): void {
  const { files } = mail.account(ann.login)
  const node = files.find(path)!
  files.setContent(node, { source: Buffer.from(text) })
  files.change(node, {})
}
const open = async (name: string, action?: 'view' | 'edit') =>
  openInEditor(owner, accountId, await findFile(owner, accountId, name), action)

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
  await expect.poll(() => readdirSync(join(directory, 'office-staging'))).toEqual([])
  await expect.poll(() => readdirSync(join(directory, 'office-temporary'))).toEqual([])
})

test('a document that its editor saved after it was closed opens again from a list of before', async () => {
  const seen = await findFile(owner, accountId, 'Letter.odt')
  const first = await openInEditor(owner, accountId, seen)
  await first.lock('LOCK', 'L')
  expect((await first.put('second text', 'L')).status).toBe(200)
  await first.lock('UNLOCK', 'L')
  const again = await openInEditor(owner, accountId, seen)
  expect((await again.get()).bytes.toString()).toBe('second text')
  await again.lock('LOCK', 'M')
  expect((await again.put('third text', 'M')).status).toBe(200)
})

test('a document opens as it is also when somebody saves it at that moment', async () => {
  const first = await open('Letter.odt')
  await first.lock('LOCK', 'L')
  const item = await findFile(owner, accountId, 'Letter.odt')
  // The last look, at the folder, takes a while.
  mail.faults.add({ at: 'FileNode/get', skip: 2, effect: 'delay', milliseconds: 1000 })
  const opening = openInEditor(owner, accountId, item)
  await new Promise((resolve) => setTimeout(resolve, 150))
  expect((await first.put('second text', 'L')).status).toBe(200)
  expect((await (await opening).get()).bytes.toString()).toBe('second text')
})

test('two people work on one document, and whoever has another editor waits', async () => {
  const other = new Client(tavro.url)
  await other.signIn(ben.login, ben.password)
  const folder = (await findFile(owner, accountId, 'Shared')).id
  const plan = () => findFile(other, accountId, 'Plan.odt', folder)
  const seen = await plan()
  const first = await openInEditor(owner, accountId, seen)
  await first.lock('LOCK', 'L')
  await first.put('by Ann alone', 'L')
  const second = await openInEditor(other, accountId, seen)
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
  ['that is still open', { effect: 'drop', times: 2 }, 503],
] as const)('after a save without an answer %s, other text can be saved', async (_, fault, status) => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'FileNode/set', ...fault })
  expect((await editor.put('second text', 'L')).status).toBe(status)
  expect((await editor.lock('REFRESH_LOCK', 'L')).status).toBe(200)
  expect((await editor.put('third text', 'L')).status).toBe(200)
  expect((await editor.put('third text', 'L')).status).toBe(200)
  expect(held('Letter.odt')).toBe('third text')
  await expect.poll(() => readdirSync(join(directory, 'office-staging'))).toEqual([])
})

test('a text that the mail server refused for now is saved when the editor sends it again', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'upload', effect: 'status', status: 429 })
  expect((await editor.put('second text', 'L')).status).toBe(429)
  expect((await editor.put('second text', 'L')).status).toBe(200)
  expect(held('Letter.odt')).toBe('second text')
  await expect.poll(() => readdirSync(join(directory, 'office-staging'))).toEqual([])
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
  expect((await editor.lock('UNLOCK', 'L')).status).toBe(200)
})

test('a sign-in that the mail server refuses has no last minute, until its user is back', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'api', effect: 'status', status: 401 })
  expect((await editor.get()).status).toBe(401)
  expect((await editor.get()).status).toBe(401)
  expect((await owner.get('api/session')).status).toBe(401)
  await owner.signIn(ann.login, ann.password)
  expect((await editor.get()).status).toBe(200)
})

test('who signs in again after the end of the day goes on in the open document', async () => {
  now += 5 * 60 * 60_000
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  for (let minutes = 0; minutes < 200; minutes += 20) {
    now += 20 * 60_000
    const { status } = await editor.lock('REFRESH_LOCK', 'L')
    if (status !== 401) continue
    // Others work on meanwhile.
    const other = new Client(tavro.url)
    await other.signIn(ben.login, ben.password)
    await openInEditor(
      other,
      accountId,
      await findFile(other, accountId, 'Plan.odt', (await findFile(other, accountId, 'Shared')).id),
    )
    await owner.signIn(ann.login, ann.password)
  }
  expect((await editor.put('in the evening', 'L')).status).toBe(200)
  expect(held('Letter.odt')).toBe('in the evening')
})

/** As many programs save: the old file goes, and a new one gets its name. */
function replaceNode(path: string, text: string): void {
  const { files } = mail.account(ann.login)
  const { id: _, ...node } = files.find(path)!
  files.remove(files.find(path)!)
  files.setContent(files.add({ ...node, blobId: null }), { source: Buffer.from(text) })
}

test.each([
  ['arrives later', undefined, 'Letter.odt'],
  ['is saved beside what somebody has changed since', rewrite, 'Letter (2).odt'],
  ['is saved beside a new file that took the place of the old one', replaceNode, 'Letter (2).odt'],
])('what the mail server refuses for now %s, also after a restart', async (_, change, path) => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'upload', effect: 'status', status: 429 })
  expect((await editor.put('over the quota', 'L')).status).toBe(429)
  await editor.lock('UNLOCK', 'L')
  expect(held('Letter.odt')).toBe('first text')
  change?.('Letter.odt', 'of another program')
  await restart()
  await expect.poll(() => held(path)).toBe('over the quota')
  if (change) expect(held('Letter.odt')).toBe('of another program')
})

test('a text that was kept for later stays when its editor sends it again just as another program saves', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'upload', effect: 'status', status: 429 })
  expect((await editor.put('over the quota', 'L')).status).toBe(429)
  mail.faults.meanwhile = (method) => {
    if (method !== 'FileNode/set') return
    mail.faults.meanwhile = undefined
    rewrite('Letter.odt', 'of another program')
  }
  expect((await editor.put('over the quota', 'L')).status).toBe(409)
  await editor.lock('UNLOCK', 'L')
  await restart()
  await expect.poll(() => held('Letter (2).odt')).toBe('over the quota')
  expect(held('Letter.odt')).toBe('of another program')
})

test.each([
  ['may go nowhere beside its document', 'Private/Alone.odt', {}],
  ['finds its document no more', 'Shared/Plan.odt', { shareWith: new Map() }],
])('a late text that %s comes among the own files of its writer', async (_, path, change) => {
  const { files: stored } = mail.account(ann.login)
  const document = stored.find(path)!
  const other = new Client(tavro.url)
  await other.signIn(ben.login, ben.password)
  const { body } = await other.get<{ node: FileItem }>('api/file-inspect', { accountId, id: document.id })
  const editor = await openInEditor(other, accountId, body.node)
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'upload', effect: 'status', status: 429 })
  await editor.put('by Ben', 'L')
  await editor.lock('UNLOCK', 'L')
  rewrite(path, 'by Ann')
  stored.change(document, { parentId: stored.find('Private')!.id, ...change })
  await other.post('api/logout', {})
  await other.signIn(ben.login, ben.password)
  const { files } = mail.account(ben.login)
  const own = () => files.find(document.name) && files.contentOf(files.find(document.name)!)?.toString()
  await expect.poll(own).toBe('by Ben')
  expect(held(`Private/${document.name}`)).toBe('by Ann')
  await expect.poll(() => readdirSync(join(directory, 'office-staging'))).toEqual([])
})

test('an editor that comes back to a document gets what it could not save before', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'upload', effect: 'status', status: 429 })
  await editor.put('an hour of work', 'L')
  await editor.lock('UNLOCK', 'L')
  const { id, revision } = await findFile(owner, accountId, 'Letter.odt')
  const options = await owner.get('api/office-options', { accountId, id, revision })
  expect(options.body).toEqual({ view: true, edit: true, savedAt: now + 60_000 })
  mail.faults.add({ at: 'upload', effect: 'status', status: 429, times: 2 })
  expect((await editor.lock('LOCK', 'M')).status).toBe(409)
  expect((await editor.lock('LOCK', 'M')).status).toBe(200)
  expect((await editor.get()).bytes.toString()).toBe('an hour of work')
  expect((await editor.put('an hour of work, and a word', 'M')).status).toBe(200)
  expect(held('Letter.odt')).toBe('an hour of work, and a word')
})

test.each([
  ['used up its hour', 'upload', 429],
  ['was away', 'api', 503],
] as const)('a last text that came while the mail server %s arrives with the next sign-in', async (_, at, status) => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at, effect: 'status', status })
  expect((await editor.put('last text', 'L')).status).toBeGreaterThan(400)
  await editor.lock('UNLOCK', 'L')
  await owner.post('api/logout', {})
  await owner.signIn(ann.login, ann.password)
  await expect.poll(() => held('Letter.odt')).toBe('last text')
})

test('another person who opens the document gets what was still on its way', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'upload', effect: 'status', status: 429 })
  await editor.put('over the quota', 'L')
  await editor.lock('UNLOCK', 'L')
  expect((await (await open('Letter.odt')).get()).bytes.toString()).toBe('over the quota')
})

test('a colleague who has uploads left opens the document with what its last writer could not save', async () => {
  const other = new Client(tavro.url)
  await other.signIn(ben.login, ben.password)
  const plan = async () => findFile(owner, accountId, 'Plan.odt', (await findFile(owner, accountId, 'Shared')).id)
  const editor = await openInEditor(other, accountId, await plan())
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'upload', effect: 'status', status: 429, times: 2 })
  expect((await editor.put('by Ben', 'L')).status).toBe(429)
  await editor.lock('UNLOCK', 'L')
  expect((await (await openInEditor(owner, accountId, await plan())).get()).bytes.toString()).toBe('by Ben')
  await expect.poll(() => readdirSync(join(directory, 'office-staging'))).toEqual([])
})

test('whoever may no longer change a document gets no text into it by way of the next person who opens it', async () => {
  const other = new Client(tavro.url)
  await other.signIn(ben.login, ben.password)
  const plan = async () => findFile(owner, accountId, 'Plan.odt', (await findFile(owner, accountId, 'Shared')).id)
  const editor = await openInEditor(other, accountId, await plan())
  await editor.lock('LOCK', 'L')
  const { files } = mail.account(ann.login)
  for (const path of ['Shared', 'Shared/Plan.odt']) files.change(files.find(path)!, { shareWith: new Map() })
  // Whoever asks the mail server too often is not told that the right has gone.
  refused = ben
  expect((await editor.put('by Ben', 'L')).status).toBe(429)
  await editor.lock('UNLOCK', 'L')
  expect((await (await openInEditor(owner, accountId, await plan())).get()).bytes.toString()).toBe('first plan')
})

test('a document keeps its contents for its editor, and its place for everybody', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  const { id, revision } = await findFile(owner, accountId, 'Letter.odt')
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
  rewrite('Letter.odt', 'of another program')
  const refused = await editor.put('over it', 'L')
  expect([refused.status, refused.headers.get('x-wopi-lock')]).toEqual([409, 'L'])
  expect(held('Letter.odt')).toBe('of another program')
  expect((await editor.lock('UNLOCK', 'L')).status).toBe(200)
})

describe('Save As', () => {
  const wish = (name: string, more = {}) => ({ 'x-wopi-suggestedtarget': name, ...more })
  const exact = (name: string, more = {}) => ({ 'x-wopi-relativetarget': name, ...more })
  const answer = ({ bytes }: { bytes: Buffer }) => JSON.parse(bytes.toString()) as { Name: string; Url: string }

  test('puts the text into a further document, in which the editor goes on', async () => {
    const editor = await open('Letter.odt')
    const saved = await editor.saveAs('a copy', wish('+XwBT0Q-.odt'))
    const { Name, Url } = answer(saved)
    expect([Name, held('开发.odt')]).toEqual(['开发.odt', 'a copy'])
    expect(Url).toMatch(/^https:\/\/tavro\.test\/wopi\/files\//)
    const copy = new WopiClient(tavro.url, Url)
    await copy.lock('LOCK', 'C')
    expect((await copy.put('more of it', 'C')).status).toBe(200)
    expect(held('开发.odt')).toBe('more of it')
    expect(held('Letter.odt')).toBe('first text')
    await editor.saveAs('%PDF', wish('.pdf'))
    expect(mail.account(ann.login).files.find('Letter.pdf')?.type).toBe('application/pdf')
  })

  test('asked again after a lost answer gives the same document', async () => {
    const editor = await open('Letter.odt')
    mail.faults.add({ at: 'FileNode/set', effect: 'apply-then-drop' })
    const saved = answer(await editor.saveAs('a copy', wish('Letter.odt')))
    expect([saved.Name, held('Letter (2).odt')]).toEqual(['Letter (2).odt', 'a copy'])
    expect(answer(await editor.saveAs('a copy', wish('Letter.odt')))).toEqual(saved)
    expect(held('Letter (3).odt')).toBeUndefined()
  })

  test('makes a copy anew that was deleted or edited, and a failed one blocks no name', async () => {
    const editor = await open('Letter.odt')
    const { files } = mail.account(ann.login)
    await editor.saveAs('a copy', exact('Copy.odt'))
    files.remove(files.find('Copy.odt')!)
    expect((await editor.saveAs('a copy', exact('Copy.odt'))).status).toBe(200)
    expect(held('Copy.odt')).toBe('a copy')
    rewrite('Copy.odt', 'edited')
    expect((await editor.saveAs('a copy', exact('Copy.odt'))).status).toBe(409)
    const over = exact('Copy.odt', { 'x-wopi-overwriterelativetarget': 'true' })
    expect((await editor.saveAs('a copy', over)).status).toBe(200)
    expect(held('Copy.odt')).toBe('a copy')

    mail.faults.add({ at: 'FileNode/set', effect: 'drop', times: 2 })
    expect((await editor.saveAs('one', exact('Other.odt'))).status).toBe(503)
    expect((await editor.saveAs('two', exact('Other.odt'))).status).toBe(200)
    expect(held('Other.odt')).toBe('two')
  })

  test('saves the work of somebody whom another change has overtaken, but not over what others have open', async () => {
    const editor = await open('Letter.odt')
    await editor.lock('LOCK', 'L')
    rewrite('Letter.odt', 'theirs')
    expect((await editor.put('mine', 'L')).status).toBe(409)
    expect((await editor.saveAs('mine', wish('.odt'))).status).toBe(200)
    expect([held('Letter.odt'), held('Letter (2).odt')]).toEqual(['theirs', 'mine'])
    const refused = await editor.saveAs('mine', exact('Letter.odt', { 'x-wopi-overwriterelativetarget': 'true' }))
    expect([refused.status, refused.headers.get('x-wopi-lock')]).toEqual([409, 'L'])
  })
})

test('a token opens its document alone, and only as it was meant', async () => {
  const [editor, reader] = [await open('Letter.odt'), await open('Letter.odt', 'view')]
  const other = await open('Empty.odt')
  const [{ token }, { token: otherToken }] = [editor, other]
  expect((await editor.request({ method: 'GET', token: otherToken })).status).toBe(401)
  expect((await editor.request({ method: 'DELETE' })).status).toBe(501)
  expect((await editor.request({}, { 'x-wopi-override': 'lock' })).status).toBe(501)
  await editor.lock('LOCK', 'L')
  for (const operation of ['LOCK', 'REFRESH_LOCK', 'UNLOCK'])
    expect((await reader.lock(operation, 'L')).status).toBe(403)
  expect((await reader.saveAs('x', { 'x-wopi-suggestedtarget': 'x.odt' })).status).toBe(501)
  expect(await reader.info()).toMatchObject({ UserCanWrite: false, ReadOnly: true, UserCanNotWriteRelative: true })
  expect((await fetch(`${tavro.url}wopi/files/${'x'.repeat(42)}?access_token=${token}`)).status).toBe(404)

  // Ben knows the ids of a private document, and has nothing from it.
  const stranger = new Client(tavro.url)
  await stranger.signIn(ben.login, ben.password)
  await expect(openInEditor(stranger, accountId, await findFile(owner, accountId, 'Letter.odt'))).rejects.toThrow(
    'OFFICE_FILE_UNAVAILABLE',
  )
})

test('who takes a document slowly keeps nobody from saving or moving', async () => {
  rewrite('Shared/Plan.odt', 'x'.repeat(20_000_000))
  const other = new Client(tavro.url)
  await other.signIn(ben.login, ben.password)
  const folder = await findFile(owner, accountId, 'Shared')
  const item = await findFile(owner, accountId, 'Plan.odt', folder.id)
  const [slow, editor] = [
    await openInEditor(other, accountId, item, 'view'),
    await openInEditor(owner, accountId, item),
  ]
  const reading = await fetch(slow.address('/contents'))
  await editor.lock('LOCK', 'L')
  expect((await editor.put('new plan', 'L')).status).toBe(200)
  const { id, revision } = await findFile(owner, accountId, 'Letter.odt')
  const action = { kind: 'update', operationId: crypto.randomUUID(), id, revision, name: 'Note.odt', parentId: null }
  expect((await owner.post('api/file-action', { accountId, action })).status).toBe(200)
  await reading.body!.cancel()
})

test('the page may show the editor, and learns what it can open', async () => {
  expect(owner.session!.officeEditorOrigins).toEqual(['https://office.test'])
  const { headers } = await owner.get('api/session')
  expect(headers.get('content-security-policy')).toMatch(
    /frame-src 'self' about: https:\/\/office\.test;.*form-action 'self' https:\/\/office\.test;/,
  )
  const { id, revision } = await findFile(owner, accountId, 'Letter.odt')
  const options = await owner.get('api/office-options', { accountId, id, revision, connectionId: 'default' })
  expect(options.body).toEqual({ view: true, edit: true })
  expect((await owner.get('api/office-options', { accountId, id, revision, more: '1' })).body).toMatchObject({
    code: 'OFFICE_LAUNCH_INVALID',
  })
  const { body } = await owner.post('api/office-launch', { accountId, id, revision, action: 'edit', language: 'de-DE' })
  expect(body).toMatchObject({ name: 'Letter.odt', action: 'edit', accessToken: expect.stringMatching(/^[\w-]{43}$/) })
  expect(body.url).toMatch(/^https:\/\/office\.test\/open\?ui=de-DE&WOPISrc=https/)
})
