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
