/*
 * Tests the event editor in a browser, from dragging events in the calendar to guests, attachments
 * and shared calendars. Each test begins with openMailbox(), which starts a mail server and a
 * Tavro instance, signs in and sets the variables that other helpers and the cleanup rely on. The
 * tests then act on the page and compare what it shows with what the mail server has stored. The
 * browser is in New York while events are in Berlin by default, so times on the page and in the
 * store can differ.
 */
import { expect, type Locator, type Page, test } from '@playwright/test'
import type { SeedAccount } from '../mailserver/seed.ts'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { MAILBOX_RIGHTS } from '../mailserver/store/account.ts'
import { CALENDAR_RIGHTS } from '../mailserver/store/calendars.ts'
import { allRights } from '../mailserver/store/sharing.ts'
import { TestClient } from '../mailserver/test-client.ts'
import { ben } from '../mailserver/test-people.ts'
import type { JsonObject } from '../shared/lib/json.ts'
import { messageSource, seedMessages, signIn, stableBox } from './page.ts'
import { startTavro, type Tavro, testServer } from './tavro.ts'

const ANN = 'ann@tavro.test'

test.use({ timezoneId: 'America/New_York' })

let mail: MailServer
let tavro: Tavro
let dialog: Locator

test.afterEach(async () => {
  await tavro.close()
  await mail.close()
})

/** Opens a mailbox with these events. By default they last an hour, in Berlin's time zone. */
async function openMailbox(page: Page, events: JsonObject[], sharedBy?: SeedAccount): Promise<void> {
  const commonFields = { '@type': 'Event', duration: 'PT1H', timeZone: 'Europe/Berlin' }
  // An event's own fields come last, so they replace the defaults, and its title serves as its ID
  // unless it has a uid.
  const calendars = [
    { name: 'Home', events: events.map((event) => ({ uid: String(event.title), ...commonFields, ...event })) },
  ]
  const account = { login: ANN, password: 'tavro', displayName: 'Ann', messages: seedMessages(1), calendars }
  mail = await startMailServer({ accounts: [account, ...(sharedBy ? [sharedBy] : [])], rateLimits: false })
  if (sharedBy) {
    const [calendar] = mail.account(sharedBy.login).calendars.calendars.all()
    calendar!.shareWith.set(mail.account(ANN).id, allRights(CALENDAR_RIGHTS))
  }
  mail.faults.switches.keepsEventFiles = true
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
  await page.goto(tavro.url)
  await signIn(page, ANN)
  // A locator is resolved each time it is used, so this one finds whichever dialog is open later.
  dialog = page.getByRole('dialog')
}

async function openDays(page: Page, date: string): Promise<void> {
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: '3-day', exact: true }).click()
  await page.getByLabel('Calendar date').fill(date)
}

/**
 * Leaves out inert columns, so that an event is found only where it can be used. The title can be
 * any part of the text and ignores case, so "Plans" also finds "Plans for two" and "No plans".
 */
const block = (page: Page, title: string) =>
  page.locator('.time-column:not([inert]) [data-grid-event]').filter({ hasText: title })

/**
 * Drags an event by whole columns, which are 4 pixels apart, and by minutes, which are one pixel
 * each. For example, 1 day and 20 minutes with a width of 300 pixels means 304 pixels to the right
 * and 20 down. The pointer grabs the event 8 pixels below its top and keeps that distance. The
 * move has intermediate steps, so that the page sees a drag and not a jump.
 */
async function drag(page: Page, event: Locator, days: number, minutes: number): Promise<void> {
  await event.scrollIntoViewIfNeeded()
  const { x, y, width } = await stableBox(event)
  await page.mouse.move(x + width / 2, y + 8)
  await page.mouse.down()
  await page.mouse.move(x + width / 2 + days * (width + 4), y + 8 + minutes, { steps: 4 })
  await page.mouse.up()
}

async function paste(page: Page, text: string): Promise<void> {
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write'])
  await page.evaluate((copied) => navigator.clipboard.writeText(copied), text)
  await page.keyboard.press('Control+V')
}

/**
 * Reads from the mail server's own data and not from the page. The title has to match exactly, so
 * a renamed event is found by its new title.
 */
