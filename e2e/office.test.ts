/*
 * Exercises editing of office documents end to end, with a mail server that stores the files, a
 * Tavro server in front of it, and WOPI clients that play the editor. Fresh servers, a signed-in
 * owner and a temporary session directory are created before a test and kept in module variables,
 * which the helpers read, so the tests must run one after another. A typical test opens and locks
 * a document, injects a fault, changes the file behind Tavro's back or moves the clock, and then
 * compares response codes with the stored content. A restart reuses the session directory, which
 * lets tests check that unsaved texts survive it.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { ann, ben } from '../mailserver/test-people.ts'
import type { FileItem } from '../shared/files/files.ts'
import { findFile, officeSettings, openInEditor, WopiClient, withOfficeDiscovery } from './office.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

/**
 * Full rights for Ben, so that a refused save in a test comes from a lock, a fault or a later
 * revocation and not from a right that was missing at the start.
 */
const ALL_RIGHTS = {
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
/**
 * Tavro's clock in milliseconds. Tests advance it by assignment, which ages sessions and locks
 * without waiting.
 */
let now: number
let owner: Client
/**
 * Ann's file account. Ben's requests use this id too, because the documents shared with him are in
 * her account.
 */
let accountId: string
/** The mail server rejects all requests of this user because of its rate limit. */
let rateLimitedUser: typeof ben | undefined

/**
 * Stands between Tavro and the mail server. It recognizes a user by the end of the Authorization
 * header, which for Basic authentication is the Base64 form of `login:password`, and answers 429
 * without contacting the mail server. While `rateLimitedUser` is undefined, requests pass through
 * unchanged.
 */
const rateLimitedFetch: typeof fetch = async (input, init) => {
  const isRefused =
    rateLimitedUser &&
    new Headers(init?.headers)
      .get('authorization')
      ?.endsWith(btoa(`${rateLimitedUser.login}:${rateLimitedUser.password}`))
  return isRefused ? new Response(null, { status: 429 }) : fetch(input, init)
}

/**
 * Reads `mail` and `directory` when called, so both must be set before. Without a port, the server
 * chooses one; `restart` passes the previous one.
 */
const start = (port?: number) =>
  startTavro([testServer(`${mail.url}/jmap/session`)], {
    port,
    settings: { office: officeSettings },
    fetcher: withOfficeDiscovery(rateLimitedFetch),
    sessionDirectory: directory,
    // A closure instead of the current value, so that later assignments to `now` reach the running
    // server.
    now: () => now,
  })

/**
 * Replaces the Tavro server while the mail server keeps its files and faults. The new server gets
 * the same session directory, and the owner needs a new client and sign-in.
 */
async function restart(): Promise<void> {
  const { port } = new URL(tavro.url)
  // The old server must be closed first, because the new one listens on the same port.
  await tavro.close()
  tavro = await start(Number(port))
  owner = new Client(tavro.url)
  await owner.signIn(ann.login, ann.password)
}

beforeEach(async () => {
  now = Date.now()
  rateLimitedUser = undefined
  directory = mkdtempSync(join(tmpdir(), 'tavro-office-'))
  // `Private` itself is not shared, only the document in it. Ben can therefore open `Alone.odt`
  // but cannot create a file next to it, which a later test needs.
  const files = [
    { path: 'Letter.odt', content: 'first text', type: 'application/vnd.oasis.opendocument.text' },
    { path: 'Shared', shareWith: { [ben.login]: ALL_RIGHTS } },
    { path: 'Shared/Plan.odt', content: 'first plan', shareWith: { [ben.login]: ALL_RIGHTS } },
    { path: 'Private/Alone.odt', content: 'alone', shareWith: { [ben.login]: ALL_RIGHTS } },
    { path: 'Empty.odt', content: '' },
  ]
  // Must run before `start`, which reads the address of the mail server. Its own rate limits are
  // off, so that a 429 comes from a fault that a test has set up.
  mail = await startMailServer({ accounts: [{ ...ann, files }, ben], rateLimits: false })
  tavro = await start()
  owner = new Client(tavro.url)
  accountId = (await owner.signIn(ann.login, ann.password)).primaryFileAccountId!
})
// Tavro closes first, while the mail server and the directory that it uses still exist.
afterEach(async () => {
  await tavro.close()
  await mail.close()
  rmSync(directory, { recursive: true })
})

/**
 * Reads the mail server's store directly, so the result shows what was really saved and not what
 * Tavro would answer. Returns undefined if no file has this path, which lets polls wait for a file
 * that doesn't exist yet.
 */
const readContent = (path: string) => {
  const { files } = mail.account(ann.login)
  const node = files.find(path)
  return node && files.contentOf(node)?.toString()
}
/** Changes a file like another program, which ignores the editor's lock. */
function changeContent(path: string, text: string): void {
  const { files } = mail.account(ann.login)
  const node = files.find(path)!
  files.setContent(node, { source: Buffer.from(text) })
  files.change(node, {})
}
/**
 * Looks the file up again on each call, so the launch uses its current revision. Tests that need
 * an outdated revision call `findFile` and `openInEditor` separately. It finds only files in the
 * top folder.
 */
const open = async (name: string, action?: 'view' | 'edit') =>
  openInEditor(owner, accountId, await findFile(owner, accountId, name), action)

test('opens a document, and saves changes to its file', async () => {
  const editor = await open('Letter.odt')
  // The size is that of "first text", which has 10 bytes.
  expect(await editor.info()).toMatchObject({
    BaseFileName: 'Letter.odt',
    Size: 10,
    UserCanWrite: true,
    SupportsLocks: true,
  })
  expect((await editor.get()).bytes.toString()).toBe('first text')
  expect((await editor.lock('LOCK', 'L')).status).toBe(200)
  // Two saves in a row under one lock: the second must not be mistaken for a conflict with the
  // version that the first has just created.
  const first = await editor.put('second text', 'L')
  const second = await editor.put('third text', 'L')
  expect([first.status, second.status]).toEqual([200, 200])
  expect(second.headers.get('x-wopi-itemversion')).not.toBe(first.headers.get('x-wopi-itemversion'))
  expect((await editor.info()).Version).toBe(second.headers.get('x-wopi-itemversion'))
  expect((await editor.lock('UNLOCK', 'L')).status).toBe(200)
  expect(readContent('Letter.odt')).toBe('third text')
  // No temporary files remain.
  await expect.poll(() => readdirSync(join(directory, 'office-staging'))).toEqual([])
  // Polls, because the cleanup may end after the editor has received its response.
  await expect.poll(() => readdirSync(join(directory, 'office-temporary'))).toEqual([])
})

// The page may still show a list from before the save. Launching with that old revision must open
// the current text, and saving from there must not count as a conflict.
test('opens a document again from an outdated list after the editor has saved it', async () => {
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

test('opens the current version of a document that is saved at the same moment', async () => {
  const first = await open('Letter.odt')
  await first.lock('LOCK', 'L')
  const item = await findFile(owner, accountId, 'Letter.odt')
  // Delays the last request, which reads the folder.
  mail.faults.add({ at: 'FileNode/get', skip: 2, effect: 'delay', milliseconds: 1000 })
  // Not awaited, because the save below has to happen while this launch is still waiting for the
  // delayed response.
  const opening = openInEditor(owner, accountId, item)
  // Gives the launch time to reach the delayed request. That delay lasts 1000 ms, so a save after
  // 150 ms falls between the earlier reads and the last one.
  await new Promise((resolve) => setTimeout(resolve, 150))
  expect((await first.put('second text', 'L')).status).toBe(200)
  expect((await (await opening).get()).bytes.toString()).toBe('second text')
})

test('lets two users edit a document with the same lock, and rejects another lock', async () => {
  const other = new Client(tavro.url)
  await other.signIn(ben.login, ben.password)
  const folder = (await findFile(owner, accountId, 'Shared')).id
  const plan = () => findFile(other, accountId, 'Plan.odt', folder)
  // Read before Ann's save, so Ben later opens the document with an outdated revision.
  const seen = await plan()
  const first = await openInEditor(owner, accountId, seen)
  await first.lock('LOCK', 'L')
  await first.put('by Ann alone', 'L')
  const second = await openInEditor(other, accountId, seen)
  // The refusal names the current lock in a header, from which an editor learns that it must use
  // "L" to join the session.
  const rejected = await second.lock('LOCK', 'another')
  expect([rejected.status, rejected.headers.get('x-wopi-lock')]).toEqual([409, 'L'])
  expect((await second.put('by Ben', 'another')).status).toBe(409)
  // The saves alternate between the two clients. Each follows a version that the other one wrote,
  // and the shared lock is what makes that acceptable.
  for (const [editor, text] of [
    [second, 'by Ben'],
    [first, 'by Ann'],
    [second, 'by Ben again'],
  ] as const)
    expect((await editor.put(text, 'L')).status).toBe(200)
  expect(readContent('Shared/Plan.odt')).toBe('by Ben again')

  // Of two simultaneous saves, one would overwrite a change that its editor doesn't know.
  const crossing = await Promise.all([first.put('one', 'L'), second.put('other', 'L')])
  // Either save may win, so the codes are sorted before the comparison, and the content may be
  // "one" or "other".
  expect(crossing.map(({ status }) => status).sort()).toEqual([200, 409])
  expect(['one', 'other']).toContain(readContent('Shared/Plan.odt'))
})

test.each([
  ['although it succeeded', { effect: 'apply-then-drop' }, 200],
  ['and its result is unknown', { effect: 'drop', times: 2 }, 503],
] as const)('can save again when the response to a save was lost %s', async (_, fault, status) => {
  // In the first case the change is stored and just its response is lost, so the editor must hear
  // of a success. In the second, two requests are dropped and the editor gets a 503. In both cases
  // the steps after it must work the same.
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'FileNode/set', ...fault })
  expect((await editor.put('second text', 'L')).status).toBe(status)
  // The lock must outlast the failed save, or the editor could not try again.
  expect((await editor.lock('REFRESH_LOCK', 'L')).status).toBe(200)
  expect((await editor.put('third text', 'L')).status).toBe(200)
  // Sending the same text again is a success too, as an editor may do after losing a response.
  expect((await editor.put('third text', 'L')).status).toBe(200)
  expect(readContent('Letter.odt')).toBe('third text')
  await expect.poll(() => readdirSync(join(directory, 'office-staging'))).toEqual([])
})

test('saves a text when the editor retries after a temporary error', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  // Without `times`, a fault applies once: the first save gets the 429, and the retry reaches the
  // mail server.
  mail.faults.add({ at: 'upload', effect: 'status', status: 429 })
  expect((await editor.put('second text', 'L')).status).toBe(429)
  expect((await editor.put('second text', 'L')).status).toBe(200)
  expect(readContent('Letter.odt')).toBe('second text')
  await expect.poll(() => readdirSync(join(directory, 'office-staging'))).toEqual([])
})

