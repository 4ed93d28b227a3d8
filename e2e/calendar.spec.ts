/*
 * Drives the calendar in a real browser: its day, week, month, agenda and task views, printing,
 * and the mail section that shows the next event. Before each test, the page is opened, the same
 * sample user signs in, and the calendar is shown. Tests that need special events put them into
 * the store of the mail server or act as a second client. Much of the code deals with timing:
 * responses are held back, positions are measured at rest, and values that settle later are
 * polled.
 */
import { expect, type Locator, type Page } from '@playwright/test'
import { TestClient } from '../mailserver/test-client.ts'
import { HUMAN_PRESS, narrowWindow, pressEnter, signIn, stableBox, test } from './page.ts'

test.beforeEach(async ({ page, tavro }) => {
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  // Without `exact`, a name matches as a substring regardless of case, so 'Calendar' would also
  // fit 'Refresh calendar'.
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
})

test('the visible row stays in place when earlier days are added and after a refresh', async ({ page }) => {
  await page.getByRole('button', { name: 'Agenda', exact: true }).click()
  const timeline = page.getByRole('region', { name: 'Agenda timeline' })
  const dates = page.locator('.list-footer:visible > span').last()
  await expect(timeline).toHaveAttribute('aria-busy', 'false')
  const before = await dates.textContent()
  // The earlier days arrive after the row has been measured.
  let response = Promise.withResolvers<void>()
  // The handler reads the variable `response` when a request comes in. Assigning a new promise
  // later therefore holds back the requests from then on, without another route.
  await page.route('**/api/calendar-events?*', async (route) => {
    await response.promise
    await route.continue()
  })
  await timeline.hover()
  // Scrolls in small steps until the dates in the footer change, which proves that the agenda has
  // moved away from where it opened.
  await expect(async () => {
    await page.mouse.wheel(0, -400)
    expect(await dates.textContent()).not.toBe(before)
  }).toPass({ intervals: [50] })
  const row = await firstRow(page)
  // The position is taken while the earlier days are still held back. After they have been
  // inserted above, the same row must have the same box, so the scroll position has to make up for
  // the added height.
  const box = await stableBox(row)
  response.resolve()
  await expect(timeline).toHaveAttribute('aria-busy', 'false')
  expect(await row.boundingBox()).toEqual(box)

  // The first promise is already resolved and would let the refresh through at once. A new one
  // keeps the timeline busy long enough to be seen.
  response = Promise.withResolvers()
  await page.getByRole('button', { name: 'Refresh calendar' }).click()
  await expect(timeline).toHaveAttribute('aria-busy', 'true')
  response.resolve()
  await expect(timeline).toHaveAttribute('aria-busy', 'false')
  expect(await row.boundingBox()).toEqual(box)

  await page.getByRole('button', { name: 'Mail', exact: true }).click()
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  expect(await row.boundingBox()).toEqual(box)
})

test('Tab leads to the events that are in sight', async ({ page }) => {
  await page.getByRole('button', { name: 'Agenda', exact: true }).click()
  const timeline = page.getByRole('region', { name: 'Agenda timeline' })
  await expect(timeline).toHaveAttribute('aria-busy', 'false')
  await timeline.focus()
  await page.keyboard.press('Tab')
  // Days before today precede it in the timeline, but they are out of sight. Tab has to skip them
  // and stop at the first button of today.
  await expect(page.locator('.agenda-row.today button').first()).toBeFocused()
  // Home must go to the timeline itself, so the focus is moved back from the event first. After
  // the jump to the top, Tab has to follow the new position.
  await timeline.focus()
  await page.keyboard.press('Home')
  await expect(timeline.getByRole('button', { name: 'Earlier dates' })).toBeInViewport()
  await page.keyboard.press('Tab')
  await expect(timeline.getByRole('button', { name: 'Earlier dates' })).toBeFocused()
})

