import { expect, type Page } from '@playwright/test'
import { HOSTILE } from '../web/safe-html/test-hostile-message.ts'
import { signIn, test } from './page.ts'

const LINE = 'A quiet week by the lake, with long walks, good bread and no telephone at all. '
const column = `<td width="280" style="padding:0 30px"><h2>News from the lake</h2><p>${LINE.repeat(3)}</p></td>`
const NEWSLETTER = `<table width="640" role="presentation"><tr>${column.repeat(2)}</tr></table>`

function letter(subject: string, html: string): string {
  const headers = ['From: Stranger <stranger@example.net>', 'To: mira@tavro.test', `Subject: ${subject}`]
  return [...headers, 'MIME-Version: 1.0', 'Content-Type: text/html; charset=utf-8', '', html, '']
    .join('\n')
    .replaceAll('\n', '\r\n')
}

async function open(page: Page, subject: string) {
  await page.getByText(subject).first().click()
  await expect(page.getByRole('heading', { name: subject })).toBeVisible()
  return page.frameLocator('iframe[title="Email content"]').locator('body')
}

test('a hostile message reaches neither the page nor the network', { tag: ['@cyrus', '@dovecot'] }, async ({
  page,
  tavro,
  samples,
}) => {
  await samples.deliver('mira@tavro.test', letter('You have won', HOSTILE))
  const foreign: string[] = []
  page.on('request', (request) => {
    if (/^https?:/.test(request.url()) && !request.url().startsWith(tavro.url)) foreign.push(request.url())
  })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const body = await open(page, 'You have won')
  await body.getByText('Press me').click()
  await expect(body).toContainText('The text.')
  expect(await page.evaluate(() => 'hacked' in window)).toBe(false)
  expect(page.url().startsWith(tavro.url)).toBe(true)
  expect(foreign).toEqual([])

  await page.getByRole('button', { name: 'Show images' }).click()
  await expect.poll(() => foreign.sort()).toEqual(['https://a.invalid/photo.png', 'https://a.invalid/pixel.gif'])
})

test('a wide newsletter fits a narrow pane, or scrolls the pane in its own size', {
  tag: ['@cyrus', '@dovecot'],
}, async ({ page, tavro, samples }) => {
  await samples.deliver('mira@tavro.test', letter('The lake letter', NEWSLETTER))
  await page.setViewportSize({ width: 440, height: 844 })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const body = await open(page, 'The lake letter')
  const pane = page.locator('.reader-scroll')
  const overflow = () => pane.evaluate((element) => element.scrollWidth - element.clientWidth)
  await expect(body.getByRole('heading').first()).toBeVisible()
  expect(await overflow()).toBe(0)
  await page.getByRole('button', { name: 'Actual size' }).click()
  await expect.poll(overflow).toBeGreaterThan(200)
  await page.getByRole('button', { name: 'Fit to pane' }).click()
  await expect.poll(overflow).toBe(0)
})
