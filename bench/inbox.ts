import type { Browser, Page } from 'playwright-core'
import { composeLetter } from '../mailserver/samples/letter.ts'
import { newsletters } from '../mailserver/samples/newsletters.ts'
import { MAIL } from '../server/jmap/capabilities.ts'
import { buildPage } from '../tools/build.ts'
import { askDirectly, type GreatMailServer, ownAccount, startGreatMailServer } from './mail-server.ts'
import { mainTasks } from './main-tasks.ts'
import { openFolder, openInbox } from './open-inbox.ts'
import { median } from './ratio.ts'
import type { Measurement } from './run.ts'

const ROWS = 5000
/** Of a list like this all rows are in the document. */
const FEW_ROWS = 600
const RUNS = 5
const MOST_BYTES = 700_000
const MOST_AGAIN = 30_000
/** Milliseconds after which a page has fetched all that somebody may open. */
const QUIET = 5000
/** Nobody notices a page that answers within it. */
const MOST_MILLISECONDS = 50

/** What the page loads until mail can be seen, and how long a great list keeps its user waiting. */
export async function inbox(): Promise<Measurement[]> {
  await buildPage()
  const mail = await startGreatMailServer({ messages: 3 * ROWS })
  const now = new Date()
  for (const letter of newsletters) mail.deliver(composeLetter(letter, now))
  const { browser, page, close } = await openInbox(mail)
  const bytes = await loadedBytes(page)
  const again = await sentAgain(page)
  const moved = await movement(page, mail)
  const opening = await longestTask(browser, page, (run) => openMessage(page, run + 1))
  const starring = await longestTask(browser, page, async (run) => () => star(page, run))
  const walking = await longestTask(browser, page, async () => () => walk(page))
  const leaving = await longestTask(browser, page, async () => () => visitFolder(page))
  const scrolling = await longestTask(browser, page, async () => () => scroll(page))
  const dragging = await longestTask(browser, page, async () => () => dragBar(page))
  const polling = await longestTask(browser, page, (run) => receiveMessage(page, mail.deliver, `Fresh bread ${run}`))
  const typing = await longestTask(browser, page, () => typeLetter(page))

  await close()
  return [
    { name: 'script, style and font until the Inbox shows, over 700 kB', ratio: bytes / MOST_BYTES, most: 1 },
    { name: 'all that is sent when the page is opened again, over 30 kB', ratio: again / MOST_AGAIN, most: 1 },
    { name: `a message opened beside ${ROWS} rows: longest task, over 50 ms`, ratio: opening, most: 1 },
    { name: `a star beside ${ROWS} rows: longest task, over 50 ms`, ratio: starring, most: 1 },
    { name: `the next message beside ${ROWS} rows: longest task, over 50 ms`, ratio: walking, most: 1 },
    { name: `from ${ROWS} rows to another folder and back: longest task, over 50 ms`, ratio: leaving, most: 1 },
    { name: `scrolling through ${ROWS} rows: longest task, over 50 ms`, ratio: scrolling, most: 1 },
    { name: `the same with the bar: longest task, over 50 ms`, ratio: dragging, most: 1 },
    { name: `pixels that rows move when mail comes or goes above them`, ratio: moved, most: 0 },
    { name: `a new message above ${ROWS} rows: longest task, over 50 ms`, ratio: polling, most: 1 },
    { name: `a letter typed in the search above ${ROWS} rows: longest task, over 50 ms`, ratio: typing, most: 1 },
  ]
}

async function loadedBytes(page: Page): Promise<number> {
  const seen = await page.waitForFunction(() => document.querySelector('.message-row') && performance.now())
  const shown = await seen.jsonValue()
  return page.evaluate(async (end) => {
    await document.fonts.ready
    const files = performance.getEntriesByType('resource') as PerformanceResourceTiming[]
    const counted = files.filter(({ name, startTime }) => startTime < end! && /\.(m?js|css|woff2)$/.test(name))
    return counted.reduce((sum, { decodedBodySize }) => sum + decodedBodySize, 0)
  }, shown)
}

/** Opens the page anew, and counts what comes over the network until it has all it wants. */
async function sentAgain(page: Page): Promise<number> {
  // The browser keeps what is fetched while the page has nothing else to do, and that comes late.
  await reopen(page)
  await page.waitForTimeout(QUIET)
  const network = await page.context().newCDPSession(page)
  let bytes = 0
  await network.send('Network.enable')
  network.on('Network.loadingFinished', ({ encodedDataLength }) => {
    bytes += encodedDataLength
  })
  const sent: number[] = []
  for (let run = 0; run < RUNS; run++) {
    bytes = 0
    await reopen(page)
    sent.push(bytes)
  }
  await network.detach()
  // A slow machine may still fetch for the first time what it keeps from then on.
  return median(sent)
}

async function reopen(page: Page): Promise<void> {
  const address = page.url()
  await page.goto('about:blank')
  await page.goto(address)
  await page.locator('.message-row').first().waitFor()
  await page.waitForLoadState('networkidle')
}

type Step = (run: number) => Promise<() => Promise<unknown>>

/** How long the longest task of a step takes, over the most it may. A step prepares itself and gives what is to be measured. */
async function longestTask(browser: Browser, page: Page, step: Step): Promise<number> {
  const longest: number[] = []
  for (let run = 0; run < RUNS; run++) {
    await loadRows(page)
    const act = await step(run)
    const tasks = await mainTasks(browser, page, async () => {
      await act()
      await page.waitForTimeout(300)
    })
    longest.push(Math.max(...tasks))
  }
  return median(longest) / MOST_MILLISECONDS
}

