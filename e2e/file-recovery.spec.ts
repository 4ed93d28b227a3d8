/*
 * Checks in a browser that interrupted uploads of files and folders end complete, and with one
 * copy of each file on the mail server. The tests break a transfer at a chosen point, by holding
 * back or aborting a request, reloading the page, going offline or stopping Tavro, and then
 * continue it in the dialog. The recorded chunk offsets show which parts were transmitted again,
 * and the files in the `mail` fixture show what was really stored.
 */
import { mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, type Page } from '@playwright/test'
import { FILE_CHUNK_SIZE } from '../shared/files/file-uploads.ts'
import { loseResponse, pressEnter, signIn, test } from './page.ts'
import { startTavro } from './tavro.ts'

// The tests expect chunked `file-stage-*` requests, whose progress outlasts a reload. One group
// further down turns this off again.
test.use({ hasSessionDirectory: true })

/**
 * Without `exact`, "Files" would also match "Upload files", because Playwright then looks for a
 * part of the name and ignores case.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })

/**
 * Returns an array that keeps growing while the page sends chunks, in the order of the requests.
 * It records attempts, so a chunk that is aborted or rejected counts too. Requests from before the
 * call are missing.
 */
function recordChunkOffsets(page: Page): string[] {
  const offsets: string[] = []
  page.on('request', (request) => {
    const { pathname, searchParams } = new URL(request.url())
    if (pathname.endsWith('api/file-stage-chunk')) offsets.push(searchParams.get('offset')!)
  })
  return offsets
}

test('saves 98 of 100 files and reports the two that are rejected', async ({ page, tavro, mail }) => {
  test.slow()
  const { files } = mail.account('mira@tavro.test')
  const book = files.find('Books to read.txt')!
  const folder = files.add({ ...files.find('Home')!, name: 'Hundred', parentId: null })
  files.add({ ...book, name: '70.txt', parentId: folder.id })
  const chunkOffsets = recordChunkOffsets(page)
  // Changes only the limit in the real response, so that a file of 2000 bytes is already too
  // large.
  await page.route('**/api/files?*', async (route) => {
    const response = await route.fetch()
    await route.fulfill({ response, json: { ...(await response.json()), uploadLimit: 1000 } })
  })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await button(page, 'Files').click()
  await page.locator('.file-row', { hasText: 'Hundred' }).click()
  await button(page, 'Add File').click()
  const dialog = page.getByRole('dialog', { name: 'Upload files' })
  // The number is repeated until the buffer is full: `70.txt` contains the nine bytes 707070707,
  // by which it is recognized at the end.
  const selectedFiles = Array.from({ length: 100 }, (_, number) => ({
    name: `${number}.txt`,
    mimeType: 'text/plain',
    buffer: Buffer.alloc(number === 50 ? 2000 : 9, String(number)),
  }))
  await dialog.getByLabel('File to upload').setInputFiles(selectedFiles)
  await dialog.getByRole('button', { name: 'Upload files' }).click()
  await expect(dialog.getByText('98 of 100 files saved')).toBeVisible({ timeout: 120_000 })
  // The list requires exactly two alerts in this order: first number 50, which is too large, then
  // number 70, whose name is taken.
  await expect(dialog.getByRole('alert')).toContainText(['exceeds', 'already'])
  await expect(dialog.getByRole('alert').first()).toBeInViewport()
  // Each of the small files fits in one chunk, so 98 chunks mean that nothing was transmitted for
  // the two rejected files.
  expect(chunkOffsets).toHaveLength(98)
  // The labels count from 1, so file 71 is `70.txt`.
  await dialog.getByLabel('Name for file 71', { exact: true }).fill('another 70.txt')
  // The wait begins before the click, since the response could otherwise arrive unnoticed. The
  // list of saved uploads is checked only after this discard.
  const cleared = page.waitForResponse('**/api/file-stage-discard?*')
  await dialog.getByRole('button', { name: 'Resume uploads' }).click()
  await expect(dialog.getByText('99 of 100 files saved')).toBeVisible()
  await cleared
  expect(chunkOffsets).toHaveLength(99)
  await dialog.getByRole('button', { name: 'Done' }).click()
  const stored = files.find('Hundred/another 70.txt')!
  expect(files.contentOf(stored)?.toString()).toBe('707070707')
  // The 99 uploaded files and the `70.txt` that was there from the beginning.
  expect([...files.childrenOf(folder.id)]).toHaveLength(100)
  // Uploads that were completed in the dialog aren't listed.
  await button(page, 'Uploads').click()
  await expect(page.getByText('No saved uploads.')).toBeVisible()
})

