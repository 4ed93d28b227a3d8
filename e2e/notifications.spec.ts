/*
 * Checks how new mail and calendar reminders reach the user, as notifications of the browser or as
 * cards in the page. Each test gets a mail server and a Tavro of its own, puts mail on the server
 * directly and creates events with `saveEvent`. Pages from `openPage` have a controllable clock
 * that the tests advance, while the other tests wait in real time. In the default context,
 * notifications are also kept in a list in localStorage, which `shownNotifications` and
 * `clickNotification` read through the service worker's registration.
 */
import { type BrowserContext, expect, type Locator, type Page } from '@playwright/test'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { accountButton, messageSource, pressEnter, signIn, test } from './page.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

const [anna, ben, cleo] = ['anna@tavro.test', 'ben@tavro.test', 'cleo@tavro.test'] as const

/**
 * Both are replaced before each test, and the helpers below read them, so the helpers work only
 * while a test runs.
 */
let mail: MailServer
let tavro: Tavro

test.beforeEach(async ({ context }) => {
  const accounts = [anna, ben, cleo].map((login) => ({ login, password: 'tavro', displayName: login }))
  mail = await startMailServer({ accounts, rateLimits: false })
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
  // Applies to the default context, like the init scripts below. A context that a test creates
  // itself gets none of this.
  await context.grantPermissions(['notifications'])
  await context.addInitScript(rememberNotifications)
  // In tests, every page appears to have the focus.
  await context.addInitScript(() => {
    document.hasFocus = () => false
  })
})
test.afterEach(async () => {
  // If a server failed to start in the first test, its variable is still unset and there is
  // nothing to close.
  await tavro?.close()
  await mail?.close()
})

/**
 * Chromium omits notifications that are just appearing from `getNotifications`. This keeps a list for all tabs instead.
 */
function rememberNotifications(): void {
  // Playwright sends this function to the browser as source text, so everything it uses has to be
  // declared inside it.
  type StoredNotification = NotificationOptions & { title: string }
  // All tabs of an origin share localStorage, which makes this one list for all of them. Before
  // the first notification the item is missing, and the list is empty.
  const read = (): StoredNotification[] => JSON.parse(localStorage.getItem('shown') ?? '[]')
  // Used both for closing a notification and for showing one, since a new notification replaces
  // the one with the same tag.
  const without = (tag?: string) => read().filter((notification) => notification.tag !== tag)
  const write = (notifications: StoredNotification[]) => localStorage.setItem('shown', JSON.stringify(notifications))
  const { prototype } = ServiceWorkerRegistration
  const { showNotification } = prototype
  // Must not be an arrow function, because `this` is the registration that the browser's own
  // method needs. That method runs first, so a notification that it rejects never gets into the
  // list.
  prototype.showNotification = async function (title, options) {
    await showNotification.call(this, title, options)
    write([...without(options?.tag), { ...options, title }])
  }
  // Entries read from JSON have no methods, so each gets a `close` that takes its tag off the
  // list.
  prototype.getNotifications = async () =>
    read().map(
      (notification) => ({ ...notification, close: () => write(without(notification.tag)) }) as unknown as Notification,
    )
}

/**
 * The clock is installed before the page loads, so that all its timers can be advanced with
 * `runFor`.
 */
async function openPage(context: BrowserContext): Promise<Page> {
  const page = await context.newPage()
  await page.clock.install()
  await page.goto(tavro.url)
  return page
}

/**
 * Shows the delivery settings of the connection selected at first. After selecting another one,
 * the caller has to open them again, as the test with several mailboxes does.
 */
async function openSettings(page: Page) {
  await page.getByRole('button', { name: 'Notifications' }).click()
  const dialog = page.getByRole('dialog', { name: 'Notifications' })
  await dialog.getByRole('button', { name: 'Delivery settings' }).click()
  return dialog
}

/** Turns on notifications for mail and reminders, with details. */
async function turnOn(dialog: Locator, mailbox: string) {
  await dialog.getByRole('button', { name: 'Turn notifications on' }).click()
  const calendars = dialog.getByRole('group', { name: 'Calendar reminders' })
  // Nobody clicks this checkbox: turning notifications on must include the reminders of the
  // mailbox's calendar.
  await expect(calendars.getByRole('checkbox', { name: mailbox })).toBeChecked()
  // The tests recognize notifications by the subject in their text, which is a detail.
  await dialog.getByRole('checkbox', { name: 'Show notification details' }).check()
  await expect(dialog.getByText('Watching for new inbox mail while Tavro is open.')).toBeVisible()
}

