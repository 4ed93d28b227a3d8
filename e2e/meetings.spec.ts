/*
 * Drives a browser through calendar messages in mail and invitations in the calendar, and checks
 * both the page and the state of the test mail server. Most tests build a raw message with
 * `invitationMessage`, deliver it and act on the card that the page shows for it; the others seed
 * an account with events. Tests that need Ann's account or special server options start their own
 * servers and close them at the end, Tavro before the mail server. The shared `UID` ties
 * successive messages to one stored event, so the steps of the first test depend on their order.
 */
import { expect } from '@playwright/test'
import { startMailServer } from '../mailserver/server.ts'
import { signIn, test } from './page.ts'
import { startTavro, testServer } from './tavro.ts'

/**
 * Exists only on the servers that a test starts itself with an account for this login.
 */
const ANN = 'ann@tavro.test'
/**
 * The same in all messages unless a test replaces it, so that an update or cancellation finds the
 * event an earlier message created.
 */
const UID = 'pond-walk@fernhill.example'

/**
 * The ORGANIZER line below spells this address out and ignores `sender`. Passing another sender
 * therefore gives a message whose From and ORGANIZER differ.
 */
const BEATRIX = 'beatrix@fernhill.example'

/** An invitation, update or cancellation from Beatrix's calendar. Anyone could forge such a message. */
function invitationMessage(subject: string, method: string, time: string, sequence: number, sender = BEATRIX): string {
  // A `time` of 150000 means a start at 15:00 UTC on 11 May 2032. The date and the length of one
  // hour are fixed, so messages differ in time only by this argument.
  const lines = [
    `From: Beatrix Oyelaran <${sender}>`,
    'To: mira@tavro.test',
    `Subject: ${subject}`,
    `Content-Type: text/calendar; charset=utf-8; method=${method}`,
    '',
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Fernhill//EN',
    `METHOD:${method}`,
    'BEGIN:VEVENT',
    `UID:${UID}`,
    `SEQUENCE:${sequence}`,
    'DTSTAMP:20320101T000000Z',
    `DTSTART:20320511T${time}Z`,
    'DURATION:PT1H',
    'SUMMARY:Walk around the pond',
    'ORGANIZER:mailto:beatrix@fernhill.example',
    'ATTENDEE;PARTSTAT=ACCEPTED:mailto:beatrix@fernhill.example',
    'ATTENDEE;PARTSTAT=NEEDS-ACTION;RSVP=TRUE:mailto:mira@tavro.test',
    ...(method === 'CANCEL' ? ['STATUS:CANCELLED'] : []),
    'END:VEVENT',
    'END:VCALENDAR',
  ]
  // Mail and iCalendar both end lines with CRLF. The last line gets one too, which the test with
  // the program needs when it cuts out END:VCALENDAR together with its line ending.
  return `${lines.join('\r\n')}\r\n`
}

