/*
 * Tests the design previews that are chosen by query parameters in the address: concepts, theme
 * lab and brand study. The tests open an address, switch looks with the page's own controls, and
 * compare the address, the pictures and the styles left on the body. The last one walks through
 * mail, calendar, files and contacts of the concept study to see that changes survive a switch of
 * the look.
 */
import { expect, type Page } from '@playwright/test'
import { test } from './page.ts'

const parameter = (page: Page, name: string) => new URL(page.url()).searchParams.get(name)
const section = (page: Page, name: string) =>
  page.getByRole('navigation', { name: 'Applications' }).getByRole('button', { name }).first().click()

test('each look has its own appearance and its own address, and Back returns from it', async ({ page, tavro }) => {
  await page.goto(tavro.url)
  const looks = [
    ...['lucent', 'vector', 'ember', 'aperture', 'alloy'].map((name) => `concept=${name}`),
    ...['0', '1', '2', '3', '4', '07', '9', '10'].map((id) => `theme-lab=${id}`),
    ...['1', '2', '3', '4', '5'].map((option) => `brand-study&workspace=classic&option=${option}`),
    ...['1', '2', '3', '4'].map((option) => `brand-study&round=2&workspace=classic&option=${option}`),
  ]
  // Holds the pictures as text because a set compares buffers by identity, so equal pictures would
  // count as different ones.
  const pictures = new Set<string>()
  for (const look of looks) {
    await page.goto(`${tavro.url}?${look}`)
    // Without waiting for the messages, two looks could be photographed while still empty and
    // wrongly count as equal.
    await expect(page.locator('.message-row').first()).toBeVisible()
    pictures.add((await page.screenshot({ animations: 'disabled' })).toString('base64'))
  }
  // Two looks with exactly the same picture would make the set smaller than the list.
  expect(pictures.size).toBe(looks.length)

  await page.goto(tavro.url)
  await page.goto(`${tavro.url}?concept`)
  // The parameter without a value must be completed to the default look. This is polled because
  // the page changes its address only after loading.
  await expect.poll(() => parameter(page, 'concept')).toBe('lucent')
  await page.getByRole('button', { name: '03 Ember' }).click()
  expect(parameter(page, 'concept')).toBe('ember')
  // A single step back from Ember must reach the sign-in page opened before the study, so neither
  // the default nor the click may add an entry to the history.
  await page.goBack()
  await expect(page.getByLabel('Email or username')).toBeVisible()
})

test('the theme lab opens the style in the address, steps through all of them, and removes the previous one completely', async ({
  page,
  tavro,
}) => {
  await page.goto(`${tavro.url}?theme-lab=07&workspace=classic`)
  const styleSelect = page.getByLabel('Preview style')
  // The address says "07", but the select and the address must both end up with the plain number
  // 7.
  await expect(styleSelect).toHaveValue('7')
  expect(parameter(page, 'theme-lab')).toBe('7')
  // Iterating over an inline style yields the names of its properties, so this counts the lab's
  // variables that are set on the body at the moment.
  const colors = () => page.evaluate(() => [...document.body.style].filter((name) => name.startsWith('--lab-')).length)
  expect(await colors()).toBe(19)
  await styleSelect.selectOption('10')
  // Stepping wraps around: after 10 comes 1, not the original style 0. Backwards, 0 is followed by
  // 10, as checked at the end.
  await page.getByRole('button', { name: 'Next theme' }).click()
  await expect(styleSelect).toHaveValue('1')
  await styleSelect.selectOption('0')
  expect(await colors()).toBe(0)
  await expect(page.locator('body')).toHaveAttribute('data-theme-lab', 'original')
  await expect(page.getByLabel('Same colors')).toBeDisabled()
  const ends = ['.review', '.app'].map((part) =>
    page.locator(part).evaluate((box) => box.getBoundingClientRect().bottom),
  )
  // Both boxes must end at the same height, so the set of their bottom edges has one element.
  expect(new Set(await Promise.all(ends)).size).toBe(1)
  await page.getByRole('button', { name: 'Previous theme' }).click()
  await expect(styleSelect).toHaveValue('10')
})

test('the concept study keeps changes when the look is switched', async ({ page, tavro }) => {
  await page.goto(`${tavro.url}?concept`)
  const inbox = page.getByRole('button', { name: /^Inbox \d/ })
  // The text has no space before the number: "Inbox12" becomes 12. The pattern above contains a
  // space because it matches the accessible name.
  const unread = Number((await inbox.textContent())?.replace('Inbox', ''))
  await page.locator('.message-row').nth(1).click()
  // Opening an unread message marks it as read, which lowers the count by one.
  await expect(inbox).toHaveText(`Inbox${unread - 1}`)
  await page.locator('.message-row').nth(2).click({ button: 'right' })
  await expect(page.getByRole('menu')).toBeVisible()
  await page.keyboard.press('Escape')

  await section(page, 'Calendar')
  // Hides the Family calendar. Saving an event in it must show it again, which is checked after
  // the dialog has closed.
  await page.getByLabel('Family').click()
  await page.getByRole('button', { name: 'New Event' }).click()
  await page.getByLabel('Event title').fill('Late call')
  await page.getByLabel('Time').fill('21:00')
  await page.getByRole('dialog').getByLabel('Calendar').selectOption('Family')
  await page.getByRole('button', { name: 'Save' }).click()
  await expect(page.getByLabel('Family')).toBeChecked()
  const calendar = page.getByLabel('Calendar workspace')
  await expect(calendar.getByText('Late call')).toBeHidden()
  // The event was created in another look. Finding it in the agenda of this one shows that the
  // looks share their data.
  await page.getByRole('button', { name: '05 Alloy' }).click()
  await page.getByLabel('Calendar view').getByRole('button', { name: 'Agenda' }).click()
  await expect(calendar.getByText('Late call')).toBeVisible()

  await section(page, 'Files')
  await page.getByRole('button', { name: 'Preview Meeting notes.txt' }).click()
  await expect(page.getByLabel('File preview').getByRole('heading', { name: 'Meeting notes' })).toBeVisible()

  await section(page, 'Contacts')
  await page.getByRole('button', { name: 'Write email' }).click()
  await expect(page.getByRole('textbox', { name: 'Recipient' })).toHaveValue(/@.*\.example$/)
})