/** Creates an event for Anna with a reminder ten minutes before it. */
async function saveEvent(title: string, milliseconds: number) {
  // Signs in apart from the browser, so the open pages don't learn of the event through an action
  // of their own.
  const client = new Client(tavro.url)
  const { primaryCalendarAccountId: accountId } = await client.signIn(anna, 'tavro')
  const { body } = await client.get<{ items: { id: string }[] }>('api/calendars', { accountId: accountId! })
  // The reminder is due `milliseconds` minus ten minutes from now. With 603000 that is three
  // seconds, or up to one second less, because the fraction of the start is cut off.
  const start = Temporal.Now.plainDateTimeISO('UTC').add({ milliseconds }).toString({ smallestUnit: 'second' })
  // The event ends when it starts and goes into the first calendar of the account.
  const action = {
    ...{ kind: 'save', uid: `urn:uuid:${crypto.randomUUID()}`, scope: 'series', title, allDay: false },
    ...{ start, end: start, timeZone: 'UTC', calendarIds: [body.items[0]!.id], privacy: 'public' },
    ...{ freeBusyStatus: 'busy', status: 'confirmed', isDraft: false, repeat: { mode: 'none' } },
    reminder: { mode: 'before', minutes: 10 },
  }
  expect((await client.post('api/calendar-event-action', { accountId, action })).status).toBe(200)
}

/** Returns the visible notifications. */
function shownNotifications(page: Page) {
  // `ready` waits until a service worker is active. The result is serialized on its way out of the
  // browser, so only plain fields are picked, without the `close` method.
  return page.evaluate(async () => {
    const worker = await navigator.serviceWorker.ready
    return (await worker.getNotifications()).map(({ title, body, data }) => ({ title, body, data }))
  })
}

/** Sends the message that the page receives when the user clicks the notification with this text. */
function clickNotification(page: Page, body: string) {
  return page.evaluate(async (text) => {
    const worker = await navigator.serviceWorker.ready
    // If no notification has this text, the next line throws and the test fails here.
    const notification = (await worker.getNotifications()).find((notification) => notification.body === text)!
    notification.close()
    // The page tells the two kinds apart by the type of the message; the data is passed on
    // unchanged.
    const type = notification.data.kind === 'calendar' ? 'tavro-open-calendar' : 'tavro-open-mail'
    navigator.serviceWorker.dispatchEvent(new MessageEvent('message', { data: { ...notification.data, type } }))
  }, body)
}

test('shows one notification of new mail for all tabs, and a click opens it without discarding a draft', async ({
  context,
}) => {
  const page = await openPage(context)
  await signIn(page, anna)
  const dialog = await openSettings(page)
  await turnOn(dialog, anna)
  await dialog.getByRole('button', { name: 'Close notifications' }).click()
  // Shares the session with the first tab, so it needs no sign-in.
  const other = await openPage(context)
  await expect(accountButton(other)).toBeVisible()
  // Filled from here on, when both tabs are open, to show which of them asks for new mail.
  const requestingTabs: Page[] = []
  context.on('request', (request) => {
    if (request.url().includes('mail-notifications')) requestingTabs.push(request.frame().page())
  })

  mail.deliver(anna, messageSource(1, 'Lunch on Friday?'))
  // The tabs share a clock. Running it again would time out the current request.
  await page.clock.runFor(31_000)
  await expect.poll(() => shownNotifications(page)).toMatchObject([{ title: 'Cy', body: 'Lunch on Friday?' }])
  // In the list, a second notification with the same tag would just replace the first. The
  // requests therefore have to show that only one tab did the work.
  expect(requestingTabs.every((tab) => tab === page)).toBe(true)

  const message = page.getByRole('heading', { name: 'Lunch on Friday?' })
  await page.getByRole('button', { name: 'Compose new message' }).click()
  const composer = page.locator('dialog.composer')
  await composer.getByLabel('Subject').fill('Half a thought')
  await clickNotification(page, 'Lunch on Friday?')
  await expect(composer.getByLabel('Subject')).toHaveValue('Half a thought')
  // The click isn't lost while the draft is open. The message appears as soon as the composer is
  // closed.
  await expect(message).toBeHidden()
  await composer.getByRole('button', { name: 'Close composer' }).click()
  await expect(message).toBeVisible()
})

