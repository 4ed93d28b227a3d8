import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { chromium, type Page } from 'playwright-core'
import { account, signIn } from '../e2e/page.ts'
import { startTavro, testServer } from '../e2e/tavro.ts'
import { sampleAccounts } from '../mailserver/samples/index.ts'
import { startMailServer } from '../mailserver/server.ts'
import { buildPage } from './build.ts'
import { chromiumPath } from './chromium.ts'

/** Takes the picture of the README anew, once the page looks different: `npm run picture`. */

const PICTURE = join(import.meta.dirname, '../docs/inbox.webp')
const QUALITY = 0.85

await buildPage()
const accounts = sampleAccounts(new Date())
const mail = await startMailServer({ accounts, metadata: true })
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
await account(page).locator('img').waitFor()
// Away from the rows, which would offer what can be done with one.
await page.mouse.move(0, 0)
mkdirSync(dirname(PICTURE), { recursive: true })
writeFileSync(PICTURE, await small(page, await page.screenshot()))
await browser.close()
await tavro.close()
await mail.close()

/** The browser can write WebP, a third of the size, but takes no screenshots in it. */
async function small(page: Page, screenshot: Buffer): Promise<Buffer> {
  const encoded = await page.evaluate(
    async ([png, quality]) => {
      const picture = new Image()
      picture.src = `data:image/png;base64,${png}`
      await picture.decode()
      const canvas = document.createElement('canvas')
      canvas.width = picture.width
      canvas.height = picture.height
      canvas.getContext('2d')!.drawImage(picture, 0, 0)
      return canvas.toDataURL('image/webp', quality).split(',')[1]!
    },
    [screenshot.toString('base64'), QUALITY] as const,
  )
  return Buffer.from(encoded, 'base64')
}
