/*
 * Tests the file view in a browser: lists, uploads, previews, sharing, moving and copying, on
 * screens from a laptop to a phone. Most tests open the files with `openFiles`, act through `row`,
 * `button` and `details`, and compare the page with the files in the `mail` fixture. Changes made
 * directly in that fixture play the part of other users, and intercepted requests that of a
 * failing network. Waits for a response or a download are set up before the action that causes
 * them, because they would miss an earlier event.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { type Browser, expect, type Page } from '@playwright/test'
import { loseResponse, pressEnter, signIn, test } from './page.ts'
import type { Tavro } from './tavro.ts'

/**
 * Finds a part of the row's text, so a name can be given without its extension, but several rows
 * can match.
 */
const row = (page: Page, name: string) => page.locator('.file-row', { hasText: name })
/**
 * `exact` applies to strings only; a regular expression is matched as it is.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true })
const details = (page: Page) => page.getByLabel('File details')

async function openFiles(page: Page, tavro: Tavro, username = 'mira@tavro.test'): Promise<void> {
  await page.goto(tavro.url)
  await signIn(page, username)
  await button(page, 'Files').click()
}

/**
 * A new browser context has its own cookies, so two users can be signed in at the same time. The
 * caller has to close the context.
 */
async function openForOtherUser(browser: Browser, tavro: Tavro, username: string): Promise<Page> {
  const page = await (await browser.newContext()).newPage()
  await openFiles(page, tavro, username)
  return page
}

test('a long folder keeps its position and the open details while others change it', async ({ page, tavro, mail }) => {
  const { files } = mail.account('mira@tavro.test')
  const book = files.find('Books to read.txt')!
  const folder = files.add({ ...files.find('Home')!, name: 'Archive', parentId: null })
  const add = (name: string) => files.add({ ...book, name, parentId: folder.id })
  // 1200 files, far more than the list shows at first, so that it has to load further ones while
  // scrolling.
  for (let number = 1000; number < 2200; number++) add(`Letter ${number}.txt`)
  let savedCount = 0
  // Every 300 ms, one file above the opened one is changed and another is added. By name, `Letter
  // 1005-1.txt` comes before `Letter 1120.txt`, so each addition would push the opened row down if
  // the list didn't compensate for it.
  const interval = setInterval(() => {
    savedCount++
    files.change(files.find('Archive/Letter 1110.txt')!, { modified: Date.now() })
    add(`Letter 1005-${savedCount}.txt`)
  }, 300)

  await openFiles(page, tavro)
  await row(page, 'Archive').press('Enter')
  await expect(row(page, 'Letter 1000.txt')).toBeVisible()
  await expect(page.locator('.file-row:focus-visible')).toHaveCount(1)
  // Further rows appear only when the end of the list comes into view. Scrolling is therefore
  // repeated until there are more than 150, which includes `Letter 1120.txt`, the 121st of the
  // initial names.
  await expect(async () => {
    await page.locator('.file-row').last().scrollIntoViewIfNeeded()
    expect(await page.locator('.file-row').count()).toBeGreaterThan(150)
  }).toPass({ intervals: [20] })
  const letter = row(page, 'Letter 1120.txt')
  await letter.click()
  await expect(details(page).getByRole('heading')).toHaveText('Letter 1120.txt')
  const rowTop = async () => Math.round((await letter.boundingBox())?.y ?? 0)
  const before = await rowTop()
  // Waits for a request that has `position` in its address. Without this wait, the comparison
  // below could succeed with the old list, before the changed one has arrived.
  const reloaded = page.waitForResponse(/api\/files\?.*position/)
  await button(page, 'Mail').click()
  await button(page, 'Files').click()
  await reloaded
  // Polls, since the rows can still move for a moment after the response.
  await expect.poll(rowTop).toBe(before)
  await expect(details(page).getByRole('heading')).toHaveText('Letter 1120.txt')
  await expect(letter).toHaveAttribute('aria-pressed', 'true')
  clearInterval(interval)
  await details(page).getByRole('button', { name: 'Rename' }).click()
  await page.keyboard.type('Moved on')
  await page.keyboard.press('Enter')
  await expect(page.getByText('Name updated.')).toBeVisible()
  expect(files.find('Archive/Moved on.txt')).toBeDefined()
})

