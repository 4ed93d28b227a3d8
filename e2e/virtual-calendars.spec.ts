/*
 * Checks in the browser that slow calendar sources don't disturb the rest of the calendar. The
 * first test subscribes to two feeds of a local web server, one of which never answers, and
 * expects the other events regardless. The second replaces the birthday interface with slow pages
 * and types into a new event while they load. The fixture starts the web server before Tavro,
 * which needs its transport, and ends both after the test.
 */
import { createServer } from 'node:http'
import { expect } from '@playwright/test'
import { localTransport } from '../server/http/testing.ts'
import { test as base, signIn, tavroResponse } from './page.ts'
import { startTavro, type Tavro } from './tavro.ts'

/**
 * Tavro with a session directory, and a web server that publishes calendars. It never responds to addresses with
 * "silent".
 */
const test = base.extend<{ subscriber: Tavro }>({
  subscriber: async ({ sampleServer, directory }, use) => {
    const day = new Date().toISOString().slice(0, 10).replaceAll('-', '')
    // A whole-day event that starts today in UTC and repeats daily, so that the calendar has one
    // to show whenever the test runs.
    const tide = ['UID:a', 'SUMMARY:High tide', `DTSTART;VALUE=DATE:${day}`, 'DURATION:P1D', 'RRULE:FREQ=DAILY']
    const calendar = ['BEGIN:VCALENDAR', 'BEGIN:VEVENT', ...tide, 'END:VEVENT', 'END:VCALENDAR', ''].join('\r\n')
    // For "/silent" the left side is true, so end is never called and the request stays open. All
    // other paths get the calendar.
    const host = createServer((request, response) => request.url === '/silent' || response.end(calendar))
    await new Promise<void>((listening) => host.listen(0, '127.0.0.1', listening))
    const feedTransport = localTransport(host).transport
    const tavro = await startTavro([sampleServer.entry], { sessionDirectory: directory, feedTransport })
    await use(tavro)
    await tavro.close()
    // The silent request may still be open, and close alone would leave its connection running.
    host.closeAllConnections()
    host.close()
  },
})

test('events of a subscribed calendar appear with the others, and are not delayed by a host that does not respond', async ({
  page,
  subscriber,
}) => {
  await page.goto(subscriber.url)
  await signIn(page, 'mira@tavro.test')
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: 'Subscriptions' }).click()
  const dialog = page.getByRole('dialog')
  // The silent feed is added first, so that the working one has to get past it.
  for (const name of ['silent', 'tides']) {
    await dialog.getByRole('button', { name: 'Add subscription' }).click()
    await dialog.getByLabel('Name').fill(name)
    await dialog.getByLabel('Calendar address').fill(`webcal://feeds.example/${name}`)
    // Escape in a form with changes asks whether to drop them. After "Keep editing" the entered
    // values must still be there to be saved.
    await page.keyboard.press('Escape')
    await dialog.getByRole('button', { name: 'Keep editing' }).click()
    await dialog.getByRole('button', { name: 'Save subscription' }).click()
    await expect(dialog.getByText(name, { exact: true })).toBeVisible()
  }
  await page.reload()
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await expect(page.locator('.event-row:visible', { hasText: 'Studio' }).first()).toBeVisible()
  await expect(page.getByText('silent: Still loading.')).toBeVisible()
  // Days that are not current may be in the page too, but inert; their events must not be clicked.
  const tides = page.locator('.calendar-day-page:not([inert])').getByText('High tide')
  await tides.filter({ visible: true }).first().click()
  // The locator from before the reload still works, because Playwright looks the element up anew
  // at each use.
  await expect(dialog).toContainText('tides · Read-only')
})

test('text in a new event is kept while a thousand birthdays load', async ({ page, tavro }) => {
  await page.route('**/api/contact-birthdays?*', async (route) => {
    const position = Number(new URL(route.request().url()).searchParams.get('position') ?? 0)
    // A thousand contacts in pages of 50 are 20 requests. At 300 ms each, one after the other,
    // they take at least 6 seconds.
    await new Promise((resolve) => setTimeout(resolve, 300))
    const items = Array.from({ length: 50 }, (_, index) => {
      const [contactId, name] = [`c${position + index}`, `Guest ${position + index}`]
      // The remainders keep each date valid: index 30 gives month 7 and day 3, and no day is above
      // 28.
      const date = { year: null, month: 1 + (index % 12), day: 1 + (index % 28), dateType: 'partial' }
      return { contactId, uid: contactId, name, dateId: 'd', ...date }
    })
    // Position 900 leads to 950, and 950 to null, which ends the loading.
    const nextPosition = position + 50 < 1000 ? position + 50 : null
    const response = { items, scanned: 50, total: 1000, state: 's', queryState: 'q', nextPosition }
    await route.fulfill(await tavroResponse(page, 200, response))
  })
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByLabel('Show contact birthdays').check()
  await page.reload()
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await expect(page.getByLabel('Show contact birthdays')).toBeChecked()
  await page.getByRole('button', { name: 'New Event' }).click()
  const title = page.getByRole('dialog').getByLabel('Title')
  const progress = page.getByText('contacts checked.')
  // Makes sure that loading is still going on when the typing starts; otherwise the test would
  // prove nothing.
  await expect(progress).toBeAttached()
  // Twenty characters at 200 ms take about 4 seconds, so pages keep arriving between the keys.
  await title.pressSequentially('Lunch with everybody', { delay: 200 })
  await expect(progress).not.toBeAttached({ timeout: 10_000 })
  await expect(title).toHaveValue('Lunch with everybody')
  await expect(title).toBeFocused()
})