const storedEvent = (title: string) =>
  mail
    .account(ANN)
    .calendars.events.all()
    .map(({ content }) => content)
    .find((event) => event.title === title)!

test('an event in Berlin is dragged in New York and saved once, but not to a time that daylight saving skips', async ({
  page,
}) => {
  await openMailbox(page, [
    { title: 'Call', start: '2033-03-10T16:00:00' },
    { title: 'Early', start: '2033-03-13T07:00:00' },
  ])
  await openDays(page, '2033-03-10')
  // 16:00 in Berlin is 10:00 in New York. The drag by 20 minutes snaps to a quarter of an hour, so
  // the event moves to 10:15 on the next day, which is 16:15 in Berlin.
  await drag(page, block(page, 'Call'), 1, 20)
  await expect(page.getByText('Event saved.')).toBeVisible()
  await expect(block(page, 'Call')).toContainText('10:15')
  expect(storedEvent('Call')).toMatchObject({
    start: '2033-03-11T16:15:00',
    duration: 'PT1H',
    timeZone: 'Europe/Berlin',
  })
  expect(mail.seen.filter(({ at }) => at === 'CalendarEvent/set')).toHaveLength(1)

  await openDays(page, '2033-03-12')
  // 07:00 in Berlin is 01:00 in New York, where clocks jump from 02:00 to 03:00 on this day. An
  // hour later would be 02:00, which doesn't exist, so the editor opens with the old time and
  // nothing is saved.
  await drag(page, block(page, 'Early'), 0, 60)
  await expect(dialog.getByRole('alert')).toContainText(
    'That time crosses an ambiguous or missing daylight-saving hour.',
  )
  await expect(dialog.getByLabel('Event starts')).toHaveValue('2033-03-13T07:00')
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  await expect(dialog).toBeHidden()
  expect(storedEvent('Early')).toMatchObject({ start: '2033-03-13T07:00:00' })
})

test('dragging moves one occurrence, or the whole series with its weekday', async ({ page }) => {
  const recurrenceRule = { frequency: 'weekly', byDay: [{ day: 'tu' }], count: 4 }
  await openMailbox(page, [{ title: 'Choir', start: '2033-05-03T16:00:00', recurrenceRule }])
  await openDays(page, '2033-05-10')
  await drag(page, block(page, 'Choir'), 1, 0)
  await dialog.getByRole('button', { name: 'Only this occurrence' }).click()
  await expect(dialog.getByLabel('Event starts')).toHaveValue('2033-05-11T16:00')
  await dialog.getByRole('button', { name: 'Save event' }).click()
  await expect(dialog).toBeHidden()
  // The exception is stored under the occurrence's original time, and the start of the series
  // stays.
  expect(storedEvent('Choir')).toMatchObject({
    start: '2033-05-03T16:00:00',
    recurrenceOverrides: { '2033-05-10T16:00:00': { start: '2033-05-11T16:00:00' } },
  })

  await openDays(page, '2033-05-17')
  await drag(page, block(page, 'Choir'), 1, 60)
  await dialog.getByRole('button', { name: 'Entire series' }).click()
  await expect(dialog.getByLabel('Event starts')).toHaveValue('2033-05-04T17:00')
  await dialog.getByRole('button', { name: 'Save event' }).click()
  await expect(dialog).toBeHidden()
  // The dragged occurrence moved by a day and an hour, and so does the series: from Tuesday, May 3
  // at 16:00 to Wednesday, May 4 at 17:00. The key of the exception has to move along, from May 10
  // at 16:00 to May 11 at 17:00, or it would no longer belong to an occurrence. Its own start
  // remains what the user chose before.
  expect(storedEvent('Choir')).toMatchObject({
    start: '2033-05-04T17:00:00',
    recurrenceRule: { frequency: 'weekly', byDay: [{ day: 'we' }], count: 4 },
    recurrenceOverrides: { '2033-05-11T17:00:00': { start: '2033-05-11T16:00:00' } },
  })
})