test('reports the rejected files and saves the others', async ({ page, tavro, mail }) => {
  const { files } = mail.account('mira@tavro.test')
  // Lowers the limit in the real response to 1000 bytes, so that the 2000 bytes of `film` exceed
  // it.
  await page.route('**/api/files?*', async (route) => {
    const response = await route.fetch()
    await route.fulfill({ response, json: { ...(await response.json()), uploadLimit: 1000 } })
  })
  // Counts the transmissions of file contents, which are separate from the `file-action` requests,
  // one of which loses its response below.
  let uploads = 0
  page.on('request', (request) => {
    if (request.url().includes('api/file-upload')) uploads++
  })
  await openFiles(page, tavro)
  await row(page, 'Pond').click()
  await expect(row(page, 'pond-sketch.png')).toBeVisible()
  await button(page, 'Add File').click()
  const dialog = page.getByRole('dialog', { name: 'Upload files' })
  const createFile = (name: string, size = 3) => ({ name, mimeType: 'text/plain', buffer: Buffer.alloc(size, 'x') })
  // macOS uses decomposed Unicode for the same name.
  const names = ['one.txt', 'path-widths.csv', 'E\u0301te\u0301.txt', 'two.txt']
  await dialog
    .getByLabel('File to upload')
    .setInputFiles([...names.map((name) => createFile(name)), createFile('film', 2000)])
  await expect(dialog.getByRole('alert')).toHaveText('This file exceeds the 1000 B server limit.')
  await loseResponse(page, 'file-action')
  await dialog.getByRole('button', { name: 'Upload files' }).click()
  // A click would be followed by the one on "Resume uploads" so soon that they are taken for a double click.
  await pressEnter(dialog.getByRole('button', { name: 'Retry and continue' }))
  await expect(dialog.getByText('3 of 5 files saved')).toBeVisible()
  await expect(dialog.getByRole('alert')).toContainText(['An item with this name already exists here.', 'exceeds'])
  await expect(dialog.getByRole('button', { name: 'Resume uploads' })).toBeFocused()
  // `one.txt`, `Été.txt` and `two.txt` were transmitted once each. The retry after the lost
  // response doesn't repeat the contents, and nothing is sent for the two rejected files.
  expect(uploads).toBe(3)
  // The second file is `path-widths.csv`, whose name is taken in this folder.
  await dialog.getByLabel('Name for file 2').fill('widths.csv')
  await dialog.getByRole('button', { name: 'Resume uploads' }).click()
  await expect(dialog.getByText('4 of 5 files saved')).toBeVisible()
  await dialog.getByRole('button', { name: 'Done' }).click()
  const stored = [...files.childrenOf(files.find('Pond')!.id)].map(({ name }) => name).sort()
  // `sort` compares character codes, so `Été.txt` comes after all names that begin with a basic
  // Latin letter.
  expect(stored).toEqual(['one.txt', 'path-widths.csv', 'pond-sketch.png', 'two.txt', 'widths.csv', 'Été.txt'])
  // `row` finds parts of names, so `path-widths.csv` is the second match.
  await expect(row(page, 'widths.csv')).toHaveCount(2)
})

