/*
 * Fills a mailbox with 1,700 messages and scrolls through them in a browser, checking that few
 * rows are rendered and that the right ones appear. It then opens the calendar and returns, which
 * must not change the position, and finally deletes messages at the server to see the list shrink.
 */
import { expect } from '@playwright/test'
import { startBackend } from './backend.ts'
import { seedMessages, signIn, test } from './page.ts'
import { startTavro } from './tavro.ts'

const ANN = 'ann@tavro.test'
const COUNT = 1700

test('a long list renders any position, and keeps it while the calendar is open', async ({ page }) => {
  test.slow()
  const mail = await startBackend('development', [
    { login: ANN, password: 'tavro', displayName: 'Ann', messages: seedMessages(COUNT) },
  ])
  const tavro = await startTavro([mail.entry])
  await page.goto(tavro.url)
  await signIn(page, ANN)
  const list = page.locator('.mail-list')
  // Reaching the end once isn't enough, since the list grows while it loads. Scrolling is repeated
  // until all messages are counted.
  await expect(async () => {
    await list.evaluate((element) => element.scrollTo(0, element.scrollHeight))
    await expect(page.getByText('1,700 of 1,700 messages')).toBeVisible({ timeout: 50 })
  }).toPass({ intervals: [20] })
  await expect.poll(() => page.locator('.message-row').count()).toBeLessThan(200)

  /** Returns the message at the upper edge. */
  const firstVisible = () =>
    list.evaluate((element) => {
      const { left, top } = element.getBoundingClientRect()
      return document
        .elementFromPoint(left + 100, top + 20)
        ?.closest('.message-row')
        ?.getAttribute('aria-label')
    })
  for (const fraction of [0.1, 0.9, 0.4]) {
    const top = await list.evaluate((element, part) => {
      element.scrollTo(0, part * element.scrollHeight)
      return element.scrollTop / element.scrollHeight
    }, fraction)
    // The label of a row ends in its number, which should match the scrolled fraction: at 0.4,
    // about 680 of 1,700. Polling gives the rows time to render.
    await expect
      .poll(async () => Math.abs(Number(/\d+$/.exec((await firstVisible()) ?? '')) - top * COUNT))
      .toBeLessThan(5)
  }
  await page.waitForTimeout(300)
  const before = await firstVisible()
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await expect(list).toBeHidden()
  await page.waitForTimeout(300)
  await page.getByRole('button', { name: 'Mail', exact: true }).click()
  await page.waitForTimeout(300)
  expect(await firstVisible()).toBe(before)

  // Rows that aren't rendered leave no gap when another program deletes them.
  const height = () => list.evaluate((element) => element.scrollHeight)
  const rowHeight = (await page.locator('.message-row').last().boundingBox())!.height
  const fullHeight = await height()
  // Letters 40 to 49 are far above the current position, so their rows aren't rendered.
  for (let number = 40; number < 50; number++) await mail.remove(ANN, `Letter ${number}`)
  await expect(page.getByText('1,690 of 1,690 messages')).toBeVisible({ timeout: 20_000 })
  // Shortly after midnight, the label of a day is among them, which makes the estimated height slightly different.
  expect(Math.abs((await height()) - (fullHeight - 10 * rowHeight))).toBeLessThan(rowHeight)
  await tavro.close()
  await mail.close()
})
