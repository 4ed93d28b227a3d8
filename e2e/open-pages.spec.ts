import { expect, type Page } from '@playwright/test'
import { account, signIn, test } from './page.ts'

const rows = (page: Page) => page.locator('.message-row')
const footer = (page: Page) => page.locator('.list-footer').first()

test('a tab whose sign-in has ended goes on with the one of another tab, and with its own work', async ({
  context,
  tavro,
}) => {
  const [one, other] = [await context.newPage(), await context.newPage()]
  await one.goto(tavro.url)
  await signIn(one, 'mira@tavro.test')
  await other.goto(tavro.url)
  await other.getByRole('button', { name: 'Contacts', exact: true }).click()
  await other.getByRole('button', { name: 'New Contact' }).click()
  await other.getByLabel('Display name').fill('Bo Boatman')

  await context.clearCookies()
  for (const tab of [one, other]) {
    await tab.evaluate(() => window.dispatchEvent(new Event('focus')))
    await expect(tab.getByLabel('Email or username')).toBeVisible({ timeout: 30_000 })
  }
  await signIn(one, 'mira@tavro.test')
  await other.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(other.getByLabel('Display name')).toHaveValue('Bo Boatman')
  await other.getByRole('button', { name: 'Save contact' }).click()
  await expect(other.getByLabel('Display name')).toBeHidden()
  await expect(account(one)).toContainText('mira@tavro.test')
})

test('an open page tells that Tavro was updated, and offers the new one', async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await expect(rows(page).first()).toBeVisible()
  await page.route('**/api/**', async (route) => {
    const response = await route.fetch().catch(() => null)
    if (!response) return
    await route.fulfill({ response, headers: { ...response.headers(), 'x-tavro-page': 'newer' } }).catch(() => {})
  })
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(page.getByText('Tavro was updated.')).toBeVisible()
  await page.unrouteAll()
  await page.getByRole('button', { name: 'Reload', exact: true }).click()
  await expect(rows(page).first()).toBeVisible()
  await expect(page.getByText('Tavro was updated.')).toBeHidden()
})

test.describe('left open for days', () => {
  test('the calendar goes along with the day, and stays on another one that was chosen', async ({ page, tavro }) => {
    await page.clock.install({ time: new Date('2026-12-24T22:00:00Z') })
    await page.goto(tavro.url)
    await signIn(page, 'mira@tavro.test')
    await page.getByRole('button', { name: 'Calendar', exact: true }).click()
    const hero = page.getByLabel('Day overview').nth(1)
    await expect(hero).toContainText('24')
    await page.clock.fastForward('03:00:00')
    await page.clock.runFor('01:01')
    await expect(hero).toContainText('25')
    await page.getByRole('button', { name: /^Next/ }).first().click()
    await expect(hero).toContainText('26')
    await page.clock.fastForward('48:00:00')
    await page.clock.runFor('01:01')
    await expect(hero).toContainText('26')
  })

  test('after a journey the mail tells its times on the new clock', async ({ page, tavro }) => {
    await page.clock.install()
    await page.goto(tavro.url)
    await signIn(page, 'mira@tavro.test')
    const time = rows(page).first().locator('time')
    const before = await time.textContent()
    const devtools = await page.context().newCDPSession(page)
    await devtools.send('Emulation.setTimezoneOverride', { timezoneId: 'Asia/Tokyo' })
    await page.clock.runFor('01:01')
    await expect(time).not.toHaveText(before!)
  })

  test('a mail server that is away is told, with the time since when, until it is back', async ({ page, tavro }) => {
    await page.clock.install()
    await page.goto(tavro.url)
    await signIn(page, 'mira@tavro.test')
    await expect(footer(page)).toContainText('Connected mail')
    await page.route('**/api/mail-state*', (route) => route.abort())
    await expect(async () => {
      await page.clock.runFor('00:10')
      await expect(footer(page)).toContainText(/No connection since \d/, { timeout: 100 })
    }).toPass()
    await page.unrouteAll()
    await page.clock.runFor('00:11')
    await expect(footer(page)).toContainText('Connected mail')
  })
})

test('an open message that another device deletes says so', { tag: ['@cyrus', '@dovecot'] }, async ({
  page,
  tavro,
  samples,
}) => {
  const subject = `Going ${Date.now()}`
  await samples.deliver('mira@tavro.test', `From: Cy <cy@shop.example>\r\nSubject: ${subject}\r\n\r\nHello\r\n`)
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await rows(page).filter({ hasText: subject }).click()
  await expect(page.getByText('Hello').last()).toBeVisible()
  await samples.remove('mira@tavro.test', subject)
  await page.evaluate(() => window.dispatchEvent(new Event('focus')))
  await expect(page.getByText('This message was deleted on another device.')).toBeVisible({ timeout: 20_000 })
})