test('uploads continue in the background, even two at the same time, and report what has stopped them', async ({
  page,
  tavro,
  mail,
}) => {
  const { files } = mail.account('mira@tavro.test')
  await openFiles(page, tavro)
  const startUpload = async (name: string, count: number) => {
    await button(page, 'Add File').click()
    const selectedFiles = Array.from({ length: count }, (_, number) => ({
      name: `${name} ${number}.txt`,
      mimeType: 'text/plain',
      buffer: Buffer.from(name),
    }))
    await page.getByLabel('File to upload').setInputFiles(selectedFiles)
    await button(page, 'Upload files').click()
  }
  // The route stays in place and reads this variable at each request, so the test can lift the
  // limit and impose it again.
  let isLimited = true
  await page.route('**/api/file-upload?*', async (route) => {
    const json = { code: 'FILE_UPLOAD_LIMIT', message: 'The mail server is limiting requests.' }
    // After the three seconds of `Retry-After`, the uploads have to try again without a click.
    if (isLimited) await route.fulfill({ status: 429, headers: { 'Retry-After': '3' }, json })
    else await route.continue()
  })
  // The first upload has to leave the dialog before the second can be started. From then on, both
  // wait for the same limit, each with its own bar.
  for (const name of ['Photo', 'Film']) {
    await startUpload(name, 3)
    await button(page, 'Continue in background').click()
  }
  await button(page, 'Mail').click()
  const bars = page.locator('.aside-bar')
  await expect(bars).toContainText(Array(2).fill('The mail server is limiting requests.'))
  await page.locator('.message-row').first().click()
  isLimited = false
  await expect(bars).toContainText(Array(2).fill('Everything is saved.'))
  await bars.last().getByRole('button', { name: 'Show upload' }).click()
  await expect(page.getByRole('dialog').getByText('3 of 3 files saved')).toBeVisible()
  await button(page, 'Done').click()
  // Closing the dialog returns the focus to the message that was clicked before, not to the button
  // in the bar, which is gone.
  await expect(page.locator('.message-row').first()).toBeFocused()
  await expect(bars).toHaveCount(1)
  await button(page, 'Show upload').click()
  await button(page, 'Done').click()
  for (const name of ['Photo 0', 'Photo 2', 'Film 2']) expect(files.find(`${name}.txt`)).toBeDefined()

  await button(page, 'Files').click()
  isLimited = true
  await startUpload('Film again', 3)
  await button(page, 'Continue in background').click()
  // The session ends while the upload is waiting, and the limit is lifted only afterwards. The
  // next attempt therefore meets a missing session, and the upload has to survive the new sign-in.
  await page.context().clearCookies()
  isLimited = false
  await signIn(page, 'mira@tavro.test')
  await bars.getByRole('button', { name: 'Show upload' }).click()
  await button(page, 'Resume uploads').click()
  await expect(page.getByRole('dialog').getByText('3 of 3 files saved')).toBeVisible()
  await button(page, 'Done').click()

  // Playwright asks the route that was added last first, so this one takes precedence over the
  // limit above.
  await page.route('**/api/file-upload?*', (route) => route.abort())
  await startUpload('Sound', 40)
  const dialog = page.getByRole('dialog', { name: 'Upload files' })
  await expect(dialog.getByText('0 of 40 files saved')).toBeVisible()
  // The `>` selects a message about the whole upload, directly in the body of the dialog, rather
  // than one of those at the forty files.
  await expect(dialog.locator('.dialog-body > [role="alert"]')).toBeVisible()
})

test('in a folder with many photos, the selected ones stay visible and marked, and so does the current folder', async ({
  page,
  tavro,
  mail,
}) => {
  const { files } = mail.account('mira@tavro.test')
  // Only the stated size is raised to 5 MB, which makes the photos look expensive to download. The
  // contents remain those of the sample picture.
  const photo = { ...files.find('lake.jpg')!, size: 5_000_000 }
  const names = [
    'Photos of this long summer',
    'Willow Park and the lake',
    'The rowing club and its guests',
    'The last week of July',
  ]
  let folder = files.add({ ...files.find('Home')!, name: 'Album', parentId: null })
  // Each folder is created in the previous one. The result is a path of five long names, too wide
  // for the window.
  for (const name of names) folder = files.add({ ...folder, name, parentId: folder.id })
  for (let number = 100; number < 160; number++)
    files.add({ ...photo, name: `Photo ${number}.jpg`, parentId: folder.id })
  const fetched: string[] = []
  page.on('request', (request) => {
    // Requests for a part of a file, which have a `Range` header, don't count.
    if (request.url().includes('api/file-download') && !request.headers().range) fetched.push(request.url())
  })
  await page.setViewportSize({ width: 900, height: 800 })
  await openFiles(page, tavro)
  for (const name of ['Album', ...names]) await row(page, name).click()
  await expect(row(page, 'Photo 100')).toBeVisible()
  const breadcrumbs = page.getByLabel('Folder path').getByRole('button')
  // At the end of a long path, the current folder has to be visible, even if the first ones are
  // scrolled out of view.
  await expect(breadcrumbs.last()).toBeInViewport({ ratio: 0.9 })
  await expect(breadcrumbs.first()).not.toBeInViewport()
  // No event announces that nothing will be downloaded, so the test gives unwanted requests some
  // time to begin.
  await page.waitForTimeout(300)
  // At most one small file at the top of the list.
  expect(fetched.length).toBeLessThan(2)

  await button(page, 'Grid view').click()
  // The grid shows the pictures themselves, so here the downloads are expected.
  await expect.poll(() => fetched.length).toBeGreaterThan(8)
  await row(page, 'Photo 131').click()
  await expect(details(page).getByRole('heading')).toBeVisible()
  // Opening the details must not leave the chosen photo outside the visible area, not even partly.
  await expect(row(page, 'Photo 131')).toBeInViewport({ ratio: 1 })
  await button(page, 'Close file details').click()
  await button(page, 'Select files').click()
  await row(page, 'Photo 131').click()
  const background = (name: string) =>
    row(page, name)
      .locator('.file-check')
      .evaluate((box) => getComputedStyle(box).background)
  // Compares two rows instead of expecting a certain color, so that the design can change.
  expect(await background('Photo 131')).not.toBe(await background('Photo 130'))

  // `dispatchEvent` returns false if a listener has called `preventDefault`. For `dragover`, this
  // means that the page accepts the drop. Otherwise the browser would handle the dropped file
  // itself, for example by opening it.
  const isHandledByBrowser = await row(page, 'Photo 131').evaluate((element) => {
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(new File(['photo'], 'photo.jpg'))
    return element.dispatchEvent(new DragEvent('dragover', { bubbles: true, cancelable: true, dataTransfer }))
  })
  expect(isHandledByBrowser).toBe(false)
})