test('an empty day keeps the focus during a refresh, and Enter loads more dates repeatedly', async ({ page }) => {
  // No event matches this text, so the days are empty and offer their button for adding an event.
  // The pages beside the current one are inert and are left out by the selector.
  await page.getByLabel('Search events').fill('nothing of this name')
  const empty = page
    .locator('.calendar-day-page:not([inert])')
    .getByRole('button', { name: /^Add event on/ })
    .first()
  await empty.focus()
  // Delays the events by a second, so that the loading message stays long enough to be observed.
  await page.route('**/api/calendar-events?*', async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 1000))
    await route.continue()
  })
  // Triggers the refresh without a click, which would take the focus away from the empty day.
  await page.evaluate(() => window.dispatchEvent(new Event('tavro-calendar-event-added')))
  await expect(page.getByText('Loading events...')).toBeVisible()
  await expect(page.getByText('Loading events...')).toBeHidden()
  await expect(empty).toBeFocused()

  await page.getByRole('button', { name: 'Agenda', exact: true }).click()
  const laterDates = page.getByRole('button', { name: 'Later dates' })
  for (const _ of [1, 2]) {
    await expect(laterDates).toBeEnabled()
    await laterDates.press('Enter')
    await expect(laterDates).toBeDisabled()
    // The button is disabled while dates are loading and must keep the focus nevertheless.
    // Otherwise somebody at the keyboard would have to find it again before the second Enter.
    await expect(laterDates).toBeFocused()
  }
})

test('a screen reader does not announce that the calendar was updated automatically', async ({ page }) => {
  // The footer also contains a status without text. The pattern leaves out such an element.
  const status = page.locator('.list-footer:visible').getByRole('status').filter({ hasText: /./ })
  for (const view of ['Today', 'Month', 'Agenda', 'Tasks']) {
    await page.getByRole('group', { name: 'Calendar view' }).getByRole('button', { name: view, exact: true }).click()
    await expect(status).toHaveText(/^\d/)
    // Returning to the window refreshes the calendar automatically, and the status must then be
    // silent. After a click on the refresh button the attribute is gone, so the role's own polite
    // announcement applies again.
    await page.evaluate(() => window.dispatchEvent(new Event('focus')))
    await expect(status).toHaveAttribute('aria-live', 'off')
    // The array demands exactly two lines in this order: an empty one, then one that starts with a
    // number.
    await expect(page.locator('.list-footer:visible > .status-line')).toHaveText(['', /^\d/])
    await page.getByRole('button', { name: 'Refresh calendar' }).click()
    await expect(status).not.toHaveAttribute('aria-live')
  }
})

test('a search in the agenda jumps to a match years ago, and returns when it is cleared', async ({ page, mail }) => {
  const { calendars } = mail.account('mira@tavro.test')
  // The event lies years before today, so the agenda has to jump far back to show it. The search
  // is typed in lower case, which must not matter.
  const content = { '@type': 'Event', uid: 'tour', title: 'Lighthouse', start: '2019-08-12T11:00:00', duration: 'PT1H' }
  calendars.addEvent({ calendarIds: new Set([calendars.defaultId]), content })
  await page.getByRole('button', { name: 'Agenda', exact: true }).click()
  await page.getByLabel('Search events').fill('lighthouse')
  await expect(page.getByRole('button', { name: /Lighthouse/ })).toBeVisible()
  await page.getByLabel('Search events').fill('')
  await expect(page.locator('.agenda-row.today')).toBeInViewport()
})

