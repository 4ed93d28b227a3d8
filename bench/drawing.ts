import type { Browser, Page } from 'playwright-core'
import { buildPage } from '../tools/build.ts'
import { startLargeMailServer } from './mail-server.ts'
import { trace } from './main-thread-tasks.ts'
import { openInbox } from './open-inbox.ts'
import { median } from './ratio.ts'
import type { Measurement } from './run.ts'

const RUNS = 7
/** After this time, the page has been drawn. */
const PAUSE_MS = 300
const PLAIN = '*, ::backdrop { backdrop-filter: none !important; background-image: none !important }'
/** How often an animation is drawn depends on how busy the machine is. */
const STILL = '*, ::backdrop { animation: none !important }'

/**
 * Measures how much the browser has to do to draw the page after its layout, relative to the same page without gradients.
 * Other threads than the page's main thread do this, but users wait for it as well.
 */
export async function drawing(): Promise<Measurement[]> {
  await buildPage()
  const { browser, page, close } = await openInbox(await startLargeMailServer({ messages: 100 }))
  await page.locator('.message-row').first().waitFor()
  const inbox = await compareWithPlainPage(browser, page)
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: 'Week', exact: true }).click()
  const week = await compareWithPlainPage(browser, page)
  const newUser = await (await browser.newContext()).newPage()
  await newUser.goto(page.url())
  await newUser.getByLabel('Password').waitFor()
  const signingIn = await compareWithPlainPage(browser, newUser)
  await close()
  const unit = 'relative to the same page without gradients and filters'
  return [
    { name: `drawing the Inbox, ${unit}`, ratio: inbox, limit: 2.5 },
    { name: `drawing a week of the calendar, ${unit}`, ratio: week, limit: 2.7 },
    { name: `drawing the sign-in form, ${unit}`, ratio: signingIn, limit: 4 },
  ]
}

async function compareWithPlainPage(browser: Browser, page: Page): Promise<number> {
  await page.addStyleTag({ content: STILL })
  const times: number[] = []
  const plainTimes: number[] = []
  for (let run = 0; run < RUNS; run++) {
    times.push(await measureDrawing(browser, page))
    const style = await page.addStyleTag({ content: PLAIN })
    plainTimes.push(await measureDrawing(browser, page))
    await style.evaluate((element) => element.parentNode!.removeChild(element))
  }
  return median(times) / median(plainTimes)
}

/** Hides and shows the page, and returns the processor time that drawing it takes, in milliseconds. */
async function measureDrawing(browser: Browser, page: Page): Promise<number> {
  const setHidden = async (hidden: boolean) => {
    await page.evaluate((hidden) => document.documentElement.toggleAttribute('hidden', hidden), hidden)
    await page.waitForTimeout(PAUSE_MS)
  }
  await setHidden(true)
  const events = await trace(browser, page, () => setHidden(false), ['cc', 'devtools.timeline', 'viz'])
  return events
    .filter(({ name }) => name === 'RasterTask' || name === 'DirectRenderer::DrawFrame')
    .reduce((sum, { tdur = 0 }) => sum + tdur / 1000, 0)
}
