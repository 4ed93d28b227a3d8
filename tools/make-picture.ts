import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { accountButton, signIn } from '../e2e/page.ts'
import { startTavro, testServer } from '../e2e/tavro.ts'
import { sampleAccounts } from '../mailserver/samples/sample-accounts.ts'
import { startMailServer } from '../mailserver/server.ts'
import { buildPage } from './build.ts'
import { chromiumPath } from './chromium.ts'

/** Updates the screenshot in the README: `npm run picture`. */

const SCREENSHOT_PATH = join(import.meta.dirname, '../docs/inbox.webp')
const QUALITY = 0.85

await buildPage()
const accounts = sampleAccounts(new Date())
const mail = await startMailServer({ accounts, followsStandards: true })
const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
const browser = await chromium.launch({ executablePath: chromiumPath() })
const page = await browser.newPage({
  viewport: { width: 1360, height: 800 },
  deviceScaleFactor: 2,
  timezoneId: 'Europe/Stockholm',
})
await page.goto(tavro.url)
await signIn(page, accounts[0]!.login)
await page.getByRole('listitem', { name: 'Invitation: Site visit' }).click()
await page.getByRole('button', { name: 'Accept' }).waitFor()
await accountButton(page).locator('img').waitFor()
// Otherwise the row below the mouse would show its buttons.
await page.mouse.move(0, 0)
mkdirSync(dirname(SCREENSHOT_PATH), { recursive: true })
writeFileSync(SCREENSHOT_PATH, await convertToWebp(page, await page.screenshot()))
await browser.close()
await tavro.close()
await mail.close()

/** WebP images are a third of the size of PNG images, but the browser can't take screenshots in that format. */
async function convertToWebp(page: Page, screenshot: Buffer): Promise<Buffer> {
  const encoded = await page.evaluate(
    async ([png, quality]) => {
      const image = new Image()
      image.src = `data:image/png;base64,${png}`
      await image.decode()
      const canvas = document.createElement('canvas')
      canvas.width = image.width
      canvas.height = image.height
      canvas.getContext('2d')!.drawImage(image, 0, 0)
      return canvas.toDataURL('image/webp', quality).split(',')[1]!
    },
    [screenshot.toString('base64'), QUALITY] as const,
  )
  return Buffer.from(encoded, 'base64')
}
