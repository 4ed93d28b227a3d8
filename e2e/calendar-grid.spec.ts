/*
 * Moves events in the calendar's time grid by mouse, keyboard and touch, and checks both what the
 * page draws and what the mail server stores. The events lie in the current week of New York but
 * are stored in Berlin time, so the tests also cover the conversion between the two. The tests of
 * a worker share one server, which is why the user's own events are put back before each test and
 * why a test that adds an event removes it again. Each test enters through `openGrid` and works on
 * the region that it returns.
 */
import { expect, type Page } from '@playwright/test'
import type { JsonObject } from '../shared/lib/json.ts'
import { startBackend } from './backend.ts'
import { test as base, signIn, stableBox } from './page.ts'

const zone = 'America/New_York'
const today = Temporal.Now.plainDateISO(zone)
/**
 * `dayOfWeek` runs from 1 for Monday to 7 for Sunday. The remainder makes Sunday 0, so a Sunday
 * stays where it is and a Wednesday goes back three days.
 */
const sunday = today.subtract({ days: today.dayOfWeek % 7 })
const login = 'ann@tavro.test'
const VISITS_PER_DAY = 36

/** On Monday at ten in New York, stored in Berlin's time zone. */
const start = sunday.add({ days: 1 }).toZonedDateTime({ timeZone: zone, plainTime: '10:00' })
/**
 * Gives a local time without an offset, because the event names its zone in a separate field. Ten
 * in New York is 16:00 in Berlin for the greater part of the year.
 */
const inBerlin = (time: Temporal.ZonedDateTime) =>
  time.withTimeZone('Europe/Berlin').toPlainDateTime().toString({ smallestUnit: 'second' })
const event = (title: string, overrides: JsonObject = {}): JsonObject => {
  const times = { start: inBerlin(start), duration: 'PT1H', timeZone: 'Europe/Berlin' }
  // The overrides come last, so they can replace the default times. The title doubles as the uid,
  // so titles should differ.
  return { '@type': 'Event', uid: title, title, ...times, ...overrides }
}

/**
 * The order matters: `beforeEach` restores these by index, and the first test reads "Plan" as the
 * first stored event. "Walk" is on Monday at 14:00. "Party" runs from Thursday 21:00 to Friday
 * 02:00 and so crosses midnight.
 */
const ownEvents = [
  event('Plan'),
  event('Walk', { start: inBerlin(start.add({ hours: 4 })) }),
  event('Party', { start: inBerlin(start.add({ days: 3, hours: 11 })), duration: 'PT5H' }),
]

/** A user with a few events, and another calendar with hundreds of events per week. */
const test = base.extend({
  sampleServer: [
    async ({ backend }, use) => {
      const visits = Array.from({ length: VISITS_PER_DAY }, (_, index) => {
        // The first visit starts at 03:00 and the last, with index 35, at 20:30, so they follow
        // each other without a gap until 21:00. They begin four weeks early so that the weeks
        // before the current one are full too.
        const first = inBerlin(start.subtract({ weeks: 4, hours: 7 }).add({ minutes: index * 30 }))
        return event(`Visit ${index}`, { start: first, duration: 'PT30M', recurrenceRule: { frequency: 'daily' } })
      })
      // "Own" comes first, which puts its events at the start of the stored list. "Visits" is
      // hidden, so its events stay out of the way until a test selects that calendar.
      const calendars = [
        { name: 'Own', events: ownEvents },
        { name: 'Visits', events: visits, isVisible: false },
      ]
      const server = await startBackend(backend, [{ login, password: 'tavro', displayName: 'Ann', calendars }])
      await use(server)
      await server.close()
    },
    { scope: 'worker' },
  ],
})
test.use({ timezoneId: zone })
// Other tests may have moved them.
test.beforeEach(({ mail }) => {
  // The original fields win over the stored ones, and fields that the originals do not name are
  // kept.
  const stored = mail.account(login).calendars.events.all()
  for (const [index, original] of ownEvents.entries())
    stored[index]!.content = { ...stored[index]!.content, ...original }
})

async function openGrid(page: Page, url: string, view: string) {
  await page.goto(url)
  await signIn(page, login)
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: view, exact: true }).click()
  return page.getByRole('region', { name: /time grid/ })
}

