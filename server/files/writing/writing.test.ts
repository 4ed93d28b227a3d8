import { Readable } from 'node:stream'
import { afterEach, describe, expect, test } from 'vitest'
import type { SeedFile } from '../../../mailserver/seed.ts'
import type { MailServer } from '../../../mailserver/server.ts'
import type { FileAction } from '../../../shared/files/files.ts'
import { basicAuthorization, type Fetcher } from '../../jmap/protocol.ts'
import { withChanges } from '../../jmap/testing.ts'
import { inspectFile } from '../browsing/chosen-files.ts'
import { filePage } from '../browsing/file-page.ts'
import { FilesJmap } from '../files-jmap.ts'
import { ANN, BOB, blobStatus, busyFilesOf, fileServer, filesOf, READ } from '../testing.ts'
import { FileActions } from './file-actions.ts'
import { receiveUpload } from './uploads.ts'

let server: MailServer
let files: FilesJmap
afterEach(() => server.close())

async function start(seeds: SeedFile[], isNewer = false): Promise<void> {
  server = await fileServer(seeds, isNewer)
  files = await filesOf(server)
}
const stored = () => server.account(ANN.login).files
const held = (path: string) => stored().find(path)!
const content = (path: string) => stored().contentOf(held(path))?.toString()
const operationId = () => crypto.randomUUID()

async function reviewed(path: string, by = files) {
  const { id, revision, name, parentId } = (await inspectFile(by, held(path).id)).node
  return { id, revision, name, parentId }
}

async function upload(
  text: string,
  place: { name: string; parentId: string | null },
  replaced?: Awaited<ReturnType<typeof reviewed>>,
) {
  const size = Buffer.byteLength(text)
  const file = { ...place, mediaType: 'text/plain', size, content: Readable.from([Buffer.from(text)]), replaced }
  const { uploadId } = await receiveUpload(files, file)
  return uploadId
}

describe.each([false, true])('in the newer form: %s', (isNewer) => {
  test('folders and files are made, replaced, renamed, moved, copied and deleted', async () => {
    await start([{ path: 'A' }, { path: 'B/b.txt', content: 'bee', type: 'text/plain' }], isNewer)
    const actions = new FileActions(files)
    const a = held('A').id
    await actions.save({ kind: 'folder', operationId: operationId(), name: 'Inner', parentId: a })
    const place = { name: 'new.txt', parentId: a }
    await actions.save({ kind: 'upload', operationId: operationId(), ...place, uploadId: await upload('one', place) })
    expect(content('A/new.txt')).toBe('one')

    const file = await reviewed('A/new.txt')
    const uploadId = await upload('two', file, file)
    await actions.save({ kind: 'replace', operationId: operationId(), ...file, uploadId })
    expect(content('A/new.txt')).toBe('two')

    const b = await reviewed('B/b.txt')
    await actions.save({ kind: 'copy', operationId: operationId(), ...b, parentId: a })
    await actions.save({ kind: 'update', operationId: operationId(), ...b, name: 'c.txt', parentId: a })
    expect([content('A/b.txt'), content('A/c.txt'), stored().find('B/b.txt')]).toEqual(['bee', 'bee', undefined])

    const { id, revision } = await reviewed('A')
    await expect(actions.save({ kind: 'delete', operationId: operationId(), id, revision })).rejects.toMatchObject({
      code: 'FILE_NOT_EMPTY',
    })
    await actions.save({ kind: 'delete', operationId: operationId(), ...(await reviewed('B')) })
    expect(stored().find('B')).toBeUndefined()
    // The mail server tells what the files hold.
    expect(server.seen.filter(({ at }) => at === 'download')).toEqual([])
  })
})