test('several mailboxes share one event stream, a notification opens its mailbox, and signing out removes its alerts', async ({
  context,
}) => {
  const page = await openPage(context)
  // In order of the requests, so the last one is the current stream. Its `source` parameters stand
  // for the mailboxes it covers.
  const streams: string[] = []
  page.on('request', (request) => {
    if (request.url().includes('calendar-alerts')) streams.push(request.url())
  })
  await signIn(page, anna)
  for (const mailbox of [ben, cleo]) {
    await accountButton(page).click()
    await page.getByRole('button', { name: 'Add mailbox' }).click()
    await signIn(page, mailbox)
  }
  const dialog = await openSettings(page)
  for (const mailbox of [anna, ben, cleo]) {
    await dialog.getByLabel('Notification connection').selectOption(`${mailbox} · mail`)
    await dialog.getByRole('button', { name: 'Delivery settings' }).click()
    await turnOn(dialog, mailbox)
  }
  await page.clock.runFor(1000)
  await expect.poll(() => new URL(streams.at(-1)!).searchParams.getAll('source')).toHaveLength(3)

  for (const mailbox of [anna, ben, cleo]) mail.deliver(mailbox, messageSource(1, `For ${mailbox}`))
  // Each attempt advances the clock by another 31 seconds, in case one round doesn't bring all
  // three. The texts are sorted because the order of arrival isn't fixed.
  await expect(async () => {
    await page.clock.runFor(31_000)
    expect((await shownNotifications(page)).map(({ body }) => body).sort()).toEqual([
      `For ${anna}`,
      `For ${ben}`,
      `For ${cleo}`,
    ])
  }).toPass()
  await clickNotification(page, `For ${ben}`)
  await expect(accountButton(page)).toContainText(ben)
  await expect(page.getByRole('heading', { name: `For ${ben}` })).toBeVisible()

  // Keeps the data of the older message. The mail delivered next is newer, so the link has to open
  // the message it names and not just the latest one.
  const [notice] = (await shownNotifications(page)).filter(({ body }) => body === `For ${cleo}`)
  mail.deliver(cleo, messageSource(2))
  const newTab = await context.newPage()
  // The hash carries the data that a click otherwise passes in its message. The page must remove
  // it again, as the check of the address shows.
  await newTab.goto(`${tavro.url}#tavro-notice=${encodeURIComponent(JSON.stringify(notice!.data))}`)
  await expect(newTab.getByRole('heading', { name: `For ${cleo}` })).toBeVisible()
  expect(newTab.url()).toBe(tavro.url)
  await newTab.close()

  await accountButton(page).click()
  // Ben's mailbox is the current one since the click on his notification, so this signs him out.
  // The others keep their notifications, and the next stream has two sources instead of three.
  await page.getByRole('button', { name: 'Sign out' }).click()
  await expect(page.getByLabel('Email or username')).toBeVisible()
  await expect
    .poll(async () => (await shownNotifications(page)).map(({ body }) => body).sort())
    .toEqual([`For ${anna}`, `For ${cleo}`])
  await page.clock.runFor(1000)
  await expect.poll(() => new URL(streams.at(-1)!).searchParams.getAll('source')).toHaveLength(2)
})

test('a reminder arrives although the mail server was temporarily unavailable', async ({ context }) => {
  const page = await openPage(context)
  await signIn(page, anna)
  const sounds: string[] = []
  page.on('request', (request) => {
    if (request.url().includes('/sounds/')) sounds.push(request.url())
  })
  let isUnavailable = true
  // The handler reads the variable at each request, so setting it to false lets later requests
  // through without removing the route.
  await page.route('**/api/calendar-alerts?*', (call) =>
    isUnavailable ? call.fulfill({ status: 502 }) : call.continue(),
  )
  const dialog = await openSettings(page)
  await turnOn(dialog, anna)
  await page.clock.runFor(1000)
  await expect(dialog.getByText('Calendar reminder connection interrupted.')).toBeVisible()
  isUnavailable = false
  // The page has to connect again by itself within these 30 seconds.
  await page.clock.runFor(30_000)
  await expect(dialog.getByText('Listening for calendar reminders while Tavro is open.')).toBeVisible()

  await saveEvent('Dentist', 10 * 60_000 + 3000)
  // The first two attempts to fetch the event fail, and the reminder must still arrive.
  mail.faults.add({ at: 'CalendarEvent/get', effect: 'status', status: 503, times: 2 })
  await expect(async () => {
    await page.clock.runFor(1000)
    expect(await shownNotifications(page)).toMatchObject([{ title: 'Dentist', body: 'Event reminder' }])
  }).toPass()
  // One sound in total, however many attempts it took. The address of Tavro already ends with a
  // slash.
  expect(sounds).toEqual([`${tavro.url}sounds/evensong.ogg`])
  await dialog.getByRole('button', { name: 'Close notifications' }).click()
  await clickNotification(page, 'Event reminder')
  await expect(page.getByRole('dialog', { name: 'Dentist' })).toBeVisible()
})

