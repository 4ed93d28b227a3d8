/*
 * Runs one long path through the calendar features on each test server while its data keeps
 * changing underneath. A hook adds and removes foreign events between requests, and the test then
 * creates, edits, reminds, completes, imports, exports and answers an invitation. The steps build
 * on one another: the changed date comes from the saved series, and the export must contain what
 * was created and imported before it. Results are looked up by title or uid, so the foreign events
 * don't disturb the checks.
 */
import { afterAll, afterEach, beforeEach, expect, test } from 'vitest'
import { anna, ben } from '../../mailserver/test-people.ts'
import type { EventSummary } from '../../shared/calendar/calendar.ts'
import type { JsonObject } from '../../shared/lib/json.ts'
import { connectionFor } from '../jmap/testing.ts'
import { EventEditor } from './events/event-editor.ts'
import { listEvents } from './events/event-range.ts'
import { CalendarInvitations } from './mail/calendar-invitations.ts'
import { CalendarsJmap } from './reading/calendars.ts'
import { CalendarReminders } from './reminders/calendar-reminders.ts'
import { CalendarTasks } from './tasks/calendar-tasks.ts'
import { TaskEditor } from './tasks/task-editor.ts'
import { startCalendarServers, zone } from './testing.ts'
import { CalendarExport } from './transfer/calendar-export.ts'
import { CalendarImport } from './transfer/calendar-import.ts'

const servers = await startCalendarServers()

/**
 * Between any two requests, another client adds an event and removes one. It pauses before every second write, so that
 * retries succeed.
 */
beforeEach(() => {
  for (const { mail } of servers) {
    const { calendars } = mail.account(anna.login)
    const content = {
      '@type': 'Event',
      title: 'Theirs',
      duration: 'PT1H',
      timeZone: zone,
      start: '2032-05-12T08:00:00',
    }
    // Both are kept per server, so the rhythm of one doesn't depend on requests to another.
    let last: { id: string } | undefined
    let writes = 0
    mail.faults.meanwhile = (method) => {
      // Counts only the methods that write. The first write is disturbed, the second left alone,
      // the third disturbed again; reads are disturbed each time.
      if (method.endsWith('/set') && ++writes % 2 === 0) return
      const calendarIds = new Set([calendars.defaultId])
      const next = calendars.addEvent({ calendarIds, content: { ...content, uid: crypto.randomUUID() } })
      // The new event is added before the previous one goes, so after each call just one foreign
      // event of this hook remains.
      if (last) calendars.events.remove(last.id)
      last = next
    }
  }
})
afterEach(() => {
  // Ends the disturbance after each test, so that it doesn't run on into whatever uses the server
  // next.
  for (const { mail } of servers) mail.faults.clear()
})
afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))