test('resumes a large upload after a reload, but only with the same file', async ({ page, tavro, mail, directory }) => {
  // Five chunks, the last of which has only 5 bytes.
  const film = Buffer.alloc(FILE_CHUNK_SIZE * 4 + 5, 'a film ')
  const path = join(directory, 'film.mp4')
  const other = join(directory, 'other.mp4')
  const forged = join(directory, 'forged.mp4')
  writeFileSync(path, film)
  writeFileSync(other, film.subarray(1))
  writeFileSync(forged, Buffer.alloc(film.length, 'x'))
  // With the same size and modification time, the forged file can be told from the film only by
  // its contents. The other file is already one byte shorter.
  for (const file of [path, forged]) utimesSync(file, 1_700_000_000, 1_700_000_000)

  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await button(page, 'Files').click()
  // For the third chunk, the handler neither continues nor aborts the request. It stays pending,
  // and the upload is stuck after two chunks.
  await page.route('**/api/file-stage-chunk?*', (route) => {
    if (
      !route
        .request()
        .url()
        .includes(`offset=${FILE_CHUNK_SIZE * 2}`)
    )
      return route.continue()
  })
  const thirdChunk = page.waitForRequest(new RegExp(`offset=${FILE_CHUNK_SIZE * 2}`))
  await button(page, 'Add File').click()
  await page.getByLabel('File to upload').setInputFiles(path)
  await page.getByRole('dialog').getByRole('button', { name: 'Upload files' }).click()
  await thirdChunk
  // If the page asks whether to leave during an upload, the question is accepted, so that it can't
  // hold up the reload.
  page.on('dialog', (question) => question.accept())
  await page.reload()
  // Routes outlast a reload, so the third chunk would be held back again.
  await page.unrouteAll()

  const sent = recordChunkOffsets(page)
  // On a slow connection, people see "Uploads" before the folder has loaded.
  await page.route('**/api/files?*', async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 500))
    await route.continue()
  })
  await button(page, 'Files').click()
  await button(page, 'Uploads').click()
  const dialog = page.getByRole('dialog', { name: 'Uploads' })
  const original = dialog.getByLabel('Original file for film.mp4').last()
  await original.setInputFiles(other)
  await expect(dialog.getByRole('alert')).toContainText('This file differs from the original.')
  await original.setInputFiles(forged)
  await button(page, 'Resume uploads').click()
  await expect(dialog.getByRole('alert')).toContainText('does not match the uploaded bytes')
  // Neither wrong file may get as far as sending a chunk, as the result would be a mixture of two
  // files.
  expect(sent).toEqual([])
  await original.setInputFiles(path)
  await button(page, 'Resume uploads').click()
  await expect(dialog.getByText('Saved and verified')).toBeVisible()
  // The first two chunks aren't repeated, but the third is, since its request was never answered.
  expect(sent).toEqual([2, 3, 4].map((part) => String(part * FILE_CHUNK_SIZE)))
  const { files } = mail.account('mira@tavro.test')
  expect(files.contentOf(files.find('film.mp4')!)?.equals(film)).toBe(true)
})