test('a date is typed over another one, even if the new month lacks the old day', async ({ page }) => {
  // Fills in a date, leaves the field and types digits from its first part on. '02152027' means
  // month 02, day 15 and year 2027. After the first two digits, the field stands at February 30, a
  // date that doesn't exist, and the typing must survive this.
  const typeOver = async (field: Locator, old: string, keys: string) => {
    await field.fill(old)
    // The keys go to the month only after the field has lost the focus.
    await field.blur()
    await field.pressSequentially(keys)
  }
  const date = page.getByLabel('Calendar date')
  await typeOver(date, '2026-12-30', '02152027')
  await expect(date).toHaveValue('2027-02-15')
  await expect(page.locator('.calendar-header > h1')).toContainText('Feb 15')
  // A year of two digits is one of this century.
  await typeOver(date, '2026-12-30', '021627')
  await expect(page.locator('.calendar-header > h1')).toContainText('Feb 16')
  await date.blur()
  await expect(date).toHaveValue('2027-02-16')
  // Scrolling to another day doesn't take the focus from the field.
  await typeOver(date, '2026-12-30', '02152027')
  // One sideways movement of the wheel turns one page, from February 15 to 16. The field still has
  // the focus and has to follow.
  await page.locator('.calendar-day-page:not([inert])').hover()
  await page.mouse.wheel(900, 0)
  await expect(date).toHaveValue('2027-02-16')

  await page.getByRole('button', { name: 'New event' }).click()
  const start = page.getByLabel('Event starts')
  // Just the date part is typed over, so 09:00 must remain.
  await typeOver(start, '2026-12-30T09:00', '02152027')
  await expect(start).toHaveValue('2027-02-15T09:00')
  await page.getByLabel('Event title').fill('Team')
  // Neither February 30 nor a year of the first century may be saved, and not the old date either.
  for (const keys of ['02', '021527']) {
    // '02' stops after the month and leaves day 30. '021527' goes on to the year but gives it two
    // digits.
    await typeOver(start, '2026-12-30T09:00', keys)
    await page.getByRole('button', { name: 'Save event' }).click()
    // The click has moved the focus to the save button. Finding it in the field again shows that
    // saving was refused and that the user is led to the cause.
    await expect(start).toBeFocused()
  }
})

test('the week view shows how long a night event lasts, and events whose time is invalid', async ({ page, mail }) => {
  const { calendars } = mail.account('mira@tavro.test')
  // `times` is spread last, so it adds the duration and could also replace the start. The title
  // doubles as the UID and must therefore be unique.
  const addEvent = (title: string, times: object) =>
    calendars.addEvent({
      calendarIds: new Set([calendars.defaultId]),
      content: { '@type': 'Event', uid: title, title, start: '2031-03-04T22:00:00', ...times },
    })
  // The event runs from 22:00 on March 4 for eight hours, so it ends at 06:00 on March 5. The
  // title begins with Hebrew letters and ends with Latin ones, and its first letters must decide
  // the direction.
  addEvent('\u05de\u05e9\u05de\u05e8\u05ea ICU', { duration: 'PT8H' })
  // A negative duration gives no usable end. The event must still be listed and open to a click,
  // with a note in place of its time.
  addEvent('Broken', { duration: '-PT1H' })
  await page.getByRole('button', { name: 'Week', exact: true }).click()
  await page.getByLabel('Calendar date').fill('2031-03-05')
  // This is the column of the second day, where the event has no start to show, so it tells when
  // it ends.
  const night = page.locator('[data-day="2031-03-05"] .time-event').first()
  await expect(night).toHaveText(/Until 6:00 AM$/)
  await expect(night.locator('strong')).toHaveCSS('direction', 'rtl')
  await expect(page.getByText('Time unavailable').first()).toBeVisible()
  await expect(page.getByRole('button', { name: 'Broken' })).toBeVisible()
})