test('a shared folder can be read but not changed, until the access is revoked', async ({ page, tavro, browser }) => {
  await openFiles(page, tavro)
  await button(page, 'Details for Rowing club').click()
  await details(page).getByRole('button', { name: 'Manage sharing' }).click()
  const sharing = page.getByRole('dialog', { name: 'Manage sharing' })
  await sharing.getByLabel('Find a person or group').fill('jonas')
  await sharing.getByRole('button', { name: 'Search' }).click()
  await expect(sharing.getByRole('status').getByText('1 match')).toBeVisible()
  await sharing.getByRole('button', { name: /^jonas/ }).click()
  await expect(sharing.getByText('Access is for accounts on this server.')).toBeVisible()
  await sharing.getByLabel('Apply these permissions').check()
  await sharing.getByRole('button', { name: 'Save access' }).click()
  // A screen reader ignores the message behind the dialog.
  await expect(sharing.getByText('Access updated.')).toBeVisible()

  const jonas = await openForOtherUser(browser, tavro, 'jonas@tavro.test')
  // The shared folder belongs to Mira's account, which Jonas has to choose first.
  await jonas.getByLabel('File account').selectOption({ label: 'mira@tavro.test' })
  await row(jonas, 'Rowing club').click()
  await row(jonas, 'start-list.csv').click()
  await details(jonas).getByRole('button', { name: 'Preview file' }).click()
  await expect(jonas.getByLabel('File text')).toContainText(/\w/)
  await jonas.getByRole('button', { name: 'Done' }).click()
  for (const forbidden of ['Add File', 'New folder', 'Rename', 'Move', 'Delete', 'Replace file', 'Manage sharing'])
    await expect(button(jonas, forbidden)).toHaveCount(0)
  // Selecting is possible with read access too, but offers only what changes nothing.
  await button(jonas, 'Select files').click()
  await expect(button(jonas, 'Download ZIP')).toBeVisible()
  for (const forbidden of ['Cut', 'Actions']) await expect(button(jonas, forbidden)).toHaveCount(0)
  await button(jonas, 'Done selecting').click()
  // Opens the details again, so that the test can see them disappear when the access ends.
  await row(jonas, 'start-list.csv').click()

  const remove = sharing.getByRole('button', { name: 'Remove' })
  // The name "Remove" doesn't say whose access is meant, so the description has to begin with the
  // person.
  await expect(remove).toHaveAccessibleDescription(/^jonas/)
  await remove.click()
  await sharing.getByLabel('Remove this direct access').check()
  await sharing.getByRole('button', { name: 'Remove access' }).click()
  await expect(sharing.getByText('No direct shares.')).toBeVisible()
  // The folder disappears automatically, and with it the open file.
  await jonas.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(row(jonas, 'start-list.csv')).toHaveCount(0)
  await expect(details(jonas)).toHaveCount(0)
  // This context was opened by the test itself, not by a fixture.
  await jonas.context().close()
})

test('a small laptop uses most of its height for the preview of a picture', async ({ page, tavro }) => {
  await page.setViewportSize({ width: 1366, height: 641 })
  await openFiles(page, tavro)
  await row(page, 'Pond').click()
  await row(page, 'pond-sketch.png').click()
  await button(page, 'Preview file').click()
  // More than 500 of the 641 pixels have to be left for the picture. The height is polled because
  // the preview takes a moment to get its final size.
  await expect.poll(async () => (await page.locator('.image-area').boundingBox())?.height).toBeGreaterThan(500)
})