test('keeps the new title when another device moves the event, and saves it after attaching a file', async ({
  page,
}) => {
  await openMailbox(page, [{ title: 'Dig', start: '2033-06-08T16:00:00' }])
  const edit = async () => {
    await block(page, 'Dig').click()
    await dialog.getByRole('button', { name: 'Edit event' }).click()
  }
  await openDays(page, '2033-06-08')
  await edit()
  const title = dialog.getByLabel('Event title')
  await title.fill('Dig deeper')
  await dialog.getByRole('button', { name: 'Delete' }).click()
  await page.keyboard.press('Escape')
  await expect(dialog).toContainText('Discard unsaved changes?')
  await dialog.getByRole('button', { name: 'Keep editing' }).click()
  const otherClient = new TestClient(mail, ANN, 'tavro')
  otherClient.using = ['urn:ietf:params:jmap:core', 'urn:ietf:params:jmap:calendars']
  const [event] = mail.account(ANN).calendars.events.all()
  await otherClient.call('CalendarEvent/set', { update: { [event!.id]: { start: '2033-06-08T17:00:00' } } })
  // The observer has to be there before the click, because the fields can be inert for too short a
  // time to be noticed afterwards. The promise is awaited after the save, and stays pending if the
  // fields never become inert.
  const isInertWhileSaving = title.evaluate(
    (field) =>
      new Promise((resolve) => {
        const observer = new MutationObserver(() => field.closest('[inert]') && resolve(true))
        observer.observe(field.closest('fieldset')!, { attributes: true })
      }),
  )
  await dialog.getByRole('button', { name: 'Save event' }).click()
  await expect(dialog.getByRole('alert')).toContainText('This event changed elsewhere.')
  expect(await isInertWhileSaving).toBe(true)
  await expect(title).toHaveValue('Dig deeper')

  await dialog.getByRole('button', { name: 'Reload event' }).click()
  await dialog.getByRole('button', { name: 'Discard edits' }).click()
  await expect(dialog.getByLabel('Event starts')).toHaveValue('2033-06-08T17:00')
  await title.fill('Dig deeper')
  await dialog.getByLabel('Choose files to attach').setInputFiles({ ...file, name: 'map.txt' })
  await expect(dialog.getByRole('link', { name: 'map.txt' })).toBeVisible()
  await dialog.getByRole('button', { name: 'Save event' }).click()
  await expect(dialog).toBeHidden()
  expect(storedEvent('Dig deeper')).toMatchObject({ start: '2033-06-08T17:00:00', links: expect.anything() })
})

test('a new event that the mail server stores differently can be reviewed and corrected', async ({ page }) => {
  await openMailbox(page, [])
  await openDays(page, '2033-06-08')
  await page.getByRole('button', { name: 'New event' }).click()
  const title = dialog.getByLabel('Event title')
  await title.fill('Walk')
  // The mail server now changes titles while it stores them, here to "Walk (kept)". The event
  // exists after this save, although the editor reports a problem.
  mail.faults.switches.altersTitles = true
  await dialog.getByRole('button', { name: 'Save event' }).click()
  await expect(dialog.getByRole('alert')).toContainText('did not preserve all event fields')
  mail.faults.switches.altersTitles = false
  await dialog.getByRole('button', { name: 'Reload event' }).click()
  await dialog.getByRole('button', { name: 'Discard edits' }).click()
  await expect(title).toHaveValue('Walk (kept)')
  await title.fill('Long walk')
  await dialog.getByRole('button', { name: 'Save event' }).click()
  await expect(dialog).toBeHidden()
  await expect(block(page, 'Long walk')).toBeVisible()
  // The second save has to update the event that the first one created, not add another.
  expect(mail.account(ANN).calendars.events.all()).toHaveLength(1)
})

