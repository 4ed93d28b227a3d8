/*
 * Runs file actions and uploads against a seeded mail server, then checks what its store holds,
 * which requests it has seen, or which error came back. A test starts the server, reads an item's
 * id and revision as a client would, uploads content if the action needs it, and saves the action.
 * The server and the current user's view of the files are shared variables, so the start must come
 * before the helpers are used. Injected faults and direct changes to the store imitate lost
 * responses and other programs that write at the same time.
 */
import { Readable } from 'node:stream'
import { afterEach, describe, expect, test } from 'vitest'
import type { SeedFile } from '../../../mailserver/seed.ts'
import type { MailServer } from '../../../mailserver/server.ts'
import type { FileAction } from '../../../shared/files/files.ts'
import { basicAuthorization, type Fetcher } from '../../jmap/protocol.ts'
import { withChanges } from '../../jmap/testing.ts'
import { inspectFile } from '../browsing/file-collection.ts'
import { readFilePage } from '../browsing/file-page.ts'
import { FilesJmap } from '../files-jmap.ts'
import { ANN, BOB, blobStatus, busyFilesOf, fileServer, filesOf, READ } from '../testing.ts'
import { FileActions } from './file-actions.ts'
import { receiveUpload } from './uploads.ts'

/**
 * Both are set anew by start, and the server is closed after each test. Some tests replace files
 * with another user's view or a busy one; the helpers below read the variable when they are
 * called, so they follow that change.
 */
let server: MailServer
let files: FilesJmap
afterEach(() => server.close())

async function start(seeds: SeedFile[], isCurrentForm = false): Promise<void> {
  server = await fileServer(seeds, isCurrentForm)
  files = await filesOf(server)
}
const stored = () => server.account(ANN.login).files
/**
 * Takes the path as it is stored, so an encoded name has to be given in its encoded form. The
 * result is asserted to exist; where a path may be missing, the tests call stored().find instead.
 */
const findFile = (path: string) => stored().find(path)!
/**
 * Reads from Ann's account in the store, even while files is the view of another user.
 */
const content = (path: string) => stored().contentOf(findFile(path))?.toString()
const operationId = () => crypto.randomUUID()

/**
 * Returns just the fields that can be spread into an action. The revision is that of the moment of
 * reading, so an item has to be read again after a change to it. The name is the one shown to
 * people, which can differ from the stored one.
 */
async function reviewItem(path: string, by = files) {
  const { id, revision, name, parentId } = (await inspectFile(by, findFile(path).id)).node
  return { id, revision, name, parentId }
}

/**
 * Sends the content and returns the id that a later upload or replace action refers to; the file
 * appears in its folder when that action is saved. A name that is already taken is refused here,
 * unless replaced says which file the content is for.
 */
async function upload(
  text: string,
  place: { name: string; parentId: string | null },
  replaced?: Awaited<ReturnType<typeof reviewItem>>,
) {
  // The size counts bytes, not characters, because it has to describe the buffer that is sent.
  const size = Buffer.byteLength(text)
  const file = { ...place, mediaType: 'text/plain', size, content: Readable.from([Buffer.from(text)]), replaced }
  const { uploadId } = await receiveUpload(files, file)
  return uploadId
}

describe.each([false, true])('current form: %s', (isCurrentForm) => {
  test('creates, replaces, renames, moves, copies and deletes items', async () => {
    await start([{ path: 'A' }, { path: 'B/b.txt', content: 'bee', type: 'text/plain' }], isCurrentForm)
    const actions = new FileActions(files)
    const a = findFile('A').id
    await actions.save({ kind: 'folder', operationId: operationId(), name: 'Inner', parentId: a })
    const place = { name: 'new.txt', parentId: a }
    await actions.save({ kind: 'upload', operationId: operationId(), ...place, uploadId: await upload('one', place) })
    expect(content('A/new.txt')).toBe('one')

    const file = await reviewItem('A/new.txt')
    // The same item serves as the place and as the file to replace. Without the last argument, the
    // upload would be refused because new.txt exists.
    const uploadId = await upload('two', file, file)
    await actions.save({ kind: 'replace', operationId: operationId(), ...file, uploadId })
    expect(content('A/new.txt')).toBe('two')

    // One revision serves for both actions, since a copy leaves its source unchanged. The copy has
    // to come first: the update moves the original away and renames it in the same step, so A ends
    // up with b.txt and c.txt.
    const b = await reviewItem('B/b.txt')
    await actions.save({ kind: 'copy', operationId: operationId(), ...b, parentId: a })
    await actions.save({ kind: 'update', operationId: operationId(), ...b, name: 'c.txt', parentId: a })
    expect([content('A/b.txt'), content('A/c.txt'), stored().find('B/b.txt')]).toEqual(['bee', 'bee', undefined])

    // A still holds the folder and three files, so it can't be deleted. B lost its only file to
    // the move above and can.
    const { id, revision } = await reviewItem('A')
    await expect(actions.save({ kind: 'delete', operationId: operationId(), id, revision })).rejects.toMatchObject({
      code: 'FILE_NOT_EMPTY',
    })
    await actions.save({ kind: 'delete', operationId: operationId(), ...(await reviewItem('B')) })
    expect(stored().find('B')).toBeUndefined()
    // The mail server reports the hashes, so nothing has to be downloaded.
    expect(server.seen.filter(({ at }) => at === 'download')).toEqual([])
  })
})