test('saves the last changes when the user closes a document and signs out immediately', async () => {
  const editor = await open('Letter.odt')
  // A second launch of the same document for viewing. It has no changes to lose, so its access
  // ends at the sign-out, while the editor may still finish.
  const reader = await open('Letter.odt', 'view')
  await editor.lock('LOCK', 'L')
  await owner.post('api/logout', {})
  expect((await reader.get()).status).toBe(401)
  // Ten seconds after the sign-out is within the minute that an editor has for its last save.
  now += 10_000
  expect((await editor.put('last text', 'L')).status).toBe(200)
  expect((await editor.lock('UNLOCK', 'L')).status).toBe(200)
  expect(readContent('Letter.odt')).toBe('last text')
  // Once the lock is released, the editor's remaining access has ended as well.
  expect((await editor.get()).status).toBe(401)
})

test('rejects saves later than a minute after the user has signed out', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  await owner.post('api/logout', {})
  // A new sign-in doesn't restore the access that ended when the user signed out.
  await owner.signIn(ann.login, ann.password)
  // One second more than the minute of grace, so the save is refused.
  now += 61_000
  expect((await editor.put('too late', 'L')).status).toBe(401)
  // Unlocking still works after the access has ended; otherwise the document would stay locked for
  // others.
  expect((await editor.lock('UNLOCK', 'L')).status).toBe(200)
})

