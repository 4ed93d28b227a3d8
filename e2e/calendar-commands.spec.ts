/*
 * Tests calendar actions in a browser against a mail server and a Tavro server that are started
 * anew for each test, so no test sees another's changes. The tests act in the page and check the
 * outcome there and, for many changes, in the mail server's own store. Reminders need no real
 * push: clickReminder builds the message from a stored event and hands it to the page. Start times
 * are relative to the present, so that the reminders are already due.
 */
import { expect, type Locator, type Page, test } from '@playwright/test'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { TestClient } from '../mailserver/test-client.ts'
import { pushScope } from '../server/push/push-relay.ts'
import type { JsonObject } from '../shared/lib/json.ts'
import { loseResponse, seedMessages, signIn } from './page.ts'
import { startTavro, type Tavro, testServer } from './tavro.ts'

const ANN = 'ann@tavro.test'
/** Has no daylight saving time, so an event that starts soon does so every day. */
const ZONE = 'Africa/Lagos'
const REMINDER = { '@type': 'Alert', action: 'display', trigger: { '@type': 'OffsetTrigger', offset: '-PT10M' } }

let mail: MailServer
let tavro: Tavro
/**
 * A locator searches anew at each use, so this one stands for whichever dialog is open at that
 * moment.
 */
let dialog: Locator

test.beforeEach(async ({ page }) => {
  // The reminder is set to 10 minutes before the start and is therefore 5 minutes overdue: at
  // 12:00, the event starts at 12:05 and its reminder belongs to 11:55.
  const startTime = Temporal.Now.zonedDateTimeISO(ZONE).add({ minutes: 5 })
  // Gives a local time without fraction or offset, such as 2027-03-12T10:30:00. The zone is stored
  // beside it in timeZone.
  const start = startTime.toPlainDateTime().toString({ smallestUnit: 'second' })
  const commonFields = { timeZone: ZONE, alerts: { r: REMINDER } }
  const event = { ...commonFields, '@type': 'Event', start, duration: 'PT1H' }
  const events: JsonObject[] = [
    { ...event, uid: 'dentist', title: 'Dentist' },
    { ...event, uid: 'walk', title: 'Walk', recurrenceRule: { '@type': 'RecurrenceRule', frequency: 'daily' } },
    { ...commonFields, '@type': 'Task', due: start, uid: 'invoice', title: 'Invoice' },
  ]
  const calendars = [
    { name: 'Home', events },
    { name: 'Empty', events: [] },
  ]
  const account = { login: ANN, password: 'tavro', displayName: 'Ann', messages: seedMessages(1), calendars }
  // Has to start before Tavro, whose configuration contains this server's URL.
  mail = await startMailServer({ accounts: [account], rateLimits: false })
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
  await page.goto(tavro.url)
  await signIn(page, ANN)
  dialog = page.getByRole('dialog')
})
test.afterEach(async () => {
  await tavro?.close()
  await mail?.close()
})

/**
 * Reads the mail server's store at each call, so it must be called again after an action to see
 * the result. It returns the first match, so titles have to be unique.
 */
const storedEvent = (title: string) =>
  mail
    .account(ANN)
    .calendars.events.all()
    .find(({ content }) => content.title === title)!

/** Sends the message that the page receives when the user clicks the notification for a reminder. */
async function clickReminder(page: Page, title: string): Promise<void> {
  const { id, content } = storedEvent(title)
  const { primaryCalendarAccountId: accountId, serverId } = await page.evaluate(async () =>
    (await fetch('api/session')).json(),
  )
  const notice = { kind: 'calendar', scope: pushScope(serverId, ANN), accountId, id, uid: content.uid }
  // A repeating event also needs its occurrence named. This is the first one, identified by the
  // start of the series; a single event or a task has null.
  const recurrenceId = content.recurrenceRule ? content.start : null
  const data = { ...notice, recurrenceId, alertId: 'r', type: 'tavro-open-calendar' }
  await page.evaluate((message) => {
    // Dispatched on the container itself, so the page's listener receives it as if a service
    // worker had posted it.
    navigator.serviceWorker.dispatchEvent(new MessageEvent('message', { data: message }))
  }, data)
}