test.each(servers)('every feature of the calendar works on $name while other clients write to it', async (server) => {
  const { mail, connection, accountId, put } = server
  const calendars = new CalendarsJmap(connection, accountId)
  const editor = new EventEditor(connection, accountId)
  const { calendars: store, id } = mail.account(anna.login)
  const range = { after: '2032-05-12T00:00:00', before: '2032-05-20T00:00:00', timeZone: zone }
  // Lists anew on each call, so every step starts from what the server holds at that time. Events
  // and tasks are searched together because "Bins" is a task.
  const listed = async (title: string) => {
    const { items, tasks } = await listEvents(calendars, range)
    return [...items, ...tasks].filter((item) => item.title === title)
  }
  // An event that doesn't repeat has no recurrence id; the editor gets an empty text instead.
  const open = (item: EventSummary, scope: string) =>
    editor.editor(item.id, { uid: item.uid, recurrenceId: item.recurrenceId ?? '', scope })

  const fields = {
    ...{ kind: 'save', scope: 'series', title: 'Walk', allDay: false, timeZone: zone, isDraft: false },
    ...{ start: '2032-05-12T10:00:00', end: '2032-05-12T11:00:00', calendarIds: [store.defaultId] },
    ...{
      privacy: 'public',
      freeBusyStatus: 'busy',
      status: 'confirmed',
      repeat: { mode: 'daily', interval: 1, count: 4 },
    },
  }
  await editor.save({ ...fields, uid: `urn:uuid:${crypto.randomUUID()}` })
  // The series runs daily from 12 to 15 May, so index 1 is the 13th.
  const second = await open((await listed('Walk'))[1]!, 'occurrence')
  const changes = { title: 'Run', notifyParticipants: false }
  // The order matters: later members win, so the new title replaces the one that came with the
  // fields of the opened date.
  await editor.save({
    ...second,
    ...second.fields,
    kind: 'save',
    ...changes,
    reminder: undefined,
    attendees: undefined,
  })
  // Four dates less the one now called "Run". A change applied to the whole series would leave
  // none, and a lost one would leave four.
  expect(await listed('Walk')).toHaveLength(3)

  const [run] = await listed('Run')
  const selection = { uid: run!.uid, scope: 'occurrence', recurrenceId: run!.recurrenceId! } as const
  const reminders = new CalendarReminders(connection, accountId)
  // The revision read here goes back with the save, although foreign events have come and gone in
  // between. Those must not make it count as outdated.
  const { revision, id: seriesId, selectionId } = await reminders.reminders(run!.id, selection)
  const reminder = { mode: 'before', minutes: 5 }
  await reminders.saveReminders({ ...selection, id: seriesId, selectionId, revision, reminder })

  const task = { '@type': 'Task', title: 'Bins', duration: null, due: '2032-05-13T18:00:00' }
  await put({ ...task, recurrenceRule: { frequency: 'daily', count: 3 } })
  const [bins] = await listed('Bins')
  const shownTask = { uid: bins!.uid, due: bins!.start, recurrenceId: bins!.recurrenceId, timeZone: zone }
  const tasks = new CalendarTasks(connection, accountId)
  const view = await tasks.task(bins!.id, shownTask)
  // The task is addressed by its base id, while the selection id is that of the listed date; with
  // this scope only that one is meant to be done.
  const done = { id: view.baseId, selectionId: bins!.id, revision: view.revision, done: true, scope: 'occurrence' }
  await tasks.complete({ ...shownTask, ...done })
  const taskView = await new TaskEditor(connection, accountId).taskEditor(view.baseId, view.uid)
  expect(taskView.canEdit).toBe(true)

  const entry = { '@type': 'Event', uid: crypto.randomUUID(), title: 'Brought', start: '2032-05-14T10:00:00' }
  const imports = new CalendarImport(connection, accountId)
  await imports.importEntry({ entry, calendarId: store.defaultId, mode: 'create', reminders: true })
  const { text } = await new CalendarExport(connection, accountId).download({
    format: 'json',
    calendarId: store.defaultId,
  })
  const titles = (JSON.parse(text) as { entries: JsonObject[] }).entries.map(({ title }) => title)
  // Foreign events may be in the backup too, so the titles only have to be among those found.
  expect(titles).toEqual(expect.arrayContaining(['Walk', 'Bins', 'Brought']))

  // The answering guest is `b` and the organizer `a`. The event is stored directly and not as its
  // origin, as an invitation from somebody else would be.
  const guests = { b: { '@type': 'Participant', calendarAddress: `mailto:${anna.login}`, roles: { attendee: true } } }
  const host = { '@type': 'Participant', calendarAddress: `mailto:${ben.login}`, roles: { owner: true } }
  const content = { '@type': 'Event', uid: 'theirs', title: 'Invited', start: '2032-05-15T10:00:00', duration: 'PT1H' }
  const invited = store.addEvent({
    calendarIds: new Set([store.defaultId]),
    isOrigin: false,
    content: { ...content, organizerCalendarAddress: host.calendarAddress, participants: { ...guests, a: host } },
  })
  const invitations = new CalendarInvitations(await connectionFor(mail, anna), id)
  const invitedSeries = { uid: 'theirs', scope: 'series', recurrenceId: null } as const
  const invitation = await invitations.invitation(invited.id, invitedSeries)
  // Also narrows the type, so that the members used below are known to exist.
  if (!invitation.available) throw new Error('No invitation.')
  const [own] = invitation.participants
  const answer = { id: invited.id, selectionId: invited.id, revision: invitation.revision }
  const status = 'accepted' as const
  await invitations.respond({ ...invitedSeries, ...answer, participantId: own!.participantId, status })
  // Looks into the store of the server itself, so the answer must have arrived there, and on the
  // right participant.
  expect(store.events.get(invited.id)?.content.participants).toMatchObject({ b: { participationStatus: status } })
})