test.each<[string, string, { name?: string; parentId?: string }, string]>([
  ['a folder inside itself', 'A', { parentId: 'A/Inner' }, 'FILE_CYCLE'],
  ['a name that is there', 'A/a.txt', { name: 'Été' }, 'FILE_EXISTS'],
  ['the same name in composed form', 'A/a.txt', { name: 'E\u0301te\u0301' }, 'FILE_EXISTS'],
  ['a device name', 'A/a.txt', { name: 'con' }, 'INVALID_FILE_NAME'],
  ['spaces alone', 'A/a.txt', { name: '  ' }, 'INVALID_FILE_NAME'],
])('refuses %s', async (_, path, change, code) => {
  await start([{ path: 'A/a.txt', content: 'a' }, { path: 'A/Inner' }, { path: 'A/E\u0301te\u0301', content: 'x' }])
  const parentId = change.parentId ? held(change.parentId).id : held(path).parentId
  const action = { kind: 'update', operationId: operationId(), ...(await reviewed(path)), ...change, parentId }
  await expect(new FileActions(files).save(action)).rejects.toMatchObject({ code })
})

test.each([
  [{ kind: 'share' }, 'INVALID_FILE_ACTION'],
  [{ kind: 'delete', id: 'x', revision: 'old' }, 'INVALID_FILE_ACTION'],
  [{ kind: 'folder', name: 'New' }, 'INVALID_FILE_DESTINATION'],
  [{ kind: 'folder', parentId: null }, 'INVALID_FILE_NAME'],
  [{ kind: 'upload', name: 'new', parentId: null }, 'INVALID_FILE_UPLOAD'],
])('says what %j lacks', async (action, code) => {
  await start([])
  await expect(new FileActions(files).save({ operationId: operationId(), ...action })).rejects.toMatchObject({ code })
})

test('a file whose name a Mac has written can be replaced', async () => {
  await start([{ path: 'E\u0301te\u0301.txt', content: 'old' }])
  const file = { ...(await reviewed('E\u0301te\u0301.txt')), name: 'E\u0301te\u0301.txt' }
  const uploadId = await upload('new', file, file)
  await new FileActions(files).save({ kind: 'replace', operationId: operationId(), ...file, uploadId })
  expect(content('E\u0301te\u0301.txt')).toBe('new')
})

test('a file from WebDAV has the name that people gave it, and WebDAV finds it under a new one', async () => {
  await start([{ path: 'My%20h%C3%B6use.txt', content: 'one' }, { path: '100%.txt', content: 'two' }, { path: 'A' }])
  const actions = new FileActions(files)
  const file = await reviewed('My%20h%C3%B6use.txt')
  expect([file.name, (await reviewed('100%.txt')).name]).toEqual(['My höuse.txt', '100%.txt'])
  expect((await filePage(files, { query: 'my höu?e' })).items).toMatchObject([{ id: file.id }])
  await expect(upload('x', file)).rejects.toMatchObject({ code: 'FILE_EXISTS' })
  const folder = { kind: 'folder', operationId: operationId(), name: file.name, parentId: null } as const
  await expect(actions.save(folder)).rejects.toMatchObject({ code: 'FILE_EXISTS' })
  await actions.save({ kind: 'update', operationId: operationId(), ...file, parentId: held('A').id })
  const moved = await reviewed('A/My%20h%C3%B6use.txt')
  await actions.save({ kind: 'update', operationId: operationId(), ...moved, name: 'Our house.txt' })
  expect(content('A/Our%20house.txt')).toBe('one')
})

test('names with percent signs stay as they are, and long ones of files from WebDAV are taken', async () => {
  const long = `${'Отчёт '.repeat(15)}за год.txt`
  const fromWebDav = encodeURIComponent(long)
  await start([{ path: 'My%20house.txt', content: 'one' }, { path: 'b.txt' }, { path: fromWebDav }, { path: 'A' }])
  const actions = new FileActions(files)
  const place = { name: '100%20.txt', parentId: null }
  const uploading = {
    kind: 'upload',
    operationId: operationId(),
    ...place,
    uploadId: await upload('x', place),
  } as const
  const { id } = await actions.save(uploading)
  await actions.save({ kind: 'update', operationId: operationId(), ...(await reviewed('b.txt')), name: '5%20.txt' })
  await actions.save({
    kind: 'update',
    operationId: operationId(),
    ...(await reviewed('My%20house.txt')),
    name: long.slice(6),
  })
  const copied = { ...(await reviewed(fromWebDav)), parentId: held('A').id }
  await actions.save({ kind: 'copy', operationId: operationId(), ...copied })
  const names = (await filePage(files, {})).items.map(({ name }) => name)
  expect(names.sort()).toEqual(['100%20.txt', '5%20.txt', 'A', long.slice(6), long].sort())
  expect((await filePage(files, { parentId: held('A').id })).items).toMatchObject([{ name: long }])
  expect((await filePage(files, { query: '100%20' })).items).toMatchObject([{ id }])
  await expect(upload('x', place)).rejects.toMatchObject({ code: 'FILE_EXISTS' })
})

