import type { Browser, Page } from 'playwright-core'
import { newsletters } from '../mailserver/samples/newsletters.ts'
import { composeMessage } from '../mailserver/samples/sample-message.ts'
import { MAIL } from '../server/jmap/capabilities.ts'
import { buildPage } from '../tools/build.ts'
import { callDirectly, fetchAccountId, type LargeMailServer, startLargeMailServer } from './mail-server.ts'
import { measureTasks } from './main-thread-tasks.ts'
import { openFolder, openInbox } from './open-inbox.ts'
import { median } from './ratio.ts'
import type { Measurement } from './run.ts'

const ROWS = 5000
/** In a list of this size, all rows are in the document. */
const SMALL_LIST_ROWS = 600
const RUNS = 5
const MAX_FIRST_LOAD_BYTES = 700_000
const MAX_RELOAD_BYTES = 30_000
/** After this time, the page has preloaded the code of everything the user may open. */
const PREFETCH_TIME_MS = 5000
/** Users don't notice shorter delays. */
const MAX_TASK_MS = 50

/** Measures how much the page loads until it shows the Inbox, and how fast it responds in a long list. */
export async function inbox(): Promise<Measurement[]> {
  await buildPage()
  const mail = await startLargeMailServer({ messages: 3 * ROWS })
  const now = new Date()
  for (const newsletter of newsletters) mail.deliver(composeMessage(newsletter, now))
  const { browser, page, close } = await openInbox(mail)
  const bytes = await loadedBytes(page)
  const again = await reloadedBytes(page)
  const moved = await measureRowMovement(page, mail)
  const opening = await measureLongestTask(browser, page, (run) => openMessage(page, run + 1))
  const starring = await measureLongestTask(browser, page, async (run) => () => star(page, run))
  const walking = await measureLongestTask(browser, page, async () => () => openNextMessage(page))
  const leaving = await measureLongestTask(browser, page, async () => () => visitFolder(page))
  const scrolling = await measureLongestTask(browser, page, async () => () => scroll(page))
  const dragging = await measureLongestTask(browser, page, async () => () => dragScrollbar(page))
  const polling = await measureLongestTask(browser, page, (run) =>
    receiveMessage(page, mail.deliver, `Fresh bread ${run}`),
  )
  const typing = await measureLongestTask(browser, page, () => typeInSearch(page))

  await close()
  const unit = `longest task with ${ROWS} rows, relative to 50 ms`
  return [
    {
      name: 'scripts, styles and fonts loaded until the Inbox is visible, relative to 700 kB',
      ratio: bytes / MAX_FIRST_LOAD_BYTES,
      limit: 1,
    },
    {
      name: 'data transferred when the page is opened again, relative to 30 kB',
      ratio: again / MAX_RELOAD_BYTES,
      limit: 1,
    },
    { name: `opening a message, ${unit}`, ratio: opening, limit: 1 },
    { name: `starring a message, ${unit}`, ratio: starring, limit: 1 },
    { name: `opening the next message by key, ${unit}`, ratio: walking, limit: 1 },
    { name: `switching to another folder and back, ${unit}`, ratio: leaving, limit: 1 },
    { name: `scrolling, ${unit}`, ratio: scrolling, limit: 1 },
    { name: `dragging the scrollbar, ${unit}`, ratio: dragging, limit: 1 },
    { name: 'pixels by which visible rows move when messages above them are added or deleted', ratio: moved, limit: 0 },
    { name: `receiving a message, ${unit}`, ratio: polling, limit: 1 },
    { name: `typing in the search field, ${unit}`, ratio: typing, limit: 1 },
  ]
}

async function loadedBytes(page: Page): Promise<number> {
  const handle = await page.waitForFunction(() => document.querySelector('.message-row') && performance.now())
  const inboxTime = await handle.jsonValue()
  return page.evaluate(async (end) => {
    await document.fonts.ready
    const files = performance.getEntriesByType('resource') as PerformanceResourceTiming[]
    const counted = files.filter(({ name, startTime }) => startTime < end! && /\.(m?js|css|woff2)$/.test(name))
    return counted.reduce((sum, { decodedBodySize }) => sum + decodedBodySize, 0)
  }, inboxTime)
}