test('dragging an event to another day and time saves it once', async ({ page, tavro, mail }) => {
  const saves: object[] = []
  page.on('request', (request) => {
    if (request.url().includes('calendar-event-action')) saves.push(request.postDataJSON())
  })
  const grid = await openGrid(page, tavro.url, 'Week')
  const plan = grid.getByRole('button', { name: '10:00 AM Plan' })
  const { x, y, width } = await stableBox(plan)
  // The grid draws an hour 60 pixels high, so 20 pixels down are 20 minutes, which the preview
  // shows as a step of 15. One block width to the right is the next day.
  const drag = async () => {
    await page.mouse.move(x + 40, y + 10)
    await page.mouse.down()
    await page.mouse.move(x + 40 + width, y + 30, { steps: 4 })
    await expect(grid.locator('.time-preview')).toContainText('10:15 – 11:15')
  }
  await drag()
  // Cancels while the button is still down. The release that follows must neither save nor open
  // the event.
  await page.keyboard.press('Escape')
  await expect(grid.locator('.time-preview')).toHaveCount(0)
  await page.mouse.up()
  await expect(page.getByRole('dialog')).toHaveCount(0)

  await drag()
  await page.mouse.up()
  await expect(grid.getByRole('button', { name: '10:15 AM Plan' })).toBeVisible()
  await expect(page.getByRole('dialog')).toHaveCount(0)
  // The array must match in length as well, so a save from the canceled drag would fail here.
  expect(saves).toMatchObject([{ action: { timeOnly: true } }])
  // Read anew at each call, since a save changes the content.
  const stored = () => mail.account(login).calendars.events.all()[0]!.content
  expect(stored()).toMatchObject({ start: inBerlin(start.add({ days: 1, minutes: 15 })), duration: 'PT1H' })

  await grid.getByRole('button', { name: '10:15 AM Plan' }).focus()
  // Leaves the event and comes back, so that it has its focus from the keyboard. After a click,
  // Alt and Left would not move it, as a later test shows.
  await page.keyboard.press('Tab')
  await page.keyboard.press('Shift+Tab')
  // The last step moves the event into the next week.
  for (const days of [2, 3, 4, 5, 6]) {
    await page.keyboard.press('Alt+ArrowRight')
    // The drag has already moved the event by one day, so the five presses lead from two to six
    // days after Monday. Waiting for the stored time keeps one save from running into the next.
    await expect.poll(() => stored().start).toBe(inBerlin(start.add({ days, minutes: 15 })))
    await expect(grid.locator('.time-preview')).toHaveCount(0)
    await expect(grid.getByRole('button', { name: '10:15 AM Plan' })).toBeFocused()
  }
})

test('a drag moves the right occurrence, even if another one has got the same id', async ({ page, tavro, mail }) => {
  const { calendars } = mail.account(login)
  // Monday at 16:00 in New York, counted in weeks from the current one.
  const timeOf = (weeks: number) => inBerlin(start.add({ hours: 6 }).add({ weeks }))
  const content = event('Lesson', { start: timeOf(-1), recurrenceRule: { frequency: 'weekly' } })
  const stored = calendars.addEvent({ calendarIds: new Set([calendars.defaultId]), content })
  const grid = await openGrid(page, tavro.url, 'Week')
  const lessons = grid.locator('[data-grid-event]', { hasText: 'Lesson' })
  // The grid also draws the weeks before and after the visible one, so the occurrences of weeks
  // -1, 0 and 1 are there.
  await expect(lessons).toHaveCount(3)
  // Gives all occurrences other ids, as a reply does at Stalwart.
  stored.content = { ...content, start: timeOf(0) }
  await page.getByRole('button', { name: 'Next week' }).click()
  await expect(lessons).toHaveCount(3)
  const ids = await lessons.evaluateAll((blocks) => blocks.map((block) => block.dataset.gridEvent))
  // The blocks now belong to weeks 0, 1 and 2. This makes sure that two of them really share an
  // id, or the rest would prove nothing.
  expect(ids[2]).toBe(ids[1])

  // The middle block is the one in the visible week.
  const { x, y, width } = await stableBox(lessons.nth(1))
  await page.mouse.move(x + 40, y + 10)
  await page.mouse.down()
  await page.mouse.move(x + 40 + width, y + 10, { steps: 4 })
  await page.mouse.up()
  const editorRequest = page.waitForRequest(/calendar-editor/)
  await page.getByRole('button', { name: 'Only this occurrence' }).click()
  // Must name the occurrence of week 1 that was dragged, not that of week 2 with the same id.
  expect(new URL((await editorRequest).url()).searchParams.get('recurrenceId')).toBe(timeOf(1))
  // `beforeEach` does not remove added events, so this one would turn up in later tests.
  calendars.events.remove(stored.id)
})

