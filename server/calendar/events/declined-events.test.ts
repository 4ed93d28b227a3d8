/*
 * Stores a meeting that the owner of a shared calendar has declined straight in a test mail
 * server, then lists that calendar over another user's connection, so the declined mark must come
 * from the owner's response.
 */
import { afterAll, expect, test } from 'vitest'
import { startMailServer } from '../../../mailserver/server.ts'
import { CALENDAR_RIGHTS } from '../../../mailserver/store/calendars.ts'
import { allRights } from '../../../mailserver/store/sharing.ts'
import { anna, ben } from '../../../mailserver/test-people.ts'
import { connectionFor } from '../../jmap/testing.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { zone } from '../testing.ts'
import { listEvents } from './event-range.ts'

const mail = await startMailServer({ accounts: [anna, ben], rateLimits: false })
afterAll(() => mail.close())

test('an assistant sees which meetings the owner of a shared calendar has declined', async () => {
  const { id, calendars } = mail.account(anna.login)
  calendars.calendars.get(calendars.defaultId)!.shareWith.set(mail.account(ben.login).id, allRights(CALENDAR_RIGHTS))
  // The reader is not a participant. Matching the reader's address would find no entry, and
  // `findDeclinedEvents` counts an event without own entries as not declined.
  const guest = { '@type': 'Participant', calendarAddress: `mailto:${anna.login}`, participationStatus: 'declined' }
  const times = { start: '2032-05-03T10:00:00', duration: 'PT1H', timeZone: zone }
  const content = { '@type': 'Event', uid: 'fair', title: 'Fair', ...times, participants: { guest } }
  // `findDeclinedEvents` reads the participants only if `isOrigin` is exactly false.
  calendars.addEvent({ calendarIds: new Set([calendars.defaultId]), isOrigin: false, content })
  const range = { after: '2032-05-03T00:00:00', before: '2032-05-04T00:00:00', timeZone: zone }
  // Ben's connection is paired with the account id of Anna.
  const { items } = await listEvents(new CalendarsJmap(await connectionFor(mail, ben), id), range)
  expect(items).toMatchObject([{ title: 'Fair', isDeclined: true }])
})
