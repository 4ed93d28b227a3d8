import type { Page } from 'playwright-core'
import { composeLetter } from '../mailserver/samples/letter.ts'
import { newsletters } from '../mailserver/samples/newsletters.ts'
import { buildPage } from '../tools/build.ts'
import { startGreatMailServer } from './mail-server.ts'
import { mainTasks } from './main-tasks.ts'
import { openInbox } from './open-inbox.ts'
import { median } from './ratio.ts'
import type { Measurement } from './run.ts'

const RUNS = 5
const LENGTH = 100_000
const MOST_FOR_A_TASK = 50

/** How long a great newsletter holds up the page while it opens. */
export async function newsletter(): Promise<Measurement[]> {
  await buildPage()
  const mail = await startGreatMailServer({ messages: 50 })
  const pages = newsletters.map(({ html = '' }) => html)
  const html = Array.from({ length: LENGTH / pages.join('').length + 1 }, () => pages.join('')).join('')
  const letter = { ...newsletters[0]!, text: undefined, html: html.slice(0, html.indexOf('</html>', LENGTH)) }
  for (let run = 0; run <= RUNS; run++)
    mail.deliver(composeLetter({ ...letter, id: `great-${run}`, subject: `Great letter ${run}` }, new Date()))
  const { browser, page, close } = await openInbox(mail)
  await openLetter(page, RUNS)
  const longest: number[] = []
  for (let run = 0; run < RUNS; run++) {
    const tasks = await mainTasks(browser, page, () => openLetter(page, run))
    longest.push(Math.max(...tasks))
  }
  await close()
  return [
    {
      name: `a newsletter of ${LENGTH / 1000} kB opened: longest task, over 50 ms`,
      ratio: median(longest) / MOST_FOR_A_TASK,
      most: 1,
    },
  ]
}

async function openLetter(page: Page, run: number): Promise<void> {
  const subject = `Great letter ${run}`
  await page.locator('.message-row', { hasText: subject }).click({ position: { x: 100, y: 10 } })
  await page.waitForFunction((text) => {
    const frame = document.querySelector<HTMLIFrameElement>('.letter iframe')
    const isOpen = document.querySelector('.reading-hero h2')?.textContent === text
    return isOpen && frame && frame.offsetHeight > 1000
  }, subject)
  await page.waitForTimeout(500)
}
