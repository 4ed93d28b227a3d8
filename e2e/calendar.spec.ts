import { expect, type Page } from '@playwright/test'
import { signIn, test } from './page.ts'

test.beforeEach(async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
})

test('the row that somebody reads stands still while days come above it, and through a refresh', async ({ page }) => {
  const timeline = page.getByRole('region', { name: 'Agenda timeline' })
  const dates = page.locator('.list-footer:visible > span').last()
  await expect(timeline).toHaveAttribute('aria-busy', 'false')
  const before = await dates.textContent()
  await timeline.hover()
  await expect(async () => {
    await page.mouse.wheel(0, -400)
    expect(await dates.textContent()).not.toBe(before)
  }).toPass({ intervals: [50] })
  const row = await firstRow(page)
  const place = await row.boundingBox()
  await expect(timeline).toHaveAttribute('aria-busy', 'false')
  expect(await row.boundingBox()).toEqual(place)

  await page.getByRole('button', { name: 'Refresh calendar' }).click()
  await expect(timeline).toHaveAttribute('aria-busy', 'true')
  await expect(timeline).toHaveAttribute('aria-busy', 'false')
  expect(await row.boundingBox()).toEqual(place)

  await page.getByRole('button', { name: 'Mail', exact: true }).click()
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  expect(await row.boundingBox()).toEqual(place)
})

async function firstRow(page: Page) {
  const day = await page.locator('.agenda-timeline').evaluate((scroller) => {
    const { top } = scroller.getBoundingClientRect()
    const rows = [...scroller.querySelectorAll<HTMLElement>('[data-day]')]
    return rows.find((row) => row.getBoundingClientRect().bottom > top + 12)?.dataset.day
  })
  return page.locator(`[data-day="${day}"]`)
}