test('a click with a shaking hand opens an event and does not move it', async ({ page, tavro }) => {
  const grid = await openGrid(page, tavro.url, 'Week')
  const { x, y } = await stableBox(grid.getByRole('button', { name: 'Walk' }))
  await page.mouse.move(x + 40, y + 10)
  await page.mouse.down()
  // About 12 pixels away from where the button went down, and 11 of them downwards, which is 11
  // minutes in the grid. That still has to count as a click.
  await page.mouse.move(x + 46, y + 21)
  await page.mouse.up()
  await expect(page.getByRole('dialog')).toContainText('Event details', { ignoreCase: true })
})

test('Alt and Left after a click on an event do not move it, since they mean "back"', async ({ page, tavro }) => {
  const grid = await openGrid(page, tavro.url, 'Week')
  const walk = grid.getByRole('button', { name: 'Walk' })
  const dayOf = () => walk.evaluate((block) => block.closest<HTMLElement>('.time-column')?.dataset.day)
  const [day, name] = [await dayOf(), await walk.getAttribute('aria-label')]
  await walk.click()
  await expect(page.getByRole('dialog')).toBeVisible()
  await page.keyboard.press('Escape')
  await expect(walk).toBeFocused()
  await page.keyboard.press('Alt+ArrowLeft')
  // This key does move the event. Once its name has changed, the key before it has been handled
  // too, so an unchanged day is a real result and not just an early look.
  await page.keyboard.press('Alt+ArrowDown')
  await expect(walk).not.toHaveAccessibleName(name!)
  expect(await dayOf()).toBe(day)
})

test('a long press with a shaking finger does not move an event', async ({ page, tavro }) => {
  const grid = await openGrid(page, tavro.url, 'Week')
  const walk = grid.getByRole('button', { name: 'Walk' })
  const { x, y } = await stableBox(walk)
  // Safari reports every movement. Chromium's own touches would leave out those of less than 15 pixels.
  const touch = (type: string, offset: number) =>
    walk.dispatchEvent(type, { touches: [{ identifier: 1, clientX: x + 20, clientY: y + 10 + offset }] })
  await touch('touchstart', 0)
  const preview = grid.locator('.time-preview')
  // Appears after the finger has rested for a while, and the assertion waits for that.
  await expect(preview).toContainText('14:00 – 15:00')
  await touch('touchmove', 11)
  // Nothing should change here, so there is nothing to wait for but time.
  await page.waitForTimeout(100)
  await expect(preview).toContainText('14:00 – 15:00')
  await touch('touchmove', 30)
  // The offset counts from where the finger first touched: 30 pixels are 30 minutes, and the
  // ignored 11 are not taken off.
  await expect(preview).toContainText('14:30 – 15:30')
  await page.keyboard.press('Escape')
})

test('an event that is dragged to the lower edge stays on its day', async ({ page, tavro }) => {
  const grid = await openGrid(page, tavro.url, 'Week')
  const { x, y } = await stableBox(grid.getByRole('button', { name: 'Walk' }))
  const edge = (await grid.boundingBox())!
  await page.mouse.move(x + 40, y + 10)
  await page.mouse.down()
  // Near the lower edge, the grid scrolls by itself under the resting pointer. The start has to
  // stop at 23:45, the last quarter of the day, while the end may pass midnight. Such a span can
  // need a preview on two days, so the check takes the first.
  await page.mouse.move(x + 40, edge.y + edge.height - 5, { steps: 4 })
  // The grid scrolls to its end.
  await expect(grid.locator('.time-preview').first()).toContainText('23:45 – 00:45')
  await page.keyboard.press('Escape')
})

test('the grid scrolls at the same speed on a display with more frames', async ({ page, tavro }) => {
  const grid = await openGrid(page, tavro.url, 'Week')
  // Timers without a delay fire far more often than the frames of a usual display. A scroll that
  // moved by a fixed distance per frame would become several times faster.
  await page.evaluate(() => {
    window.requestAnimationFrame = (run) => Number(setTimeout(() => run(performance.now())))
    window.cancelAnimationFrame = clearTimeout
  })
  const { x, y } = await stableBox(grid.getByRole('button', { name: 'Walk' }))
  const edge = (await grid.boundingBox())!
  await page.mouse.move(x + 40, y + 10)
  await page.mouse.down()
  await page.mouse.move(x + 40, edge.y + edge.height - 5, { steps: 4 })
  const pixelsPerSecond = await grid.evaluate(async (element) => {
    const [top, time] = [element.scrollTop, performance.now()]
    await new Promise((resolve) => setTimeout(resolve, 200))
    // Divides by the time that really passed, since the timer may fire later than after 200
    // milliseconds.
    return ((element.scrollTop - top) / (performance.now() - time)) * 1000
  })
  // The lower limit shows that the grid scrolls at all, and the upper one that more frames do not
  // speed it up.
  expect(pixelsPerSecond).toBeGreaterThan(100)
  expect(pixelsPerSecond).toBeLessThan(600)
  await page.keyboard.press('Escape')
})