test('paging through days and scrolling through weeks both end at the date in the heading', async ({ page }) => {
  const heading = page.locator('.calendar-header > h1')
  // The focus stays on "Next" or on the pages.
  await expect(heading.locator('span')).toHaveAttribute('aria-live', 'polite')
  const today = await page.getByLabel('Calendar date').inputValue()
  const daysLater = (days: number) => Temporal.PlainDate.from(today).add({ days })
  const pages = page.getByRole('region', { name: 'Day pages' })
  for (const days of [1, 2]) {
    await pages.press('ArrowRight')
    await expect(page.getByLabel('Calendar date')).toHaveValue(daysLater(days).toString())
  }
  await expect(page.locator('.calendar-day-page:not([inert]) .today-date')).toContainText(String(daysLater(2).day))
  // At rest, the current day is the second page, with one page to its left. The ratio returns to 1
  // after paging, so there is a page to go to on either side again.
  await expect.poll(() => pages.evaluate((pager) => pager.scrollLeft / pager.clientWidth)).toBe(1)

  await page.getByRole('button', { name: 'Month', exact: true }).click()
  const weeks = page.getByRole('region', { name: 'Month weeks' })
  const first = weeks.getByRole('button').first()
  const before = await first.getAttribute('aria-label')
  await weeks.hover()
  await page.mouse.wheel(0, 144)
  await expect(first).not.toHaveAttribute('aria-label', before!)
  // Counts the scroll position in weeks, with six of them to the visible height. A value of
  // exactly 3 means that the area rests at the edge of a week with three weeks above it.
  await expect.poll(() => weeks.evaluate((area) => (area.scrollTop / area.clientHeight) * 6)).toBe(3)
  await page.getByRole('button', { name: 'Next month' }).click()
  // Adding a month keeps the day where it exists and otherwise takes the last one: January 31
  // leads to February 28 or 29.
  const selectedDate = daysLater(2).add({ months: 1 })
  await expect(heading).toContainText(selectedDate.toLocaleString('en-US', { month: 'long', calendar: 'iso8601' }))
  await expect(weeks.getByRole('button', { pressed: true })).toHaveAccessibleDescription(/^\d+ events?, \d+ tasks?$/)
})

test('the week view changes weeks by key and by scrolling, and keeps its position while mail is open', async ({
  page,
}) => {
  await page.getByRole('button', { name: 'Week', exact: true }).click()
  const grid = page.getByRole('region', { name: 'Week time grid' })
  const events = grid.locator('.time-column:not([inert]) .time-event')
  await expect(events.first()).toBeVisible()
  // Reads the first day of the week in sight anew on each call, which polling needs. The columns
  // of the neighboring weeks are inert.
  const monday = () => grid.locator('[data-grid-day]:not([inert])').first().getAttribute('data-grid-day')
  const first = Temporal.PlainDate.from((await monday())!)
  // A vertical position that must survive two changes of the week and a visit to the mail section.
  // It is compared further down.
  await grid.evaluate((scroller) => scroller.scrollTo({ top: 600 }))
  await grid.press('ArrowRight')
  await expect.poll(monday).toBe(first.add({ weeks: 1 }).toString())
  await grid.hover()
  await page.mouse.wheel(-900, 0)
  await expect.poll(monday).toBe(first.toString())
  await page.getByRole('button', { name: 'Mail', exact: true }).click()
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await expect(page.getByRole('button', { name: 'Week', exact: true })).toHaveAttribute('aria-pressed', 'true')
  expect(await grid.evaluate((scroller) => scroller.scrollTop)).toBe(600)

  await grid.evaluate((scroller) => scroller.scrollTo({ top: 420 }))
  await events.first().click()
  const details = page.getByRole('dialog')
  await expect(details.getByText('Reminder', { exact: true })).toBeVisible()
  await page.getByRole('button', { name: 'Close event' }).click()
  // A week doesn't fit into this width, so the view must fall back to three days, and the name of
  // the region changes with it.
  await page.setViewportSize({ width: 560, height: 800 })
  await expect(page.getByRole('region', { name: '3-day time grid' })).toBeVisible()
})

/**
 * Finds the first row that reaches more than 12 pixels below the top edge of the timeline. If that
 * edge is at 100, a row ending at 110 is skipped as a mere sliver and one ending at 140 is taken.
 * The locator uses the date and not the position, so it still points to the same row after others
 * have been inserted above.
 */
async function firstRow(page: Page) {
  const day = await page.locator('.agenda-timeline').evaluate((scroller) => {
    const { top } = scroller.getBoundingClientRect()
    const rows = [...scroller.querySelectorAll<HTMLElement>('[data-day]')]
    return rows.find((row) => row.getBoundingClientRect().bottom > top + 12)?.dataset.day
  })
  return page.locator(`[data-day="${day}"]`)
}