// The columns are the title, the path of the item, the change and the expected code. A parentId in
// the change is a path here, because ids are not known until the server has started.
test.each<[string, string, { name?: string; parentId?: string }, string]>([
  ['a folder inside itself', 'A', { parentId: 'A/Inner' }, 'FILE_CYCLE'],
  ['an existing name', 'A/a.txt', { name: 'Été' }, 'FILE_EXISTS'],
  ['another form of an existing name', 'A/a.txt', { name: 'E\u0301te\u0301' }, 'FILE_EXISTS'],
  ['a device name', 'A/a.txt', { name: 'con' }, 'INVALID_FILE_NAME'],
  ['a blank name', 'A/a.txt', { name: '  ' }, 'INVALID_FILE_NAME'],
])('refuses %s', async (_, path, change, code) => {
  // The last name is stored with combining accents. It has other code points than "Été", so the
  // two match only if names are normalized before they are compared.
  await start([{ path: 'A/a.txt', content: 'a' }, { path: 'A/Inner' }, { path: 'A/E\u0301te\u0301', content: 'x' }])
  // Turns the path of the destination into an id, or keeps the present folder. It is spread last
  // into the action, so that it replaces the path that comes with the change.
  const parentId = change.parentId ? findFile(change.parentId).id : findFile(path).parentId
  const action = { kind: 'update', operationId: operationId(), ...(await reviewItem(path)), ...change, parentId }
  await expect(new FileActions(files).save(action)).rejects.toMatchObject({ code })
})

// Each action lacks a part or has one that is malformed, and the code tells which. A parentId of
// null is a valid destination, the top level, whereas a missing one is refused: the second folder
// gets as far as the check of its name.
test.each([
  [{ kind: 'share' }, 'INVALID_FILE_ACTION'],
  [{ kind: 'delete', id: 'x', revision: 'old' }, 'INVALID_FILE_ACTION'],
  [{ kind: 'folder', name: 'New' }, 'INVALID_FILE_DESTINATION'],
  [{ kind: 'folder', parentId: null }, 'INVALID_FILE_NAME'],
  [{ kind: 'upload', name: 'new', parentId: null }, 'INVALID_FILE_UPLOAD'],
])('reports what is missing in %j', async (action, code) => {
  await start([])
  await expect(new FileActions(files).save({ operationId: operationId(), ...action })).rejects.toMatchObject({ code })
})

test('replaces a file whose name comes from a Mac', async () => {
  await start([{ path: 'E\u0301te\u0301.txt', content: 'old' }])
  // Sets the name with combining accents explicitly, so the test does not depend on the form in
  // which the item was read.
  const file = { ...(await reviewItem('E\u0301te\u0301.txt')), name: 'E\u0301te\u0301.txt' }
  const uploadId = await upload('new', file, file)
  await new FileActions(files).save({ kind: 'replace', operationId: operationId(), ...file, uploadId })
  expect(content('E\u0301te\u0301.txt')).toBe('new')
})

test('decodes names from WebDAV, and encodes new ones', async () => {
  await start([{ path: 'My%20h%C3%B6use.txt', content: 'one' }, { path: '100%.txt', content: 'two' }, { path: 'A' }])
  const actions = new FileActions(files)
  const file = await reviewItem('My%20h%C3%B6use.txt')
  // "%20" and "%C3%B6" are decoded to a space and "ö". In "100%.txt" no two hex digits follow the
  // percent sign, so that name is shown as it is stored.
  expect([file.name, (await reviewItem('100%.txt')).name]).toEqual(['My höuse.txt', '100%.txt'])
  // The search works on the decoded name: it ignores case, and "?" takes the place of one
  // character, here the "s".
  expect((await readFilePage(files, { query: 'my höu?e' })).items).toMatchObject([{ id: file.id }])
  // Without a file to replace, this counts as a new file, and its plain name clashes with the
  // encoded one.
  await expect(upload('x', file)).rejects.toMatchObject({ code: 'FILE_EXISTS' })
  const folder = { kind: 'folder', operationId: operationId(), name: file.name, parentId: null } as const
  await expect(actions.save(folder)).rejects.toMatchObject({ code: 'FILE_EXISTS' })
  // A move without a new name keeps the stored name as it was, which is why the item is then found
  // under its encoded path. The rename after it stores the new name encoded, with "%20" for the
  // space.
  await actions.save({ kind: 'update', operationId: operationId(), ...file, parentId: findFile('A').id })
  const moved = await reviewItem('A/My%20h%C3%B6use.txt')
  await actions.save({ kind: 'update', operationId: operationId(), ...moved, name: 'Our house.txt' })
  expect(content('A/Our%20house.txt')).toBe('one')
})