test('an event at the upper edge keeps its time when it is dragged to another day', async ({ page, tavro }) => {
  const grid = await openGrid(page, tavro.url, 'Week')
  const walk = grid.getByRole('button', { name: 'Walk' })
  // The wheel acts on what is under the pointer, so it has to be over the grid first.
  await walk.hover()
  // From seven o'clock, where the grid starts, to two.
  await page.mouse.wheel(0, 420)
  // 420 pixels for seven o'clock plus the 420 just scrolled make 840, so "Walk" now touches the
  // upper edge.
  await expect.poll(() => grid.evaluate((scroller) => scroller.scrollTop)).toBe(14 * 60)
  const { x, y, width } = await stableBox(walk)
  await page.mouse.move(x + 40, y + 10)
  await page.mouse.down()
  await page.mouse.move(x + 40 + width, y + 10, { steps: 4 })
  // Gives the grid time to scroll by itself, which would change the previewed time.
  await page.waitForTimeout(300)
  await expect(grid.locator('.time-preview')).toContainText('14:00 – 15:00')
  // The pointer stays in place while the grid moves by 60 pixels, so it is now over a time one
  // hour earlier.
  await page.mouse.wheel(0, -60)
  await expect(grid.locator('.time-preview')).toContainText('13:00 – 14:00')
  await page.keyboard.press('Escape')
})

test('the grid stays where it is when the end of a night event is dragged', async ({ page, tavro }) => {
  const grid = await openGrid(page, tavro.url, 'Week')
  // "Party" has one block per day. The last one is Friday's, which holds the end of the event.
  const party = grid.getByRole('button', { name: 'Party' }).last()
  await party.scrollIntoViewIfNeeded()
  const { x, y, height } = await stableBox(party)
  // Grabs the block just above its lower border, which changes the end instead of moving the
  // event.
  await page.mouse.move(x + 40, y + height - 5)
  await page.mouse.down()
  await page.mouse.move(x + 40, y + height + 60, { steps: 4 })
  await page.mouse.up()
  await expect(party).toBeFocused()
  await expect(party).toBeInViewport()
})

test('a moved event stays at its new time while events reload, and can be moved again', async ({ page, tavro }) => {
  const grid = await openGrid(page, tavro.url, 'Week')
  const walk = grid.getByRole('button', { name: 'Walk' })
  const before = await walk.getAttribute('aria-label')
  // Holds back reads of events until `resolve`. The route is added after the grid has opened, so
  // the first load is not affected.
  const reads = Promise.withResolvers<void>()
  await page.route('**/api/calendar-events?*', async (call) => {
    await reads.promise
    await call.continue()
  })
  await walk.press('Alt+ArrowDown')
  await expect(walk).not.toHaveAccessibleName(before!)
  await expect(page.getByRole('dialog')).toHaveCount(0)
  // The second move starts while the reads for the first are still held back, and has to build on
  // the new time to get back to the old one.
  await walk.press('Alt+ArrowUp')
  await expect(walk).toHaveAccessibleName(before!)
  await expect(page.getByRole('dialog')).toHaveCount(0)
  reads.resolve()
})