test('a file from WebDAV is found in small letters, and moved and copied whatever its name', async () => {
  const stored = '%C3%9Cber%20was%3F%2010%3A30.txt'
  await start([stored, '10:30.txt', 'a%20b.txt', 'A/a b.txt'].map((path) => ({ path, content: path })))
  const actions = new FileActions(files)
  const parentId = held('A').id
  const save = async (kind: 'copy' | 'update', path: string) =>
    actions.save({ kind, operationId: operationId(), ...(await reviewed(path)), parentId })
  const { items } = await filePage(files, { query: 'über' })
  expect(items.map(({ name }) => name)).toEqual(['Über was? 10:30.txt'])
  await save('copy', stored)
  await save('update', '10:30.txt')
  expect([content(`A/${stored}`), content('A/10:30.txt')]).toEqual([stored, '10:30.txt'])
  await expect(save('update', 'a%20b.txt')).rejects.toMatchObject({ code: 'FILE_EXISTS' })
})

test('while another person saves all the time, each change succeeds at the first try', async () => {
  await start([{ path: 'busy.txt', content: 'x' }, { path: 'a.txt', content: 'a' }, { path: 'To' }])
  files = await busyFilesOf(server, 'busy.txt')
  const actions = new FileActions(files)
  const parentId = held('To').id
  const place = { name: 'up.txt', parentId }
  const uploadId = await upload('up', place)
  await actions.save({ kind: 'upload', operationId: operationId(), ...place, uploadId })
  await actions.save({ kind: 'update', operationId: operationId(), ...(await reviewed('a.txt')), parentId })
  await actions.save({ kind: 'copy', operationId: operationId(), ...(await reviewed('To/a.txt')), name: 'b.txt' })
  expect(server.seen.filter(({ at }) => at === 'FileNode/set').length).toBeGreaterThan(3)
  expect([content('To/up.txt'), content('To/a.txt'), content('To/b.txt')]).toEqual(['up', 'a', 'a'])
})

test('what somebody else has changed is reviewed first', async () => {
  await start([{ path: 'a.txt', content: 'a' }])
  const file = await reviewed('a.txt')
  stored().setContent(held('a.txt'), { source: Buffer.from('theirs') })
  const action = { kind: 'delete', operationId: operationId(), ...file }
  await expect(new FileActions(files).save(action)).rejects.toMatchObject({ code: 'FILES_CHANGED' })
  expect(content('a.txt')).toBe('theirs')
})