test('the keyboard goes on scrolling when the focused day has left the month', async ({ page }) => {
  await page.getByRole('button', { name: 'Month', exact: true }).click()
  const days = page.locator('.month-week:not([inert]) button')
  await days.first().focus()
  // The names are collected before the month moves. One press moves it by a week, so the day at
  // index 7 must then come first.
  const names = await days.evaluateAll((all) => all.map((day) => day.ariaLabel!))
  await page.keyboard.press('ArrowDown')
  await expect(days.first()).toHaveAccessibleName(names[7]!)
  // The focused day was in the week that has left. The focus must go to the surrounding region, or
  // the next arrow key would have no effect.
  await expect(page.getByRole('region', { name: 'Month weeks' })).toBeFocused()
  // While the weeks still move, another key doesn't move them further.
  await expect(async () => {
    // A press during the movement is ignored, so it may have to be repeated. The wait of three
    // seconds lets a press that did count finish first, as another one would go past index 14.
    await page.keyboard.press('ArrowDown')
    await expect(days.first()).toHaveAccessibleName(names[14]!, { timeout: 3000 })
  }).toPass()
})

test('the month shows events in the color of their calendar, even with a contrast theme', async ({ page }) => {
  await page.emulateMedia({ forcedColors: 'active' })
  await page.getByRole('button', { name: 'Month', exact: true }).click()
  const dot = page.locator('.month-week:not([inert]) .month-dots > i').first()
  // With forced colors, the browser replaces background colors by those of the theme unless the
  // element opts out. The computed color equals the one in the style attribute only if the dot has
  // kept it.
  const hasOwnColor = () =>
    dot.evaluate((element) => getComputedStyle(element).backgroundColor === element.style.backgroundColor)
  await expect.poll(hasOwnColor).toBe(true)
})

// Safari would print the days that happen to be at the scroll position on the narrower paper.
test('a printed calendar contains only the days on the screen, and no empty page', async ({ page }) => {
  const pdf = String(await page.pdf({ landscape: true }))
  // Counts the page objects in the file. The word boundary keeps `/Type /Pages`, the list of
  // pages, from being counted as well.
  expect(pdf.match(/\/Type \/Page\b/g)).toHaveLength(1)
  await page.emulateMedia({ media: 'print' })
  // The neighboring days are in the document too, for scrolling, and must be hidden on paper. The
  // same goes for the columns beside the three or seven days below.
  await expect(page.locator('.calendar-day-page').filter({ visible: true })).toHaveCount(1)
  for (const [view, count] of [
    ['3-day', 3],
    ['Week', 7],
  ] as const) {
    await page.getByRole('button', { name: view, exact: true }).click()
    await expect(page.locator('.time-column').filter({ visible: true })).toHaveCount(count)
  }
})

test('the agenda is printed to its end', async ({ page }) => {
  await page.getByRole('button', { name: 'Agenda', exact: true }).click()
  // At this height the agenda is longer than its area on the screen. In print, no height may be
  // left to scroll to, because paper would cut it off.
  await narrowWindow(page, { width: 800, height: 400 })
  await page.emulateMedia({ media: 'print' })
  const timeline = page.getByRole('region', { name: 'Agenda timeline' })
  expect(await timeline.evaluate((element) => element.scrollHeight - element.clientHeight)).toBe(0)
})