/** Returns how many bytes are transferred when the page is opened again. The rest comes from the browser's cache. */
async function reloadedBytes(page: Page): Promise<number> {
  // The page preloads some files only when it is idle. They have to be in the cache as well.
  await reopen(page)
  await page.waitForTimeout(PREFETCH_TIME_MS)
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
  // On a slow machine, the first run may still load files that weren't in the cache.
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

/**
 * Returns the duration of the longest task of a step, relative to the limit. A step prepares itself, and returns the
 * function to be measured.
 */
async function measureLongestTask(browser: Browser, page: Page, step: Step): Promise<number> {
  const longest: number[] = []
  for (let run = 0; run < RUNS; run++) {
    await loadRows(page)
    const act = await step(run)
    const tasks = await measureTasks(browser, page, async () => {
      await act()
      await page.waitForTimeout(300)
    })
    longest.push(Math.max(...tasks))
  }
  return median(longest) / MAX_TASK_MS
}

/** Scrolls down until enough rows are loaded, then back to the top. */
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

async function openNextMessage(page: Page) {
  await page.keyboard.press('j')
}

/** Opens another folder, then the Inbox again. */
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

/** Scrolls like a user who looks for a certain month: in large steps, with small ones in between. */
async function dragScrollbar(page: Page) {
  await page.locator('.mail-list').evaluate(async (list) => {
    const frame = () => new Promise(requestAnimationFrame)
    for (let step = 0; step < 60; step++) {
      list.scrollTop += step % 10 ? 400 : list.scrollHeight / 10
      await frame()
    }
  })
}

/** Returns by how many pixels the visible rows move when messages above them are added and deleted. */
async function measureRowMovement(page: Page, mail: LargeMailServer): Promise<number> {
  const accountId = await fetchAccountId(mail, MAIL)
  const total = () => page.locator('.list-footer').textContent()
  let maxMovement = 0
  for (const depth of [0.02, 0.5]) {
    await loadRows(page, SMALL_LIST_ROWS)
    const list = page.locator('.mail-list')
    await list.hover()
    const height = await list.evaluate((element) => element.scrollHeight)
    await page.mouse.wheel(0, height * depth)
    await page.waitForTimeout(1000)
    await page.evaluate(() => {
      const list = document.querySelector('.mail-list')!
      const { left, top, height } = list.getBoundingClientRect()
      // At one of these positions there may be a heading with the date.
      const [row] = [0, 50].flatMap((below) => {
        return document.elementFromPoint(left + 100, top + height / 2 + below)?.closest('.message-row') ?? []
      })
      if (!row) throw new Error('No row is visible')
      const initialTop = row.getBoundingClientRect().top
      const movement = { max: 0 }
      Object.assign(window, { movement })
      const measure = () => {
        movement.max = Math.max(movement.max, Math.abs(row.getBoundingClientRect().top - initialTop))
        requestAnimationFrame(measure)
      }
      measure()
    })
    const steps = [
      () => mail.deliver(Buffer.from('From: bread@example.com\r\nSubject: Fresh bread\r\n\r\nWarm until noon.\r\n')),
      async () => {
        const sort = [{ property: 'receivedAt', isAscending: false }]
        const result = await callDirectly(mail, MAIL, ['Email/query', { accountId, sort, limit: 1 }, 'q'])
        await callDirectly(mail, MAIL, ['Email/set', { accountId, destroy: (result as { ids: string[] }).ids }, 's'])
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
    maxMovement = Math.max(
      maxMovement,
      await page.evaluate(() => (window as unknown as { movement: { max: number } }).movement.max),
    )
  }
  return maxMovement
}

async function receiveMessage(page: Page, deliver: (source: Buffer) => void, subject: string) {
  deliver(Buffer.from(`From: Kettle & Crumb <bread@example.com>\r\nSubject: ${subject}\r\n\r\nWarm until noon.\r\n`))
  return async () => {
    await page.evaluate(() => window.dispatchEvent(new Event('focus')))
    // It may not be the first row: the order of messages from the same second is undefined.
    await page.waitForFunction(
      (text) =>
        [...document.querySelectorAll('.message-row .row-subject')].some((element) => element.textContent === text),
      subject,
    )
  }
}

async function typeInSearch(page: Page) {
  const input = page.getByRole('searchbox', { name: 'Search all mail' })
  await input.fill('')
  await loadRows(page)
  await input.focus()
  return async () => {
    await page.keyboard.press('a')
    await page.waitForFunction(() => {
      const list = document.querySelector('.mail-list:not([inert])[aria-busy="false"]')
      return document.querySelector('h1')?.textContent === 'Search' && list !== null
    })
  }
}
