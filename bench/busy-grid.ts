/*
 * Drags an event and switches weeks in a crowded calendar, and relates the main thread's tasks to
 * fixed time budgets. Each run first waits until three weeks of events are in the page, then
 * measures one drag and one switch. A drag counts by its longest task, since that is what makes it
 * stutter, but a switch by the sum of its tasks, since the user waits for all of them.
 */
import type { Browser, Page } from 'playwright-core'
import { buildPage } from '../tools/build.ts'
import { startLargeMailServer } from './mail-server.ts'
import { END_MARK, measureTasks } from './main-thread-tasks.ts'
import { openInbox } from './open-inbox.ts'
import { median } from './ratio.ts'
import type { Measurement } from './run.ts'

const EVENTS = 500
const RUNS = 5
const MAX_TASK_MS = 50
const MAX_WEEK_MS = 100

/** Measures how fast the calendar responds in a week with many events. */
export async function busyGrid(): Promise<Measurement[]> {
  await buildPage()
  const { browser, page, close } = await openInbox(await startLargeMailServer({ eventsPerWeek: EVENTS }))
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: 'Week', exact: true }).click()
  const dragging: number[] = []
  const switching: number[] = []
  for (let run = 0; run < RUNS; run++) {
    await waitForWeeks(page)
    dragging.push(Math.max(...(await dragEvent(browser, page))))
    // The direction alternates, right in runs 0, 2 and 4 and left in runs 1 and 3, so the runs
    // swing between the same two weeks.
    switching.push(
      (await switchWeek(browser, page, run % 2 ? 'ArrowLeft' : 'ArrowRight')).reduce((sum, time) => sum + time),
    )
  }
  await close()
  return [
    {
      name: `longest task while dragging one of ${EVENTS} events, relative to 50 ms`,
      ratio: median(dragging) / MAX_TASK_MS,
      limit: 1,
    },
    {
      name: `time to show another week with ${EVENTS} events, relative to 100 ms`,
      ratio: median(switching) / MAX_WEEK_MS,
      limit: 1,
    },
  ]
}

/** Waits until the events of the visible week and of both neighboring ones have been loaded. */
async function waitForWeeks(page: Page): Promise<void> {
  // Runs in the browser, where the constants of this module don't exist, so the count is passed
  // in: 3 * 500 = 1500 events.
  const areLoaded = (count: number) => document.querySelectorAll('[data-grid-event]').length >= count
  await page.waitForFunction(areLoaded, 3 * EVENTS, { timeout: 120_000 })
  await page.waitForTimeout(500)
}

async function dragEvent(browser: Browser, page: Page): Promise<number[]> {
  const event = page.locator('.time-column:not([inert]) [data-grid-event]').nth(EVENTS / 4)
  await event.scrollIntoViewIfNeeded()
  const { x, y } = (await event.boundingBox())!
  await page.mouse.move(x + 5, y + 5)
  const tasks = await measureTasks(browser, page, async () => {
    await page.mouse.down()
    for (let step = 1; step <= 20; step++) {
      await page.mouse.move(x + 5 + step * 10, y + 5 + step * 5)
      await page.waitForTimeout(20)
    }
  })
  // Escape is pressed while the button is still down, so that the drag can be given up before the
  // release would drop the event. Both stay outside the measurement.
  await page.keyboard.press('Escape')
  await page.mouse.up()
  return tasks
}

/** Switches to another week, and measures the tasks until it is drawn. */
async function switchWeek(browser: Browser, page: Page, key: string): Promise<number[]> {
  await page.getByRole('region', { name: 'Week time grid' }).focus()
  await page.evaluate((end) => {
    const day = () => document.querySelector('[data-grid-day]:not([inert])')!.getAttribute('data-grid-day')
    const previousDay = day()
    // Looks once per animation frame whether the first day that isn't inert has changed, and then
    // sets the mark that switchWeek waits for.
    const checkDay = () => {
      if (day() === previousDay) requestAnimationFrame(checkDay)
      // The new days are drawn in the current task.
      else performance.mark(end)
    }
    // A mark left by the run before would end the wait below at once.
    performance.clearMarks(end)
    checkDay()
  }, END_MARK)
  return measureTasks(browser, page, async () => {
    await page.keyboard.press(key)
    await page.waitForFunction((end) => performance.getEntriesByName(end).length > 0, END_MARK)
  })
}