test.each(['update', 'delete'])(
  '%s of a file that goes between the last look and the write: it has changed',
  async (kind) => {
    await start([{ path: 'a.txt', content: 'a' }])
    const file = { ...(await reviewed('a.txt')), name: 'b.txt' }
    // Mail servers compare the state a moment before they write.
    const fetcher: Fetcher = async (url, request) => {
      const body = String(request?.body)
      if (!body.includes('"FileNode/set"')) return fetch(url, request)
      stored().remove(held('a.txt'))
      return fetch(url, { ...request, body: body.replace(/"ifInState":"[^"]*"/, '"ifInState":null') })
    }
    const connection = withChanges(files.connection, { fetcher })
    const actions = new FileActions(new FilesJmap(connection, files.account.id))
    const action = { kind, operationId: operationId(), ...file }
    await expect(actions.save(action)).rejects.toMatchObject({ code: 'FILES_CHANGED' })
  },
)

describe('an answer that is lost', () => {
  const seeds = [{ path: 'a.txt', content: 'a' }, { path: 'To' }]
  const kinds: Record<string, () => Promise<FileAction>> = {
    folder: async () => ({ kind: 'folder', operationId: operationId(), name: 'New', parentId: null }),
    upload: async () => {
      const place = { name: 'up.txt', parentId: held('To').id }
      return { kind: 'upload', operationId: operationId(), ...place, uploadId: await upload('up', place) }
    },
    replace: async () => {
      const file = await reviewed('a.txt')
      return { kind: 'replace', operationId: operationId(), ...file, uploadId: await upload('new', file, file) }
    },
    update: async () => ({
      kind: 'update',
      operationId: operationId(),
      ...(await reviewed('a.txt')),
      parentId: held('To').id,
    }),
    copy: async () => ({ kind: 'copy', operationId: operationId(), ...(await reviewed('a.txt')), name: 'b.txt' }),
    'copy of a folder': async () => ({
      kind: 'copy',
      operationId: operationId(),
      ...(await reviewed('To')),
      name: 'Too',
    }),
    delete: async () => ({ kind: 'delete', operationId: operationId(), ...(await reviewed('a.txt')) }),
  }

  describe.each(['apply-then-drop', 'drop'] as const)('%s', (effect) => {
    test.each(Object.keys(kinds))('%s is found or made by the same request, once', async (kind) => {
      await start(seeds)
      const action = await kinds[kind]!()
      const actions = new FileActions(files)
      server.faults.add({ at: 'FileNode/set', effect })
      await expect(actions.save(action)).rejects.toMatchObject({ code: 'FILE_SAVE_UNCERTAIN' })
      const result = await actions.save(action)
      expect(result.unchanged).toBe(effect === 'apply-then-drop' || undefined)
      expect(await actions.save(action)).toMatchObject({ id: result.id, unchanged: true })
      const count = server.seen.filter(({ at }) => at === 'FileNode/set').length
      expect(count).toBe(effect === 'drop' ? 2 : 1)
    })
  })

  test('costs no upload, also when the mail server takes nothing more right after', async () => {
    await start(seeds)
    const action = await kinds.upload!()
    const actions = new FileActions(files)
    server.faults.add({ at: 'FileNode/set', effect: 'drop' })
    await expect(actions.save(action)).rejects.toMatchObject({ code: 'FILE_SAVE_UNCERTAIN' })
    server.faults.add({ at: 'FileNode/set', effect: 'status', status: 429 })
    await expect(actions.save(action)).rejects.toMatchObject({ status: 429 })
    await actions.save(action)
    expect(content('To/up.txt')).toBe('up')
  })

  test('of what was saved is no refusal, and a busy server none for good', async () => {
    await start(seeds)
    const actions = new FileActions(files)
    const action = await kinds.update!()
    // The change itself passes; the look at its result does not.
    server.faults.add({ at: 'FileNode/get', skip: 1, effect: 'status', status: 503 })
    await expect(actions.save(action)).rejects.toMatchObject({ code: 'FILE_SAVE_UNCERTAIN' })
    expect(await actions.save(action)).toMatchObject({ unchanged: true })

    const copy = { kind: 'copy', operationId: operationId(), ...(await reviewed('To/a.txt')), name: 'c.txt' }
    server.faults.add({ at: 'FileNode/get', effect: 'status', status: 429 })
    await expect(actions.save(copy)).rejects.toMatchObject({ status: 429 })
    expect(await actions.save(copy)).not.toHaveProperty('unchanged')
  })
})

test('a mail server that fails while a name is looked up ends one upload, and not the server', async () => {
  await start([])
  server.faults.add({ at: 'FileNode/query', effect: 'status', status: 503 })
  // An error that nobody waits for would also fail this run.
  await expect(upload('new', { name: 'new.txt', parentId: null })).rejects.toMatchObject({ status: 502 })
})

test('200 files move in three requests, each with an outcome of its own', async () => {
  const names = Array.from({ length: 200 }, (_, index) => `${index}.txt`)
  await start([
    ...names.map((name) => ({ path: `From/${name}`, content: name })),
    { path: 'To/7.txt', content: 'taken' },
  ])
  const parentId = held('To').id
  const actions = await Promise.all(
    names.map(async (name) => ({
      kind: 'update',
      operationId: operationId(),
      ...(await reviewed(`From/${name}`)),
      parentId,
    })),
  )
  const before = server.seen.length
  const outcomes = await new FileActions(files).saveAll(actions)
  // The last two travel together.
  const calls = ['get', 'set', 'changes', 'get'].map((name) => `FileNode/${name}`)
  expect(server.seen.slice(before).map(({ at }) => at)).toEqual(calls)
  expect(outcomes.filter((outcome) => 'code' in outcome)).toMatchObject([{ code: 'FILE_EXISTS' }])
  expect(stored().childrenOf(parentId).size).toBe(200)
})

test('what moves between shared folders leaves its old people and gains the new ones, and keeps its dates', async () => {
  const modified = new Date('2020-01-01T00:00:00Z')
  await start([
    { path: 'Bob', shareWith: { [BOB.login]: READ } },
    { path: 'Cleo', shareWith: { 'cleo@example.org': READ } },
    { path: 'Mine' },
  ])
  const actions = new FileActions(files)
  const make = async (name: string, parent: string) => {
    const parentId = held(parent).id
    await actions.save({ kind: 'folder', operationId: operationId(), name, parentId })
  }
  await make('Plans', 'Bob')
  await make('Deep', 'Bob/Plans')
  const place = { name: 'a.txt', parentId: held('Bob/Plans/Deep').id }
  await actions.save({ kind: 'upload', operationId: operationId(), ...place, uploadId: await upload('a', place) })
  for (const node of stored().nodes.all()) node.modified = modified.getTime()
  const { blobId } = held('Bob/Plans/Deep/a.txt')
  expect(await blobStatus(server, BOB, blobId)).toBe(200)

  const move = async (path: string, to: string) => {
    const parentId = held(to).id
    await actions.save({ kind: 'update', operationId: operationId(), ...(await reviewed(path)), parentId })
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

test('whoever may change a file in its old folder may only look at it in one that says so', async () => {
  const write = { ...READ, mayRename: true, mayModifyContent: true }
  const [drafts, final] = [{ [BOB.login]: write }, { [BOB.login]: READ }]
  await start([
    { path: 'Drafts', shareWith: drafts },
    { path: 'Drafts/Deal', shareWith: drafts },
    { path: 'Drafts/Deal/contract.txt', content: 'c', shareWith: drafts },
    { path: 'Drafts/letter.txt', content: 'l', shareWith: drafts },
    { path: 'Final', shareWith: final },
  ])
  const parentId = held('Final').id
  for (const path of ['Drafts/Deal', 'Drafts/letter.txt']) {
    const action = { kind: 'update', operationId: operationId(), ...(await reviewed(path)), parentId }
    await new FileActions(files).save(action)
  }
  const bob = await filesOf(server, BOB)
  for (const path of ['Final/Deal', 'Final/Deal/contract.txt', 'Final/letter.txt']) {
    const { rights } = (await inspectFile(bob, held(path).id)).node
    expect(rights).toMatchObject({ mayRead: true, mayRename: false, mayModifyContent: false })
  }
})

test('many folders move together between shared ones, and one that cannot leaves nobody out', async () => {
  const names = Array.from({ length: 40 }, (_, index) => `${index}`)
  await start([
    ...['Bob', 'Bob/7/in', ...names.map((name) => `Bob/${name}`)].map((path) => ({
      path,
      shareWith: { [BOB.login]: READ },
    })),
    ...names.map((name) => ({ path: `Bob/${name}/in/a.txt`, content: 'a' })),
    { path: 'Cleo', shareWith: { 'cleo@example.org': READ } },
    { path: 'Cleo/7' },
  ])
  const parentId = held('Cleo').id
  const moves = names.map(async (name) => {
    const item = await reviewed(`Bob/${name}`)
    return { kind: 'update', operationId: operationId(), ...item, parentId }
  })
  const outcomes = await new FileActions(files).saveAll(await Promise.all(moves))
  expect(outcomes.filter((outcome) => 'code' in outcome)).toMatchObject([{ code: 'FILE_EXISTS' }])
  const opens = (user: typeof ANN, path: string) => blobStatus(server, user, held(path).blobId)
  const cleo = { login: 'cleo@example.org', password: 'secret' }
  expect([await opens(BOB, 'Bob/7/in/a.txt'), await opens(BOB, 'Cleo/8/in/a.txt')]).toEqual([200, 404])
  expect([await opens(cleo, 'Bob/7/in/a.txt'), await opens(cleo, 'Cleo/39/in/a.txt')]).toEqual([404, 200])
})

test('who uses a folder goes on to do so when its move is refused', async () => {
  const shareWith = { [BOB.login]: READ }
  await start([
    ...['Bob', 'Bob/Plans'].map((path) => ({ path, shareWith })),
    { path: 'Bob/Plans/In/a.txt', content: 'a', shareWith },
    { path: 'Mine' },
  ])
  held('Bob/Plans/In').shareWith = new Map(held('Bob/Plans').shareWith)
  const action = {
    kind: 'update',
    operationId: operationId(),
    ...(await reviewed('Bob/Plans')),
    parentId: held('Mine').id,
  }
  // Another program deletes the new folder as soon as the old one is closed.
  server.faults.meanwhile = () => {
    if (held('Bob/Plans/In').shareWith.size === 0 && stored().find('Mine')) stored().remove(held('Mine'))
  }
  await expect(new FileActions(files).save(action)).rejects.toBeInstanceOf(Error)
  expect(stored().find('Mine')).toBeUndefined()
  expect(await blobStatus(server, BOB, held('Bob/Plans/In/a.txt').blobId)).toBe(200)
})

test('a file that got its name at one moment with that of another program is shown beside it', async () => {
  await start([{ path: 'A' }])
  const place = { name: 'notes.txt', parentId: held('A').id }
  const uploadId = await upload('ours', place)
  server.faults.meanwhile = () => {
    const ours = stored().find('A/notes.txt')
    if (!ours) return
    server.faults.meanwhile = undefined
    const { id: _, ...twin } = ours
    stored().add({ ...twin, shareWith: new Map() })
  }
  await new FileActions(files).save({ kind: 'upload', operationId: operationId(), ...place, uploadId })
  const { items } = await filePage(files, { parentId: place.parentId })
  expect(items.map(({ name }) => name)).toEqual(['notes (2).txt', 'notes.txt'])
})

describe('beside a program that uses the same files over WebDAV', () => {
  const NAMES = [
    'My plan.txt',
    'Scan (1).pdf',
    "Q&A = it's, 100% + more!.odt",
    'Größe [neu].txt',
    'Отчёт;#2@home.txt',
    '5%20.txt',
  ]
  const dav = (method: string, address: string, body?: string) => {
    const authorization = basicAuthorization(ANN.login, ANN.password)
    return fetch(`${server.url}/dav/file/${ANN.login}/${address}`, { method, body, headers: { authorization } })
  }
  const make = async (name: string) => {
    const place = { name, parentId: null }
    const uploadId = await upload('from Tavro', place)
    await new FileActions(files).save({ kind: 'upload', operationId: operationId(), ...place, uploadId })
  }
  const escaped = (name: string, left: string) =>
    Array.from(name, (sign) =>
      left.includes(sign)
        ? sign
        : `%${Buffer.from(sign)
            .toString('hex')
            .replace(/..(?=.)/g, '$&%')}`,
    ).join('')
  const WORD = 'abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789-._~'

  test('it opens and replaces what was made here', async () => {
    await start([{ path: 'a.txt', content: 'a' }])
    for (const name of NAMES) {
      await make(name)
      const address = escaped(name, WORD).replace(/%../g, (code) => code.toUpperCase())
      expect(await (await dav('GET', address)).text()).toBe('from Tavro')
      expect((await dav('PUT', address, 'newer')).status).toBe(204)
    }
    const { items } = await filePage(files, {})
    expect(items.map(({ name }) => name)).toEqual([...NAMES, 'a.txt'].sort())
    expect(items.map(({ size }) => size).sort()).toEqual([1, ...NAMES.map(() => 5)])
  })

  test.each(['', "!'()*", '$&+,:;=@', "!$&'()*+,:;=@"])(
    'a name that it writes with %j as it stands is taken here',
    async (left) => {
      await start([{ path: 'a.txt', content: 'a' }])
      for (const name of NAMES) {
        expect((await dav('PUT', escaped(name, WORD + left), 'x')).status).toBe(201)
        await expect(make(name)).rejects.toMatchObject({ code: 'FILE_EXISTS' })
        const [word = ''] = /\p{L}{3,}/u.exec(name) ?? ['.txt']
        expect((await filePage(files, { query: word })).items).toContainEqual(expect.objectContaining({ name }))
      }
    },
  )

  test('names are stored plainly where addresses are read, and both kinds go on', async () => {
    await start([{ path: 'My%20plan.txt', content: 'a' }])
    server.faults.switches.readsAddresses = true
    await expect(make('My plan.txt')).rejects.toMatchObject({ code: 'FILE_EXISTS' })
    await make('Our plan.txt')
    expect(held('Our plan.txt').name).toBe('Our plan.txt')
  })
})

test('a search knows only the names that people see, and a folder lists in their order', async () => {
  await start(['b.txt', '%C3%84rger.txt', 'a%20b.txt', '2020.txt', 'Zoo.txt'].map((path) => ({ path, content: path })))
  const list = async (query = '') => (await filePage(files, { query })).items.map(({ name }) => name)
  expect(await list()).toEqual(['2020.txt', 'Zoo.txt', 'a b.txt', 'b.txt', 'Ärger.txt'])
  expect([await list('20'), await list('c3'), await list('A B'), await list('ärg*t')]).toEqual([
    ['2020.txt'],
    [],
    ['a b.txt'],
    ['Ärger.txt'],
  ])
})

test('a colleague moves nothing between shares, whose people he can neither see nor change, and keeps them within one', async () => {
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
  const move = async (path: string, to: string) => {
    const place = { ...(await reviewed(path)), parentId: held(to).id }
    return actions.save({ kind: 'update', operationId: operationId(), ...place })
  }
  await expect(move('Club/HR', 'Bob')).rejects.toThrow('only somebody who may share both folders')
  // Those of the other folder are out of his sight, and nobody could open what lies in this one.
  await expect(move('Guests/Mine', 'Bob')).rejects.toMatchObject({ code: 'FILE_PERMISSION' })
  await expect(move('Bob/Plans', 'Club')).rejects.toMatchObject({ code: 'FILE_PERMISSION' })
  const { id, shareWith: people } = held('Club/HR')
  await move('Club/HR', 'Club/Old')
  expect(held('Club/Old/HR')).toMatchObject({ id, shareWith: people })
  expect(content('Club/Old/HR/salary.txt')).toBe('s')
})

test.each([false, true])(
  'a colleague adds, replaces, renames and moves what is shared; newer form: %s',
  async (isNewer) => {
    const all = { ...READ, mayAddChildren: true, mayRename: true, mayModifyContent: true, mayDelete: true }
    const shareWith = { [BOB.login]: all }
    await start(
      [
        { path: 'Team', shareWith },
        { path: 'Team/Old', shareWith },
        { path: 'Team/plan.txt', content: 'plan', shareWith },
        { path: 'Mine/secret.txt', content: 'secret' },
      ],
      isNewer,
    )
    files = await filesOf(server, BOB)
    const actions = new FileActions(files)
    const place = { name: 'bob.txt', parentId: held('Team').id }
    const added = { kind: 'upload', operationId: operationId(), ...place, uploadId: await upload('by bob', place) }
    server.faults.add({ at: 'FileNode/set', effect: 'apply-then-drop' })
    await expect(actions.save(added)).rejects.toMatchObject({ code: 'FILE_SAVE_UNCERTAIN' })
    expect(await actions.save(added)).toMatchObject({ unchanged: true })

    const plan = await reviewed('Team/plan.txt')
    const uploadId = await upload('new plan', plan, plan)
    await actions.save({ kind: 'replace', operationId: operationId(), ...plan, uploadId })
    const parentId = held('Team/Old').id
    const replaced = await reviewed('Team/plan.txt')
    await actions.save({ kind: 'update', operationId: operationId(), ...replaced, name: 'was.txt', parentId })
    expect([content('Team/bob.txt'), content('Team/Old/was.txt')]).toEqual(['by bob', 'new plan'])

    // The folder that he sees at the top keeps its place when he renames it.
    await actions.save({ kind: 'update', operationId: operationId(), ...(await reviewed('Team')), name: 'Our team' })
    expect(held('Our team').parentId).toBeNull()
    const stolen = { ...(await reviewed('Our team/bob.txt')), parentId: held('Mine').id }
    await expect(actions.save({ kind: 'update', operationId: operationId(), ...stolen })).rejects.toMatchObject({
      code: 'FILE_PERMISSION',
    })
  },
)
