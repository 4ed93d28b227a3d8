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
const MAX_TASK_MS = 50

/** Measures the longest task when a large newsletter is opened. */
export async function newsletter(): Promise<Measurement[]> {
  await buildPage()
  const mail = await startLargeMailServer({ messages: 50 })
  const pages = newsletters.map(({ html = '' }) => html)
  const html = Array.from({ length: HTML_LENGTH / pages.join('').length + 1 }, () => pages.join('')).join('')
  const message = { ...newsletters[0]!, text: undefined, html: html.slice(0, html.indexOf('</html>', HTML_LENGTH)) }
  for (let run = 0; run <= RUNS; run++)
    mail.deliver(composeMessage({ ...message, id: `great-${run}`, subject: `Great letter ${run}` }, new Date()))
  const { browser, page, close } = await openInbox(mail)
  await openMessage(page, RUNS)
  const longest: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const tasks = await measureTasks(browser, page, () => openMessage(page, run))
    longest.push(Math.max(...tasks))
  }
  await close()
  return [
    {
      name: `longest task when opening a newsletter of ${HTML_LENGTH / 1000} kB, relative to 50 ms`,
      ratio: median(longest) / MAX_TASK_MS,
      limit: 1,
    },
  ]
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
