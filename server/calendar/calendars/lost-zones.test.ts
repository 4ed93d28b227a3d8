import { expect, test } from 'vitest'
import { TestClient } from '../../../mailserver/client.ts'
import { anna } from '../../../mailserver/test-people.ts'
import type { EventSummary } from '../../../shared/calendar/calendar.ts'
import { EventEditor } from '../events/event-editor.ts'
import { listEvents } from '../events/event-range.ts'
import { inZone } from '../local-time.ts'
import { families } from '../testing.ts'
import { CalendarsJmap } from './calendars.ts'

const [{ mail, connection, accountId, putFile }] = (await families()) as [Awaited<ReturnType<typeof families>>[0]]
const reader = new CalendarsJmap(connection, accountId)
const editor = new EventEditor(connection, accountId)

async function shown(title: string): Promise<EventSummary[]> {
  const range = { after: '2032-07-01T00:00:00', before: '2032-08-01T00:00:00', timeZone: 'UTC' }
  const { items } = await listEvents(reader, range)
  return items.filter((item) => item.title.startsWith(title))
}

/** The lines of an event as phones read them. */
async function linesOf(uid: string): Promise<string[]> {
  const path = `/dav/cal/${encodeURIComponent(anna.login)}/default/`
  const body = `<C:text-match>${uid}</C:text-match>`
  const response = await new TestClient(mail, anna.login, anna.password).fetch(path, { method: 'REPORT', body })
  return (await response.text()).replaceAll('\r\n ', '').split('\r\n')
}

test('a series in a zone that the mail server does not know keeps its times, here and on phones', async () => {
  const name = '"(UTC+01:00) Sarajevo, Skopje, Warsaw, Zagreb"'
  const times = [`DTSTART;TZID=${name}:20320705T100000`, 'DURATION:PT1H', 'RRULE:FREQ=WEEKLY;COUNT=4']
  const left = `EXDATE;TZID=${name}:20320712T100000`
  await putFile(['BEGIN:VEVENT', 'UID:zoned', 'SUMMARY:Plans', ...times, left, 'END:VEVENT'])
  const dates = await shown('Plans')
  expect(dates.map(({ start, timeZone }) => inZone(start, String(timeZone), 'UTC'))).toEqual([
    '2032-07-05T08:00:00',
    '2032-07-19T08:00:00',
    '2032-07-26T08:00:00',
  ])

  const [, { id, uid, recurrenceId }] = dates as [EventSummary, EventSummary]
  const { fields, ...event } = await editor.editor(id, { uid, recurrenceId: recurrenceId!, scope: 'occurrence' })
  await editor.save({ ...event, kind: 'save', ...fields, title: 'Plans outside' })
  expect(await shown('Plans')).toMatchObject([{}, { title: 'Plans outside', start: '2032-07-19T10:00:00' }, {}])
  expect(await linesOf('zoned')).toEqual(
    expect.arrayContaining([times[0], left, `RECURRENCE-ID;TZID=${name}:20320719T100000`]),
  )
})