test('denies access immediately if the mail server rejects the sign-in, until the user signs in again', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'api', effect: 'status', status: 401 })
  expect((await editor.get()).status).toBe(401)
  // The fault applies to one request only, so this second 401 shows that Tavro remembers the
  // rejection instead of asking the mail server again.
  expect((await editor.get()).status).toBe(401)
  expect((await owner.get('api/session')).status).toBe(401)
  await owner.signIn(ann.login, ann.password)
  // The same token works again after the sign-in. This differs from a deliberate sign-out, after
  // which a new sign-in does not revive old tokens.
  expect((await editor.get()).status).toBe(200)
})

test('lets the user continue in an open document after an expired sign-in was renewed', async () => {
  // Opens the document five hours into the session, so that the session expires while the document
  // is open.
  now += 5 * 60 * 60_000
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  // Ten steps of 20 minutes. With the five hours before, the last step is 8 hours and 20 minutes
  // after the sign-in. WOPI locks expire after 30 minutes without a refresh, so the steps have to
  // be shorter than that.
  for (let minutes = 0; minutes < 200; minutes += 20) {
    now += 20 * 60_000
    const { status } = await editor.lock('REFRESH_LOCK', 'L')
    if (status !== 401) continue
    // In the meantime, other users open documents.
    const other = new Client(tavro.url)
    await other.signIn(ben.login, ben.password)
    await openInEditor(
      other,
      accountId,
      await findFile(other, accountId, 'Plan.odt', (await findFile(other, accountId, 'Shared')).id),
    )
    // Signing in as the same user must revive the open document's token, even though another user
    // has opened a document in between.
    await owner.signIn(ann.login, ann.password)
  }
  expect((await editor.put('in the evening', 'L')).status).toBe(200)
  expect(readContent('Letter.odt')).toBe('in the evening')
})