// Later steps build on the calendar entry and the sent mail that earlier ones left. One reply
// follows the first Accept, two more the answers Tentative and Decline, and the count stays at
// three because everything after that happens without a reply.
test('responds to an invitation, and follows its updates until it is canceled', async ({ page, tavro, mail }) => {
  // `map` and `filter` pass on the content objects that `all` returns. The test later assigns to
  // one of them to imitate a change by the organizer.
  const storedEvents = () => {
    const events = mail.account('mira@tavro.test').calendars.events.all()
    return events.map(({ content }) => content).filter(({ uid }) => uid === UID)
  }
  // Only mail sent from here on is counted, whatever the server has sent before.
  const sentBefore = mail.sent().length
  const sent = () => mail.sent().slice(sentBefore)
  // Takes the arguments of `invitationMessage`, of which the first is the subject. The wait for
  // the heading matters: the card has the same name for each of these messages, so without it the
  // next click could hit the card of the message opened before.
  const receive = async (...message: Parameters<typeof invitationMessage>) => {
    mail.deliver('mira@tavro.test', invitationMessage(...message))
    await page.getByRole('button', { name: 'Refresh mail' }).click()
    await page.getByText(message[0]).first().click()
    await expect(page.getByRole('heading', { name: message[0] })).toBeVisible()
  }
  // Locators are resolved anew at each use, so `card` follows whichever message is open.
  const card = page.getByRole('article', { name: /: Walk around the pond$/ })
  const clickInCard = (name: string) => card.getByRole('button', { name }).click()
  mail.deliver('mira@tavro.test', invitationMessage('Come for a walk', 'REQUEST', '100000', 0))
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')

  // The first message is shown without being opened, so it stays unread until the user responds.
  const firstRow = page.locator('.message-row').first()
  await expect(firstRow).toHaveClass(/unread/)
  await clickInCard('Accept')
  await expect(card.getByText('Accepted. Your calendar server will notify the organizer.')).toBeVisible()
  await expect(firstRow).not.toHaveClass(/unread/)
  await expect(card.getByRole('button', { name: 'Accept' })).toBeDisabled()
  expect(sent()).toMatchObject([{ to: ['beatrix@fernhill.example'] }])
  // The `s` flag lets the dot match line breaks, since METHOD and PARTSTAT are on different lines.
  expect(String(sent()[0]!.source)).toMatch(/METHOD:REPLY.*PARTSTAT=ACCEPTED/s)

  // A higher sequence number marks a newer version of the same meeting, here moved from 10:00 to
  // 15:00.
  await receive('The walk is later', 'REQUEST', '150000', 1)
  await clickInCard('Review calendar update')
  await expect(card.getByRole('region', { name: 'Current calendar entry' })).toContainText('10:00')
  // The 150000 of the message is expected as 3:00, on a twelve-hour clock.
  await expect(card.getByRole('region', { name: 'Updated calendar entry' })).toContainText('3:00')
  await clickInCard('Update without replying')
  await expect(card.getByText('Calendar updated.')).toBeVisible()
  // Comparing with an array also checks its length, so the update must have changed the entry and
  // not added a second one.
  expect(storedEvents()).toMatchObject([{ start: '2032-05-11T15:00:00' }])
  expect(sent()).toHaveLength(1)

  // Responding in the event details doesn't count as a change by another client.
  await clickInCard('Open current calendar event')
  const details = page.getByRole('dialog', { name: 'Walk around the pond' })
  await details.getByRole('button', { name: 'Tentative' }).click()
  await expect(details.getByText('Tentative. Your calendar server')).toBeVisible()
  await details.getByRole('button', { name: 'Done' }).click()
  await expect(card.getByRole('button', { name: 'Tentative', pressed: true })).toBeVisible()
  // The wait has to begin before the click, because a response that came earlier would be missed.
  const reloaded = page.waitForResponse('**/api/calendar-invitation?*')
  await clickInCard('Decline')
  await expect(card.getByText('Declined. Your calendar server')).toBeVisible()
  // Otherwise the card would already show the time that the organizer sets next.
  await reloaded
  expect(sent()).toHaveLength(3)

  // The organizer moves the walk while its old time is on the screen. Nobody may accept that.
  const [walk] = storedEvents()
  // Only the server knows about 17:00 now, while the card still shows 15:00. Accept must therefore
  // lead to the button for reloading, and after that the message and the entry differ. The count
  // of three replies at the end confirms that this click sent nothing.
  walk!.start = '2032-05-11T17:00:00'
  await clickInCard('Accept')
  await clickInCard('Reload invitation')
  await expect(card.getByText('This message and your current calendar entry differ.')).toBeVisible()
  await expect(card.getByRole('button', { name: 'Accept' })).toBeHidden()
  // Restores the time of the last update, so that the cancellations below meet an entry that
  // agrees with it.
  walk!.start = '2032-05-11T15:00:00'

  // The sender is a stranger, but the ORGANIZER line still names Beatrix. The card has to compare
  // the two.
  await receive('The walk is off', 'CANCEL', '150000', 2, 'cy@shop.example')
  await expect(card.getByText('This message comes from cy@shop.example, not from the organizer.')).toBeVisible()
  // Given a string, `toHaveClass` compares the whole attribute, so this fails if the button has
  // any further class.
  await expect(card.getByRole('button', { name: 'Remove cancelled event' })).toHaveClass('button')
  await receive('No walk', 'CANCEL', '150000', 2)
  // The first click leads to a confirmation, whose button has the same name and is told apart by
  // the group around it.
  await clickInCard('Remove cancelled event')
  await card.getByRole('group').getByRole('button', { name: 'Remove cancelled event' }).click()
  await expect(card.getByText('The cancelled event was removed')).toBeVisible()
  expect(storedEvents()).toEqual([])

  // Sequence 3 follows the cancellation with 2, so this counts as a newer version and not as an
  // old message.
  await receive('Come after all', 'REQUEST', '160000', 3)
  await clickInCard('Add without replying')
  await clickInCard('Add without replying')
  await expect(card.getByText('Added to your calendar. No reply was sent.')).toBeVisible()
  expect(sent()).toHaveLength(3)

  // The open message follows what was done in the calendar.
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  const { events } = mail.account('mira@tavro.test').calendars
  // Deletes the event on the server while the calendar is on the screen. Back in the mail, the
  // card must offer to add it again although nobody reopened the message.
  events.remove(events.all().find(({ content }) => content.uid === UID)!.id)
  await page.getByRole('button', { name: 'Mail', exact: true }).click()
  await expect(card.getByRole('button', { name: 'Add without replying' })).toBeVisible()
})