test('guests are notified when a meeting is created, moved and canceled, but not of changes that they cannot see', async ({
  page,
}) => {
  await openMailbox(page, [])
  await openDays(page, '2033-06-08')
  await page.getByRole('button', { name: 'New event' }).click()
  await dialog.getByLabel('Event title').fill('Plans')
  await expect(dialog.getByRole('button', { name: 'Save event' })).toBeEnabled()
  await dialog.getByRole('button', { name: 'Add person' }).click()
  // The addresses are separated by an ideographic and a full-width comma, as typed with East Asian
  // keyboards.
  await page.keyboard.type('ben@fernhill.example、cleo@fernhill.example，')
  // One click is enough, although the guests are separated when their field loses the focus.
  await dialog.getByRole('button', { name: 'Add person' }).click()
  await expect(dialog.getByLabel('Guest email 2')).toHaveValue('cleo@fernhill.example')
  // Mail programs copy recipients like this. Ben is already a guest.
  await paste(page, '"Oak, Ben" <Ben@fernhill.example>; Dora <dora@fernhill.example>')
  await page.keyboard.press('Tab')
  await expect(dialog.getByLabel('Guest email 3')).toHaveValue('dora@fernhill.example')
  // Guest 3 is removed first, because the numbers of later guests would shift otherwise.
  await dialog.getByRole('button', { name: 'Remove guest 3' }).click()
  await dialog.getByRole('button', { name: 'Remove guest 2' }).click()
  const sentCount = () => mail.sent().length
  // Saves with the button of that name, which also says whether guests will be notified, and
  // compares the number of messages sent since the test began.
  const save = async (name: string, expectedCount: number) => {
    await dialog.getByRole('button', { name }).click()
    await expect(dialog).toBeHidden()
    expect(sentCount()).toBe(expectedCount)
  }
  await save('Save and send invitations', 1)
  expect(mail.sent()[0]!.to).toEqual(['ben@fernhill.example'])
  await drag(page, block(page, 'Plans'), 1, 0)
  await save('Save and send invitations', 2)

  // Expects the notification to be on each time, so turning it off for one save must not affect
  // the next.
  const edit = async () => {
    await block(page, 'Plans').click()
    await dialog.getByRole('button', { name: 'Edit event' }).click()
    await expect(dialog.getByLabel('Send invitations or updates to guests')).toBeChecked()
  }
  await edit()
  await dialog.getByLabel('Event availability').selectOption('Free')
  await save('Save event', 2)
  await edit()
  await dialog.getByLabel('Event title').fill('Plans for two')
  await dialog.getByLabel('Send invitations or updates to guests').uncheck()
  await save('Save event', 2)
  await edit()
  // Nothing was edited, so Cancel must close the editor without asking.
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  await expect(dialog).toBeHidden()
  await edit()
  await dialog.getByRole('button', { name: 'Add person' }).click()
  // With Ben, these would be 201 guests, one too many.
  await paste(page, Array.from({ length: 200 }, (_, index) => `guest${index}@fernhill.example`).join('; '))
  await page.keyboard.press('Tab')
  await expect(dialog.getByText('An event can have up to 200 guests.')).toBeVisible()
  await dialog.getByRole('button', { name: 'Cancel' }).click()
  await dialog.getByRole('button', { name: 'Discard edits' }).click()
  await edit()
  await dialog.getByLabel('Event status').selectOption('Cancelled')
  await save('Save and send invitations', 3)
  // edit() is not used for the canceled event, because it requires the checkbox for notifications
  // to be checked.
  await block(page, 'Plans').click()
  await dialog.getByRole('button', { name: 'Edit event' }).click()
  await dialog.getByLabel('Event title').fill('No plans')
  await save('Save event', 3)
  await block(page, 'No plans').click()
  await dialog.getByRole('button', { name: 'Edit event' }).click()
  await dialog.getByLabel('Event status').selectOption('Confirmed')
  await save('Save and send invitations', 4)
  await edit()
  await dialog.getByRole('button', { name: 'Delete' }).click()
  await save('Delete and notify guests', 5)
  expect(mail.account(ANN).calendars.events.all()).toEqual([])
})