test('after a reminder was opened from mail and closed, the keyboard continues in the calendar', async ({ page }) => {
  await page.goto(tavro.url)
  await signIn(page, anna)
  // Puts the focus on a button of the mail view, which the reminder then leaves for the calendar.
  // When the dialog closes, the focus must go to a button that is still there.
  await page.getByRole('button', { name: 'All mail' }).focus()
  // The page has no controlled clock here, so the reminder comes after about two real seconds.
  await saveEvent('Dentist', 10 * 60_000 + 2000)
  await pressEnter(page.getByRole('article').getByRole('button', { name: 'Open' }))
  await pressEnter(page.getByRole('dialog', { name: 'Dentist' }).getByRole('button', { name: 'Done' }))
  await expect(page.getByRole('button', { name: 'Calendar', exact: true })).toBeFocused()
})

test('shows a reminder in the window in use, even while the user is writing and without permission for notifications', async ({
  browser,
}) => {
  // Has neither the permission nor the init scripts from `beforeEach`. Reminders can thus appear
  // only inside the page, and `hasFocus` answers as the browser does.
  const context = await browser.newContext()
  const firstTab = await context.newPage()
  await firstTab.goto(tavro.url)
  await signIn(firstTab, anna)
  // The first tab receives the reminders. In tests every page appears to have the focus, so both show them.
  const page = await context.newPage()
  await page.goto(tavro.url)
  await expect(accountButton(page)).toBeVisible()
  await page.getByRole('button', { name: 'Calendar' }).click()
  await page.getByRole('button', { name: 'New event' }).click()
  const editor = page.getByRole('dialog', { name: 'New event' })
  await expect(editor.getByLabel('Event reminder')).toHaveValue('default')
  await expect(editor.getByText('Tavro itself shows them only while it is open.')).toBeVisible()
  await editor.getByLabel('Event title').fill('Half a thought')

  await saveEvent('Dentist', 10 * 60_000 + 2000)
  const due = page.getByRole('article').filter({ hasText: 'Dentist' })
  const dueInFirstTab = firstTab.getByRole('article').filter({ hasText: 'Dentist' })
  await expect(due).toBeVisible()
  await expect(dueInFirstTab).toBeVisible()
  // A reminder that is due must come back after a reload, as nobody has dismissed it.
  await firstTab.reload()
  await expect(dueInFirstTab).toBeVisible()
  // On paper, it would cover part of the calendar.
  await firstTab.emulateMedia({ media: 'print' })
  await expect(dueInFirstTab).toBeHidden()
  await firstTab.emulateMedia({ media: null })
  await expect(due.getByRole('button', { name: 'Snooze reminder' })).toBeVisible()
  await due.getByRole('button', { name: 'Snooze reminder' }).click()
  // Snoozing in one tab has to hide the reminder in the other one too.
  for (const card of [due, dueInFirstTab]) await expect(card).toBeHidden()
  await expect(editor.getByLabel('Event title')).toHaveValue('Half a thought')
  const [event] = mail.account(anna).calendars.events.all()
  // The snooze is saved as a second alert beside the original one.
  expect(Object.values(event!.content.alerts as object)).toHaveLength(2)

  // Each key is the title of an event, and each value an action after which the card of the
  // deleted event must go: the focus returning to the page itself, or a click in the other tab.
  const checks = {
    Call: () => page.evaluate(() => window.dispatchEvent(new Event('focus'))),
    Walk: () => firstTab.getByRole('button', { name: 'Compose new message' }).click(),
  }
  for (const [title, check] of Object.entries(checks)) {
    await saveEvent(title, 10 * 60_000 + 1000)
    const card = page.getByRole('article').filter({ hasText: title })
    await expect(card).toBeVisible()
    await expect(firstTab.getByRole('article').filter({ hasText: title })).toBeVisible()
    const { events } = mail.account(anna).calendars
    // Deletes the event on the mail server while both cards are visible, so the page has to ask
    // again to find out.
    events.remove(events.all().find(({ content }) => content.title === title)!.id)
    await check()
    await expect(card).toBeHidden()
  }
  await context.close()
})