/** Replaces a file with a new one of the same name, as many programs do when they save. */
function replaceNode(path: string, text: string): void {
  const { files } = mail.account(ann.login)
  // Everything but the id is copied, so the new file has the same name, folder and sharing but a
  // different identity. A text that was meant for the old file must not be written to it.
  const { id: _, ...node } = files.find(path)!
  // The old file goes first, so that two files never share the name.
  files.remove(files.find(path)!)
  files.setContent(files.add({ ...node, blobId: null }), { source: Buffer.from(text) })
}

// The columns are the end of the title, a change that another program makes while the text is
// pending, and the file in which the text must arrive. If the original was changed or replaced,
// the text goes to "Letter (2).odt" and the other program's text stays.
test.each([
  ['saves it later', undefined, 'Letter.odt'],
  ['saves it as a copy if the file was changed', changeContent, 'Letter (2).odt'],
  ['saves it as a copy if the file was replaced', replaceNode, 'Letter (2).odt'],
])('keeps a text that the mail server temporarily rejects, and after a restart %s', async (_, change, path) => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'upload', effect: 'status', status: 429 })
  expect((await editor.put('over the quota', 'L')).status).toBe(429)
  // The editor gives up here. From now on, Tavro alone is responsible for the rejected text.
  await editor.lock('UNLOCK', 'L')
  expect(readContent('Letter.odt')).toBe('first text')
  change?.('Letter.odt', 'of another program')
  await restart()
  // No editor is open after the restart, so the text must come from what Tavro has kept in its
  // session directory.
  await expect.poll(() => readContent(path)).toBe('over the quota')
  if (change) expect(readContent('Letter.odt')).toBe('of another program')
})

test('keeps a text for later although another program saves the file while the editor retries', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'upload', effect: 'status', status: 429 })
  expect((await editor.put('over the quota', 'L')).status).toBe(429)
  // Called by the mail server with the method of a request. At the first write it changes the
  // file, so the conflict appears after Tavro has begun to save. It removes itself before that, so
  // a repeated write doesn't change the file again.
  mail.faults.meanwhile = (method) => {
    if (method !== 'FileNode/set') return
    mail.faults.meanwhile = undefined
    changeContent('Letter.odt', 'of another program')
  }
  // The conflict replaces the earlier 429, but the text must still be kept: it appears as a copy
  // after the restart.
  expect((await editor.put('over the quota', 'L')).status).toBe(409)
  await editor.lock('UNLOCK', 'L')
  await restart()
  await expect.poll(() => readContent('Letter (2).odt')).toBe('over the quota')
  expect(readContent('Letter.odt')).toBe('of another program')
})