test('a page of a PDF is printed to its end, although only its beginning is visible', async ({ page, tavro }) => {
  await openFiles(page, tavro)
  await row(page, 'Rowing club').click()
  await row(page, 'regatta-programme.pdf').click()
  await button(page, 'Preview file').click()
  const view = page.getByLabel('PDF page view')
  // The height of the content that can be reached only by scrolling.
  const hiddenHeight = () => view.evaluate((element) => element.scrollHeight - element.clientHeight)
  // Makes sure that the page is really cut off on the screen. Otherwise the check for printing
  // would prove nothing.
  await expect.poll(hiddenHeight).toBeGreaterThan(0)
  await page.emulateMedia({ media: 'print' })
  // On paper nobody can scroll, so the view has to grow until nothing is hidden.
  await expect.poll(hiddenHeight).toBe(0)
})

test('photos in portrait format are not cut off at the bottom, nor are their names on a small laptop with enlarged text', async ({
  page,
  tavro,
}) => {
  await page.setViewportSize({ width: 911, height: 425 })
  await openFiles(page, tavro)
  await row(page, 'Pond').click()
  await row(page, 'pond-sketch.png').click()
  // Both the row and the details show a thumbnail, each in a frame of its own.
  for (const place of [row(page, 'pond-sketch.png'), details(page)]) {
    const heights = await place.locator('img').evaluate(async (image: HTMLImageElement) => {
      // Replaces the picture with one that is 300 wide and 400 high. `decode` waits until it is
      // loaded, as the heights would otherwise be those of the previous picture.
      image.src = `data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" width="300" height="400"/>`
      await image.decode()
      return [image.clientHeight, image.closest('.file-thumbnail')!.clientHeight]
    })
    // If the picture were higher than its frame, its lower part would be cut off.
    expect(heights[0]).toBe(heights[1])
  }
  await expect(details(page).getByRole('heading')).toBeInViewport({ ratio: 1 })
})

test('people that a search finds are in view on a small laptop with enlarged text', async ({ page, tavro }) => {
  await page.setViewportSize({ width: 731, height: 434 })
  await openFiles(page, tavro)
  await button(page, 'Details for Rowing club').click()
  await button(page, 'Manage sharing').click()
  await page.getByLabel('Find a person or group').fill('jonas')
  await page.keyboard.press('Enter')
  // The whole button has to be visible in a window that is only 434 pixels high, without any
  // scrolling by the user.
  await expect(page.getByRole('button', { name: /^jonas/ })).toBeInViewport({ ratio: 1 })
})

test('a program cannot disguise itself as an image, and failed downloads are reported until the list is refreshed', async ({
  page,
  tavro,
  mail,
}) => {
  const { files } = mail.account('mira@tavro.test')
  // U+202E reverses the direction of the text after it, so this program would appear as
  // `holidayexe.jpg`. The list shows an underscore in place of the character, which keeps the real
  // extension at the end.
  const node = files.add({ ...files.find('Books to read.txt')!, name: 'holiday\u202egpj.exe', parentId: null })
  await openFiles(page, tavro)
  await expect(row(page, 'holiday_gpj.exe')).toBeVisible()
  await page.locator('.file-columns').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Import' }).click()
  // One file more than the limit of 100.
  const tooMany = Array.from({ length: 101 }, (_, index) => ({ name: `${index}`, mimeType: '', buffer: Buffer.of(1) }))
  await page.getByLabel('Files to import').setInputFiles(tooMany)
  await expect(page.getByText('Choose up to 100 files at a time.')).toBeVisible()

  // The list still shows the file, so the download starts from an outdated row and has to explain
  // why it fails.
  files.remove(node)
  await row(page, 'holiday_gpj.exe').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Download file' }).click()
  await expect(page.getByRole('alert')).toContainText('This file was removed')
  await button(page, 'Refresh files').click()
  await expect(page.getByRole('alert')).toBeHidden()
})

test('a folder that could not load is loaded when people return to the files', async ({ page, tavro }) => {
  // Has to come before the page is opened, so that its timers run on the clock that the test can
  // stop.
  await page.clock.install()
  await page.route('**/api/files?*', (route) => route.abort())
  await openFiles(page, tavro)
  await expect(button(page, 'Refresh folder')).toBeVisible()
  // So that no regular check loads it.
  await page.clock.pauseAt(Date.now() + 1000)
  // The server can be reached again, but with the clock stopped, only the return to the files can
  // cause a new request.
  await page.unrouteAll()
  await button(page, 'Mail').click()
  await button(page, 'Files').click()
  await expect(row(page, 'Home')).toBeVisible()
})

