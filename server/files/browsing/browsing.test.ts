import { text } from 'node:stream/consumers'
import { afterEach, describe, expect, test } from 'vitest'
import type { MailServer } from '../../../mailserver/server.ts'
import type { FileItem, FileListOptions } from '../../../shared/files/files.ts'
import { ANN, BOB, fileServer, filesOf, READ } from '../testing.ts'
import { chosenFiles } from './chosen-files.ts'
import { openFile } from './file-download.ts'
import { filePage } from './file-page.ts'

let server: MailServer
afterEach(() => server.close())

const held = (path: string) => server.account(ANN.login).files.find(path)!
const names = (items: FileItem[]) => items.map(({ name }) => name)

describe.each([false, true])('in the newer form: %s', (isNewer) => {
  test('a folder lists its items in order, with its path and what may be done', async () => {
    server = await fileServer(
      [
        { path: 'Work/b.txt', content: 'bee' },
        { path: 'Work/é "1" \\.txt', content: 'a' },
        { path: 'Work/Plans/Boat house' },
        { path: 'Work/Plans/e\u0301tude' },
        { path: 'Top.txt', content: 'top', type: 'text/plain' },
      ],
      isNewer,
    )
    const files = await filesOf(server)
    const top = await filePage(files, {})
    expect(names(top.items)).toEqual(['Top.txt', 'Work'])
    expect(top).toMatchObject({ mayCreate: true, canUpload: true, folder: null, total: 2, nextPosition: null })
    expect(top.items[0]).toMatchObject({ kind: 'file', size: 3, mediaType: 'text/plain', downloadable: true })

    const list = (path: string, more: FileListOptions = {}) => filePage(files, { parentId: held(path).id, ...more })
    const work = await list('Work')
    expect(names(work.items)).toEqual(['Plans', 'b.txt', 'é "1" \\.txt'])
    expect(names((await list('Work', { query: 'e\u0301 "1" \\' })).items)).toEqual(['é "1" \\.txt'])
    // As a Mac names it.
    expect(names((await list('Work/Plans', { query: 'É' })).items)).toEqual(['e\u0301tude'])
    const empty = await list('Work/Plans/Boat house')
    expect(empty).toMatchObject({ items: [], mayCreate: true, nextPosition: null })
    expect(empty.breadcrumbs.map(({ name }) => name)).toEqual(['Work', 'Plans', 'Boat house'])
    await expect(list('Top.txt')).rejects.toMatchObject({ code: 'NOT_A_FOLDER' })
    await expect(filePage(files, { parentId: 'zzz' })).rejects.toMatchObject({ code: 'FILE_NOT_FOUND' })
  })

  test('whom an inner folder or a single file is shared with finds it at the top', async () => {
    server = await fileServer(
      [
        { path: 'Private/Shared', shareWith: { [BOB.login]: READ } },
        { path: 'Private/Shared/inside.txt', content: 'in' },
        { path: 'Private/alone.txt', content: 'alone', shareWith: { [BOB.login]: READ } },
        { path: 'Private/secret.txt', content: 'no' },
      ],
      isNewer,
    )
    const files = await filesOf(server, BOB)
    const top = await filePage(files, {})
    expect(top.items).toMatchObject([
      { name: 'Shared', parentId: null, rights: { mayRead: true } },
      { name: 'alone.txt', parentId: null },
    ])
    expect(top.mayCreate).toBe(false)
    expect(names((await filePage(files, { query: 'ALONE' })).items)).toEqual(['alone.txt'])
    const inside = await filePage(files, { parentId: top.items[0]!.id })
    expect(inside.breadcrumbs).toEqual([{ id: top.items[0]!.id, name: 'Shared' }])
    expect(inside.items).toMatchObject([{ name: 'inside.txt', downloadable: true }])
  })
})

test('a folder that is too long to be put in order here still opens', async () => {
  server = await fileServer([{ path: 'f/%C3%BC', content: 'x' }])
  const { files: stored } = server.account(ANN.login)
  const file = held('f/ü')
  for (let number = 0; number < 100_000; number++) stored.add({ ...file, name: String(number) })
  const first = await filePage(await filesOf(server), { parentId: file.parentId! })
  expect(first).toMatchObject({ total: 100_001, nextPosition: 50 })
})

// Names as addresses have them are put in order here, all others by the mail server.
test.each(['', ' ü'])(
  '1,200 files%s page without repeats or gaps while somebody else saves, adds and removes',
  async (ending) => {
    const seeds = Array.from({ length: 1200 }, (_, index) => ({
      path: `f/${String(index).padStart(4, '0')}${encodeURIComponent(ending)}`,
      content: 'x',
    }))
    server = await fileServer(seeds)
    const files = await filesOf(server)
    const parentId = held('f').id
    const stored = server.account(ANN.login).files
    const seen: string[] = []
    let place: FileListOptions = {}
    for (let turn = 0; ; turn++) {
      const { items, nextPosition, queryState } = await filePage(files, { parentId, ...place })
      seen.push(...names(items))
      if (nextPosition === null) break
      place = { position: nextPosition, queryState }
      stored.add({ ...held(`f/1199${ending}`), name: `!${turn}` })
      stored.change(held(`f/0500${ending}`), { modified: Date.now() })
      // Also the very item at which a page ended.
      if (turn === 3) stored.remove(stored.nodes.get(queryState.split(' ')[1]!)!)
    }
    expect(seen).toEqual(seeds.map(({ path }) => decodeURIComponent(path.slice(2))))
  },
)

test('saved items tell what is gone, and where the others lie', async () => {
  server = await fileServer([{ path: 'A/B/c.txt', content: 'c' }])
  const files = await filesOf(server)
  const { id } = held('A/B/c.txt')
  const collection = await chosenFiles(files, [id, 'zz'])
  expect(collection.unavailable).toEqual(['zz'])
  expect(collection.items).toMatchObject([{ id, ancestorIds: [held('A').id, held('A/B').id] }])
})

test('a chosen file whose folder has gone hides no other, and is not forgotten', async () => {
  server = await fileServer([
    { path: 'A/a.txt', content: 'a' },
    { path: 'b.txt', content: 'b' },
  ])
  const ids = [held('A/a.txt').id, held('b.txt').id]
  server.account(ANN.login).files.remove(held('A'))
  const { items, unavailable } = await chosenFiles(await filesOf(server), ids)
  expect(names(items)).toEqual(['b.txt'])
  expect(unavailable).toEqual([])
})

test('a download goes on where it broke off, and starts anew when the file was replaced', async () => {
  server = await fileServer([{ path: 'a.txt', content: '0123456789' }])
  const files = await filesOf(server)
  const { id, revision } = (await filePage(files, {})).items[0]!
  const open = (range: string, ifRange: string) => openFile(files, { id, revision }, undefined, { range, ifRange })
  const { etag, ...rest } = await open('bytes=6-', `"${revision}"`)
  expect([rest.status, rest.contentRange, await text(rest.stream)]).toEqual([206, 'bytes 6-9/10', '6789'])
  expect(await text((await open('bytes=6-', '"old"')).stream)).toBe('0123456789')
  expect(etag).toBe(`"${revision}"`)

  const stored = server.account(ANN.login).files
  stored.setContent(held('a.txt'), { source: Buffer.from('other') })
  await expect(open('bytes=6-', etag)).rejects.toMatchObject({ status: 409, code: 'FILES_CHANGED' })
})