test.each([
  ['create files in the same folder', 'Private/Alone.odt', {}],
  ['access the document', 'Shared/Plan.odt', { shareWith: new Map() }],
])("saves a late text to the user's own files if the user cannot %s", async (_, path, change) => {
  const { files: stored } = mail.account(ann.login)
  const document = stored.find(path)!
  const other = new Client(tavro.url)
  await other.signIn(ben.login, ben.password)
  // Ben gets the file by its id, because he cannot list the folder "Private", which is not shared
  // with him.
  const { body } = await other.get<{ node: FileItem }>('api/file-inspect', { accountId, id: document.id })
  const editor = await openInEditor(other, accountId, body.node)
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'upload', effect: 'status', status: 429 })
  await editor.put('by Ben', 'L')
  await editor.lock('UNLOCK', 'L')
  // Ann's change makes it impossible to save Ben's text to the original, so Tavro has to find
  // another place for it.
  changeContent(path, 'by Ann')
  // Moves the document to the private folder, where Ben cannot add a copy. For "Alone.odt" this
  // changes nothing; for "Plan.odt" the empty `shareWith` also takes away his access to the
  // document.
  stored.change(document, { parentId: stored.find('Private')!.id, ...change })
  // Signing out and in again makes Tavro try the pending text once more.
  await other.post('api/logout', {})
  await other.signIn(ben.login, ben.password)
  const { files } = mail.account(ben.login)
  // Looks in Ben's own account. The result is undefined until the copy arrives, so the poll
  // continues. The copy keeps the plain name, as no other file there has it.
  const own = () => files.find(document.name) && files.contentOf(files.find(document.name)!)?.toString()
  await expect.poll(own).toBe('by Ben')
  expect(readContent(`Private/${document.name}`)).toBe('by Ann')
  await expect.poll(() => readdirSync(join(directory, 'office-staging'))).toEqual([])
})

test('opens a document with the text that could not be saved before', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'upload', effect: 'status', status: 429 })
  await editor.put('an hour of work', 'L')
  await editor.lock('UNLOCK', 'L')
  const { id, revision } = await findFile(owner, accountId, 'Letter.odt')
  const options = await owner.get('api/office-options', { accountId, id, revision })
  // While a text is pending, the options also say when it will be saved: one minute after the
  // rejected save, as the clock stands still in this test.
  expect(options.body).toEqual({ view: true, edit: true, savedAt: now + 60_000 })
  // Two further uploads fail, so the pending text cannot simply be saved to the file as soon as
  // the document is opened again.
  mail.faults.add({ at: 'upload', effect: 'status', status: 429, times: 2 })
  // The first attempt with a new lock is refused, and the repeated one is accepted. The editor
  // then gets the pending text and not the older one in the file.
  expect((await editor.lock('LOCK', 'M')).status).toBe(409)
  expect((await editor.lock('LOCK', 'M')).status).toBe(200)
  expect((await editor.get()).bytes.toString()).toBe('an hour of work')
  expect((await editor.put('an hour of work, and a word', 'M')).status).toBe(200)
  expect(readContent('Letter.odt')).toBe('an hour of work, and a word')
})

test.each([
  ['reached its rate limit', 'upload', 429],
  ['was unavailable', 'api', 503],
] as const)('saves the last text at the next sign-in if the mail server %s', async (_, at, status) => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at, effect: 'status', status })
  // The exact code depends on the fault, so any error above 400 will do here. What matters is that
  // the text survives the sign-out.
  expect((await editor.put('last text', 'L')).status).toBeGreaterThan(400)
  await editor.lock('UNLOCK', 'L')
  await owner.post('api/logout', {})
  await owner.signIn(ann.login, ann.password)
  await expect.poll(() => readContent('Letter.odt')).toBe('last text')
})

test('opens a document with a text that has not been saved yet', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  mail.faults.add({ at: 'upload', effect: 'status', status: 429 })
  await editor.put('over the quota', 'L')
  await editor.lock('UNLOCK', 'L')
  // The stored file may still contain "first text", but the user must see the latest text. The
  // test leaves open whether Tavro saves it first or serves its own copy.
  expect((await (await open('Letter.odt')).get()).bytes.toString()).toBe('over the quota')
})