test('creates an event today from a message, and keeps it if a file could not be attached', async ({ page }) => {
  await openMailbox(page, [])
  await page.locator('.message-row').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Add to calendar' }).click()
  await expect(dialog.getByLabel('Event title')).toHaveValue('Letter 1')
  await dialog.getByLabel('Choose files to attach').setInputFiles([
    { ...file, name: 'a.txt' },
    { ...file, name: 'b.txt' },
  ])
  // Fails only the first upload, which is that of a.txt. The one of b.txt must still be tried.
  await page.route('**/api/calendar-attachment-add?*', (call) => call.abort(), { times: 1 })
  await dialog.getByRole('button', { name: 'Save event' }).click()
  await expect(dialog.getByRole('alert')).toContainText('The event was saved, but a.txt could not be attached.')
  await page.keyboard.press('Escape')
  await expect(page.getByText('Event saved.')).toBeVisible()
  expect(Object.values(storedEvent('Letter 1').links as JsonObject)).toMatchObject([
    { href: expect.stringMatching(/b\.txt$/) },
  ])
})

test("adds a meeting from a manager's mail to the manager's calendar, if that is shared", async ({ page }) => {
  const [message] = seedMessages(1)
  const lunch = { ...message!, source: Buffer.from(messageSource(1, 'Lunch')) }
  await openMailbox(page, [], { ...ben, messages: [lunch] })
  const { mailboxes, calendars } = mail.account(ben.login)
  // The mailbox is shared after Ann signed in, so addToCalendar() reloads the page to make it
  // appear. The reload also closes the dialog of the previous round.
  mailboxes.all()[0]!.shareWith.set(mail.account(ANN).id, allRights(MAILBOX_RIGHTS))
  const addToCalendar = async () => {
    await page.reload()
    await page.getByRole('button', { name: 'All inboxes' }).click()
    await page.locator('.message-row', { hasText: 'Lunch' }).click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Add to calendar' }).click()
  }
  await addToCalendar()
  await expect(dialog.getByRole('checkbox', { name: `Stalwart Calendar (${ben.login})` })).toBeChecked()
  // The manager's mail is still shared, but not the calendar, so Ann's own calendar is chosen
  // instead.
  calendars.calendars.all()[0]!.shareWith.clear()
  await addToCalendar()
  await expect(dialog.getByRole('checkbox', { name: 'Home' })).toBeChecked()
})

/**
 * Tests above use this as well, which works because they run after the whole module was evaluated.
 */
const file = { mimeType: 'text/plain', buffer: Buffer.from('Left, then right') }

test('in a shared calendar with one set of reminders for everyone, offers them only for new events', async ({
  page,
}) => {
  const events = [
    { '@type': 'Event', uid: 'regatta', title: 'Regatta', start: '2032-05-04T12:00:00', timeZone: 'Etc/UTC' },
    { '@type': 'Task', uid: 'sails', title: 'Mend the sails' },
  ]
  await openMailbox(page, [], { ...ben, calendars: [{ name: 'Boat', events }] })
  await openDays(page, '2032-05-04')
  await page.getByLabel('Calendar account').selectOption({ label: ben.login })
  await block(page, 'Regatta').click()
  // Waiting for this button first makes sure that the dialog is complete. Before that, the missing
  // button for reminders would prove nothing.
  await expect(dialog.getByRole('button', { name: 'Edit event' })).toBeVisible()
  await expect(dialog.getByRole('button', { name: 'Reminders' })).toBeHidden()
  await dialog.getByRole('button', { name: 'Done' }).click()
  await page.getByRole('button', { name: 'Tasks', exact: true }).click()
  await page.getByRole('button', { name: /Mend the sails/ }).click()
  await expect(dialog.getByLabel('Task reminders')).toBeDisabled()
  await expect(dialog.getByLabel('Task repeat schedule')).toHaveValue('none')

  await dialog.getByRole('button', { name: 'Cancel' }).click()
  await page.getByRole('button', { name: '3-day', exact: true }).click()
  await page.getByRole('button', { name: 'New Event' }).click()
  await dialog.getByLabel('Event title').fill('Race')
  await dialog.getByLabel('Event reminder').selectOption('30 minutes before')
  await dialog.getByRole('button', { name: 'Save event' }).click()
  await expect(dialog).toBeHidden()
  // The new event is the last one in the store of the calendar's owner, not in Ann's. Its reminder
  // is 30 minutes before the start, hence the negative offset.
  const race = mail.account(ben.login).calendars.events.all().at(-1)!.content
  expect(race).toMatchObject({ title: 'Race', alerts: { 1: { trigger: { offset: '-PT30M' } } } })
})
