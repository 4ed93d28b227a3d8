import { expect, type Page } from '@playwright/test'
import { signIn, test } from './page.ts'

test.beforeEach(async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
})

test('the row that somebody reads stands still while days come above it, and through a refresh', async ({ page }) => {
  await page.getByRole('button', { name: 'Agenda', exact: true }).click()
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

test('days are turned and weeks are scrolled, and both come to rest on what the heading says', async ({ page }) => {
  const heading = page.locator('.calendar-header > h1')
  const today = await page.getByLabel('Calendar date').inputValue()
  const later = (days: number) => Temporal.PlainDate.from(today).add({ days })
  const pages = page.getByRole('region', { name: 'Day pages' })
  for (const days of [1, 2]) {
    await pages.press('ArrowRight')
    await expect(page.getByLabel('Calendar date')).toHaveValue(later(days).toString())
  }
  await expect(page.locator('.calendar-day-page:not([inert]) .today-date')).toContainText(String(later(2).day))
  await expect.poll(() => pages.evaluate((pager) => pager.scrollLeft / pager.clientWidth)).toBe(1)

  await page.getByRole('button', { name: 'Month', exact: true }).click()
  const weeks = page.getByRole('region', { name: 'Month weeks' })
  const first = weeks.getByRole('button').first()
  const before = await first.getAttribute('aria-label')
  await weeks.hover()
  await page.mouse.wheel(0, 144)
  await expect(first).not.toHaveAttribute('aria-label', before!)
  await expect.poll(() => weeks.evaluate((area) => (area.scrollTop / area.clientHeight) * 6)).toBe(3)
  await page.getByRole('button', { name: 'Next month' }).click()
  const shown = later(2).add({ months: 1 })
  await expect(heading).toContainText(shown.toLocaleString('en-US', { month: 'long', calendar: 'iso8601' }))
  await expect(weeks.getByRole('button', { pressed: true })).toHaveAccessibleDescription(/^\d+ events?, \d+ tasks?$/)
})

async function firstRow(page: Page) {
  const day = await page.locator('.agenda-timeline').evaluate((scroller) => {
    const { top } = scroller.getBoundingClientRect()
    const rows = [...scroller.querySelectorAll<HTMLElement>('[data-day]')]
    return rows.find((row) => row.getBoundingClientRect().bottom > top + 12)?.dataset.day
  })
  return page.locator(`[data-day="${day}"]`)
}
