/*
 * Imports a calendar file whose first attempt fails, repeats the import, and then exports the same
 * calendar after a canceled download. Both halves share one page and the "Family" calendar, so the
 * export can be checked against the imported titles.
 */
import { readFile } from 'node:fs/promises'
import { expect } from '@playwright/test'
import { loseResponse, signIn, test } from './page.ts'

const MIRA = 'mira@tavro.test'

test('resumes an interrupted import, and exports the calendar to a file', async ({ page, tavro, mail }) => {
  const walks = Array.from({ length: 4 }, (_, index) => `Walk ${index + 1}`)
  // The walks take place on four days in a row: index 0 gives 20320510, index 3 gives 20320513.
  const entries = walks.map((walk, index) =>
    ['BEGIN:VEVENT', `UID:${walk}`, `SUMMARY:${walk}`, `DTSTART:203205${index + 10}T100000Z`, 'END:VEVENT'].join(
      '\r\n',
    ),
  )
  const text = ['BEGIN:VCALENDAR', 'VERSION:2.0', ...entries, 'END:VCALENDAR', ''].join('\r\n')
  await page.goto(tavro.url)
  await signIn(page, MIRA)
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()

  await page.getByRole('button', { name: 'Import calendar' }).click()
  await page.getByLabel('Import destination calendar').selectOption('Family')
  const file = { name: 'walks.ics', mimeType: 'text/calendar', buffer: Buffer.from(text) }
  await page.getByLabel('Calendar file to import').setInputFiles(file)
  await loseResponse(page, 'calendar-import')
  await page.getByRole('button', { name: 'Import 4 entries' }).click()
  await expect(page.getByText('0 imported. Stopped. Remaining entries are still selected.')).toBeVisible()
  // Escape asks before it discards the remaining entries, and the selection is still there after
  // going back.
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Keep reviewing' }).click()
  await page.getByRole('button', { name: 'Import 4 entries' }).click()
  await expect(page.getByText('4 imported.')).toBeVisible()
  await expect(page.getByRole('button', { name: 'Done' })).toBeFocused()
  const titles = mail
    .account(MIRA)
    .calendars.events.all()
    .map(({ content }) => String(content.title))
  // Compares the whole list, so an entry stored twice by the two attempts would fail here.
  expect(titles.filter((title) => title.startsWith('Walk '))).toEqual(walks)
  await page.getByRole('button', { name: 'Done' }).click()

  await page.getByRole('button', { name: 'Export calendar' }).click()
  await page.getByLabel('Calendar to export').selectOption('Family')
  // The handler neither answers nor continues the request, so the first download hangs until it is
  // canceled. `times: 1` lets the second one through.
  await page.route('**/api/calendar-export?*', () => {}, { times: 1 })
  await page.getByRole('button', { name: 'Download file' }).click()
  await page.getByRole('button', { name: 'Cancel download' }).click()
  // Starts to wait before the click, or a quick download could be missed.
  const downloading = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Download file' }).click()
  const exported = await readFile(await (await downloading).path(), 'utf8')
  for (const walk of walks) expect(exported).toContain(`SUMMARY:${walk}\r\n`)
})
