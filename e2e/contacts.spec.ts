import { expect } from '@playwright/test'
import { loseAnswer, signIn, test } from './page.ts'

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

test('a new contact whose answer was lost is there once, and can be changed, grouped and deleted', async ({ page }) => {
  const details = page.getByLabel('Contact details')
  const editor = page.locator('dialog.contact-editor')
  await page.getByRole('button', { name: 'Contacts', exact: true }).click()
  await loseAnswer(page, 'contact-action')
  await page.getByRole('button', { name: 'New Contact' }).click()
  await editor.getByLabel('Contact display name').fill('Zoë Quist')
  await editor.getByLabel('Contact email 1').fill('zoe@quist.example')
  await editor.getByRole('button', { name: 'Save contact' }).click()
  await expect(editor.getByRole('alert')).toContainText('could not connect')
  await editor.getByRole('button', { name: 'Save contact' }).click()
  await expect(details.getByRole('heading', { name: 'Zoë Quist' })).toBeVisible()

  await page.getByLabel('Search contacts').fill('zoe quist')
  await expect(page.locator('.contact-row')).toHaveCount(1)
  await page.locator('.contact-row').click()
  await details.getByRole('button', { name: 'Edit contact' }).click()
  await editor.getByRole('button', { name: 'More details' }).click()
  await editor.getByRole('button', { name: 'Add note' }).click()
  await editor.getByRole('button', { name: 'Contact info' }).click()
  await editor.getByRole('button', { name: 'Save contact' }).click()
  // The empty note is what is wrong, and it is in another section.
  await expect(editor.getByLabel('Contact note 1')).toBeFocused()
  await page.keyboard.type('Plays the harp')
  await editor.getByRole('button', { name: 'Save contact' }).click()
  await expect(details).toContainText('Plays the harp')

  await page.getByRole('button', { name: 'New group' }).click()
  await editor.getByLabel('Contact display name').fill('Harpists')
  await editor.getByLabel('Find group members').fill('quis')
  await editor.getByRole('button', { name: 'Add Zoë Quist to group' }).click()
  await editor.getByRole('button', { name: 'Save group' }).click()
  await expect(details.getByLabel('Group members')).toContainText('Zoë Quist')

  await details.getByRole('button', { name: 'Edit group' }).click()
  await editor.getByRole('button', { name: 'Delete group' }).click()
  await editor.getByRole('button', { name: 'Delete group permanently' }).click()
  await expect(page.getByText('Contact deleted.')).toBeVisible()
  await expect(page.locator('.contact-row', { hasText: 'Harpists' })).toHaveCount(0)
})