test('a completely uploaded file is saved once, without selecting it again', async ({ page, tavro, mail }) => {
  const { files } = mail.account('mira@tavro.test')
  const folder = files.add({ ...files.find('Home')!, name: 'Whole', parentId: null })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await button(page, 'Files').click()
  await page.locator('.file-row', { hasText: 'Whole' }).click()
  const dialog = page.getByRole('dialog')
  // Returns when the dialog can't tell whether the file was saved. Closing the dialog keeps the
  // upload, so that it can be found under "Uploads" later.
  const upload = async (name: string) => {
    await button(page, 'Add File').click()
    await dialog.getByLabel('File to upload').setInputFiles({ name, mimeType: 'text/plain', buffer: Buffer.from(name) })
    await dialog.getByRole('button', { name: 'Upload files' }).click()
    await expect(dialog.getByText('Needs confirmation')).toBeVisible()
    await button(page, 'Close').click()
  }
  // The first upload fails because its last request doesn't reach Tavro, the second because only
  // the response is lost. The dialog shows the same message for both, although just one file
  // exists. `times: 1` leaves the second upload to the next interception.
  await page.route('**/api/file-stage-publish?*', (route) => route.abort(), { times: 1 })
  await upload('never asked for')
  await loseResponse(page, 'file-stage-publish')
  await upload('saved unseen')
  await page.reload()
  await button(page, 'Files').click()
  await button(page, 'Uploads').click()
  // After the reload, the file whose response was lost is recognized as saved. The other one is
  // saved when the uploads are resumed, without choosing it again.
  await expect(dialog.getByText('Saved and verified')).toHaveCount(1)
  await button(page, 'Resume uploads').click()
  await expect(dialog.getByText('Saved and verified')).toHaveCount(2)
  const names = [...files.childrenOf(folder.id)].map(({ name }) => name).sort()
  expect(names).toEqual(['never asked for', 'saved unseen'])
  await dialog.getByRole('button', { name: 'Clear completed upload: saved unseen' }).click()
  await button(page, 'Confirm discard').click()
  await expect(dialog.getByText('Saved and verified')).toHaveCount(1)
  // Clearing an upload removes its entry from the list, but not the saved file.
  expect([...files.childrenOf(folder.id)]).toHaveLength(2)
})

test('a file that changed after its selection does not stop the others, and a conflicting replacement is saved as a new file', async ({
  page,
  tavro,
  mail,
  directory,
}) => {
  const { files } = mail.account('mira@tavro.test')
  files.add({ ...files.find('Home')!, name: 'Changing', parentId: null })
  const paths = ['a.txt', 'b.txt', 'c.txt'].map((name) => join(directory, name))
  for (const path of paths) writeFileSync(path, 'first')
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await button(page, 'Files').click()
  await page.locator('.file-row', { hasText: 'Changing' }).click()
  await button(page, 'Add File').click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('File to upload').setInputFiles(paths)
  // When the third name is shown, the page has taken in the selection, so the change below comes
  // after it.
  await expect(dialog.getByLabel('Name for file 3')).toBeVisible()
  // The file grows from 5 to 17 bytes under the same path.
  writeFileSync(paths[1]!, 'second and longer')
  await dialog.getByRole('button', { name: 'Upload files' }).click()
  await expect(dialog.getByText('2 of 3 files saved')).toBeVisible()
  await expect(dialog.getByRole('alert')).toHaveText('This file has changed since it was chosen. Choose it again.')
  await dialog.getByRole('button', { name: 'Skip file 2' }).click()
  await button(page, 'Confirm discard').click()
  await button(page, 'Done').click()

  await page.locator('.file-row', { hasText: 'a.txt' }).click()
  await button(page, 'Replace file').click()
  await dialog.getByLabel('File to upload').setInputFiles(paths[1]!)
  await dialog.getByLabel('Replace the contents of a.txt').check()
  const stored = files.find('Changing/a.txt')!
  // Simulates another user who changes the contents after the dialog was opened, but before the
  // replacement is confirmed.
  files.change(stored, { blobId: files.find('Pond/pond-sketch.png')!.blobId })
  await button(page, 'Replace contents').click()
  await expect(dialog.getByRole('alert').first()).toContainText(/changed/)
  // With a new name, the upload no longer replaces anything: it is saved next to `a.txt`, which
  // keeps the contents from the other user.
  await dialog.getByLabel('Name for file 1').fill('mine.txt')
  await button(page, 'Resume uploads').click()
  await expect(dialog.getByText('Saved and verified')).toBeVisible()
  expect(files.contentOf(files.find('Changing/mine.txt')!)?.toString()).toBe('second and longer')
  expect(files.find('Changing/a.txt')!.blobId).toBe(files.find('Pond/pond-sketch.png')!.blobId)
  await button(page, 'Done').click()

  await page.locator('.file-row', { hasText: 'c.txt' }).click()
  await button(page, 'Replace file').click()
  await dialog.getByLabel('File to upload').setInputFiles(paths[1]!)
  await dialog.getByLabel('Replace the contents of c.txt').check()
  // A mere renaming is a conflict too, but here the replacement can go on after a refresh. The box
  // has to be checked again, now under the new name.
  files.change(files.find('Changing/c.txt')!, { name: 'renamed.txt' })
  await button(page, 'Replace contents').click()
  await button(page, 'Refresh and review').click()
  await dialog.getByLabel('Replace the contents of renamed.txt').check()
  await button(page, 'Replace contents').click()
  await expect(dialog.getByText('Saved and verified')).toBeVisible()
  expect(files.contentOf(files.find('Changing/renamed.txt')!)?.toString()).toBe('second and longer')
})

