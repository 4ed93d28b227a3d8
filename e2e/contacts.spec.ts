import { expect } from '@playwright/test'
import { signIn, test } from './page.ts'

test.beforeEach(async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
})

test('three letters find people and groups, and a group adds only who is not addressed yet', async ({ page }) => {
  await page.getByRole('button', { name: 'Compose new message' }).click()
  const to = page.getByRole('combobox', { name: 'Recipient' })
  await page.getByRole('combobox', { name: 'Cc', exact: true }).fill('Jonas <JONAS@tavro.test>')
  await to.pressSequentially('astr')
  await expect(page.getByRole('option')).toContainText(['Astrid'])
  await to.fill('')
  await to.pressSequentially('fami')
  await page.getByRole('option', { name: 'Family Contact group' }).click()
  const review = page.getByRole('dialog', { name: 'Review group recipients' })
  await expect(review).toContainText('1 already-addressed or duplicate recipient was excluded.')
  await review.getByRole('button', { name: 'Add 2 to To' }).click()
  await expect(to).toHaveValue(/^\S+@\S+, \S+@\S+, $/)
  await expect(to).toBeFocused()
})

test('a sorted list comes by itself, and stands where it was left', async ({ page }) => {
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  const rows = page.locator('.contact-row')
  await expect(rows).toHaveCount(25)
  await page.getByRole('button', { name: 'Sort & filter' }).click()
  await page.getByLabel('Sort contacts').selectOption('Last name A to Z')
  await page.getByLabel('Show alphabetical headings').check()
  await page.getByRole('button', { name: 'Done' }).click()
  await expect(page.getByRole('heading', { name: 'A', exact: true })).toBeVisible()
  await expect(async () => {
    await rows.last().scrollIntoViewIfNeeded()
    expect(await rows.count()).toBeGreaterThan(200)
  }).toPass({ intervals: [20] })
  const row = rows.nth(150)
  await row.click()
  await expect(page.getByLabel('Contact details').getByRole('heading', { level: 2 })).toHaveText(
    (await row.locator('strong').textContent()) ?? '',
  )
  const place = await row.boundingBox()
  await page.getByRole('button', { name: 'Mail', exact: true }).click()
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  expect(await row.boundingBox()).toEqual(place)
})