test('in a busy week, a drag renders only one block, and no events disappear when the week changes', async ({
  page,
  tavro,
}) => {
  const grid = await openGrid(page, tavro.url, 'Week')
  await page.getByLabel('Calendar filter').selectOption('Visits')
  // Columns of the weeks on either side are inert. That leaves 7 * 36 = 252 blocks in the visible
  // week, out of 21 * 36 = 756 drawn.
  const visibleEvents = grid.locator('.time-column:not([inert]) [data-grid-event]')
  await expect(visibleEvents).toHaveCount(7 * VISITS_PER_DAY)
  await expect(grid.locator('[data-grid-event]')).toHaveCount(21 * VISITS_PER_DAY)

  const { x, y } = await stableBox(visibleEvents.nth(12))
  await page.mouse.move(x + 5, y + 5)
  await page.mouse.down()
  // Starts the drag before the observer exists, so that only redrawing during the movement is
  // counted.
  await page.mouse.move(x + 5, y + 25)
  await expect(grid.locator('.time-preview')).toBeVisible()
  // The handle refers to the live object in the page, so a later `jsonValue` sees what the
  // observer has added since.
  const changes = await grid.evaluateHandle((scroller) => {
    const drawn = { events: 0 }
    const days = [...scroller.querySelectorAll('.time-events')]
    const watch = new MutationObserver((records) => {
      drawn.events += records.length
    })
    for (const day of days) watch.observe(day, { subtree: true, childList: true, attributes: true })
    return drawn
  })
  const before = await grid.locator('.time-preview').textContent()
  await page.mouse.move(x + 5, y + 90, { steps: 10 })
  // The preview has to change first. Otherwise, a count of zero could just mean that the page had
  // not yet handled the movement.
  await expect(grid.locator('.time-preview')).not.toHaveText(before!)
  expect(await changes.jsonValue()).toEqual({ events: 0 })
  await page.keyboard.press('Escape')
  await page.mouse.up()

  // Looks at the columns in every frame from here on, because a gap that lasts for a moment would
  // escape the assertions on the final state.
  const lowestCount = await grid.evaluateHandle((scroller) => {
    const seen = { fewest: Number.POSITIVE_INFINITY }
    const count = () => {
      const { left, right } = scroller.getBoundingClientRect()
      const columns = [...scroller.querySelectorAll('.time-column')].filter((column) => {
        const box = column.getBoundingClientRect()
        // Counts only columns that lie fully inside the visible part, with two pixels of tolerance
        // on the right.
        return box.left > left && box.right < right + 2
      })
      const events = columns.map((column) => column.querySelectorAll('[data-grid-event]').length)
      // Without a matching column, the spread is empty and the lowest count stays as it is.
      seen.fewest = Math.min(seen.fewest, ...events)
      requestAnimationFrame(count)
    }
    count()
    return seen
  })
  for (const name of ['Next week', 'Previous week', 'Refresh calendar', 'Next week']) {
    await page.getByRole('button', { name }).click()
    await expect(page.getByText('Loading events...')).toBeHidden()
    await expect(visibleEvents).toHaveCount(7 * VISITS_PER_DAY)
  }
  // Every day has 36 visits, so a lower number means that a visible column was missing events at
  // some time. Infinity would mean that no column was ever measured.
  expect((await lowestCount.jsonValue()).fewest).toBe(VISITS_PER_DAY)
})

test.describe('on a touch screen', () => {
  test.use({ hasTouch: true, viewport: { width: 390, height: 844 } })

  test('a long press drags, and a swipe scrolls', async ({ page, tavro }) => {
    const grid = await openGrid(page, tavro.url, '3-day')
    const preview = grid.locator('.time-preview')
    // Sends touches through the browser's own input handling, so that it scrolls by itself as it
    // would for a finger.
    const input = await page.context().newCDPSession(page)
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
      input.send('Input.dispatchTouchEvent', { type, touchPoints })
    const { x, y, height } = await stableBox(grid)
    const from = { x: x + 100, y: y + height / 2 }
    const moveFinger = async (offset: { x: number; y: number }) => {
      // Goes to the offset in five equal steps, measured from the starting point rather than from
      // the last position.
      for (let step = 1; step <= 5; step++)
        await touch('touchMove', { x: from.x + (offset.x * step) / 5, y: from.y + (offset.y * step) / 5 })
    }
    const top = () => grid.evaluate((scroller) => scroller.scrollTop)
    const before = await top()

    await touch('touchStart', from)
    await moveFinger({ x: 0, y: -100 })
    await touch('touchEnd')
    await expect.poll(top).toBeGreaterThan(before + 50)
    await expect(page.getByRole('dialog')).toHaveCount(0)

    let after = 0
    // Waits until the swipe has run out: two readings, 100 milliseconds apart, have to agree. The
    // first round compares with 0 and fails, as the grid has already scrolled.
    await expect(async () => {
      const last = after
      after = await top()
      expect(after).toBe(last)
    }).toPass({ intervals: [100] })
    await touch('touchStart', from)
    await expect(preview).toBeVisible()
    // Android sends this during a long press.
    await grid
      .locator('.time-column:not([inert])')
      .first()
      .dispatchEvent('contextmenu', { clientX: from.x, clientY: from.y })
    await expect(page.getByRole('menu')).toHaveCount(0)
    await moveFinger({ x: 0, y: 90 })
    await touch('touchEnd')
    // The same kind of movement after a long press selects a time and must leave the scroll
    // position alone.
    expect(await top()).toBe(after)
    const dialog = page.getByRole('dialog', { name: 'New event' })
    await dialog.getByRole('button', { name: 'Cancel' }).click()
    await expect(dialog).toBeHidden()
    await expect(preview).toHaveCount(0)
  })
})