test('an invitation shows that the organizer has moved the meeting, also on a phone', async ({ page, tavro, mail }) => {
  // Has to come before `goto`, so that the page's timers run on this clock and `runFor` can
  // advance them.
  await page.clock.install()
  await page.setViewportSize({ width: 390, height: 800 })
  mail.deliver('mira@tavro.test', invitationMessage('Come for a walk', 'REQUEST', '100000', 0))
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const row = page.getByText('Come for a walk').first()
  const card = page.getByRole('article', { name: /: Walk around the pond$/ })
  const warning = card.getByText('This message and your current calendar entry differ.')
  await row.click()
  await card.getByRole('button', { name: 'Accept' }).click()
  await expect(card.getByText('Accepted. Your calendar server will notify the organizer.')).toBeVisible()
  const { events } = mail.account('mira@tavro.test').calendars
  const walk = events.all().find(({ content }) => content.uid === UID)!.content

  // The message says 10:00 and the entry now 17:00. A minute on the page's clock must be enough
  // for the open card to notice.
  walk.start = '2032-05-11T17:00:00'
  await page.clock.runFor(60_000)
  await expect(warning).toBeVisible()
  await page.getByRole('button', { name: 'Back to inbox' }).click()
  // Both say 10:00 again. Reopening the message must show the current state and not the earlier
  // warning.
  walk.start = '2032-05-11T10:00:00'
  await row.click()
  await expect(warning).toBeHidden()
})

test('a ticket that was added to the calendar is not called read-only', async ({ page, tavro, mail }) => {
  // A string as the pattern replaces just the first match, which is enough as the UID occurs once.
  const withGuests = invitationMessage('Your ticket', 'PUBLISH', '100000', 0).replace(UID, 'ticket')
  // The dot stops at a line break, so each match is one whole line with its ending. What remains
  // names neither an organizer nor attendees.
  mail.deliver('mira@tavro.test', withGuests.replace(/(ORGANIZER|ATTENDEE).*\r\n/g, ''))
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  const card = page.getByRole('article', { name: /: Walk around the pond$/ })
  // The order counts: the event can be opened from the card only after it was added.
  for (const name of ['Add to calendar', 'Add without replying', 'Open current calendar event'])
    await card.getByRole('button', { name }).click()
  const details = page.getByRole('dialog', { name: 'Walk around the pond' })
  // Proves that the details are there. Without this wait, the next check would also pass on a
  // dialog that is still empty.
  await expect(details.getByText('No description.')).toBeVisible()
  await expect(details.getByText('read-only')).toBeHidden()
})

test('shows the talks of a program in the order in which they take place', async ({ page, tavro, mail }) => {
  // The lookahead splits without removing text. `head` gets the mail headers and the start of the
  // calendar, and `event` everything from BEGIN:VEVENT to the end.
  const [head = '', event = ''] = invitationMessage('Program', 'PUBLISH', '100000', 0).split(/(?=BEGIN:VEVENT)/)
  // `talk('09')` has the UID 09, starts at 20320511T090000Z and is titled "Talk at 09". DTSTAMP
  // stays as it is, because its time is T000000Z.
  const talk = (hour: string) =>
    event.replace(UID, hour).replace('T100000Z', `T${hour}0000Z`).replace('Walk around the pond', `Talk at ${hour}`)
  // The later talk comes first, so the expected order can only result from sorting. Its
  // END:VCALENDAR is cut out to keep both talks in one calendar, which the second one closes.
  mail.deliver('mira@tavro.test', head + talk('11').replace('END:VCALENDAR\r\n', '') + talk('09'))
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  await expect(page.getByRole('heading', { name: 'Talk at' })).toHaveText(['Talk at 09', 'Talk at 11'])
})