test('a clicked reminder opens after an unsaved event was closed, and can be snoozed', async ({ page }) => {
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: 'New Event' }).click()
  await dialog.getByLabel('Title').fill('Half a thought')
  await clickReminder(page, 'Dentist')
  // The reminder has to wait here, since opening it at once would drop the typed title.
  await expect(dialog.getByLabel('Title')).toHaveValue('Half a thought')
  await page.keyboard.press('Escape')
  await dialog.getByRole('button', { name: 'Discard edits' }).click()

  await expect(page.getByRole('dialog', { name: 'Dentist' })).toBeVisible()
  const reminder = dialog.getByRole('region', { name: 'This reminder' })
  // The server has snoozed the reminder, but its response is lost.
  await loseResponse(page, 'calendar-alert-action')
  await reminder.getByRole('button', { name: 'Snooze reminder' }).click()
  await reminder.getByRole('button', { name: 'Retry reminder action' }).click()
  await expect(reminder.getByText('Reminder snoozed for 5 minutes.')).toBeVisible()
  // The original reminder and one snoozed one. If the retry had snoozed a second time, there would
  // be 3.
  expect(Object.keys(storedEvent('Dentist').content.alerts as JsonObject)).toHaveLength(2)
})

test('the reminder of a task opens the task, whatever time zone the calendar shows', async ({ page }) => {
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  // Tokyo is 8 hours ahead of Lagos, so the task can fall on the next day there, and the filter
  // below leaves out its calendar. Neither may keep the reminder from opening it.
  await page.getByLabel('Calendar time zone').selectOption('Asia/Tokyo')
  await page.getByLabel('Calendar filter').selectOption('Empty')
  await clickReminder(page, 'Invoice')
  await expect(page.getByRole('dialog', { name: 'Invoice' })).toContainText('No description.')
  await dialog.getByRole('button', { name: 'Dismiss reminder' }).click()
  await expect(dialog.getByText('Reminder dismissed for this account.')).toBeVisible()
  // The user's own change doesn't count as a conflict.
  await dialog.getByRole('button', { name: 'Mark complete' }).click()
  await expect(page.getByText('Task status saved.')).toBeVisible()
  expect(storedEvent('Invoice').content.progress).toBe('completed')
  await expect(page.getByRole('button', { name: 'Tasks', exact: true })).toHaveAttribute('aria-pressed', 'true')
  // The filter was set to Empty, which doesn't contain the task, so opening the reminder must have
  // cleared it.
  await expect(page.getByLabel('Calendar filter')).toHaveValue('')

  // Aborts a single request, so that the retry gets through to the server.
  await page.route('**/api/calendar-alert-detail?*', (call) => call.abort(), { times: 1 })
  await clickReminder(page, 'Dentist')
  await page.getByRole('button', { name: 'Retry reminder' }).click()
  await expect(page.getByRole('dialog', { name: 'Dentist' })).toBeVisible()
  await dialog.getByRole('button', { name: 'Done' }).click()

  await clickReminder(page, 'Walk')
  await expect(page.getByRole('dialog', { name: 'Walk' })).toContainText('Repeating event')
  await dialog.getByRole('button', { name: 'Dismiss reminder' }).click()
  await expect(dialog.getByText('Reminder dismissed for this account.')).toBeVisible()
  await expect(dialog.getByText('No description.')).toBeVisible()
})

test('the context menu forwards an event and changes the reminders of one occurrence', async ({ page }) => {
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: '3-day', exact: true }).click()
  // The walk repeats daily and can appear in several columns, so the first match is used.
  const walk = page.locator('.time-column:not([inert]) [data-grid-event]').filter({ hasText: 'Walk' }).first()
  await walk.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Change reminders' }).click()
  await dialog.getByRole('button', { name: 'Only this occurrence' }).click()
  await dialog.getByRole('combobox', { name: 'Event reminder' }).selectOption('No reminder')
  // By default, browsers close a dialog at the second press.
  for (let times = 0; times < 3; times++) await page.keyboard.press('Escape')
  await dialog.getByRole('button', { name: 'Keep editing' }).click()
  await dialog.getByRole('button', { name: 'Save reminders' }).click()
  await expect(page.getByText('Reminders saved.')).toBeVisible()
  const { alerts, recurrenceOverrides } = storedEvent('Walk').content
  // The series keeps its reminder, and the change for one day is stored as a single entry in
  // recurrenceOverrides.
  expect(alerts).toMatchObject({ r: REMINDER })
  expect(Object.keys(recurrenceOverrides as JsonObject)).toHaveLength(1)

  await walk.click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Forward by email' }).click()
  // Shrinks the page to the width of a phone before the draft opens, so that the last check covers
  // a small screen.
  await page.setViewportSize({ width: 390, height: 700 })
  await dialog.getByRole('button', { name: 'Continue to draft' }).click()
  await expect(dialog.getByLabel('Subject')).toHaveValue('Fwd: Walk')
  // Expects a time such as 10:30 after a middle dot and, at the end of the same line, some text in
  // parentheses.
  await expect(dialog.getByLabel('Message body')).toHaveValue(/ · \d+:\d+.* \(.+\)\n/)
  await expect(dialog.getByText('Walk.ics')).toBeVisible()
  await expect(dialog.getByLabel('Recipient')).toBeInViewport()
})