/** Creates a folder with names that Windows doesn't allow, and returns its path. */
function makeFolder(directory: string): string {
  // Decomposed Unicode, as macOS uses it.
  const folder = join(directory, 'E\u0301te\u0301')
  mkdirSync(join(folder, 'lake'), { recursive: true })
  mkdirSync(join(folder, 'Acme Inc.'))
  // Fills the file with the length of its relative path as a byte: `a.txt` consists of five bytes
  // with the value 5.
  const write = (name: string, size: number) => writeFileSync(join(folder, name), Buffer.alloc(size, name.length))
  write('a.txt', 5)
  // Three chunks, the last with a single byte, so that the upload can be interrupted in the middle
  // of this file.
  write('lake/film.mp4', FILE_CHUNK_SIZE * 2 + 1)
  write('lake/z.txt', 0)
  write('Acme Inc./plan.txt', 5)
  write('9:30.txt', 5)
  write('two\nlines.txt', 5)
  // macOS stores the icon of a folder in this file.
  write('Icon\r', 5)
  // One day before 1970, which gives a negative modification time.
  utimesSync(join(folder, 'a.txt'), -86400, -86400)
  return folder
}

test('uploads a folder completely and only once, although Tavro is restarted in between', async ({
  page,
  sampleServer,
  mail,
  directory,
}) => {
  const sessionDirectory = join(directory, 'restarted')
  // The test starts Tavro itself, because it has to stop it and start it again with the same
  // session directory.
  const startServer = (port?: number) => startTavro([sampleServer.entry], { sessionDirectory, port })
  let tavro = await startServer()
  const folder = makeFolder(directory)
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await button(page, 'Files').click()
  await button(page, 'Add File').click()
  await button(page, 'Upload a folder instead').click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Folder to upload').setInputFiles(folder)
  const name = dialog.getByLabel('Upload folder name')
  // The expected name uses composed characters, unlike the folder on the disk.
  await expect(name).toHaveValue('Été')
  // The account has a folder with this name, so the first attempt is refused, and a second one
  // with another name has to be possible.
  await name.fill('Home')
  await button(page, 'Upload folder').click()
  await expect(dialog.getByRole('alert')).toContainText('already')
  await name.fill('Été')
  const disconnected = Promise.withResolvers<void>()
  // Stops Tavro at the second chunk of `film.mp4`, the only file that is long enough to have one.
  // The `&` after the offset rules out longer numbers that begin with the same digits.
  await page.route(`**/api/file-stage-chunk?*offset=${FILE_CHUNK_SIZE}&*`, async (route) => {
    await tavro.close()
    await route.abort()
    disconnected.resolve()
  })
  await button(page, 'Upload folder').click()
  await disconnected.promise
  await expect(dialog.getByRole('alert').last()).toContainText('could not connect')
  await page.unrouteAll()
  // The same port keeps the address of the page valid for the reload.
  tavro = await startServer(Number(new URL(tavro.url).port))
  await page.reload()

  const sent = recordChunkOffsets(page)
  await button(page, 'Files').click()
  await button(page, 'Folder uploads').click()
  await button(page, 'Resume Été').click()
  await dialog.getByLabel('Original folder').setInputFiles(folder)
  await button(page, 'Resume uploads').click()
  // The other files continue.
  await expect(dialog.getByRole('alert')).toContainText(Array(2).fill('a name that the server forbids'))
  // The nine items are three folders and six files; the icon file isn't counted. The two files
  // with forbidden names remain unsaved.
  await expect(dialog.getByText('7 of 9 items saved')).toBeVisible()
  const cleared = page.waitForResponse('**/api/file-folder-discard?*')
  await dialog.getByRole('button', { name: 'Skip file: 9:30.txt' }).click()
  await dialog.getByRole('button', { name: 'Skip file: two lines.txt' }).click()
  await cleared
  // The first chunk of the film was kept during the restart, so only the second and third follow.
  expect(sent).toEqual([FILE_CHUNK_SIZE, FILE_CHUNK_SIZE * 2].map(String))
  const { files } = mail.account('mira@tavro.test')
  const below = (path: string) => [...files.childrenOf(files.find(path)!.id)].map((node) => node.name).sort()
  expect(below('Été')).toEqual(['Acme Inc.', 'a.txt', 'lake'])
  expect(below('Été/lake')).toEqual(['film.mp4', 'z.txt'])
  expect(below('Été/Acme Inc.')).toEqual(['plan.txt'])
  expect(files.contentOf(files.find('Été/lake/film.mp4')!)).toHaveLength(FILE_CHUNK_SIZE * 2 + 1)
  await button(page, 'Done').click()
  await button(page, 'Folder uploads').click()
  await expect(page.getByText('No saved folder uploads.')).toBeVisible()
  await tavro.close()
})