test('keeps percent signs in names, and accepts long encoded ones', async () => {
  // The name has 15 × 6 + 10 = 100 characters. Encoding turns a Cyrillic letter into six
  // characters and a space into three, so the stored name has 532. A length limit must therefore
  // not be applied to the encoded form.
  const long = `${'Отчёт '.repeat(15)}за год.txt`
  const fromWebDav = encodeURIComponent(long)
  await start([{ path: 'My%20house.txt', content: 'one' }, { path: 'b.txt' }, { path: fromWebDav }, { path: 'A' }])
  const actions = new FileActions(files)
  // Here "%20" is part of the name that the user typed. It must come back unchanged and not turn
  // into a space.
  const place = { name: '100%20.txt', parentId: null }
  const uploading = {
    kind: 'upload',
    operationId: operationId(),
    ...place,
    uploadId: await upload('x', place),
  } as const
  const { id } = await actions.save(uploading)
  await actions.save({ kind: 'update', operationId: operationId(), ...(await reviewItem('b.txt')), name: '5%20.txt' })
  // Cutting off the first six characters removes one "Отчёт ", which leaves a long name that
  // differs from the one already in this folder.
  await actions.save({
    kind: 'update',
    operationId: operationId(),
    ...(await reviewItem('My%20house.txt')),
    name: long.slice(6),
  })
  const copied = { ...(await reviewItem(fromWebDav)), parentId: findFile('A').id }
  await actions.save({ kind: 'copy', operationId: operationId(), ...copied })
  const names = (await readFilePage(files, {})).items.map(({ name }) => name)
  // Both lists are sorted in the same way, so this compares the names and not the order of the
  // page. The copy in A is missing here, as the page lists the top level.
  expect(names.sort()).toEqual(['100%20.txt', '5%20.txt', 'A', long.slice(6), long].sort())
  expect((await readFilePage(files, { parentId: findFile('A').id })).items).toMatchObject([{ name: long }])
  expect((await readFilePage(files, { query: '100%20' })).items).toMatchObject([{ id }])
  await expect(upload('x', place)).rejects.toMatchObject({ code: 'FILE_EXISTS' })
})

test('finds a file from WebDAV regardless of case, and moves and copies it in spite of its name', async () => {
  // Decodes to "Über was? 10:30.txt". Inside this test the constant hides the helper of the same
  // name, but findFile and content still use the helper.
  const stored = '%C3%9Cber%20was%3F%2010%3A30.txt'
  // The content of each file is its own original path, so the content found in A later tells which
  // file arrived there.
  await start([stored, '10:30.txt', 'a%20b.txt', 'A/a b.txt'].map((path) => ({ path, content: path })))
  const actions = new FileActions(files)
  const parentId = findFile('A').id
  const save = async (kind: 'copy' | 'update', path: string) =>
    actions.save({ kind, operationId: operationId(), ...(await reviewItem(path)), parentId })
  const { items } = await readFilePage(files, { query: 'über' })
  expect(items.map(({ name }) => name)).toEqual(['Über was? 10:30.txt'])
  await save('copy', stored)
  await save('update', '10:30.txt')
  expect([content(`A/${stored}`), content('A/10:30.txt')]).toEqual([stored, '10:30.txt'])
  // "a%20b.txt" reads as "a b.txt", which A already contains, so the move is refused although the
  // stored names differ.
  await expect(save('update', 'a%20b.txt')).rejects.toMatchObject({ code: 'FILE_EXISTS' })
})

test('succeeds at the first attempt while somebody else keeps saving', async () => {
  await start([{ path: 'busy.txt', content: 'x' }, { path: 'a.txt', content: 'a' }, { path: 'To' }])
  // Has to come before the upload and the reviews, so that they go through the busy view as well.
  files = await busyFilesOf(server, 'busy.txt')
  const actions = new FileActions(files)
  const parentId = findFile('To').id
  const place = { name: 'up.txt', parentId }
  const uploadId = await upload('up', place)
  await actions.save({ kind: 'upload', operationId: operationId(), ...place, uploadId })
  await actions.save({ kind: 'update', operationId: operationId(), ...(await reviewItem('a.txt')), parentId })
  await actions.save({ kind: 'copy', operationId: operationId(), ...(await reviewItem('To/a.txt')), name: 'b.txt' })
  // The three actions need one write each. More than three calls show that further writes took
  // place while the actions succeeded.
  expect(server.seen.filter(({ at }) => at === 'FileNode/set').length).toBeGreaterThan(3)
  expect([content('To/up.txt'), content('To/a.txt'), content('To/b.txt')]).toEqual(['up', 'a', 'a'])
})

test('does not delete a file that somebody else has changed', async () => {
  await start([{ path: 'a.txt', content: 'a' }])
  const file = await reviewItem('a.txt')
  // Changes the store directly after the review, so the action carries an outdated revision. The
  // delete must fail and leave the newer content in place.
  stored().setContent(findFile('a.txt'), { source: Buffer.from('theirs') })
  const action = { kind: 'delete', operationId: operationId(), ...file }
  await expect(new FileActions(files).save(action)).rejects.toMatchObject({ code: 'FILES_CHANGED' })
  expect(content('a.txt')).toBe('theirs')
})