test('the focus stays on the button that downloads a file', async ({ page, tavro }) => {
  await openFiles(page, tavro)
  await row(page, 'Books to read.txt').click()
  // Within this test, the constant hides the helper function of the same name.
  const button = details(page).getByRole('button', { name: 'Download file' })
  await button.focus()
  const download = page.waitForEvent('download')
  await page.keyboard.press('Enter')
  await download
  // The user can then go on with the keyboard from the same place after the download has started.
  await expect(button).toBeFocused()
})

test('the focus moves to the name of the folder that is opened as a destination', async ({ page, tavro }) => {
  await openFiles(page, tavro)
  await row(page, 'Books to read.txt').click()
  await details(page).getByRole('button', { name: 'Move' }).click()
  const dialog = page.getByRole('dialog', { name: 'Move item' })
  // The list of choices is replaced when a folder opens, and the pressed entry goes with it. The
  // focus therefore needs a new place, twice in a row: first in `Home`, then in the folder inside
  // it.
  for (const name of ['Home', 'Rent']) {
    await pressEnter(dialog.locator('.folder-choice', { hasText: name }))
    await expect(dialog.getByLabel('Destination path').getByRole('button', { name })).toBeFocused()
  }
})

test('a change is made only once if its response is lost, and is kept during a new sign-in and a conflict', async ({
  page,
  tavro,
  mail,
}) => {
  const { files } = mail.account('mira@tavro.test')
  await openFiles(page, tavro)
  await row(page, 'Books to read.txt').click()
  await loseResponse(page, 'file-action')
  await details(page).getByRole('button', { name: 'Rename' }).click()
  const dialog = page.getByRole('dialog', { name: 'Rename item' })
  // The file extension is kept, as users expect when they type over a name.
  await page.keyboard.type('Read')
  await page.keyboard.press('Enter')
  // While the result is unknown, the name can't be edited. The retry therefore repeats the same
  // action and can be recognized as such.
  await expect(dialog.getByLabel('Name')).toBeDisabled()
  await dialog.getByRole('button', { name: 'Retry same action' }).click()
  await expect(details(page).getByRole('heading')).toHaveText('Read.txt')

  await details(page).getByRole('button', { name: 'Rename' }).click()
  await page.keyboard.type('Read twice')
  // Ends the session after the name was typed but before it is submitted. The new sign-in has to
  // return to the dialog with the typed name.
  await page.context().clearCookies()
  await page.keyboard.press('Enter')
  await signIn(page, 'mira@tavro.test')
  await expect(dialog.getByLabel('Name')).toHaveValue('Read twice.txt')
  // Another user renames the file before the retry, which then no longer applies to the name that
  // the user saw.
  files.change(files.find('Read.txt')!, { name: 'Read by others.txt' })
  await dialog.getByRole('button', { name: 'Retry same action' }).click()
  await dialog.getByRole('button', { name: 'Refresh and review' }).click()
  // The name from the other user is shown before the user decides to overwrite it.
  await expect(dialog.getByText('Read by others.txt')).toBeVisible()
  await dialog.getByRole('button', { name: 'Save' }).click()
  await expect(dialog).toBeHidden()
  await expect(row(page, 'Read twice.txt')).toBeVisible()
  // Other tests need the original name.
  files.change(files.find('Read twice.txt')!, { name: 'Books to read.txt' })
})

test('moves several files only once if the response is lost', async ({ page, tavro, mail }) => {
  const { files } = mail.account('mira@tavro.test')
  const book = files.find('Books to read.txt')!
  const folder = files.add({ ...files.find('Home')!, name: 'Sorting', parentId: null })
  // `start-list.csv` also exists in the folder `Rowing club`, so one of the three files can't be
  // moved there.
  for (const name of ['one.txt', 'two.txt', 'start-list.csv']) files.add({ ...book, name, parentId: folder.id })
  await openFiles(page, tavro)
  await row(page, 'Sorting').click()
  // "Select loaded" selects just the rows that are present, so the list has to be complete first.
  await expect(row(page, 'two.txt')).toBeVisible()
  await button(page, 'Select files').click()
  await button(page, 'Select loaded').click()
  await button(page, 'Cut').click()
  await button(page, 'All files').first().click()
  await row(page, 'Rowing club').click()
  await expect(row(page, 'start-list.csv')).toBeVisible()
  await button(page, 'Paste here').click()
  const dialog = page.getByRole('dialog', { name: 'Selected files' })
  await dialog.getByRole('button', { name: 'Review changes' }).click()
  await expect(dialog.getByText('An item with this name already exists')).toBeVisible()
  await loseResponse(page, 'file-actions')
  // The conflict was found during the review, so only two of the three files are offered for
  // moving.
  await dialog.getByRole('button', { name: 'Move 2 items' }).click()
  await expect(dialog.getByText('Paused at an unconfirmed result.')).toBeVisible()
  // Escape must not simply close the dialog while a result is unconfirmed. It leads to a question,
  // which the test answers by staying.
  await page.keyboard.press('Escape')
  await dialog.getByRole('button', { name: 'Keep reviewing' }).click()
  await dialog.getByRole('button', { name: 'Check and continue' }).click()
  await expect(dialog.getByText('2 completed · 0 remaining · 1 unavailable')).toBeVisible()
  await dialog.getByRole('button', { name: 'Done' }).click()
  await expect(row(page, 'two.txt')).toBeVisible()
  // The file with the conflict remains cut, so that it can be pasted into another folder.
  await expect(page.getByText('1 item ready to move')).toBeVisible()
  expect([...files.childrenOf(folder.id)].map(({ name }) => name)).toEqual(['start-list.csv'])
})