test.describe('without a session directory', () => {
  test.use({ hasSessionDirectory: false })

  test('uploads a folder only once if a response is lost', async ({ page, tavro, mail, directory }) => {
    await page.goto(tavro.url)
    await signIn(page, 'jonas@tavro.test')
    await button(page, 'Files').click()
    await button(page, 'Add File').click()
    await button(page, 'Upload a folder instead').click()
    const dialog = page.getByRole('dialog')
    await dialog.getByLabel('Folder to upload').setInputFiles(makeFolder(directory))
    await dialog.getByRole('button', { name: 'Skip folder and contents: Acme Inc.' }).click()
    // The action may have been carried out although its response is lost, so the retry must not
    // repeat it blindly.
    await loseResponse(page, 'file-action')
    await button(page, 'Upload folder').click()
    // A second click would be ignored as part of a slow double click on "Upload folder".
    await pressEnter(button(page, 'Retry and continue'))
    // Of the nine items, four are absent: the skipped folder, the file in it, and the two files
    // with forbidden names.
    await expect(dialog.getByText('5 of 9 items saved')).toBeVisible()
    const { files } = mail.account('jonas@tavro.test')
    const below = (path: string) => [...files.childrenOf(files.find(path)!.id)].map((node) => node.name).sort()
    expect(below('Été')).toEqual(['a.txt', 'lake'])
    expect(below('Été/lake')).toEqual(['film.mp4', 'z.txt'])
  })
})

test('an upload continues automatically when the device is online again', async ({ page, tavro, mail }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await button(page, 'Files').click()
  await button(page, 'Add File').click()
  const selectedFiles = ['one', 'two'].map((name) => ({ name, mimeType: 'text/plain', buffer: Buffer.from(name) }))
  await page.getByLabel('File to upload').setInputFiles(selectedFiles)
  // The connection is lost after the selection but before the first request of the upload.
  await page.context().setOffline(true)
  await button(page, 'Upload files').click()
  await expect(page.getByText('This device is offline. Tavro will continue when it is back online.')).toBeVisible()
  // No button is pressed from here on, so the upload has to notice the connection by itself.
  await page.context().setOffline(false)
  await expect(page.getByText('2 of 2 files saved')).toBeVisible()
  expect(mail.account('mira@tavro.test').files.find('two')).toBeDefined()
})