test('a forwarded appointment is not lost if the previous message cannot be sent', async ({ page }) => {
  // The composer and the event dialog can be open at once in this test, so each is found by its
  // class and not by the shared role.
  const composer = page.locator('dialog.composer')
  await page.getByRole('button', { name: 'Compose new message' }).click()
  // The mail server has no such account, so this message can't be delivered. The delay of 30
  // seconds keeps it pending while the event is being forwarded.
  await composer.getByLabel('Recipient').fill('nobody@tavro.test')
  await composer.getByLabel('Subject').fill('Hello')
  await composer.getByLabel('Message body').fill('Hello')
  await composer.getByLabel('Undo send').selectOption('30 seconds')
  await composer.getByRole('button', { name: 'Send' }).click()
  await expect(page.getByText(/^Sending in \d+ s\./)).toBeVisible()

  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: '3-day', exact: true }).click()
  await page.locator('.time-column:not([inert]) [data-grid-event]').filter({ hasText: 'Walk' }).first().click()
  const event = page.locator('dialog.event-dialog')
  await event.getByRole('button', { name: 'Forward' }).click()
  await event.getByRole('button', { name: 'Continue to draft' }).click()
  // The composer shows the failed message and not the new draft. The event dialog is still open,
  // so the forwarding can be continued from there once the composer is closed.
  await expect(composer.getByRole('alert')).toContainText('nobody@tavro.test')
  await composer.getByRole('button', { name: 'Close composer' }).click()
  await event.getByRole('button', { name: 'Continue to draft' }).click()
  await expect(composer.getByLabel('Subject')).toHaveValue('Fwd: Walk')
  await expect(event).toBeHidden()
  await page.keyboard.press('Tab')
  // One focused element inside the composer after Tab shows that the focus hasn't left it.
  await expect(composer.locator(':focus')).toHaveCount(1)
})

test('creates, selects and deletes calendars, and keeps edits when another client changes them', async ({ page }) => {
  const { calendars } = mail.account(ANN)
  const calendarViews = () => calendars.calendars.all().flatMap(({ views }) => [...views.values()])
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  // The filter names this calendar until it is deleted at the end, and must then fall back to the
  // empty value.
  await page.getByLabel('Calendar filter').selectOption('Empty')
  await page.getByRole('button', { name: 'Manage calendars' }).click()
  await dialog.getByLabel('Calendar name').fill('Choir')
  await dialog.getByRole('button', { name: 'Use Gold calendar color' }).click()
  await dialog.getByRole('button', { name: 'Create calendar' }).click()
  await expect(dialog.getByText('Calendar saved.')).toBeVisible()
  expect(calendarViews()).toContainEqual(expect.objectContaining({ name: 'Choir', color: '#dcc77e' }))

  const calendarSelect = dialog.getByLabel('Calendar to manage')
  await calendarSelect.selectOption('Empty')
  await dialog.getByLabel('Calendar name').fill('Trips')
  const otherClient = new TestClient(mail, ANN, 'tavro')
  otherClient.using = ['urn:ietf:params:jmap:core', 'urn:ietf:params:jmap:calendars']
  // The value of the selected option serves as the calendar's id. The rename happens while the
  // name Trips is still unsaved, so the save that follows meets a calendar that has changed.
  await otherClient.call('Calendar/set', { update: { [await calendarSelect.inputValue()]: { name: 'Free' } } })
  await dialog.getByRole('button', { name: 'Save calendar' }).click()
  await expect(dialog.getByText('Your edits are kept here.')).toBeVisible()
  await expect(dialog.getByLabel('Calendar name')).toHaveValue('Trips')
  await dialog.getByRole('button', { name: 'Reload calendars' }).click()
  await dialog.getByRole('button', { name: 'Discard and reload' }).click()
  // The calendar now goes by the other client's name, since the reload has replaced the discarded
  // edit.
  await calendarSelect.selectOption('Free')
  await dialog.getByRole('button', { name: 'Delete empty calendar' }).click()
  await dialog.getByRole('button', { name: 'Confirm delete calendar' }).click()
  await expect(dialog.getByText('Empty calendar deleted.')).toBeVisible()
  await dialog.getByRole('button', { name: 'Done' }).click()
  await expect(page.getByLabel('Calendar filter')).toHaveValue('')
})
