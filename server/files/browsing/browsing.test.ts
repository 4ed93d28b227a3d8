/*
 * Runs the listing, collection and download functions against a mail server that each test starts
 * with its own files. Tests read through `filesOf`, as a user would, and play the part of other
 * programs by changing the server's stored files directly. `server` is shared with the helpers and
 * the cleanup, so a test must assign it before it calls `findFile`.
 */
import { text } from 'node:stream/consumers'
import { afterEach, describe, expect, test } from 'vitest'
import type { MailServer } from '../../../mailserver/server.ts'
import type { FileItem, FileListOptions } from '../../../shared/files/files.ts'
import { ANN, BOB, fileServer, filesOf, READ } from '../testing.ts'
import { readFileCollection } from './file-collection.ts'
import { openFile } from './file-download.ts'
import { readFilePage } from './file-page.ts'

let server: MailServer
afterEach(() => server.close())

/**
 * Looks in Ann's storage on the server, not through the code under test, so expected ids come from
 * an independent source. Paths are the decoded ones: a seed `f/%C3%BC` is found as `f/ü`.
 */
const findFile = (path: string) => server.account(ANN.login).files.find(path)!
const names = (items: FileItem[]) => items.map(({ name }) => name)

describe.each([false, true])('current form: %s', (isCurrentForm) => {
  test('returns the sorted items of a folder, its path and the rights of the user', async () => {
    server = await fileServer(
      [
        { path: 'Work/b.txt', content: 'bee' },
        { path: 'Work/é "1" \\.txt', content: 'a' },
        { path: 'Work/Plans/Boat house' },
        { path: 'Work/Plans/e\u0301tude' },
        { path: 'Top.txt', content: 'top', type: 'text/plain' },
      ],
      isCurrentForm,
    )
    const files = await filesOf(server)
    const top = await readFilePage(files, {})
    // `Work` was not seeded itself: it exists because other paths lie in it.
    expect(names(top.items)).toEqual(['Top.txt', 'Work'])
    expect(top).toMatchObject({ mayCreate: true, canUpload: true, folder: null, total: 2, nextPosition: null })
    expect(top.items[0]).toMatchObject({ kind: 'file', size: 3, mediaType: 'text/plain', downloadable: true })

    const list = (path: string, more: FileListOptions = {}) =>
      readFilePage(files, { parentId: findFile(path).id, ...more })
    const work = await list('Work')
    // Order ignores case and accents, and does not put folders first: b, é, P. By character codes,
    // `Plans` would lead and `é` would come last.
    expect(names(work.items)).toEqual(['b.txt', 'é "1" \\.txt', 'Plans'])
    // The quotes and the backslash must reach the search as plain characters. The next search
    // differs from the name in case, and its dot does not keep the name from being found.
    expect(names((await list('Work', { query: 'e\u0301 "1" \\' })).items)).toEqual(['é "1" \\.txt'])
    // Macs store accents as separate characters.
    expect(names((await list('Work/Plans', { query: 'ÉT.' })).items)).toEqual(['e\u0301tude'])
    const empty = await list('Work/Plans/Boat house')
    expect(empty).toMatchObject({ items: [], mayCreate: true, nextPosition: null })
    // The path runs from the top down and ends with the opened folder itself.
    expect(empty.breadcrumbs.map(({ name }) => name)).toEqual(['Work', 'Plans', 'Boat house'])
    await expect(list('Top.txt')).rejects.toMatchObject({ code: 'NOT_A_FOLDER' })
    await expect(readFilePage(files, { parentId: 'zzz' })).rejects.toMatchObject({ code: 'FILE_NOT_FOUND' })
  })

  test('shows a shared subfolder or file at the top level', async () => {
    server = await fileServer(
      [
        { path: 'Private/Shared', shareWith: { [BOB.login]: READ } },
        { path: 'Private/Shared/inside.txt', content: 'in' },
        { path: 'Private/alone.txt', content: 'alone', shareWith: { [BOB.login]: READ } },
        { path: 'Private/secret.txt', content: 'no' },
      ],
      isCurrentForm,
    )
    const files = await filesOf(server, BOB)
    const top = await readFilePage(files, {})
    // Matching an array also checks its length, so this proves that neither `Private` nor
    // `secret.txt` is listed. Bob cannot see the parent of the two items, hence the null
    // `parentId`.
    expect(top.items).toMatchObject([
      { name: 'alone.txt', parentId: null },
      { name: 'Shared', parentId: null, rights: { mayRead: true } },
    ])
    expect(top.mayCreate).toBe(false)
    expect(names((await readFilePage(files, { query: 'ALONE' })).items)).toEqual(['alone.txt'])
    const inside = await readFilePage(files, { parentId: top.items[1]!.id })
    // The path starts at the shared folder and does not give away the name of the one above it.
    expect(inside.breadcrumbs).toEqual([{ id: top.items[1]!.id, name: 'Shared' }])
    expect(inside.items).toMatchObject([{ name: 'inside.txt', downloadable: true }])
  })
})

