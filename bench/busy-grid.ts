import type { Browser, Page } from 'playwright-core'
import { buildPage } from '../tools/build.ts'
import { startGreatMailServer } from './mail-server.ts'
import { END, mainTasks } from './main-tasks.ts'
import { openInbox } from './open-inbox.ts'
import { median } from './ratio.ts'
import type { Measurement } from './run.ts'

const EVENTS = 500
const RUNS = 5
const MOST_FOR_A_TASK = 50
const MOST_FOR_A_WEEK = 100

/** How long a crowded week keeps its user waiting. */
export async function busyGrid(): Promise<Measurement[]> {
  await buildPage()
  const { browser, page, close } = await openInbox(await startGreatMailServer({ weekly: EVENTS }))
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: 'Week', exact: true }).click()
  const dragging: number[] = []
  const turning: number[] = []
  for (let run = 0; run < RUNS; run++) {
    await weeksAreThere(page)
    dragging.push(Math.max(...(await dragEvent(browser, page))))
    turning.push(
      (await turnWeek(browser, page, run % 2 ? 'ArrowLeft' : 'ArrowRight')).reduce((sum, time) => sum + time),
    )
  }
  await close()
  return [
    {
      name: `an event dragged among ${EVENTS}: longest task, over 50 ms`,
      ratio: median(dragging) / MOST_FOR_A_TASK,
      most: 1,
    },
    { name: `another week of ${EVENTS} events shown, over 100 ms`, ratio: median(turning) / MOST_FOR_A_WEEK, most: 1 },
  ]
}

/** The one in sight, and those beside it. */
async function weeksAreThere(page: Page): Promise<void> {
  const enough = (count: number) => document.querySelectorAll('[data-grid-event]').length >= count
  await page.waitForFunction(enough, 3 * EVENTS, { timeout: 120_000 })
  await page.waitForTimeout(500)
}

async function dragEvent(browser: Browser, page: Page): Promise<number[]> {
  const event = page.locator('.time-column:not([inert]) [data-grid-event]').nth(EVENTS / 4)
  await event.scrollIntoViewIfNeeded()
  const { x, y } = (await event.boundingBox())!
  await page.mouse.move(x + 5, y + 5)
  const tasks = await mainTasks(browser, page, async () => {
    await page.mouse.down()
    for (let step = 1; step <= 20; step++) {
      await page.mouse.move(x + 5 + step * 10, y + 5 + step * 5)
      await page.waitForTimeout(20)
    }
  })
  await page.keyboard.press('Escape')
  await page.mouse.up()
  return tasks
}

/** Until the other days are drawn. */
async function turnWeek(browser: Browser, page: Page, key: string): Promise<number[]> {
  await page.getByRole('region', { name: 'Week time grid' }).focus()
  await page.evaluate((end) => {
    const day = () => document.querySelector('[data-grid-day]:not([inert])')!.getAttribute('data-grid-day')
    const before = day()
    const look = () => {
      if (day() === before) requestAnimationFrame(look)
      // They are drawn within this very task.
      else performance.mark(end)
    }
    performance.clearMarks(end)
    look()
  }, END)
  return mainTasks(browser, page, async () => {
    await page.keyboard.press(key)
    await page.waitForFunction((end) => performance.getEntriesByName(end).length > 0, END)
  })
}