/** Scrolls to the end until enough rows are there, then back to the top. */
async function loadRows(page: Page, rows = ROWS): Promise<void> {
  await page.waitForFunction(
    (enough) => {
      const list = document.querySelector('.mail-list')!
      const loaded = /[\d,]+(?= of )/.exec(document.querySelector('.list-footer')?.textContent ?? '')
      const done = Number(loaded?.[0].replaceAll(',', '')) >= enough
      list.scrollTop = done ? 0 : list.scrollHeight
      return done
    },
    rows,
    { timeout: 120_000 },
  )
  await page.waitForTimeout(500)
}

async function openMessage(page: Page, at: number) {
  const row = page.locator('.message-row').nth(at)
  const subject = await row.locator('.row-subject').textContent()
  const { x, y } = (await row.boundingBox())!
  return async () => {
    await page.mouse.click(x + 100, y + 10)
    await page.waitForFunction((text) => {
      return (
        document.querySelector('.reading-hero h2')?.textContent === text && document.querySelector('.letter iframe')
      )
    }, subject)
  }
}

async function star(page: Page, run: number) {
  const row = page.locator('.message-row').nth(run + 1)
  await row.hover()
  await row.getByRole('button', { name: /star message/i }).click()
}

async function walk(page: Page) {
  await page.keyboard.press('j')
}

/** To another folder and back. */
async function visitFolder(page: Page) {
  for (const name of ['Junk Mail', 'Inbox']) {
    await openFolder(page, name)
    await page.waitForTimeout(300)
  }
}

async function scroll(page: Page) {
  const list = page.locator('.mail-list')
  await list.hover()
  for (let turn = 0; turn < 20; turn++) await page.mouse.wheel(0, 3000)
}

/** As somebody does who looks for a month: far at once, and then slowly. */
async function dragBar(page: Page) {
  await page.locator('.mail-list').evaluate(async (list) => {
    const frame = () => new Promise(requestAnimationFrame)
    for (let step = 0; step < 60; step++) {
      list.scrollTop += step % 10 ? 400 : list.scrollHeight / 10
      await frame()
    }
  })
}

/** How far the rows in view move, in pixels, when messages come and go out of sight. */
async function movement(page: Page, mail: GreatMailServer): Promise<number> {
  const accountId = await ownAccount(mail, MAIL)
  const total = () => page.locator('.list-footer').textContent()
  let most = 0
  for (const depth of [0.02, 0.5]) {
    await loadRows(page, FEW_ROWS)
    const list = page.locator('.mail-list')
    await list.hover()
    const height = await list.evaluate((element) => element.scrollHeight)
    await page.mouse.wheel(0, height * depth)
    await page.waitForTimeout(1000)
    await page.evaluate(() => {
      const list = document.querySelector('.mail-list')!
      const { left, top, height } = list.getBoundingClientRect()
      // One of them may be the name of a day.
      const [row] = [0, 50].flatMap((below) => {
        return document.elementFromPoint(left + 100, top + height / 2 + below)?.closest('.message-row') ?? []
      })
      if (!row) throw new Error('No row in view')
      const began = row.getBoundingClientRect().top
      const watch = { most: 0 }
      Object.assign(window, { watch })
      const look = () => {
        watch.most = Math.max(watch.most, Math.abs(row.getBoundingClientRect().top - began))
        requestAnimationFrame(look)
      }
      look()
    })
    const steps = [
      () => mail.deliver(Buffer.from('From: bread@example.com\r\nSubject: Fresh bread\r\n\r\nWarm until noon.\r\n')),
      async () => {
        const sort = [{ property: 'receivedAt', isAscending: false }]
        const found = await askDirectly(mail, MAIL, ['Email/query', { accountId, sort, limit: 1 }, 'q'])
        await askDirectly(mail, MAIL, ['Email/set', { accountId, destroy: (found as { ids: string[] }).ids }, 's'])
      },
    ]
    for (const step of steps) {
      const before = await total()
      await step()
      await page.waitForTimeout(300)
      await page.evaluate(() => window.dispatchEvent(new Event('focus')))
      await page.waitForFunction((text) => document.querySelector('.list-footer')?.textContent !== text, before)
      await page.waitForTimeout(500)
    }
    most = Math.max(most, await page.evaluate(() => (window as unknown as { watch: { most: number } }).watch.most))
  }
  return most
}

async function receiveMessage(page: Page, deliver: (source: Buffer) => void, subject: string) {
  deliver(Buffer.from(`From: Kettle & Crumb <bread@example.com>\r\nSubject: ${subject}\r\n\r\nWarm until noon.\r\n`))
  return async () => {
    await page.evaluate(() => window.dispatchEvent(new Event('focus')))
    // Not always the first row: one that came in the same second may stand above it.
    await page.waitForFunction(
      (text) => [...document.querySelectorAll('.message-row .row-subject')].some((one) => one.textContent === text),
      subject,
    )
  }
}

async function typeLetter(page: Page) {
  const input = page.getByRole('searchbox', { name: 'Search all mail' })
  await input.fill('')
  await loadRows(page)
  await input.focus()
  return async () => {
    await page.keyboard.press('a')
    await page.waitForFunction(() => {
      const found = document.querySelector('.mail-list:not([inert])[aria-busy="false"]')
      return document.querySelector('h1')?.textContent === 'Search' && found !== null
    })
  }
}