test('shows the time of the first message in browsers that have to load Temporal', async ({ page, tavro, mail }) => {
  // Init scripts run before the page's own scripts on each navigation, so Temporal is missing
  // after the reload too.
  await page.addInitScript(() => Reflect.deleteProperty(globalThis, 'Temporal'))
  mail.deliver('mira@tavro.test', invitationMessage('Come for a walk', 'REQUEST', '100000', 0))
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')
  // Now the session exists from the start, so the message appears without a sign-in form before
  // it.
  await page.reload()
  await expect(page.getByRole('article', { name: /: Walk around the pond$/ })).toContainText('10:00')
})

test('responds to a single occurrence, and the organizer is told which one', async ({ page }) => {
  // Depends on the current day, so that the occurrences lie ahead whenever the test runs.
  const tomorrow = Temporal.Now.plainDateISO().add({ days: 1 })
  const participants = {
    host: { '@type': 'Participant', calendarAddress: 'mailto:beatrix@fernhill.example', roles: { owner: true } },
    ann: { '@type': 'Participant', calendarAddress: `mailto:${ANN}`, roles: { attendee: true } },
  }
  // Three daily occurrences at 10:00 UTC. Ann has no participation status yet, which is why the
  // series counts as not answered further down.
  const series = {
    ...{ '@type': 'Event', uid: UID, title: 'Walk', start: `${tomorrow}T10:00:00`, duration: 'PT1H' },
    ...{ timeZone: 'Etc/UTC', recurrenceRule: { '@type': 'RecurrenceRule', frequency: 'daily', count: 3 } },
    ...{ organizerCalendarAddress: participants.host.calendarAddress, participants },
  }
  const account = { login: ANN, password: 'tavro', displayName: 'Ann', calendars: [{ name: 'Home', events: [series] }] }
  // Stalwart doesn't accept a response to a single occurrence, so use the standard behavior.
  const mail = await startMailServer({ accounts: [account], rateLimits: false, followsStandards: true })
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
  await page.goto(tavro.url)
  await signIn(page, ANN)
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: 'Agenda', exact: true }).click()
  // `nth` counts from zero, so this opens the second occurrence, on the day after `tomorrow`.
  await page.getByRole('button', { name: /Walk/ }).nth(1).click()

  const panel = page.getByRole('region', { name: 'Your invitation response' })
  await panel.getByRole('button', { name: 'Decline' }).click()
  await expect(panel.getByText('Declined. Your calendar server')).toBeVisible()
  // The two scopes keep separate answers. Declining one day leaves the series unanswered, and
  // accepting the series doesn't overwrite the declined day.
  await panel.getByLabel('Invitation response scope').selectOption('Entire series')
  await expect(panel.getByText('Not answered')).toBeVisible()
  await panel.getByRole('button', { name: 'Accept' }).click()
  await expect(panel.getByText('Accepted. Your calendar server')).toBeVisible()
  await panel.getByLabel('Invitation response scope').selectOption('Only this occurrence')
  await expect(panel.getByRole('button', { name: 'Decline', pressed: true })).toBeVisible()

  // The replies are in the order of the clicks. `others` collects any further mail, so that an
  // extra reply fails the test.
  const [occurrenceReply, seriesReply, ...others] = mail.sent().map(({ source }) => String(source))
  // If `tomorrow` is 2032-05-11, this gives 20320512, the day of the second occurrence in the
  // notation of iCalendar.
  const date = tomorrow.add({ days: 1 }).toString().replaceAll('-', '')
  expect(occurrenceReply).toMatch(
    new RegExp(`METHOD:REPLY.*RECURRENCE-ID;TZID=Etc/UTC:${date}T100000.*PARTSTAT=DECLINED`, 's'),
  )
  expect(seriesReply).toMatch(/METHOD:REPLY.*RRULE.*PARTSTAT=ACCEPTED/s)
  expect(others).toEqual([])
  await tavro.close()
  await mail.close()
})

