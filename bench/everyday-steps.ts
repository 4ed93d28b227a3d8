import type { Browser, Page } from 'playwright-core'
import { buildPage } from '../tools/build.ts'
import { startLargeMailServer } from './mail-server.ts'
import { END_MARK, measureBusyTime } from './main-thread-tasks.ts'
import { openFolder, openInbox } from './open-inbox.ts'
import { median } from './ratio.ts'
import type { Measurement } from './run.ts'

const MESSAGES = 10_000
const RUNS = 9
const PLAIN_ROWS = 1000
const SEARCH_WORD = 'bicycle'
/** After this time, the page has loaded everything that it shows. */
const PAUSE_MS = 500

/**
 * Measures how much the browser has to do until users see what they wait for every day, relative to showing a plain
 * list.
 */
export async function everydaySteps(): Promise<Measurement[]> {
  await buildPage()
  const { browser, page, close } = await openInbox(await startLargeMailServer({ messages: MESSAGES }))
  await page.locator('.message-row').first().waitFor()
  const plainPage = await browser.newPage()
  const measure = async (step: () => Promise<number>) => {
    const times = { step: [] as number[], plain: [] as number[] }
    for (let run = 0; run < RUNS; run++) {
      times.step.push(await step())
      times.plain.push(await measureBusyTime(browser, plainPage, () => showPlainList(plainPage)))
    }
    return median(times.step) / median(times.plain)
  }
  const signingIn = await measure(() => openSignInForm(browser, page.url()))
  const reopening = await measure(() => reopen(browser, page))
  const searching = await measure(() => search(page))
  const archiving = await measure(() => archive(browser, page))
  const returning = await measure(() => returnToInbox(browser, page))
  await close()
  const unit = 'relative to showing a plain list'
  return [
    { name: `showing the sign-in form to new users, ${unit}`, ratio: signingIn, limit: 2.5 },
    { name: `showing the Inbox when the page is opened again, ${unit}`, ratio: reopening, limit: 3.3 },
    { name: `sending a search after the last letter and Enter, ${unit}`, ratio: searching, limit: 0.4 },
    { name: `removing an archived message from the list, ${unit}`, ratio: archiving, limit: 0.75 },
    { name: `returning to the Inbox, ${unit}`, ratio: returning, limit: 0.9 },
  ]
}

/** Opens the page in a browser that has never seen it. */
async function openSignInForm(browser: Browser, address: string): Promise<number> {
  const context = await browser.newContext()
  const page = await context.newPage()
  const time = await measureBusyTime(browser, page, async () => {
    await page.goto(address, { waitUntil: 'commit' })
    await markWhenShown(page, 'dialog[open] input[name=username]')
  })
  await context.close()
  return time
}

async function reopen(browser: Browser, page: Page): Promise<number> {
  const address = page.url()
  // Only from another file of Tavro, the browser always continues in the same process. In a new one, it would compile
  // all scripts again, since automated browsers don't store what they have compiled.
  await page.goto(new URL('/old-browser.js', address).href)
  const time = await measureBusyTime(browser, page, async () => {
    await page.goto(address, { waitUntil: 'commit' })
    await markWhenShown(page, '.message-row')
  })
  await page.waitForTimeout(PAUSE_MS)
  return time
}

/** Returns the time until the search is sent, since the mail server determines the rest. */
async function search(page: Page): Promise<number> {
  await page.getByRole('searchbox', { name: 'Search all mail' }).click()
  await page.evaluate((word) => {
    const { fetch } = window
    document.addEventListener('input', () => performance.mark('typed'), { capture: true, once: true })
    window.fetch = (...request) => {
      // The page may also check for new mail now.
      if (`${request[0]}`.includes(word)) {
        performance.measure('search', 'typed')
        window.fetch = fetch
      }
      return fetch(...request)
    }
  }, SEARCH_WORD)
  await page.keyboard.insertText(SEARCH_WORD)
  await page.keyboard.press('Enter')
  await page.locator('.message-row:has(mark)').first().waitFor()
  await page.getByRole('button', { name: 'Clear search' }).click()
  await page.waitForTimeout(PAUSE_MS)
  return page.evaluate(() => performance.getEntriesByName('search').at(-1)!.duration)
}

async function archive(browser: Browser, page: Page): Promise<number> {
  const row = page.locator('.message-row').first()
  await row.click()
  await page.waitForTimeout(PAUSE_MS)
  const id = await row.getAttribute('data-scroll-id')
  const button = page.getByRole('toolbar', { name: 'Message' }).getByRole('button', { name: 'Archive' })
  const time = await measureBusyTime(browser, page, async () => {
    await button.evaluate((element) => (element as HTMLElement).click())
    await markWhenShown(page, `.mail-list:not(:has([data-scroll-id="${id}"]))`)
  })
  await page.waitForTimeout(PAUSE_MS)
  return time
}

async function returnToInbox(browser: Browser, page: Page): Promise<number> {
  await openFolder(page, 'Junk Mail')
  await page.waitForTimeout(PAUSE_MS)
  const button = page.locator('.nav-row').getByRole('button', { name: 'Inbox' }).first()
  return measureBusyTime(browser, page, async () => {
    await button.evaluate((element) => (element as HTMLElement).click())
    await markWhenShown(page, '.message-row')
  })
}

/** Sets the mark that ends the measurement when the page has drawn an element. */
async function markWhenShown(page: Page, selector: string): Promise<void> {
  await page.evaluate(
    async ({ selector, end }) => {
      while (!document.querySelector(selector)) await new Promise(requestAnimationFrame)
      await new Promise((resolve) => setTimeout(resolve))
      performance.mark(end)
    },
    { selector, end: END_MARK },
  )
}

async function showPlainList(page: Page): Promise<void> {
  await page.evaluate((count) => {
    const rows = Array.from({ length: count }, (_, index) => {
      const row = document.createElement('div')
      for (const part of ['Sender', 'Subject', 'Preview']) {
        const element = document.createElement('span')
        element.textContent = `${part} ${index}`
        row.append(element)
      }
      return row
    })
    document.body.replaceChildren(...rows)
  }, PLAIN_ROWS)
  await markWhenShown(page, 'div')
}