test('duplicates a folder with its contents, and downloads it as an archive', async ({ page, tavro, mail }) => {
  const { files } = mail.account('mira@tavro.test')
  await openFiles(page, tavro)
  await row(page, 'Home').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Duplicate' }).click()
  const copying = page.getByRole('dialog', { name: 'Duplicate items' })
  await copying.getByRole('button', { name: 'Review copy' }).click()
  await loseResponse(page, 'file-actions')
  // The number of items depends on the sample files, hence the pattern.
  await copying.getByRole('button', { name: /^Copy \d+ items/ }).click()
  // The contents can be copied only into a folder that exists, so they wait until the unconfirmed
  // step is settled.
  await expect(copying.getByRole('alert')).toContainText('Its contents stay paused.')
  await copying.getByRole('button', { name: 'Check and continue' }).click()
  // The separator before the 0 keeps a text such as "10 remaining" from matching.
  await expect(copying.getByText(' · 0 remaining · 0 unavailable')).toBeVisible()
  await copying.getByRole('button', { name: 'Done' }).click()
  // Lists names and sizes in a fixed order, so that a folder and its copy can be compared although
  // the server stores them as different items.
  const inside = (path: string) =>
    files
      .descendantsOf(files.find(path)!)
      .map(({ name, size }) => `${name} ${size}`)
      .sort()
  expect(inside('Home (copy)')).toEqual(inside('Home'))

  await row(page, 'Home (copy)').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Download folder' }).click()
  const archive = page.getByRole('dialog', { name: 'Download folder' })
  await archive.getByRole('button', { name: 'Review ZIP' }).click()
  const download = page.waitForEvent('download')
  await archive.getByRole('button', { name: 'Download ZIP' }).click()
  // `path` waits until the download is complete, so the size is final.
  const { size } = await stat(await (await download).path())
  expect((await download).suggestedFilename()).toBe('Home (copy).zip')
  // Folders without a size count as 0. The headers of a ZIP archive come on top of the contents,
  // so an archive that isn't larger than their sum would be incomplete, unless it were compressed.
  expect(size).toBeGreaterThan(
    files.descendantsOf(files.find('Home')!).reduce((sum, file) => sum + (file.size ?? 0), 0),
  )
})

test('files and folders can be dropped on the list', async ({ page, tavro, mail, directory }) => {
  const { files } = mail.account('mira@tavro.test')
  // The empty folder has no file that could bring it along, so it has to be created for its own
  // sake.
  mkdirSync(join(directory, 'Holiday/Empty'), { recursive: true })
  const photo = 'Screenshot_20261231_124500_com.google.android.apps.photos.png'
  // Each file contains its own path.
  for (const path of ['map.txt', `Holiday/${photo}`]) writeFileSync(join(directory, path), path)
  await openFiles(page, tavro)
  await expect(row(page, 'Home').first()).toBeVisible()
  // A script in the page can't drop real files and folders from the disk, but the DevTools
  // protocol of Chromium can.
  const devTools = await page.context().newCDPSession(page)
  const drop = async (name: string) => {
    const data = { items: [], files: [join(directory, name)], dragOperationsMask: 1 }
    // The order is that of a real drag: a browser delivers the drop only if the page has accepted
    // the preceding `dragover`.
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await devTools.send('Input.dispatchDragEvent', { type, x: 700, y: 500, data })
  }
  await drop('map.txt')
  await button(page, 'Upload files').click()
  await button(page, 'Done').click()
  await drop('Holiday')
  const file = page.locator('.transfer-file', { hasText: photo })
  // Content that is wider than its box would be cut off. The name has no space at which it could
  // wrap by itself.
  expect(await file.evaluate((element) => element.scrollWidth > element.clientWidth)).toBe(false)
  await button(page, 'Upload folder').click()
  // The folder, the photo and the empty folder.
  await expect(page.getByText('3 of 3 items saved')).toBeVisible()
  expect(['map.txt', `Holiday/${photo}`, 'Holiday/Empty'].map((path) => files.find(path)?.name)).toEqual([
    'map.txt',
    photo,
    'Empty',
  ])
})