test.each(['update', 'delete'])('%s reports a change if the file is deleted just before the write', async (kind) => {
  await start([{ path: 'a.txt', content: 'a' }])
  const file = { ...(await reviewItem('a.txt')), name: 'b.txt' }
  // Mail servers compare the state a moment before they write.
  const fetcher: Fetcher = async (url, request) => {
    const body = String(request?.body)
    // Reads pass through untouched; the interference waits for the request that writes.
    if (!body.includes('"FileNode/set"')) return fetch(url, request)
    stored().remove(findFile('a.txt'))
    // Removing the file changes the state, which would be enough for the server to refuse the
    // write. Clearing the condition lets the write go on to the missing file, so the test covers
    // that answer and not the state mismatch.
    return fetch(url, { ...request, body: body.replace(/"ifInState":"[^"]*"/, '"ifInState":null') })
  }
  // Only the connection for the action gets the altered fetcher. The file was reviewed through the
  // ordinary one.
  const connection = withChanges(files.connection, { fetcher })
  const actions = new FileActions(new FilesJmap(connection, files.account.id))
  const action = { kind, operationId: operationId(), ...file }
  await expect(actions.save(action)).rejects.toMatchObject({ code: 'FILES_CHANGED' })
})

describe('after a lost response', () => {
  const seeds = [{ path: 'a.txt', content: 'a' }, { path: 'To' }]
  // These are functions because the ids and uploads exist only once a server is running. A call
  // fixes the operationId, so saving the returned action again repeats the same operation, whereas
  // a second call would make a new one.
  const kinds: Record<string, () => Promise<FileAction>> = {
    folder: async () => ({ kind: 'folder', operationId: operationId(), name: 'New', parentId: null }),
    upload: async () => {
      const place = { name: 'up.txt', parentId: findFile('To').id }
      return { kind: 'upload', operationId: operationId(), ...place, uploadId: await upload('up', place) }
    },
    replace: async () => {
      const file = await reviewItem('a.txt')
      return { kind: 'replace', operationId: operationId(), ...file, uploadId: await upload('new', file, file) }
    },
    update: async () => ({
      kind: 'update',
      operationId: operationId(),
      ...(await reviewItem('a.txt')),
      parentId: findFile('To').id,
    }),
    copy: async () => ({ kind: 'copy', operationId: operationId(), ...(await reviewItem('a.txt')), name: 'b.txt' }),
    'copy of a folder': async () => ({
      kind: 'copy',
      operationId: operationId(),
      ...(await reviewItem('To')),
      name: 'Too',
    }),
    delete: async () => ({ kind: 'delete', operationId: operationId(), ...(await reviewItem('a.txt')) }),
  }

  // With "apply-then-drop" the server makes the change and its answer is lost; with "drop" the
  // change is not made. The caller sees the same uncertain error in both cases, and repeating the
  // action has to sort them out.
  describe.each(['apply-then-drop', 'drop'] as const)('%s', (effect) => {
    test.each(Object.keys(kinds))('%s is made only once when the request is repeated', async (kind) => {
      await start(seeds)
      const action = await kinds[kind]!()
      const actions = new FileActions(files)
      server.faults.add({ at: 'FileNode/set', effect })
      await expect(actions.save(action)).rejects.toMatchObject({ code: 'FILE_SAVE_UNCERTAIN' })
      const result = await actions.save(action)
      // The expression gives true or undefined, not false, because a result that comes from a real
      // change has no such value.
      expect(result.unchanged).toBe(effect === 'apply-then-drop' || undefined)
      expect(await actions.save(action)).toMatchObject({ id: result.id, unchanged: true })
      // If the write was dropped, the first and second attempts each send one, which makes 2. If
      // it was applied, the first one is enough. The third attempt sends none in either case.
      const count = server.seen.filter(({ at }) => at === 'FileNode/set').length
      expect(count).toBe(effect === 'drop' ? 2 : 1)
    })
  })

  test('keeps the upload, even if the rate limit is reached afterwards', async () => {
    await start(seeds)
    const action = await kinds.upload!()
    const actions = new FileActions(files)
    server.faults.add({ at: 'FileNode/set', effect: 'drop' })
    await expect(actions.save(action)).rejects.toMatchObject({ code: 'FILE_SAVE_UNCERTAIN' })
    // The second attempt fails with the server's own status, not as uncertain. The third uses the
    // same uploadId, so neither failure may discard the uploaded content.
    server.faults.add({ at: 'FileNode/set', effect: 'status', status: 429 })
    await expect(actions.save(action)).rejects.toMatchObject({ status: 429 })
    await actions.save(action)
    expect(content('To/up.txt')).toBe('up')
  })

  test('reports neither a completed change nor a busy server as a rejection', async () => {
    await start(seeds)
    const actions = new FileActions(files)
    const action = await kinds.update!()
    // The change succeeds, but reading its result fails.
    server.faults.add({ at: 'FileNode/get', skip: 1, effect: 'status', status: 503 })
    // The skip lets the read before the write pass and fails the one after it. The file has moved
    // by then, so the outcome is uncertain, and the repeated action finds its work done.
    await expect(actions.save(action)).rejects.toMatchObject({ code: 'FILE_SAVE_UNCERTAIN' })
    expect(await actions.save(action)).toMatchObject({ unchanged: true })

    // The file is read from its new folder, as the update above has moved it.
    const copy = { kind: 'copy', operationId: operationId(), ...(await reviewItem('To/a.txt')), name: 'c.txt' }
    // This time the first read fails, before anything is written. The error is therefore a plain
    // 429, and the repeated action really makes the copy.
    server.faults.add({ at: 'FileNode/get', effect: 'status', status: 429 })
    await expect(actions.save(copy)).rejects.toMatchObject({ status: 429 })
    expect(await actions.save(copy)).not.toHaveProperty('unchanged')
  })
})

test('an error of the mail server while a name is checked only affects that upload', async () => {
  await start([])
  // The 503 comes from the server behind the program, so the uploader gets a 502.
  server.faults.add({ at: 'FileNode/query', effect: 'status', status: 503 })
  // An unhandled rejection would also make this test fail.
  await expect(upload('new', { name: 'new.txt', parentId: null })).rejects.toMatchObject({ status: 502 })
})

test('moves 200 files with three requests, and reports the outcome of each', async () => {
  const names = Array.from({ length: 200 }, (_, index) => `${index}.txt`)
  await start([
    ...names.map((name) => ({ path: `From/${name}`, content: name })),
    { path: 'To/7.txt', content: 'taken' },
  ])
  const parentId = findFile('To').id
  // The reviews send requests of their own, so they are finished before the count of seen calls is
  // taken below.
  const actions = await Promise.all(
    names.map(async (name) => ({
      kind: 'update',
      operationId: operationId(),
      ...(await reviewItem(`From/${name}`)),
      parentId,
    })),
  )
  const before = server.seen.length
  const outcomes = await new FileActions(files).saveAll(actions)
  // The last two calls are sent in one request.
  const calls = ['get', 'set', 'changes', 'get'].map((name) => `FileNode/${name}`)
  // Four calls cover the whole list, however many files it has: one read, one write for the moves,
  // and two calls for the result.
  expect(server.seen.slice(before).map(({ at }) => at)).toEqual(calls)
  expect(outcomes.filter((outcome) => 'code' in outcome)).toMatchObject([{ code: 'FILE_EXISTS' }])
  // "To" held one file and receives 199. From/7.txt stays behind because its name is taken, and
  // its failure does not stop the others.
  expect(stored().childrenOf(parentId).size).toBe(200)
})

test('adapts the access to items that move between shared folders, and keeps their dates', async () => {
  const modified = new Date('2020-01-01T00:00:00Z')
  // Three destinations with different readers: one for Bob, one for Cleo and one that is not
  // shared.
  await start([
    { path: 'Bob', shareWith: { [BOB.login]: READ } },
    { path: 'Cleo', shareWith: { 'cleo@example.org': READ } },
    { path: 'Mine' },
  ])
  const actions = new FileActions(files)
  const createFolder = async (name: string, parent: string) => {
    const parentId = findFile(parent).id
    await actions.save({ kind: 'folder', operationId: operationId(), name, parentId })
  }
  await createFolder('Plans', 'Bob')
  // Puts the file two levels below the folder that is moved, so the access has to change for
  // everything inside and not just for the moved folder.
  await createFolder('Deep', 'Bob/Plans')
  const place = { name: 'a.txt', parentId: findFile('Bob/Plans/Deep').id }
  await actions.save({ kind: 'upload', operationId: operationId(), ...place, uploadId: await upload('a', place) })
  // Sets an old date on the whole store, so that a move that touches a date shows up at the end.
  for (const node of stored().nodes.all()) node.modified = modified.getTime()
  // A move leaves the content alone, so the same blobId can be requested after each one. The
  // status tells who can read it: 200 with access, 404 without.
  const { blobId } = findFile('Bob/Plans/Deep/a.txt')
  expect(await blobStatus(server, BOB, blobId)).toBe(200)

  const move = async (path: string, to: string) => {
    const parentId = findFile(to).id
    await actions.save({ kind: 'update', operationId: operationId(), ...(await reviewItem(path)), parentId })
  }
  const cleo = { login: 'cleo@example.org', password: 'secret' }
  await move('Bob/Plans', 'Cleo')
  expect([await blobStatus(server, BOB, blobId), await blobStatus(server, cleo, blobId)]).toEqual([404, 200])
  await move('Cleo/Plans', 'Mine')
  expect([await blobStatus(server, BOB, blobId), await blobStatus(server, cleo, blobId)]).toEqual([404, 404])
  expect(
    new Set(
      stored()
        .nodes.all()
        .map((node) => node.modified),
    ),
  ).toEqual(new Set([modified.getTime()]))
})

test('removes write access when a file moves to a folder that is read-only', async () => {
  // The rights to read, plus those to rename and to change the content. The last two must be gone
  // after the move.
  const write = { ...READ, mayRename: true, mayModifyContent: true }
  const [drafts, final] = [{ [BOB.login]: write }, { [BOB.login]: READ }]
  // The items in Drafts carry write access of their own. Moving them without adapting it would
  // leave Bob able to write inside a folder that he may only read.
  await start([
    { path: 'Drafts', shareWith: drafts },
    { path: 'Drafts/Deal', shareWith: drafts },
    { path: 'Drafts/Deal/contract.txt', content: 'c', shareWith: drafts },
    { path: 'Drafts/letter.txt', content: 'l', shareWith: drafts },
    { path: 'Final', shareWith: final },
  ])
  const parentId = findFile('Final').id
  for (const path of ['Drafts/Deal', 'Drafts/letter.txt']) {
    const action = { kind: 'update', operationId: operationId(), ...(await reviewItem(path)), parentId }
    await new FileActions(files).save(action)
  }
  // Rights depend on who is looking, so they are read through Bob's own view. contract.txt was not
  // moved by itself but came along with its folder.
  const bob = await filesOf(server, BOB)
  for (const path of ['Final/Deal', 'Final/Deal/contract.txt', 'Final/letter.txt']) {
    const { rights } = (await inspectFile(bob, findFile(path).id)).node
    expect(rights).toMatchObject({ mayRead: true, mayRename: false, mayModifyContent: false })
  }
})

test('moves many shared folders together, and keeps the access to one that cannot be moved', async () => {
  const names = Array.from({ length: 40 }, (_, index) => `${index}`)
  // Cleo/7 occupies the name that Bob/7 needs, so 39 of the 40 moves succeed and one is refused.
  await start([
    ...['Bob', 'Bob/7/in', ...names.map((name) => `Bob/${name}`)].map((path) => ({
      path,
      shareWith: { [BOB.login]: READ },
    })),
    ...names.map((name) => ({ path: `Bob/${name}/in/a.txt`, content: 'a' })),
    { path: 'Cleo', shareWith: { 'cleo@example.org': READ } },
    { path: 'Cleo/7' },
  ])
  const parentId = findFile('Cleo').id
  const moves = names.map(async (name) => {
    const item = await reviewItem(`Bob/${name}`)
    return { kind: 'update', operationId: operationId(), ...item, parentId }
  })
  const outcomes = await new FileActions(files).saveAll(await Promise.all(moves))
  expect(outcomes.filter((outcome) => 'code' in outcome)).toMatchObject([{ code: 'FILE_EXISTS' }])
  const statusFor = (user: typeof ANN, path: string) => blobStatus(server, user, findFile(path).blobId)
  const cleo = { login: 'cleo@example.org', password: 'secret' }
  // The folder that stayed is still open to Bob and closed to Cleo; for the moved ones it is the
  // other way round. This shows that a failed move in the list does not end up with the access of
  // its destination.
  expect([await statusFor(BOB, 'Bob/7/in/a.txt'), await statusFor(BOB, 'Cleo/8/in/a.txt')]).toEqual([200, 404])
  expect([await statusFor(cleo, 'Bob/7/in/a.txt'), await statusFor(cleo, 'Cleo/39/in/a.txt')]).toEqual([404, 200])
})

test('restores the access to a folder when its move is rejected', async () => {
  const shareWith = { [BOB.login]: READ }
  await start([
    ...['Bob', 'Bob/Plans'].map((path) => ({ path, shareWith })),
    { path: 'Bob/Plans/In/a.txt', content: 'a', shareWith },
    { path: 'Mine' },
  ])
  // Gives the inner folder the same access as its parent. It is a separate map, so that a change
  // to one does not alter the other.
  findFile('Bob/Plans/In').shareWith = new Map(findFile('Bob/Plans').shareWith)
  const action = {
    kind: 'update',
    operationId: operationId(),
    ...(await reviewItem('Bob/Plans')),
    parentId: findFile('Mine').id,
  }
  // Another program deletes the destination as soon as the access was removed.
  server.faults.meanwhile = () => {
    // An empty map means that the access has been taken away while the move is still to come. The
    // second condition keeps a later call from removing the destination twice.
    if (findFile('Bob/Plans/In').shareWith.size === 0 && stored().find('Mine')) stored().remove(findFile('Mine'))
  }
  await expect(new FileActions(files).save(action)).rejects.toBeInstanceOf(Error)
  // Proves that the interference took place; otherwise the action could have failed for another
  // reason. The file deep inside must then be readable by Bob again.
  expect(stored().find('Mine')).toBeUndefined()
  expect(await blobStatus(server, BOB, findFile('Bob/Plans/In/a.txt').blobId)).toBe(200)
})

test('renames a new file if another program has used the same name at the same time', async () => {
  await start([{ path: 'A' }])
  const place = { name: 'notes.txt', parentId: findFile('A').id }
  const uploadId = await upload('ours', place)
  // Waits until our file is stored, then unregisters itself before it adds the duplicate. If it
  // stayed registered, further calls could add more files.
  server.faults.meanwhile = () => {
    const ours = stored().find('A/notes.txt')
    if (!ours) return
    server.faults.meanwhile = undefined
    // Leaves out the id, so that the duplicate becomes a file of its own with the same name and
    // folder.
    const { id: _, ...duplicate } = ours
    stored().add({ ...duplicate, shareWith: new Map() })
  }
  await new FileActions(files).save({ kind: 'upload', operationId: operationId(), ...place, uploadId })
  const { items } = await readFilePage(files, { parentId: place.parentId })
  // Both files remain, and one gets a number, so that the two can be told apart.
  expect(items.map(({ name }) => name)).toEqual(['notes (2).txt', 'notes.txt'])
})

describe('with a WebDAV program that uses the same files', () => {
  // Spaces, punctuation, umlauts and Cyrillic letters are what programs encode differently. The
  // last name looks encoded but is meant literally.
  const NAMES = [
    'My plan.txt',
    'Scan (1).pdf',
    "Q&A = it's, 100% + more!.odt",
    'Größe [neu].txt',
    'Отчёт;#2@home.txt',
    '5%20.txt',
  ]
  // Talks to the WebDAV address directly, without the file actions. The address is used as given,
  // so the caller has to encode it.
  const sendDav = (method: string, address: string, body?: string) => {
    const authorization = basicAuthorization(ANN.login, ANN.password)
    return fetch(`${server.url}/dav/file/${ANN.login}/${address}`, { method, body, headers: { authorization } })
  }
  // Can be rejected in either step, as a taken name is already noticed during the upload.
  const uploadNew = async (name: string) => {
    const place = { name, parentId: null }
    const uploadId = await upload('from Tavro', place)
    await new FileActions(files).save({ kind: 'upload', operationId: operationId(), ...place, uploadId })
  }
  // Encodes the UTF-8 bytes of each character that is not in the given list. For "ö" the hex text
  // is "c3b6"; the replacement makes it "c3%b6", and with the sign in front it is "%c3%b6".
  const encodeName = (name: string, unencoded: string) =>
    Array.from(name, (character) =>
      unencoded.includes(character)
        ? character
        : `%${Buffer.from(character)
            .toString('hex')
            .replace(/..(?=.)/g, '$&%')}`,
    ).join('')
  // The characters that a URL may contain without encoding. Tests append others to imitate
  // programs that encode less.
  const WORD = 'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-._~'

  test('lets it open and replace new files', async () => {
    await start([{ path: 'a.txt', content: 'a' }])
    for (const name of NAMES) {
      await uploadNew(name)
      // Uses capital hex digits here, while the next test leaves them small, so names are tried in
      // both spellings.
      const address = encodeName(name, WORD).replace(/%../g, (code) => code.toUpperCase())
      expect(await (await sendDav('GET', address)).text()).toBe('from Tavro')
      // 204 means that the program found the existing file and replaced it; a new file would give
      // 201. The list below confirms that no second entry appeared.
      expect((await sendDav('PUT', address, 'newer')).status).toBe(204)
    }
    const { items } = await readFilePage(files, {})
    expect(items.map(({ name }) => name).sort()).toEqual([...NAMES, 'a.txt'].sort())
    // "newer" has 5 bytes and "a" has 1. Sorting as text is fine for numbers with one digit.
    expect(items.map(({ size }) => size).sort()).toEqual([1, ...NAMES.map(() => 5)])
  })

  test.each(['', "!'()*", '$&+,:;=@', "!$&'()*+,:;=@"])(
    'recognizes its names as existing if it does not encode %j',
    async (left) => {
      await start([{ path: 'a.txt', content: 'a' }])
      for (const name of NAMES) {
        // 201 shows that the file is new, so the refusal in the next step comes from the name that
        // the WebDAV program has just stored.
        expect((await sendDav('PUT', encodeName(name, WORD + left), 'x')).status).toBe(201)
        await expect(uploadNew(name)).rejects.toMatchObject({ code: 'FILE_EXISTS' })
        // Searches for the first run of at least three letters: "plan" in "My plan.txt", as "My"
        // is too short, and "txt" in "5%20.txt". Such a word can match other files too, so the
        // result only has to contain the name.
        const [word = ''] = /\p{L}{3,}/u.exec(name) ?? ['.txt']
        expect((await readFilePage(files, { query: word })).items).toContainEqual(expect.objectContaining({ name }))
      }
    },
  )

  test('stores plain names if the server decodes URLs, and still recognizes encoded ones', async () => {
    await start([{ path: 'My%20plan.txt', content: 'a' }])
    // With this switch a new name is stored with its space, not with "%20". The seeded name is
    // still encoded and must count as taken for its plain form.
    server.faults.switches.readsAddresses = true
    await expect(uploadNew('My plan.txt')).rejects.toMatchObject({ code: 'FILE_EXISTS' })
    await uploadNew('Our plan.txt')
    expect(findFile('Our plan.txt').name).toBe('Our plan.txt')
  })
})

test('searches and sorts names as people do, even encoded ones', async () => {
  const storedNames = [
    'b.txt',
    '%C3%84rger.txt',
    'a%20b.txt',
    '2020.txt',
    'Zoo.txt',
    'b 10.txt',
    'b 2.txt',
    'İzmir.txt',
  ]
  await start(storedNames.map((path) => ({ path, content: path })))
  const list = async (query = '') => (await readFilePage(files, { query })).items.map(({ name }) => name)
  // Digits come first, "Ä" sorts like "A", case does not matter, and numbers compare by value, so
  // "b 2" comes before "b 10".
  expect(await list()).toEqual([
    '2020.txt',
    'a b.txt',
    'Ärger.txt',
    'b 2.txt',
    'b 10.txt',
    'b.txt',
    'İzmir.txt',
    'Zoo.txt',
  ])
  // "20" and "c3" must not match the codes in "a%20b.txt" and "%C3%84rger.txt". The others ignore
  // case and accents, and "*" spans several characters.
  const searches = ['20', 'c3', 'A B', 'arg*t', 'izmir']
  expect(await Promise.all(searches.map(list))).toEqual([['2020.txt'], [], ['a b.txt'], ['Ärger.txt'], ['İzmir.txt']])
})

test('does not let a guest move items between shared folders, only within one', async () => {
  // Bob may add and rename but not share, except in Guests, where mayShare is added below.
  const rights = { ...READ, mayAddChildren: true, mayRename: true }
  const shareWith = { [BOB.login]: rights }
  const withCleo = { ...shareWith, 'cleo@example.org': READ }
  await start([
    { path: 'Club', shareWith: withCleo },
    { path: 'Club/HR', shareWith },
    { path: 'Club/HR/salary.txt', content: 's', shareWith },
    { path: 'Club/Old', shareWith: withCleo },
    { path: 'Bob', shareWith },
    { path: 'Bob/Plans', shareWith },
    ...['Guests', 'Guests/Mine', 'Guests/Mine/a.txt'].map((path) => ({
      path,
      shareWith: { [BOB.login]: { ...rights, mayShare: true } },
    })),
  ])
  const actions = new FileActions(await filesOf(server, BOB))
  // The item is read through Ann's view although Bob makes the move, so the last move succeeds
  // only if her revision is accepted from him.
  const move = async (path: string, to: string) => {
    const place = { ...(await reviewItem(path)), parentId: findFile(to).id }
    return actions.save({ kind: 'update', operationId: operationId(), ...place })
  }
  await expect(move('Club/HR', 'Bob')).rejects.toThrow('allowed to share both folders')
  // Bob can't see who has access to the other folder, and nobody there could open the moved item.
  await expect(move('Guests/Mine', 'Bob')).rejects.toMatchObject({ code: 'FILE_PERMISSION' })
  await expect(move('Bob/Plans', 'Club')).rejects.toMatchObject({ code: 'FILE_PERMISSION' })
  const { id, shareWith: people } = findFile('Club/HR')
  // Both folders are in Club, so this move is allowed. HR keeps its id and its own list of people:
  // Cleo can read Club/Old but does not gain access to HR.
  await move('Club/HR', 'Club/Old')
  expect(findFile('Club/Old/HR')).toMatchObject({ id, shareWith: people })
  expect(content('Club/Old/HR/salary.txt')).toBe('s')
})

test.each([false, true])(
  'lets a guest add, replace, rename and move shared items, current form: %s',
  async (isCurrentForm) => {
    const all = { ...READ, mayAddChildren: true, mayRename: true, mayModifyContent: true, mayDelete: true }
    const shareWith = { [BOB.login]: all }
    await start(
      [
        { path: 'Team', shareWith },
        { path: 'Team/Old', shareWith },
        { path: 'Team/plan.txt', content: 'plan', shareWith },
        { path: 'Mine/secret.txt', content: 'secret' },
      ],
      isCurrentForm,
    )
    // From here on, uploads and reviews are made as Bob. findFile and content still look into
    // Ann's account, where the shared folders are stored.
    files = await filesOf(server, BOB)
    const actions = new FileActions(files)
    const place = { name: 'bob.txt', parentId: findFile('Team').id }
    const added = { kind: 'upload', operationId: operationId(), ...place, uploadId: await upload('by bob', place) }
    // The write is made but its answer is lost. A guest who repeats the action must also be told
    // that it is done, and not get a second file.
    server.faults.add({ at: 'FileNode/set', effect: 'apply-then-drop' })
    await expect(actions.save(added)).rejects.toMatchObject({ code: 'FILE_SAVE_UNCERTAIN' })
    expect(await actions.save(added)).toMatchObject({ unchanged: true })

    const plan = await reviewItem('Team/plan.txt')
    const uploadId = await upload('new plan', plan, plan)
    await actions.save({ kind: 'replace', operationId: operationId(), ...plan, uploadId })
    const parentId = findFile('Team/Old').id
    // The replacement has changed the file, so it is read again; the earlier revision would be
    // outdated.
    const replaced = await reviewItem('Team/plan.txt')
    await actions.save({ kind: 'update', operationId: operationId(), ...replaced, name: 'was.txt', parentId })
    expect([content('Team/bob.txt'), content('Team/Old/was.txt')]).toEqual(['by bob', 'new plan'])

    // A shared folder that Bob sees at the top level stays in its real folder when he renames it.
    await actions.save({ kind: 'update', operationId: operationId(), ...(await reviewItem('Team')), name: 'Our team' })
    expect(findFile('Our team').parentId).toBeNull()
    // The id of Mine comes straight from the store, as that folder is not shared with Bob. Full
    // rights to the file itself must not be enough to move it there.
    const stolen = { ...(await reviewItem('Our team/bob.txt')), parentId: findFile('Mine').id }
    await expect(actions.save({ kind: 'update', operationId: operationId(), ...stolen })).rejects.toMatchObject({
      code: 'FILE_PERMISSION',
    })
  },
)