test('opens a folder that is too large to be sorted here', async () => {
  server = await fileServer([{ path: 'f/%C3%BC', content: 'x' }])
  const { files: stored } = server.account(ANN.login)
  const file = findFile('f/ü')
  // Together with the encoded file this makes 100,001 items, one more than `MOST_NODES` allows to
  // be read as a whole. The first page of 50 must come back all the same.
  for (let number = 0; number < 100_000; number++) stored.add({ ...file, name: String(number) })
  const first = await readFilePage(await filesOf(server), { parentId: file.parentId! })
  expect(first).toMatchObject({ total: 100_001, nextPosition: 50 })
})

// Encoded names are sorted here, all others by the mail server.
test.each(['', ' ü'])('returns each of 1,200 files%s once while somebody else changes the folder', async (ending) => {
  // Padding to four digits makes the order by name equal to the order by number, so the seeds can
  // serve as the expected list. With the second ending, names are stored as `0000%20%C3%BC` and
  // listed as `0000 ü`.
  const seeds = Array.from({ length: 1200 }, (_, index) => ({
    path: `f/${String(index).padStart(4, '0')}${encodeURIComponent(ending)}`,
    content: 'x',
  }))
  server = await fileServer(seeds)
  const files = await filesOf(server)
  const parentId = findFile('f').id
  const stored = server.account(ANN.login).files
  const listed: string[] = []
  let next: FileListOptions = {}
  for (let pageIndex = 0; ; pageIndex++) {
    const { items, nextPosition, queryState } = await readFilePage(files, { parentId, ...next })
    listed.push(...names(items))
    if (nextPosition === null) break
    next = { position: nextPosition, queryState }
    // `!` sorts before digits, so each new file moves the rest one place on. After a first page of
    // 0000 to 0049, position 50 holds 0049 again, and reading by position alone would list it
    // twice.
    stored.add({ ...findFile(`f/1199${ending}`), name: `!${pageIndex}` })
    // Changes an item without moving it, so the folder differs between pages even where the order
    // does not.
    stored.change(findFile(`f/0500${ending}`), { modified: Date.now() })
    // Even if the last item of a page was removed, the next page is right.
    if (pageIndex === 3) stored.remove(stored.nodes.get(queryState.split(' ')[1]!)!)
  }
  // None of the added `!` files may appear, since they sort before the place reached. The removed
  // item is still expected, as its page had been listed before.
  expect(listed).toEqual(seeds.map(({ path }) => decodeURIComponent(path.slice(2))))
})

test('returns saved items with their folders, and the ids of deleted ones', async () => {
  server = await fileServer([{ path: 'A/B/c.txt', content: 'c' }])
  const files = await filesOf(server)
  const { id } = findFile('A/B/c.txt')
  // `zz` is no id on this server, so it is reported back. `ancestorIds` go from the top folder
  // down to the direct parent.
  const collection = await readFileCollection(files, [id, 'zz'])
  expect(collection.unavailable).toEqual(['zz'])
  expect(collection.items).toMatchObject([{ id, ancestorIds: [findFile('A').id, findFile('A/B').id] }])
})

test('skips a saved file whose folder is missing, without reporting it as deleted', async () => {
  server = await fileServer([
    { path: 'A/a.txt', content: 'a' },
    { path: 'b.txt', content: 'b' },
  ])
  const ids = [findFile('A/a.txt').id, findFile('b.txt').id]
  // Takes away the folder but leaves `a.txt` stored with a parent that is gone. The file still
  // exists, so calling it unavailable would be wrong, though it cannot be shown with its folders.
  server.account(ANN.login).files.remove(findFile('A'))
  const { items, unavailable } = await readFileCollection(await filesOf(server), ids)
  expect(names(items)).toEqual(['b.txt'])
  expect(unavailable).toEqual([])
})

test('resumes an interrupted download, unless the file was replaced', async () => {
  server = await fileServer([{ path: 'a.txt', content: '0123456789' }])
  const files = await filesOf(server)
  const { id, revision } = (await readFilePage(files, {})).items[0]!
  // Keeps the id and revision from the listing for all later calls, including the one after the
  // content is replaced.
  const open = (range: string, ifRange: string) => openFile(files, { id, revision }, undefined, { range, ifRange })
  const { etag, ...rest } = await open('bytes=6-', `"${revision}"`)
  // Of ten bytes, `bytes=6-` leaves 6 to 9. With an `ifRange` that does not match, the range is
  // dropped and the whole content is sent, so a client cannot join parts of two versions.
  expect([rest.status, rest.contentRange, await text(rest.stream)]).toEqual([206, 'bytes 6-9/10', '6789'])
  expect(await text((await open('bytes=6-', '"old"')).stream)).toBe('0123456789')
  expect(etag).toBe(`"${revision}"`)

  const stored = server.account(ANN.login).files
  // New content makes the remembered revision stale. The request then fails with 409, even though
  // range and etag still agree with each other.
  stored.setContent(findFile('a.txt'), { source: Buffer.from('other') })
  await expect(open('bytes=6-', etag)).rejects.toMatchObject({ status: 409, code: 'FILES_CHANGED' })
})