test("saves another user's pending text when a user without a rate limit opens the document", async () => {
  const other = new Client(tavro.url)
  await other.signIn(ben.login, ben.password)
  // Looked up again for each launch, so that the revision is current.
  const plan = async () => findFile(owner, accountId, 'Plan.odt', (await findFile(owner, accountId, 'Shared')).id)
  const editor = await openInEditor(other, accountId, await plan())
  await editor.lock('LOCK', 'L')
  // One failure is enough for the put to return 429, as other tests show. The second one remains
  // for the next upload, so the text has to survive another rejection.
  mail.faults.add({ at: 'upload', effect: 'status', status: 429, times: 2 })
  expect((await editor.put('by Ben', 'L')).status).toBe(429)
  await editor.lock('UNLOCK', 'L')
  expect((await (await openInEditor(owner, accountId, await plan())).get()).bytes.toString()).toBe('by Ben')
  await expect.poll(() => readdirSync(join(directory, 'office-staging'))).toEqual([])
})

test("discards a user's pending text when another user opens the document after the permission was revoked", async () => {
  const other = new Client(tavro.url)
  await other.signIn(ben.login, ben.password)
  const plan = async () => findFile(owner, accountId, 'Plan.odt', (await findFile(owner, accountId, 'Shared')).id)
  const editor = await openInEditor(other, accountId, await plan())
  await editor.lock('LOCK', 'L')
  const { files } = mail.account(ann.login)
  // The folder and the document were shared separately, so both permissions have to be removed.
  for (const path of ['Shared', 'Shared/Plan.odt']) files.change(files.find(path)!, { shareWith: new Map() })
  // Because of the rate limit, this user's requests don't reveal that the permission was revoked.
  rateLimitedUser = ben
  expect((await editor.put('by Ben', 'L')).status).toBe(429)
  await editor.lock('UNLOCK', 'L')
  // Ann may write the file, but Ben's text must not get into it through her rights once his own
  // are gone. The text is dropped and she sees the old content.
  expect((await (await openInEditor(owner, accountId, await plan())).get()).bytes.toString()).toBe('first plan')
})

test('protects a locked document from changes in Tavro, and detects those of other programs', async () => {
  const editor = await open('Letter.odt')
  await editor.lock('LOCK', 'L')
  const { id, revision } = await findFile(owner, accountId, 'Letter.odt')
  const action = { kind: 'update', operationId: crypto.randomUUID(), id, revision, name: 'Note.odt', parentId: null }
  const renamed = () => owner.post('api/file-action', { accountId, action })
  // A rename inside Tavro is refused while the editor holds the lock.
  expect((await renamed()).body).toMatchObject({ code: 'OFFICE_LOCK_MISMATCH' })
  // Other programs ignore the lock.
  const { files } = mail.account(ann.login)
  const node = files.find('Letter.odt')!
  files.change(node, { name: 'Renamed.odt' })
  // A new name alone is no conflict: the content is still the one that the editor knows, and the
  // save follows the file and not its name.
  expect((await editor.put('after the new name', 'L')).status).toBe(200)
  expect(readContent('Renamed.odt')).toBe('after the new name')
  files.change(node, { name: 'Letter.odt' })
  changeContent('Letter.odt', 'of another program')
  // The lock matches, yet the save is refused because the content was changed elsewhere. The
  // response names the editor's own lock, which shows that the lock was not the reason.
  const rejected = await editor.put('over it', 'L')
  expect([rejected.status, rejected.headers.get('x-wopi-lock')]).toEqual([409, 'L'])
  expect(readContent('Letter.odt')).toBe('of another program')
  expect((await editor.lock('UNLOCK', 'L')).status).toBe(200)
})

