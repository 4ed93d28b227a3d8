/*
 * Tests how calendar files are imported and exported through the API of a running Tavro server.
 * `signIn` gives each test a client with the account and default calendar it needs. The first test
 * passes a text through two accounts, so the file that one user exports is what the next one
 * imports. The others check that requests with a wrong token are refused, and that canceled
 * uploads don't hold up a later one. The servers are shared, and imported events stay in the
 * accounts.
 */
import { setTimeout } from 'node:timers/promises'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import type { CalendarList } from '../shared/calendar/calendar.ts'
import type {
  CalendarFileResult,
  CalendarImportRecord,
  CalendarImportReview,
} from '../shared/calendar/calendar-files.ts'
import { Client, startTavro, type Tavro, testServer } from './tavro.ts'

const [ann, ben] = ['ann', 'ben'].map((name) => ({ login: `${name}@tavro.test`, password: 'tavro', displayName: name }))
let mail: MailServer
let tavro: Tavro

beforeAll(async () => {
  mail = await startMailServer({ accounts: [ann!, ben!], rateLimits: false })
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)])
})
afterAll(async () => {
  await tavro?.close()
  await mail?.close()
})

/**
 * Signs in and looks up the calendar marked as default, which receives the imports.
 */
async function signIn({ login, password }: { login: string; password: string }) {
  const client = new Client(tavro.url)
  const { primaryCalendarAccountId } = await client.signIn(login, password)
  const accountId = primaryCalendarAccountId!
  const { items } = (await client.get<CalendarList>('api/calendars', { accountId })).body
  return { client, accountId, calendarId: items.find(({ isDefault }) => isDefault)!.id }
}

test('exports a calendar and imports it into another account', async () => {
  // Twelve events with the UIDs e0 to e11, with the line breaks that iCalendar requires.
  const lines = Array.from({ length: 12 }, (_, index) =>
    ['BEGIN:VEVENT', `UID:e${index}`, `SUMMARY:Walk ${index}`, 'DTSTART:20320512T100000Z', 'END:VEVENT'].join('\r\n'),
  )
  // Replaced by the export at the end of each round, so Ben imports what Ann has exported.
  let text = ['BEGIN:VCALENDAR', ...lines, 'END:VCALENDAR', ''].join('\r\n')
  for (const user of [ann!, ben!]) {
    const { client, accountId, calendarId } = await signIn(user)
    const file = { accountId, format: 'ics', text }
    const { records } = (await client.post<{ records: CalendarImportRecord[] }>('api/calendar-import-file', file)).body
    // A record may come without an entry. Those are dropped here, which also narrows the type.
    const entries = records.flatMap((record) => ('entry' in record ? [record.entry] : []))
    const preview = { accountId, entries: entries.slice(0, 10) }
    const { items } = (await client.post<{ items: CalendarImportReview[] }>('api/calendar-import-preview', preview))
      .body
    // Neither account has an event with these UIDs yet, so the preview finds nothing for the ten
    // entries it is given.
    expect(items).toEqual(Array(10).fill({ existing: null }))
    for (const entry of entries) {
      const action = { entry, calendarId, mode: 'create', reminders: false }
      expect(await client.post('api/calendar-import', { accountId, action })).toMatchObject({ status: 200 })
    }
    const options = { format: 'ics', calendarId }
    const exported = await client.post<CalendarFileResult>('api/calendar-export', { accountId, options })
    expect(exported.body).toMatchObject({ count: 12, scope: 'calendar' })
    text = exported.body.text
  }
  // The `m` flag lets `^` match at each line. Twelve titles must be left after two exports.
  expect(text.match(/^SUMMARY:Walk \d+/gm)).toHaveLength(12)
})

test('rejects exports and imports without the CSRF token', async () => {
  const { client, accountId } = await signIn(ann!)
  for (const route of ['export', 'import-file', 'import-preview', 'import']) {
    // The body lacks what the routes would need for their work, yet the answer is about the token.
    const reply = await client.post(`api/calendar-${route}`, { accountId }, { 'x-tavro-csrf': 'x' })
    expect(reply).toMatchObject({ status: 403, body: { code: 'INVALID_CSRF' } })
  }
})

test('stops parsing files when the user has left the page', async () => {
  const { client, accountId } = await signIn(ann!)
  const entry = 'BEGIN:VEVENT\nUID:u1\nSUMMARY:Walk\nDTSTART:20310303T090000Z\nEND:VEVENT'
  // A daily rule from 1970 has over 22,000 repetitions until 2031. A file holds 40 zones with 100
  // such rules each, and the zones have different names, so the result for one doesn't serve
  // another.
  const change = 'BEGIN:STANDARD\nDTSTART:19700101T000000\nRRULE:FREQ=DAILY\nTZOFFSETTO:+0100\nEND:STANDARD\n'
  const slow = Array.from({ length: 40 }, (_, index) =>
    [
      `BEGIN:VTIMEZONE\nTZID:Z${index}\n${change.repeat(100)}END:VTIMEZONE`,
      `BEGIN:VEVENT\nUID:s${index}\nDTSTART;TZID=Z${index}:20310303T090000\nEND:VEVENT`,
    ].join('\n'),
  )
  const read = (entries: string[], signal?: AbortSignal) =>
    client.request('api/calendar-import-file', {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ accountId, format: 'ics', text: `BEGIN:VCALENDAR\n${entries.join('\n')}\nEND:VCALENDAR` }),
      signal,
    })
  const controller = new AbortController()
  // Aborted requests reject, which `allSettled` tolerates.
  const requests = Promise.allSettled(Array.from({ length: 5 }, () => read(slow, controller.signal)))
  // Gives the uploads time to arrive, so that they are canceled during the work and not before it.
  await setTimeout(500)
  controller.abort()
  await requests
  // The files of a user are parsed one after the other. Each of the canceled ones would take until the timeout.
  expect(await read([entry])).toMatchObject({ status: 200, body: { records: [{ title: 'Walk' }] } })
})