test.describe('on a tablet', () => {
  // Without `hasTouch`, Playwright refuses to `tap`.
  test.use({ viewport: { width: 1024, height: 768 }, hasTouch: true })

  test('shows the names of files next to the details', async ({ page, tavro }) => {
    await openFiles(page, tavro)
    await row(page, 'Books to read.txt').tap()
    await expect(button(page, 'Download file')).toBeVisible()
    const name = page.locator('.file-row').getByText('Books to read.txt')
    // If the text were wider than its element, the end of the name would be hidden next to the
    // open details.
    expect(await name.evaluate((element) => element.scrollWidth > element.clientWidth)).toBe(false)
  })

  test('Back returns from a selection, a search and a folder, one after the other', async ({ page, tavro }) => {
    await openFiles(page, tavro)
    await row(page, 'Home').first().tap()
    await expect(page.getByRole('heading', { name: 'Home' })).toBeVisible()
    const search = page.getByRole('searchbox')
    await search.tap()
    await page.keyboard.type('a')
    await button(page, 'Select files').tap()
    const selection = page.getByRole('group', { name: 'File selection' })
    await expect(selection).toBeVisible()
    // Each step back undoes one layer only. The checks after it make sure that the layers below
    // are still there: the search text after the selection, and the folder after the search.
    await page.goBack()
    await expect(selection).toBeHidden()
    await expect(search).toHaveValue('a')
    await page.goBack()
    await expect(search).toHaveValue('')
    await expect(page.getByRole('heading', { name: 'Home' })).toBeVisible()
    await page.goBack()
    await expect(page.getByRole('heading', { name: 'All files' })).toBeVisible()
    // Leaves the files and returns to the view from before.
    await page.goBack()
    await expect(page.getByRole('heading', { name: 'Inbox' })).toBeVisible()
  })
})

test.describe('on a phone', () => {
  test.use({ viewport: { width: 390, height: 800 }, hasTouch: true })

  test('shows long names in full, so that files can be told apart', async ({ page, tavro, mail }) => {
    const { files } = mail.account('mira@tavro.test')
    files.add({ ...files.find('Books to read.txt')!, name: 'Invoice for the boathouse roof 2026-130.txt' })
    await openFiles(page, tavro)
    const name = page.getByText('Invoice for the boathouse roof 2026-130.txt')
    await expect(name).toBeVisible()
    // A name that is too long for the narrow screen has to wrap. Its number at the end, which
    // distinguishes similar files, would be the first part to be cut off.
    expect(await name.evaluate((element) => element.scrollWidth > element.clientWidth)).toBe(false)
  })

  test('shows what a search finds while the keyboard is open', async ({ page, tavro }) => {
    await openFiles(page, tavro)
    await row(page, 'Home').first().tap()
    await page.getByRole('searchbox').tap()
    // The emulated phone has no keyboard on the screen, so the test reduces the height as an open
    // keyboard would.
    await page.setViewportSize({ width: 360, height: 400 })
    await page.keyboard.type('a')
    await expect(page.locator('.file-row').first()).toBeInViewport({ ratio: 1 })
  })

  test('the keyboard makes room for the people that a search finds', async ({ page, tavro }) => {
    await openFiles(page, tavro)
    await button(page, 'Details for Home').tap()
    await button(page, 'Manage sharing').tap()
    const field = page.getByLabel('Find a person or group')
    await field.tap()
    await page.keyboard.type('jonas')
    await page.keyboard.press('Enter')
    // On a phone, the keyboard closes when the field loses the focus, which leaves its space to
    // the results.
    await expect(field).not.toBeFocused()
    await expect(page.getByRole('button', { name: /^jonas/ })).toBeVisible()
  })
})