describe('Save As', () => {
  // In WOPI, a suggested name may be adapted, for example with a number if it is taken. The exact
  // name in the next helper must be used as it is or refused.
  const suggestedName = (name: string, more = {}) => ({ 'x-wopi-suggestedtarget': name, ...more })
  const exactName = (name: string, more = {}) => ({ 'x-wopi-relativetarget': name, ...more })
  const parseResponse = ({ bytes }: { bytes: Buffer }) => JSON.parse(bytes.toString()) as { Name: string; Url: string }

  test('creates another document, which the editor can save to', async () => {
    const editor = await open('Letter.odt')
    // WOPI transmits file names in UTF-7, because headers cannot carry such characters directly.
    const saved = await editor.saveAs('a copy', suggestedName('+XwBT0Q-.odt'))
    const { Name, Url } = parseResponse(saved)
    expect([Name, readContent('开发.odt')]).toEqual(['开发.odt', 'a copy'])
    expect(Url).toMatch(/^https:\/\/tavro\.test\/wopi\/files\//)
    // The returned address already contains a token, so a client can use it without another
    // launch.
    const copy = new WopiClient(tavro.url, Url)
    await copy.lock('LOCK', 'C')
    expect((await copy.put('more of it', 'C')).status).toBe(200)
    expect(readContent('开发.odt')).toBe('more of it')
    expect(readContent('Letter.odt')).toBe('first text')
    // A suggestion that starts with a dot is just an extension: the name of the current document
    // is kept, which gives "Letter.pdf", and the type follows the extension.
    await editor.saveAs('%PDF', suggestedName('.pdf'))
    expect(mail.account(ann.login).files.find('Letter.pdf')?.type).toBe('application/pdf')
  })

  test('returns the same document when the editor retries after a lost response', async () => {
    const editor = await open('Letter.odt')
    mail.faults.add({ at: 'FileNode/set', effect: 'apply-then-drop' })
    // "Letter.odt" is taken, so the copy gets a number. Its response is lost after the change was
    // applied, but the editor still gets the result.
    const saved = parseResponse(await editor.saveAs('a copy', suggestedName('Letter.odt')))
    expect([saved.Name, readContent('Letter (2).odt')]).toEqual(['Letter (2).odt', 'a copy'])
    // The same request again must return the same name and address, not create "Letter (3).odt".
    expect(parseResponse(await editor.saveAs('a copy', suggestedName('Letter.odt')))).toEqual(saved)
    expect(readContent('Letter (3).odt')).toBeUndefined()
  })

  test('creates a copy again if it was deleted, overwrites it only on request, and can retry with another text', async () => {
    const editor = await open('Letter.odt')
    const { files } = mail.account(ann.login)
    await editor.saveAs('a copy', exactName('Copy.odt'))
    files.remove(files.find('Copy.odt')!)
    // Tavro must not answer this from its memory of the first request, because the copy no longer
    // exists.
    expect((await editor.saveAs('a copy', exactName('Copy.odt'))).status).toBe(200)
    expect(readContent('Copy.odt')).toBe('a copy')
    changeContent('Copy.odt', 'edited')
    // The copy has been edited since, so the repeated request no longer counts as a retry and must
    // not destroy the edit.
    expect((await editor.saveAs('a copy', exactName('Copy.odt'))).status).toBe(409)
    const over = exactName('Copy.odt', { 'x-wopi-overwriterelativetarget': 'true' })
    expect((await editor.saveAs('a copy', over)).status).toBe(200)
    expect(readContent('Copy.odt')).toBe('a copy')

    mail.faults.add({ at: 'FileNode/set', effect: 'drop', times: 2 })
    expect((await editor.saveAs('one', exactName('Other.odt'))).status).toBe(503)
    // The failed attempt with another text must not reserve the name "Other.odt".
    expect((await editor.saveAs('two', exactName('Other.odt'))).status).toBe(200)
    expect(readContent('Other.odt')).toBe('two')
  })

  test('saves a copy after a conflict, but does not overwrite a document that is locked', async () => {
    const editor = await open('Letter.odt')
    await editor.lock('LOCK', 'L')
    changeContent('Letter.odt', 'theirs')
    expect((await editor.put('mine', 'L')).status).toBe(409)
    expect((await editor.saveAs('mine', suggestedName('.odt'))).status).toBe(200)
    expect([readContent('Letter.odt'), readContent('Letter (2).odt')]).toEqual(['theirs', 'mine'])
    // Permission to overwrite does not override a lock, not even the one that this editor holds
    // itself.
    const rejected = await editor.saveAs('mine', exactName('Letter.odt', { 'x-wopi-overwriterelativetarget': 'true' }))
    expect([rejected.status, rejected.headers.get('x-wopi-lock')]).toEqual([409, 'L'])
  })
})

test('limits a token to its document and its permissions', async () => {
  const [editor, reader] = [await open('Letter.odt'), await open('Letter.odt', 'view')]
  const other = await open('Empty.odt')
  const [{ token }, { token: otherToken }] = [editor, other]
  // The token belongs to another document of the same user, and is still refused.
  expect((await editor.request({ method: 'GET', token: otherToken })).status).toBe(401)
  expect((await editor.request({ method: 'DELETE' })).status).toBe(501)
  // The name of the operation must be in capitals; "lock" is an unknown operation.
  expect((await editor.request({}, { 'x-wopi-override': 'lock' })).status).toBe(501)
  await editor.lock('LOCK', 'L')
  for (const operation of ['LOCK', 'REFRESH_LOCK', 'UNLOCK'])
    expect((await reader.lock(operation, 'L')).status).toBe(403)
  expect((await reader.saveAs('x', { 'x-wopi-suggestedtarget': 'x.odt' })).status).toBe(501)
  expect(await reader.info()).toMatchObject({ UserCanWrite: false, ReadOnly: true, UserCanNotWriteRelative: true })
  expect((await fetch(`${tavro.url}wopi/files/${'x'.repeat(42)}?access_token=${token}`)).status).toBe(404)

  // Ben knows the id of a private document, but has no access to it.
  const otherUser = new Client(tavro.url)
  await otherUser.signIn(ben.login, ben.password)
  // The id and revision come from Ann's list, so the refusal is due to Ben's missing permission
  // and not to wrong values.
  await expect(openInEditor(otherUser, accountId, await findFile(owner, accountId, 'Letter.odt'))).rejects.toThrow(
    'OFFICE_FILE_UNAVAILABLE',
  )
})

test('lets users save and rename documents while another user downloads one slowly', async () => {
  // 20 MB are too much for the network buffers, so the download cannot finish while nobody reads
  // it.
  changeContent('Shared/Plan.odt', 'x'.repeat(20_000_000))
  const other = new Client(tavro.url)
  await other.signIn(ben.login, ben.password)
  const folder = await findFile(owner, accountId, 'Shared')
  const item = await findFile(owner, accountId, 'Plan.odt', folder.id)
  const [slow, editor] = [
    await openInEditor(other, accountId, item, 'view'),
    await openInEditor(owner, accountId, item),
  ]
  // Resolves when the headers arrive. The body stays unread, which keeps the download running
  // during the save and the rename.
  const reading = await fetch(slow.address('/contents'))
  await editor.lock('LOCK', 'L')
  expect((await editor.put('new plan', 'L')).status).toBe(200)
  const { id, revision } = await findFile(owner, accountId, 'Letter.odt')
  const action = { kind: 'update', operationId: crypto.randomUUID(), id, revision, name: 'Note.odt', parentId: null }
  expect((await owner.post('api/file-action', { accountId, action })).status).toBe(200)
  // Ends the download, so that no open connection remains when the servers are closed.
  await reading.body!.cancel()
})

test('allows the page to embed the editor, and reports which documents it can open', async () => {
  expect(owner.session!.officeEditorOrigins).toEqual(['https://office.test'])
  const { headers } = await owner.get('api/session')
  expect(headers.get('content-security-policy')).toMatch(
    /frame-src 'self' about: https:\/\/office\.test;.*form-action 'self' https:\/\/office\.test;/,
  )
  const { id, revision } = await findFile(owner, accountId, 'Letter.odt')
  const options = await owner.get('api/office-options', { accountId, id, revision, connectionId: 'default' })
  // Without a pending text, the response has no `savedAt`.
  expect(options.body).toEqual({ view: true, edit: true })
  // Unknown parameters are rejected, whereas the `connectionId` above is accepted.
  expect((await owner.get('api/office-options', { accountId, id, revision, more: '1' })).body).toMatchObject({
    code: 'OFFICE_LAUNCH_INVALID',
  })
  const { body } = await owner.post('api/office-launch', { accountId, id, revision, action: 'edit', language: 'de-DE' })
  expect(body).toMatchObject({ name: 'Letter.odt', action: 'edit', accessToken: expect.stringMatching(/^[\w-]{43}$/) })
  // The discovery contains the optional part `<ui=UI_LLCC&>`. Its placeholder is replaced by the
  // language, which gives `ui=de-DE&`, and the address of the document follows.
  expect(body.url).toMatch(/^https:\/\/office\.test\/open\?ui=de-DE&WOPISrc=https/)
})