test('shows the organizer of a canceled meeting no error about the message to the guests', async ({ page }) => {
  const host = { '@type': 'Participant', calendarAddress: `mailto:${ANN}`, roles: { owner: true } }
  const event = {
    ...{ '@type': 'Event', uid: UID, title: 'Walk', start: '2032-05-11T15:00:00', duration: 'PT1H' },
    ...{ organizerCalendarAddress: host.calendarAddress, participants: { host }, status: 'cancelled' },
  }
  const account = { login: ANN, password: 'tavro', displayName: 'Ann', calendars: [{ name: 'Home', events: [event] }] }
  const mail = await startMailServer({ accounts: [account], rateLimits: false })
  // Ann becomes the sender and the organizer of the message, which has the UID of her own event.
  // It is thus the cancellation that her guests would get.
  mail.deliver(ANN, invitationMessage('No walk', 'CANCEL', '150000', 1).replaceAll(BEATRIX, ANN))
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
  await page.goto(tavro.url)
  await signIn(page, ANN)
  // The whole text has to match, so an error or another button among the actions fails the test.
  await expect(page.locator('.meeting-actions')).toHaveText('Open current calendar event')
  await tavro.close()
  await mail.close()
})

test('removes events of other organizers, and declines only if the organizer expects the user', async ({ page }) => {
  const tomorrow = Temporal.Now.plainDateISO().add({ days: 1 })
  const host = { '@type': 'Participant', calendarAddress: `mailto:${BEATRIX}`, roles: { owner: true } }
  const ann = { '@type': 'Participant', calendarAddress: `mailto:${ANN}`, participationStatus: 'accepted' }
  // The hour is inserted without padding: 10 gives T10:00:00, but 9 would give the invalid
  // T9:00:00. Use hours with two digits.
  const event = (title: string, hour: number, more: object) => ({
    ...{ '@type': 'Event', uid: title, title, start: `${tomorrow}T${hour}:00:00`, duration: 'PT1H' },
    ...{ timeZone: 'Etc/UTC', organizerCalendarAddress: host.calendarAddress, ...more },
  })
  // Ann is no participant of Ticket, and Cancelled no longer takes place, so neither calls for an
  // answer. Lunch is the one event here that she can decline.
  const events = [
    event('Ticket', 10, { participants: { host } }),
    event('Cancelled', 12, { participants: { host, ann }, status: 'cancelled' }),
    event('Lunch', 13, { participants: { host, ann } }),
    event('Choir', 14, {
      participants: { host, ann },
      recurrenceRule: { frequency: 'weekly', count: 2 },
      recurrenceOverrides: { [`${tomorrow}T14:00:00`]: { status: 'cancelled' } },
    }),
  ]
  const account = { login: ANN, password: 'tavro', displayName: 'Ann', calendars: [{ name: 'Home', events }] }
  const mail = await startMailServer({ accounts: [account], rateLimits: false })
  const tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
  await page.goto(tavro.url)
  await signIn(page, ANN)
  await page.getByRole('button', { name: 'Calendar', exact: true }).click()
  await page.getByRole('button', { name: 'Agenda', exact: true }).click()
  const dialog = page.getByRole('dialog')
  // `decline` says whether the page must offer to tell the organizer, and then takes up the offer.
  // `remaining` is the number of entries with this title that must be left in the agenda.
  const remove = async (title: string, { decline = false, remaining = 0 } = {}) => {
    await page.getByRole('button', { name: title }).first().click()
    await dialog.getByRole('button', { name: 'Remove from my calendar' }).click()
    // The buttons move when the invitation has loaded.
    await expect(dialog.getByText('Checking invitation...')).toBeHidden()
    await expect(dialog.getByRole('button', { name: 'Remove without replying' })).toBeEnabled()
    // A count of 0 would also be true before the choice has loaded, so the two waits above have to
    // come first.
    await expect(dialog.getByLabel('Tell the organizer')).toHaveCount(decline ? 1 : 0)
    if (decline) await dialog.getByLabel('Tell the organizer').check()
    await dialog.getByRole('button', { name: decline ? 'Decline and remove' : 'Remove without replying' }).click()
    await expect(dialog).toBeHidden()
    await expect(page.getByRole('button', { name: title })).toHaveCount(remaining)
  }
  // These three come before Lunch so that the check for no sent mail covers exactly the removals
  // that must stay silent.
  await remove('Choir', { remaining: 1 })
  await remove('Ticket')
  await remove('Cancelled')
  expect(mail.sent()).toEqual([])
  await remove('Lunch', { decline: true })
  // Choir is still stored, since removing one occurrence must not delete the series.
  expect(mail.account(ANN).calendars.events.all()).toMatchObject([{ content: { title: 'Choir' } }])
  expect(mail.sent().map(({ source }) => String(source))).toEqual([expect.stringMatching(/METHOD:REPLY.*DECLINED/s)])
  await tavro.close()
  await mail.close()
})
