import { expect } from '@playwright/test'
import { signIn, test } from './page.ts'

const UID = 'pond-walk@fernhill.example'

/** What Beatrix's calendar sends to Mira about a walk on that day. */
function letter(subject: string, method: string, time: string, sequence: number): string {
  const lines = [
    'From: Beatrix Oyelaran <beatrix@fernhill.example>',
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
  return `${lines.join('\r\n')}\r\n`
}

test('an invitation is answered once, and follows its organizer until it is cancelled', async ({
  page,
  tavro,
  mail,
}) => {
  const stored = () => {
    const events = mail.account('mira@tavro.test').calendars.events.all()
    return events.map(({ content }) => content).filter(({ uid }) => uid === UID)
  }
  const before = mail.sent().length
  const sent = () => mail.sent().slice(before)
  const receive = async (...message: Parameters<typeof letter>) => {
    mail.deliver('mira@tavro.test', letter(...message))
    await page.getByRole('button', { name: 'Refresh mail' }).click()
    await page.getByText(message[0]).first().click()
    await expect(page.getByRole('heading', { name: message[0] })).toBeVisible()
  }
  const card = page.getByRole('article', { name: /: Walk around the pond$/ })
  const press = (name: string) => card.getByRole('button', { name }).click()
  await page.goto(tavro.url)
  await signIn(page, 'mira@tavro.test')

  await receive('Come for a walk', 'REQUEST', '100000', 0)
  await press('Add to calendar')
  await press('Add without replying')
  await expect(card.getByText('Added to your calendar. No reply was sent.')).toBeVisible()
  expect(sent()).toEqual([])
  await press('Accept')
  await expect(card.getByText('Accepted. Your calendar server will notify the organizer.')).toBeVisible()
  await expect(card.getByRole('button', { name: 'Accept' })).toBeDisabled()
  expect(sent()).toMatchObject([{ to: ['beatrix@fernhill.example'] }])
  expect(String(sent()[0]!.source)).toMatch(/METHOD:REPLY.*PARTSTAT=ACCEPTED/s)

  await receive('The walk is later', 'REQUEST', '150000', 1)
  await press('Review calendar update')
  await expect(card.getByRole('region', { name: 'Current calendar entry' })).toContainText('10:00')
  await expect(card.getByRole('region', { name: 'Updated calendar entry' })).toContainText('3:00')
  await press('Update without replying')
  await expect(card.getByText('Calendar updated.')).toBeVisible()
  expect(stored()).toMatchObject([{ start: '2032-05-11T15:00:00' }])
  expect(sent()).toHaveLength(1)

  // What was answered in the details is no change by somebody else.
  await press('Open current calendar event')
  const details = page.getByRole('dialog', { name: 'Walk around the pond' })
  await details.getByRole('button', { name: 'Tentative' }).click()
  await expect(details.getByText('Tentative. Your calendar server')).toBeVisible()
  await details.getByRole('button', { name: 'Done' }).click()
  await expect(card.getByRole('button', { name: 'Tentative', pressed: true })).toBeVisible()
  await press('Decline')
  await expect(card.getByText('Declined. Your calendar server')).toBeVisible()
  expect(sent()).toHaveLength(3)

  await receive('No walk', 'CANCEL', '150000', 2)
  await press('Remove cancelled event')
  await card.getByRole('group').getByRole('button', { name: 'Remove cancelled event' }).click()
  await expect(card.getByText('The cancelled event was removed')).toBeVisible()
  expect(stored()).toEqual([])
  expect(sent()).toHaveLength(3)
})
