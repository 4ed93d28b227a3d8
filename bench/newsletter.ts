import type { Page } from 'playwright-core'
import { newsletters } from '../mailserver/samples/newsletters.ts'
import { composeMessage } from '../mailserver/samples/sample-message.ts'
import { buildPage } from '../tools/build.ts'
import { startLargeMailServer } from './mail-server.ts'
import { measureTasks } from './main-thread-tasks.ts'
import { openInbox } from './open-inbox.ts'
import { median } from './ratio.ts'
import type { Measurement } from './run.ts'

const RUNS = 5
const HTML_LENGTH = 100_000
const PARSE_COUNT = 10

/** Measures the longest task when a large newsletter is opened. */
export async function newsletter(): Promise<Measurement[]> {
  await buildPage()
  const mail = await startLargeMailServer({ messages: 50 })
  const html = largeNewsletter()
  for (let run = 0; run <= RUNS; run++) {
    // The page would reuse what it has parsed if two messages had the same HTML.
    const message = { ...newsletters[0]!, text: undefined, html: `${html}<p>${run}</p>` }
    mail.deliver(composeMessage({ ...message, id: `great-${run}`, subject: `Great letter ${run}` }, new Date()))
  }
  const { browser, page, close } = await openInbox(mail)
  const longestTask = async (act: () => Promise<unknown>) => Math.max(...(await measureTasks(browser, page, act)))
  await openMessage(page, RUNS)
  const times = { opening: [] as number[], parsing: [] as number[] }
  for (let run = 0; run < RUNS; run++) {
    times.opening.push(await longestTask(() => openMessage(page, run)))
    times.parsing.push(await longestTask(() => parseRepeatedly(page, html)))
  }
  await close()
  return [
    {
      name: `longest task when opening a newsletter of ${HTML_LENGTH / 1000} kB, relative to parsing it ${PARSE_COUNT} times`,
      ratio: median(times.opening) / median(times.parsing),
      limit: 1.5,
    },
  ]
}

function largeNewsletter(): string {
  const pages = newsletters.map(({ html }) => html).join('')
  const html = pages.repeat(HTML_LENGTH / pages.length + 1)
  return html.slice(0, html.indexOf('</html>', HTML_LENGTH))
}

async function parseRepeatedly(page: Page, html: string): Promise<void> {
  await page.evaluate(
    ({ source, count }) => {
      for (let time = 0; time < count; time++) new DOMParser().parseFromString(source, 'text/html')
    },
    { source: html, count: PARSE_COUNT },
  )
}

async function openMessage(page: Page, run: number): Promise<void> {
  const subject = `Great letter ${run}`
  await page.locator('.message-row', { hasText: subject }).click({ position: { x: 100, y: 10 } })
  await page.waitForFunction((text) => {
    const frame = document.querySelector<HTMLIFrameElement>('.letter iframe')
    const isOpen = document.querySelector('.reading-hero h2')?.textContent === text
    return isOpen && frame && frame.offsetHeight > 1000
  }, subject)
  await page.waitForTimeout(500)
}