test('an event is printed to its end, with all guests', async ({ page }) => {
  await page.getByRole('button', { name: 'Month', exact: true }).click()
  await page.getByRole('button', { name: 'New Event' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Event title').fill('Gala')
  // Sixty lines make the dialog longer than the window, so that its body would have to scroll on
  // the screen.
  await dialog.getByLabel('Event description').fill('Guest\n'.repeat(60))
  await dialog.getByRole('button', { name: 'Save event' }).click()
  await page.locator('.month-layout .event-row', { hasText: 'Gala' }).click()
  await page.emulateMedia({ media: 'print' })
  const hiddenHeight = dialog.locator('.dialog-body').evaluate((body) => body.scrollHeight - body.clientHeight)
  expect(await hiddenHeight).toBe(0)
})

test('the arrow to earlier days stays under the pointer', async ({ page }) => {
  const heading = page.getByRole('heading', { name: 'YOUR SCHEDULE' })
  const back = page.getByRole('button', { name: 'Previous today' })
  const today = await heading.innerText()
  // The heading beside the arrow changes its text with the day, and its width may change too.
  // Equal boxes before and after the click show that the arrow can be clicked repeatedly without
  // moving the pointer.
  const box = await stableBox(back)
  await back.click()
  await expect(heading).not.toHaveText(today)
  expect(await back.boundingBox()).toEqual(box)
})

test('a long link in the title of an event breaks', async ({ page, mail }) => {
  const { calendars } = mail.account('mira@tavro.test')
  const start = `${Temporal.Now.plainDateISO()}T00:00:00`
  // The 200 letters offer no place for a line break, so the text has to be broken inside the word.
  const content = { '@type': 'Event', uid: 'link', title: `https://maps.example/${'a'.repeat(200)}`, start }
  const calendarIds = new Set([calendars.defaultId])
  const { id } = calendars.addEvent({ calendarIds, content: { ...content, duration: 'P1D', showWithoutTime: true } })
  await page.getByRole('button', { name: 'Refresh calendar' }).click()
  const event = page.locator('.all-day-event:visible', { hasText: 'maps.example' })
  const overview = page.getByLabel('Day overview').filter({ has: event })
  // The width of the content that doesn't fit into the element. It is 0 if nothing sticks out at
  // the side.
  const hiddenWidth = (part: Locator) => part.evaluate((element) => element.scrollWidth - element.clientWidth)
  expect(await hiddenWidth(overview)).toBe(0)
  await event.click()
  expect(await hiddenWidth(page.getByRole('dialog'))).toBe(0)
  // Other tests use the same account, so the event must not stay in it.
  calendars.events.remove(id)
})

test('the focus moves to the next event after one was deleted', async ({ page }) => {
  await page.getByRole('button', { name: 'Month', exact: true }).click()
  const dialog = page.getByRole('dialog')
  // Two of the three are deleted below, the first in the month and the second in the agenda. The
  // third remains as a row that can take the focus.
  for (const title of ['Pond 1', 'Pond 2', 'Pond 3']) {
    await page.getByRole('button', { name: 'New Event' }).click()
    await dialog.getByLabel('Event title').fill(title)
    await page.keyboard.press('Enter', HUMAN_PRESS)
    await expect(dialog).toBeHidden()
  }
  for (const [view, title] of [
    ['.month-layout', 'Pond 1'],
    ['.agenda', 'Pond 2'],
  ]) {
    const row = page.locator(`${view} .event-row`, { hasText: title })
    await row.press('Enter', HUMAN_PRESS)
    // Works through editing, deleting and confirming by keyboard alone, since a click would set
    // the focus by itself and hide a lost one.
    for (const name of ['Edit event', 'Delete', 'Delete permanently'])
      await pressEnter(dialog.getByRole('button', { name, exact: true }))
    await expect(row).toBeHidden()
    // The row that had the focus is gone. Another row of the same view must have it now.
    await expect(page.locator(`${view} .event-row:focus`)).toBeVisible()
    // Opens the view that the second round needs.
    await page.getByRole('button', { name: 'Agenda', exact: true }).click()
  }
})

test('the mail section shows the next event, even one that was added by another client', async ({ page, mail }) => {
  // Puts the page's timers under the control of the test, so that a minute can pass at once
  // further down.
  await page.clock.install()
  const open = (section: string) => page.getByRole('button', { name: section, exact: true }).click()
  const reader = page.getByLabel('Reading pane')
  await open('Mail')
  // The next event appears in the reading pane only while no message is open there.
  await open('Clear message selection')
  await expect(reader).toContainText('Next up')
  await expect(reader).not.toContainText('Checking your calendar')
  await open('Calendar')
  // Talks to the mail server directly, so Tavro has to learn about the changes by itself. The
  // calendar methods need their capability in `using`.
  const phone = new TestClient(mail, 'mira@tavro.test', 'tavro')
  phone.using = [...phone.using, 'urn:ietf:params:jmap:calendars']
  const { list } = await phone.call<{ list: { id: string }[] }>('Calendar/get')
  const calendarIds = { [list[0]!.id]: true }
  const tomorrow = `${new Date(Date.now() + 86_400_000).toISOString().slice(0, 10)}T00:00:00`
  const trial = { title: 'Trial', start: tomorrow, showWithoutTime: true, duration: 'P1D', calendarIds }
  // The sample events are kept for the end of the test and destroyed for now. One of them might
  // otherwise come before 'Trial' and be shown in its place.
  const { list: samples } = await phone.call<{ list: { id: string; isOrigin: boolean }[] }>('CalendarEvent/get')
  await phone.call('CalendarEvent/set', { destroy: samples.map(({ id }) => id), create: { trial } })
  await open('Mail')
  await expect(reader).toContainText(/Trial.*day · All day/)

  await open('Calendar')
  // Two minutes from now, in UTC like the time zone of the event. The first 19 characters end at
  // the seconds and leave out the fraction and the Z. It comes before 'Trial' and must replace it.
  const start = new Date(Date.now() + 120_000).toISOString().slice(0, 19)
  const call = { title: 'Right away', start, timeZone: 'Etc/UTC', duration: 'PT1H', calendarIds }
  const { created } = await phone.call<{ created: { call: { id: string } } }>('CalendarEvent/set', { create: { call } })
  await open('Mail')
  await expect(reader).toContainText('Right away')
  // The mail section stays open this time, so the new title can't come from switching sections. It
  // must appear after the minute has passed.
  await phone.call('CalendarEvent/set', { update: { [created.call.id]: { title: 'Renamed' } } })
  await page.clock.runFor(60_000)
  await expect(reader).toContainText('Renamed')
  // Other tests need them.
  const create = Object.fromEntries(samples.map(({ id, isOrigin: _, ...event }) => [id, event]))
  await phone.call('CalendarEvent/set', { create })
})

test.describe('on a phone', () => {
  test.use({ viewport: { width: 390, height: 800 }, hasTouch: true })

  test('every swipe changes the page, even before the last one has come to rest', async ({ page }) => {
    // Playwright's own touch screen can only tap, so the swipe is sent as single touch events
    // through the DevTools protocol, which needs Chromium.
    const input = await page.context().newCDPSession(page)
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
      input.send('Input.dispatchTouchEvent', { type, touchPoints })
    const swipe = async () => {
      await touch('touchStart', { x: 340, y: 500 })
      // The finger starts at 340 and moves in steps of 40 pixels from 300 to 60, which is 280 of
      // the 390 pixels of the width. The final event lists no points, as the finger has been
      // lifted.
      for (let x = 300; x > 40; x -= 40) await touch('touchMove', { x, y: 500 })
      await touch('touchEnd')
    }
    const today = Temporal.PlainDate.from(
      (await page.locator('.calendar-day-page:not([inert])').getAttribute('data-day'))!,
    )
    const days = page.locator('.calendar-day-page:not([inert]), .time-column:not([inert])')
    // Measures how far the first day in sight is from the one at the start. The selector fits both
    // views, so the count goes on after the change to three days.
    const daysFromToday = async () => today.until((await days.first().getAttribute('data-day'))!).days
    await swipe()
    await expect.poll(daysFromToday).toBe(1)
    // The second swipe starts without waiting for the page to settle. Both must count: 1 + 2 = 3
    // days.
    await swipe()
    await swipe()
    await expect.poll(daysFromToday).toBe(3)

    await page.getByRole('button', { name: '3-day', exact: true }).click()
    await expect.poll(daysFromToday).toBe(3)
    // A swipe now moves by three days, so two of them lead from 3 to 9.
    await swipe()
    await swipe()
    await expect.poll(daysFromToday).toBe(9)
  })
})
