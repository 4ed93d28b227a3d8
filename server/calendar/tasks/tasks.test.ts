/*
 * Tests creating, listing, changing, completing and deleting tasks against test mail servers, with
 * the same tests for each of them. A typical test stores a task, finds it with `week` or `list`,
 * opens it to get its revision, sends a change, and then checks the stored content or the next
 * listing. The servers start once and tasks remain in the account unless a test removes them, so
 * tests look in a certain week or search by id, uid or title. Many send a request twice, as a
 * repeated request has to be recognized although its revision is old.
 */
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { CALENDAR_RIGHTS } from '../../../mailserver/store/calendars.ts'
import { allRights } from '../../../mailserver/store/sharing.ts'
import { anna, ben } from '../../../mailserver/test-people.ts'
import type { TaskSummary } from '../../../shared/calendar/calendar.ts'
import type { TaskEditorView } from '../../../shared/calendar/tasks.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { connectionFor } from '../../jmap/testing.ts'
import { listEvents } from '../events/event-range.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { type CalendarServer, startCalendarServers, zone } from '../testing.ts'
import { CalendarTasks } from './calendar-tasks.ts'
import { TaskEditor } from './task-editor.ts'
import { listTasks } from './task-list.ts'
import { TaskOccurrenceEditor } from './task-occurrence-editor.ts'

/**
 * This cannot wait for a hook, because `describe.each` needs the servers while the tests are being
 * collected.
 */
const servers = await startCalendarServers()
beforeEach(() => {
  // A fault that is still set would otherwise break requests of the next test.
  for (const { mail } of servers) mail.faults.clear()
})
afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))

/**
 * Builds the request for a new task in the default calendar. Each call makes a new uid, because
 * saving with a known uid counts as a repeated request or a conflict. `more` comes last and
 * replaces the defaults.
 */
function draft({ mail }: CalendarServer, more: JsonObject = {}): JsonObject {
  const { defaultId } = mail.account(anna.login).calendars
  return {
    ...{ kind: 'save', uid: `urn:uuid:${crypto.randomUUID()}`, title: 'Pay', calendarIds: [defaultId] },
    ...{ allDay: false, done: false, priority: 0, due: null, timeZone: null },
    ...more,
  }
}

/** The request of the editor after some fields have been changed. */
function edited({ id, uid, revision, occurrence, fields }: TaskEditorView, more: JsonObject = {}): JsonObject {
  // The view has other fields too, such as `reminderCount`, which are not part of a request.
  // Without a `reminder` in `more`, the request says nothing about reminders, which
  // `reminderMembers` treats as `keep`.
  const { title, calendarIds, allDay, done, priority, start, due, timeZone, description, labels } = fields
  // For an occurrence, its address goes along with the scope, so the server can find the date
  // again.
  const target = occurrence ? { ...occurrence, scope: 'occurrence' } : { scope: 'series' }
  const content = { title, calendarIds, allDay, done, priority, start, due, timeZone, description, labels }
  return { kind: 'save', id, uid, revision, ...target, ...content, ...more }
}

// The editors are shared by all tests of a server, and so is the account with its tasks.
describe.each(servers)('$name', (server) => {
  const { mail, connection, accountId, put, putFile } = server
  const editor = new TaskEditor(connection, accountId)
  const occurrences = new TaskOccurrenceEditor(connection, accountId)
  const tasks = new CalendarTasks(connection, accountId)
  const list = (options = {}) => listTasks(new CalendarsJmap(connection, accountId), options)
  // Reads the store of the test server directly, so that checks do not depend on the code under
  // test. The result is undefined for an id that is not there.
  const stored = (id: string) => mail.account(anna.login).calendars.events.get(id)?.content
  const open = (id: string) => editor.taskEditor(id, stored(id)?.uid)

  // Returns the tasks of seven days. For `2032-03-01`, the range ends at `2032-03-08T00:00:00`.
  // Times are given in `timeZone`.
  async function week(day: string, timeZone = zone): Promise<TaskSummary[]> {
    const before = `${Temporal.PlainDate.from(day).add({ days: 7 })}T00:00:00`
    const range = { after: `${day}T00:00:00`, before, timeZone }
    return (await listEvents(new CalendarsJmap(connection, accountId), range)).tasks
  }
  // The start is only filled in for a task without a due time. A task that does not repeat has an
  // empty `recurrenceId`.
  const addressOf = ({ uid, due, start, recurrenceId }: TaskSummary, timeZone = zone) => ({
    ...{ uid, due, start: due ? '' : start, recurrenceId: recurrenceId ?? '', timeZone },
  })

  test('creates, lists, changes, completes and deletes a task without a date, and recognizes repeated requests', async () => {
    const create = draft(server, { labels: ['home'], description: 'x'.repeat(40_000) })
    await expect(editor.taskEditor('', create.uid)).rejects.toMatchObject({ code: 'TASK_MISSING' })
    // The server stores the task, but its answer gets lost. The editor cannot know the outcome and
    // has to say so, instead of reporting success or a plain failure.
    mail.faults.add({ at: 'CalendarEvent/set', effect: 'apply-then-drop' })
    await expect(editor.saveTask(create)).rejects.toMatchObject({ code: 'TASK_UNVERIFIED' })
    expect(await editor.taskEditor('', create.uid)).toMatchObject({ uid: create.uid, fields: { title: 'Pay' } })
    // The uid shows that the first attempt has worked, so no second task is created. The same uid
    // with another title is no repetition and gets refused.
    const { id, unchanged } = await editor.saveTask(create)
    expect(unchanged).toBe(true)
    await expect(editor.saveTask({ ...create, title: 'Other' })).rejects.toMatchObject({ code: 'TASK_CHANGED' })
    expect((await list()).items).toContainEqual(expect.objectContaining({ id, title: 'Pay', due: '' }))

    const view = await open(id)
    expect(view).toMatchObject({ canEdit: true, reason: '', fields: { labels: ['home'], done: false } })
    // Gives the task some progress, so that completing it has to replace the 40 with 100.
    await server.change(id, { percentComplete: 40 })
    const change = edited(await open(id), { title: 'Pay rent', done: true })
    expect(await editor.saveTask(change)).toEqual({ id })
    // The revision in the request is outdated by now, but the task already is as requested. With
    // another title, the same old revision leads to a conflict below.
    expect(await editor.saveTask(change)).toEqual({ id, unchanged: true })
    expect(stored(id)).toMatchObject({ title: 'Pay rent', progress: 'completed', percentComplete: 100 })
    await expect(editor.saveTask({ ...change, title: 'Late' })).rejects.toMatchObject({ code: 'TASK_CHANGED' })

    const remove = { kind: 'delete', id, uid: create.uid, revision: (await open(id)).revision }
    expect(await editor.saveTask(remove)).toEqual({ id })
    // The task no longer exists, which is just what the request wants.
    expect(await editor.saveTask(remove)).toEqual({ id, unchanged: true })
  })

  test('completes a task in the calendar', async () => {
    const { id } = await editor.saveTask(draft(server, { due: '2032-03-03T10:00:00', timeZone: zone }))
    const [item] = await week('2032-03-01')
    const view = await tasks.task(item!.id, addressOf(item!))
    expect(view).toMatchObject({ baseId: id, canComplete: true, canEditSeries: false })
    // `id` is the stored task, `selectionId` the entry in the listing. The revision comes from the
    // view, so the request is tied to the state that was shown.
    const status = { id, selectionId: item!.id, revision: view.revision, done: true, ...addressOf(item!) }
    expect(await tasks.complete(status)).toEqual({ id })
    expect(await tasks.complete(status)).toEqual({ id, unchanged: true })
    // Reopening with the revision from before the completion is not a repetition, as the stored
    // state differs from the request.
    await expect(tasks.complete({ ...status, done: false })).rejects.toMatchObject({ code: 'TASK_CHANGED' })
    // Reminders use this id.
    expect(await tasks.task(id, addressOf(item!))).toMatchObject({ baseId: id, progress: 'completed' })
  })

  test('removes all signs of completion when a task that was completed on a phone is reopened', async () => {
    // On Stalwart, the time of completion is in the properties of the file form, apart from
    // `progress`. It has to go as well, or the task would still look completed to programs that
    // read the file.
    const rows = [['completed', {}, 'unknown', '20320316T090000Z']]
    const file = connection.isStalwart ? { iCalendar: { name: 'vtodo', properties: rows } } : {}
    const done = { progress: 'completed', percentComplete: 100, duration: undefined, ...file }
    const day = { start: '2032-03-24T09:00:00', due: '2032-03-24T10:00:00' }
    const id = await put({ '@type': 'Task', title: 'Call', ...day, ...done })
    await editor.saveTask(edited(await open(id), { done: false }))
    // Searches the whole content as text, so a leftover in the file form is found too.
    expect(JSON.stringify(stored(id))).not.toMatch(/completed|percentComplete/)

    // The same for a series in which only the second date is completed, so the signs are in an
    // exception.
    const recurrenceOverrides = { '2032-03-25T09:00:00': { ...done, start: '2032-03-25T09:00:00' } }
    const rule = { recurrenceRule: { frequency: 'daily', count: 2 }, recurrenceOverrides }
    const series = await put({ '@type': 'Task', title: 'Walk', duration: undefined, ...day, ...rule })
    const date = (await week('2032-03-22')).find(({ title, progress }) => title === 'Walk' && progress === 'completed')!
    const { revision } = await tasks.task(date.id, addressOf(date))
    const status = { id: series, selectionId: date.id, revision, done: false, scope: 'occurrence', ...addressOf(date) }
    expect(await tasks.complete(status)).toEqual({ id: series })
    // A percentage may remain in the exception here, but not 100.
    expect(JSON.stringify(stored(series))).not.toMatch(/completed|percentComplete":100/)
  })

  test('completes an all-day task with an estimated duration', async () => {
    // The due date has no time, and the file has an estimate instead of a duration. Both have to
    // survive the completion.
    const times = ['DUE;VALUE=DATE:20320330', 'ESTIMATED-DURATION:PT2H']
    await putFile(['BEGIN:VTODO', 'UID:windows', 'SUMMARY:Windows', ...times, 'END:VTODO'])
    const { items } = await list()
    const { id } = items.find(({ uid }) => uid === 'windows')!
    expect(await editor.saveTask(edited(await open(id), { done: true }))).toEqual({ id })
    expect(stored(id)).toMatchObject({ showWithoutTime: true, estimatedDuration: 'PT2H' })
    // Some programs only read this to find out whether a task is done.
    if (connection.isStalwart) expect(JSON.stringify(stored(id)?.iCalendar)).toContain('"completed"')
  })

  test('moves the fixed reminder of an iPhone along with one date of a series', async () => {
    const due = '2032-11-15T10:00:00'
    // This is the due time itself, 10:00 in `zone`. In the exception, it therefore becomes an
    // offset of `PT0S`.
    const trigger = { '@type': 'AbsoluteTrigger', when: '2032-11-15T09:00:00Z' }
    const id = await put({
      ...{ '@type': 'Task', title: 'Pills', start: due, due, duration: undefined },
      ...{ recurrenceRule: { frequency: 'daily', count: 3 }, alerts: { 1: { '@type': 'Alert', trigger } } },
    })
    const [, second] = await week('2032-11-15')
    const view = await occurrences.occurrenceEditor(second!.id, addressOf(second!))
    const noon = '2032-11-16T12:00:00'
    const move = edited(view, { start: noon, due: noon })
    expect(await occurrences.saveOccurrence(move)).toEqual({ id })
    expect(await occurrences.saveOccurrence(move)).toEqual({ id, unchanged: true })
    // The exception is still stored under its original start at 10:00, although it now takes place
    // at noon. Its reminder is relative to the due time, since the fixed time of the series
    // belongs to the first date.
    const { '2032-11-16T10:00:00': exception } = stored(id)!.recurrenceOverrides as Record<string, JsonObject>
    expect(exception).toMatchObject({ due: noon, alerts: { 1: { trigger: { relativeTo: 'end', offset: 'PT0S' } } } })
  })

  test('keeps the local times of a task that becomes floating', async () => {
    const times = { start: '2032-03-17T09:00:00', due: '2032-03-17T12:00:00' }
    const { id } = await editor.saveTask(draft(server, { ...times, timeZone: zone }))
    // `edited` sends the start along, so the check for a kept start in another zone does not
    // apply. The times must stay 09:00 and 12:00 and not be converted to UTC.
    await editor.saveTask(edited(await open(id), { timeZone: null }))
    expect((await open(id)).fields).toMatchObject({ ...times, timeZone: null })
  })

  test('does not accept a series instead of one occurrence', async () => {
    const due = '2032-03-10T10:00:00'
    const { id } = await editor.saveTask(
      draft(server, { start: due, due, timeZone: zone, repeat: { mode: 'weekly', interval: 1, count: 3 } }),
    )
    const [{ uid }] = (await week('2032-03-08')) as [TaskSummary]
    // Describes the first date, but without a `recurrenceId`, and it is used with the id of the
    // whole series. Accepting it could show or complete the series in place of one date.
    const series = { uid, due, start: '', recurrenceId: '', timeZone: zone }
    await expect(tasks.task(id, series)).rejects.toMatchObject({ code: 'TASK_CHANGED' })
  })

  test('completes, moves and removes single occurrences, and changes their reminders', async () => {
    const { id } = await editor.saveTask(
      draft(server, {
        ...{ title: 'Water', start: '2032-05-03T09:00:00', due: '2032-05-03T10:00:00', timeZone: zone },
        repeat: { mode: 'daily', interval: 1, count: 5 },
        reminder: { mode: 'custom', minutes: [10] },
      }),
    )
    // Searches by the original date, so an occurrence is still found after it has been moved.
    const on = async (day: number) => {
      const task = (await week('2032-05-03')).find(({ recurrenceId }) => recurrenceId?.startsWith(`2032-05-0${day}`))
      return task!
    }
    // Opens the occurrence anew each time, because every saved change gives the series another
    // revision.
    const openOccurrence = async (day: number) => {
      const item = await on(day)
      return occurrences.occurrenceEditor(item.id, addressOf(item))
    }
    const second = await on(4)
    const view = await tasks.task(second.id, addressOf(second))
    expect(view).toMatchObject({ canComplete: true, canEditSeries: true, due: '2032-05-04T10:00:00' })
    // The address has local times in `zone`. Read in Tokyo, they do not match this occurrence.
    const elsewhere = tasks.task(second.id, addressOf(second, 'Asia/Tokyo'))
    await expect(elsewhere).rejects.toMatchObject({ code: 'TASK_CHANGED' })
    const status = { id, selectionId: second.id, revision: view.revision, done: true, ...addressOf(second) }
    // Without a scope it is unclear whether one date or the whole series is meant, so the request
    // is refused.
    await expect(tasks.complete(status)).rejects.toMatchObject({ code: 'RECURRING_TASK' })
    expect(await tasks.complete({ ...status, scope: 'occurrence' })).toEqual({ id })
    const { [second.recurrenceId!]: completed } = stored(id)!.recurrenceOverrides as Record<string, JsonObject>
    // Stalwart also gets the time of completion in the file form. For the other server, `file` is
    // not expected.
    const file = { iCalendar: { properties: [['completed', {}, 'unknown', expect.any(String)]] } }
    expect(completed).toMatchObject({ percentComplete: 100, ...(connection.isStalwart && file) })

    const move = edited(await openOccurrence(5), { due: '2032-05-05T18:00:00', title: 'Water more' })
    expect(await occurrences.saveOccurrence(move)).toEqual({ id })
    expect(await occurrences.saveOccurrence(move)).toEqual({ id, unchanged: true })
    expect(await occurrences.saveOccurrence(edited(await openOccurrence(5), { reminder: { mode: 'none' } }))).toEqual({
      id,
    })
    const remove = { ...(await openOccurrence(6)) }
    const { id: seriesId, uid, revision, occurrence } = remove
    const deletion = { kind: 'delete', id: seriesId, uid, revision, scope: 'occurrence', ...occurrence }
    expect(await occurrences.saveOccurrence(deletion)).toEqual({ id })
    expect(await occurrences.saveOccurrence(deletion)).toEqual({ id, unchanged: true })

    // The calendar belongs to the series as a whole and cannot differ for one date.
    const other = edited(await openOccurrence(7), { calendarIds: ['other'] })
    await expect(occurrences.saveOccurrence(other)).rejects.toMatchObject({ code: 'TASK_SERIES_FIELD' })
    // The start stays, so the dates of the series are the same and its exceptions are kept. Only
    // the due time moves from 10:00 to 11:00, and the priority reaches all dates.
    await editor.saveTask(edited(await open(id), { priority: 1, due: '2032-05-03T11:00:00' }))
    // May 5 keeps its own due time and title, and May 6 has been removed. The completed May 4
    // follows the series to 11:00.
    expect(
      (await week('2032-05-03')).map(({ due, title, progress, priority }) => [due, title, progress, priority]),
    ).toEqual([
      ['2032-05-03T11:00:00', 'Water', 'needs-action', 1],
      ['2032-05-04T11:00:00', 'Water', 'completed', 1],
      ['2032-05-05T18:00:00', 'Water more', 'needs-action', 1],
      ['2032-05-07T11:00:00', 'Water', 'needs-action', 1],
    ])
    // May 5 has lost its reminders on its own, while May 4 still has the one of the series.
    expect((await openOccurrence(5)).fields.reminderCount).toBe(0)
    expect((await openOccurrence(4)).fields.reminderCount).toBe(1)

    // Now the start moves too, from 09:00 to 12:00, so the exceptions have to move along to stay
    // with their dates. The request does not ask for removing them, and the frequency is the same.
    await editor.saveTask(edited(await open(id), { start: '2032-05-03T12:00:00', due: '2032-05-03T14:00:00' }))
    expect((await week('2032-05-03')).map(({ due, title, progress }) => [due, title, progress])).toEqual([
      ['2032-05-03T14:00:00', 'Water', 'needs-action'],
      ['2032-05-04T14:00:00', 'Water', 'completed'],
      ['2032-05-05T18:00:00', 'Water more', 'needs-action'],
      ['2032-05-07T14:00:00', 'Water', 'needs-action'],
    ])
  })

  test('lists a series with its first open occurrence, and as completed after the last one', async () => {
    const times = { start: '2032-10-18T09:00:00', due: '2032-10-18T10:00:00', timeZone: zone }
    const { id } = await editor.saveTask(
      draft(server, { title: 'Pills', ...times, repeat: { mode: 'daily', interval: 1, count: 3 } }),
    )
    // Changes one date, found by its original start, which stays the same when its due time moves.
    const change = async (recurrenceId: string, more: JsonObject) => {
      const item = (await week('2032-10-18')).find((date) => date.recurrenceId === recurrenceId)!
      await occurrences.saveOccurrence(edited(await occurrences.occurrenceEditor(item.id, addressOf(item)), more))
    }
    const listed = async () => {
      const { due, progress } = (await list()).items.find((task) => task.id === id)!
      return [due, progress]
    }
    expect(await listed()).toEqual(['2032-10-18T10:00:00', 'needs-action'])
    await change('2032-10-18T09:00:00', { done: true })
    expect(await listed()).toEqual(['2032-10-19T10:00:00', 'needs-action'])
    // The second date is now due on October 20 at 18:00, after the third one at 10:00. The list
    // has to go by due time and not by the order in the series, so it shows the third.
    await change('2032-10-19T09:00:00', { due: '2032-10-20T18:00:00' })
    expect(await listed()).toEqual(['2032-10-20T10:00:00', 'needs-action'])
    await change('2032-10-20T09:00:00', { done: true })
    // With the third date done, the postponed second one is the only one left.
    expect(await listed()).toEqual(['2032-10-20T18:00:00', 'needs-action'])
    await change('2032-10-19T09:00:00', { done: true })
    // Only the progress is checked, as no open date remains that could determine the due time.
    expect((await listed())[1]).toBe('completed')
  })

  test('lists a task with thousands of completed occurrences quickly', async () => {
    const { calendars } = mail.account(anna.login)
    const first = Temporal.PlainDateTime.from('2032-01-01T08:00:00')
    const hour = (count: number) => first.add({ hours: count }).toString({ smallestUnit: 'second' })
    // Each of the hours 0 to 9,999 has an exception that excludes it, so the first date left is
    // hour 10,000. The rule has no end, so the search has to stop there by itself.
    const done = Array.from({ length: 10_000 }, (_, count) => [hour(count), { excluded: true }])
    const times = { start: hour(0), due: hour(0), recurrenceRule: { frequency: 'hourly' } }
    const content = { '@type': 'Task', uid: 'pills', ...times, recurrenceOverrides: Object.fromEntries(done) }
    // Goes straight into the store of the test server, without a request for so much content.
    const { id } = calendars.addEvent({ calendarIds: new Set([calendars.defaultId]), content })
    expect((await list()).items.find((task) => task.id === id)?.due).toBe(hour(10_000))
    // Otherwise later listings would have to go through these 10,000 exceptions again.
    calendars.events.remove(id)
  })

  test('can change exceptions again after their series has moved', async () => {
    const times = { start: '2032-11-01T09:00:00', due: '2032-11-01T10:00:00', timeZone: zone }
    const { id } = await editor.saveTask(
      draft(server, { title: 'Ring', ...times, repeat: { mode: 'daily', interval: 1, count: 2 } }),
    )
    const change = async (index: number, more: JsonObject) => {
      const item = (await week('2032-11-01'))[index]!
      await occurrences.saveOccurrence(edited(await occurrences.occurrenceEditor(item.id, addressOf(item)), more))
    }
    // One exception without a time of its own and one with it, as they behave differently when the
    // series moves.
    await change(0, { priority: 5 })
    await change(1, { due: '2032-11-02T11:00:00' })
    // Moves the series by five hours. The exceptions belong to starts at 09:00 before and at 14:00
    // afterwards.
    await editor.saveTask(edited(await open(id), { start: '2032-11-01T14:00:00', due: '2032-11-01T15:00:00' }))
    // One after the other, since each change needs the revision that the previous one has left.
    // Both dates must still be found as occurrences of the moved series.
    for (const index of [0, 1]) await change(index, { title: 'Call' })
    // The first date follows the series to 15:00, and the second keeps its own 11:00.
    expect((await week('2032-11-01')).map(({ due, title }) => [due, title])).toEqual([
      ['2032-11-01T15:00:00', 'Call'],
      ['2032-11-02T11:00:00', 'Call'],
    ])
  })

  test('moves an occurrence of a series without a start', async () => {
    // Without a start, the due time is what the dates of the series are counted from. Moving one
    // of them must not affect the others.
    const id = await put({
      ...{ '@type': 'Task', title: 'Bins', due: '2032-06-07T07:00:00', duration: undefined },
      recurrenceRule: { frequency: 'daily', count: 3 },
    })
    const [, item] = await week('2032-06-07')
    const view = await occurrences.occurrenceEditor(item!.id, addressOf(item!))
    expect(await occurrences.saveOccurrence(edited(view, { due: '2032-06-08T08:00:00' }))).toEqual({ id })
    expect((await week('2032-06-07')).map(({ due }) => due)).toEqual([
      '2032-06-07T07:00:00',
      '2032-06-08T08:00:00',
      '2032-06-09T07:00:00',
    ])
  })

  test('converts an occurrence with another time zone to that of its series', async () => {
    const { id } = await editor.saveTask(
      draft(server, {
        ...{ title: 'Call', start: '2032-09-06T09:00:00', due: '2032-09-06T10:00:00', timeZone: zone },
        repeat: { mode: 'daily', interval: 1, count: 3 },
      }),
    )
    const [, item] = await week('2032-09-06')
    const view = await occurrences.occurrenceEditor(item!.id, addressOf(item!))
    // 20:00 in Tokyo is 13:00 in `zone` on that day, which is what the listing has to show.
    const inTokyo = { start: '2032-09-07T18:00:00', due: '2032-09-07T20:00:00', timeZone: 'Asia/Tokyo' }
    const change = edited(view, inTokyo)
    expect(await occurrences.saveOccurrence(change)).toEqual({ id })
    expect((await week('2032-09-06')).map(({ due }) => due)).toEqual([
      '2032-09-06T10:00:00',
      '2032-09-07T13:00:00',
      '2032-09-08T10:00:00',
    ])
    // The stored times are in the zone of the series, but the request still has those of Tokyo.
    // They have to be compared after conversion to recognize the repetition.
    expect(await occurrences.saveOccurrence(change)).toEqual({ id, unchanged: true })

    const [, , last] = await week('2032-09-06')
    const floating = edited(await occurrences.occurrenceEditor(last!.id, addressOf(last!)), { timeZone: null })
    // Stalwart refuses an occurrence without a zone in such a series, so the test ends here for
    // that server.
    if (connection.isStalwart) return expect(occurrences.saveOccurrence(floating)).rejects.toThrow('needs a time zone')
    expect(await occurrences.saveOccurrence(floating)).toEqual({ id })
    // The null has to be stored in the exception, because without it the date would take over the
    // zone of the series.
    expect(stored(id)).toMatchObject({ recurrenceOverrides: { '2032-09-08T09:00:00': { timeZone: null } } })
  })

  test('moves an occurrence for which another program has set a time zone', async () => {
    const id = await put({
      ...{ '@type': 'Task', title: 'Call', start: '2032-10-04T09:00:00', due: '2032-10-04T10:00:00' },
      ...{ duration: undefined, recurrenceRule: { frequency: 'daily', count: 3 } },
      recurrenceOverrides: {
        '2032-10-05T09:00:00': { start: '2032-10-05T18:00:00', due: '2032-10-05T20:00:00', timeZone: 'Asia/Tokyo' },
      },
    })
    // The exception above has a zone of its own, so its 20:00 in Tokyo is listed as 13:00 in
    // `zone`.
    const [, item] = await week('2032-10-04')
    expect(item).toMatchObject({ due: '2032-10-05T13:00:00' })
    const view = await occurrences.occurrenceEditor(item!.id, addressOf(item!))
    expect(await occurrences.saveOccurrence(edited(view, { due: '2032-10-05T14:00:00' }))).toEqual({ id })
    // Saving another field of the series must leave the changed date alone, which is still due at
    // 14:00 below.
    await editor.saveTask(edited(await open(id), { priority: 1 }))
    expect((await week('2032-10-04')).map(({ due }) => due)).toEqual([
      '2032-10-04T10:00:00',
      '2032-10-05T14:00:00',
      '2032-10-06T10:00:00',
    ])
  })

  test('completes one day of an all-day series once, even if the server cannot store such exceptions', async () => {
    const { id } = await editor.saveTask(
      draft(server, {
        ...{ title: 'Sweep', allDay: true, start: '2032-07-05T00:00:00', due: '2032-07-05T00:00:00' },
        repeat: { mode: 'daily', interval: 1, count: 3 },
      }),
    )
    const [, second] = await week('2032-07-05')
    const view = await tasks.task(second!.id, addressOf(second!))
    // On Stalwart, such a date can be completed but not edited.
    expect(view).toMatchObject({ canComplete: true, canEditOccurrence: !connection.isStalwart })
    const status = { id, selectionId: second!.id, revision: view.revision, done: true, ...addressOf(second!) }
    // The completion is stored, but the answer is lost, so the retry meets a series that has
    // already changed.
    mail.faults.add({ at: 'CalendarEvent/set', effect: 'apply-then-drop' })
    await expect(tasks.complete({ ...status, scope: 'occurrence' })).rejects.toMatchObject({ code: 'TASK_UNVERIFIED' })
    // The entry is searched again by its original date, since its id and revision can differ after
    // the first attempt.
    const again = (await week('2032-07-05')).find(({ recurrenceId }) => recurrenceId?.startsWith('2032-07-06'))!
    const { revision } = await tasks.task(again.id, addressOf(again))
    const retry = { ...status, selectionId: again.id, revision, scope: 'occurrence' }
    // Whether this reports `unchanged` is left open. The next identical request has to report it.
    expect(await tasks.complete(retry)).toMatchObject({ id })
    expect(await tasks.complete(retry)).toEqual({ id, unchanged: true })
    // Only the day of the due time is compared. July 6 has to appear exactly once, and its
    // neighbours stay open.
    expect((await week('2032-07-05')).map(({ due, title, progress }) => [due.slice(0, 10), title, progress])).toEqual([
      ['2032-07-05', 'Sweep', 'needs-action'],
      ['2032-07-06', 'Sweep', 'completed'],
      ['2032-07-07', 'Sweep', 'needs-action'],
    ])
  })

  test('completes an all-day occurrence without a start', async () => {
    const day = { due: '2032-09-06T00:00:00', showWithoutTime: true, timeZone: null, duration: null }
    const id = await put({ '@type': 'Task', title: 'Bins', ...day, recurrenceRule: { frequency: 'weekly', count: 3 } })
    // The series starts on September 6, so this is its second date.
    const [bins] = await week('2032-09-13')
    const { revision } = await tasks.task(bins!.id, addressOf(bins!))
    const status = { id, selectionId: bins!.id, revision, done: true, scope: 'occurrence', ...addressOf(bins!) }
    expect(await tasks.complete(status)).toEqual({ id })
    expect((await week('2032-09-13')).map(({ due, progress }) => [due, progress])).toEqual([
      ['2032-09-13T00:00:00', 'completed'],
    ])
    // The date of the following week has to remain, and remain open.
    expect(await week('2032-09-20')).toMatchObject([{ title: 'Bins', progress: 'needs-action' }])
  })

  // The owner is somebody else, and `guest` is the user of this account.
  const boss = { '@type': 'Participant', calendarAddress: 'mailto:boss@example.org', roles: { owner: true } }
  const guest = { '@type': 'Participant', calendarAddress: `mailto:${anna.login}` }
  // Both variants name an organizer. They differ in whether the user is among the participants.
  const invited = (participants: JsonObject) => ({
    ...{
      '@type': 'Task',
      title: 'Report',
      duration: undefined,
      start: '2032-08-09T06:00:00',
      due: '2032-08-09T07:00:00',
    },
    ...{ organizerCalendarAddress: boss.calendarAddress, participants },
  })

  test.each([
    ['an organizer but no guests', { boss }],
    ['guests', { boss, guest }],
  ])('completes and deletes a task with %s', async (_, participants) => {
    const id = await put(invited(participants))
    // Takes the first task of the week. That works for both variants because each deletes its task
    // at the end.
    const [item] = await week('2032-08-09')
    const { revision } = await tasks.task(item!.id, addressOf(item!))
    expect(await tasks.complete({ id, selectionId: item!.id, revision, done: true, ...addressOf(item!) })).toEqual({
      id,
    })
    expect(stored(id)).toMatchObject({ progress: 'completed' })
    // Reopens the task through the editor, which sends all fields, though only `done` differs.
    expect(await editor.saveTask(edited(await open(id), { done: false }))).toEqual({ id })
    const view = await open(id)
    expect(await editor.saveTask({ kind: 'delete', id, uid: view.uid, revision: view.revision })).toEqual({ id })
  })

  test('completes one occurrence of a repeating task with guests, but changes nothing else', async () => {
    const id = await put({ ...invited({ boss, guest }), recurrenceRule: { frequency: 'daily', count: 2 } })
    const [, second] = await week('2032-08-09')
    const { revision, ...view } = await tasks.task(second!.id, addressOf(second!))
    // The series counts as editable here even though its title cannot be changed, as shown below.
    // Deleting it is allowed.
    expect(view).toMatchObject({ canComplete: true, canEditOccurrence: false, canEditSeries: true })
    const status = { id, selectionId: second!.id, revision, done: true, scope: 'occurrence', ...addressOf(second!) }
    expect(await tasks.complete(status)).toEqual({ id })
    expect((await week('2032-08-09')).map(({ progress }) => progress)).toEqual(['needs-action', 'completed'])
    // Completing one date must not touch the organizer or the participants.
    expect(stored(id)).toMatchObject({ participants: { boss, guest }, organizerCalendarAddress: boss.calendarAddress })
    const series = await open(id)
    // With guests, changing the title of the whole series is refused, whereas one date could be
    // completed.
    await expect(editor.saveTask(edited(series, { title: 'Mine' }))).rejects.toMatchObject({ code: 'TASK_SCOPE' })
    await editor.saveTask({ kind: 'delete', id, uid: series.uid, revision: series.revision, scope: 'series' })
  })

  test('shows tasks on a read-only connection', async () => {
    const id = await put({ '@type': 'Task', title: 'Look', due: '2032-08-02T07:00:00', duration: undefined })
    // A copy, so the connection of the other tests can still change tasks.
    const readOnlyConnection = { ...connection, server: { ...connection.server, mailActions: false } }
    const [item] = await week('2032-08-02')
    expect(await new TaskEditor(readOnlyConnection, accountId).taskEditor(id, item!.uid)).toMatchObject({
      canEdit: false,
      reason: 'This task is read-only for this connection.',
      fields: { title: 'Look' },
    })
    const view = await new CalendarTasks(readOnlyConnection, accountId).task(item!.id, addressOf(item!))
    expect(view).toMatchObject({ canComplete: false })
    // The empty request is invalid too, but the read-only connection has to be noticed first.
    await expect(new TaskEditor(readOnlyConnection, accountId).saveTask({})).rejects.toMatchObject({
      code: 'CALENDAR_READ_ONLY',
    })
  })

  test('finds all tasks among any number of events, and then reads only changes', async () => {
    const { calendars } = mail.account(anna.login)
    const calendarIds = new Set([calendars.defaultId])
    // Fills the store directly, which is much faster than sending 1,701 requests.
    const add = (type: string, count: number, more = {}) => {
      for (let index = 0; index < count; index++)
        calendars.addEvent({ calendarIds, content: { '@type': type, uid: crypto.randomUUID(), title: 'Old', ...more } })
    }
    add('Event', 1200, { start: '2020-01-01T10:00:00', timeZone: zone })
    // Together with the open tasks, this is more than one page of 500.
    add('Task', 501, { progress: 'completed' })
    const id = await put({ '@type': 'Task', title: 'Return the lamp', duration: null })
    const first = await list()
    // The open task has to be on the first page, although 501 completed ones were stored before
    // it.
    expect(first.items.map((task) => task.id)).toContain(id)
    expect(first.nextPosition).toBe(500)
    // A further page is requested with the state of the first, so both belong to the same list.
    const next = { position: '500', queryState: first.queryState }
    const rest = await list(next)
    expect(rest.nextPosition).toBeNull()

    const calls = () => mail.seen.filter(({ at }) => at.startsWith('CalendarEvent/')).length
    const before = calls()
    const later = await put({ '@type': 'Task', title: 'Buy a lamp', duration: null })
    const second = await list()
    // The second listing may only ask for what has changed. Reading all entries again would take
    // more requests.
    expect(calls() - before).toBeLessThan(5)
    expect(second.items.map((task) => task.id)).toEqual(expect.arrayContaining([id, later]))
    expect((await list({ query: 'buy' })).items).toMatchObject([{ id: later }])
    // The new task must not shift the second page of the earlier list, or a task could be skipped
    // or shown twice while paging.
    expect(await list(next)).toEqual(rest)
    // Without the state, it is unknown which list the position belongs to.
    await expect(list({ position: '500' })).rejects.toMatchObject({ code: 'INVALID_TASK_QUERY' })
  })
})

test('Stalwart: a task with a reminder can be postponed in a calendar that somebody shares', async () => {
  // Takes just the first server, and its calendar is shared with a second user.
  const [{ mail, accountId, put }] = servers as [CalendarServer]
  const { calendars } = mail.account(anna.login)
  calendars.calendars.get(calendars.defaultId)!.shareWith.set(mail.account(ben.login).id, allRights(CALENDAR_RIGHTS))
  // The second user signs in, but the account id is still that of the owner.
  const editor = new TaskEditor(await connectionFor(mail, ben), accountId)
  const trigger = { '@type': 'AbsoluteTrigger', when: '2032-11-15T09:00:00Z' }
  const times = { start: '2032-11-15T10:00:00', due: '2032-11-15T10:00:00', duration: undefined }
  const id = await put({ '@type': 'Task', title: 'Pay', ...times, alerts: { 1: { '@type': 'Alert', trigger } } })
  // Reads the store at each call, so the last check sees the content after saving.
  const content = () => calendars.events.get(id)!.content
  const later = { start: '2032-11-16T10:00:00', due: '2032-11-16T10:00:00' }
  const view = await editor.taskEditor(id, content().uid)
  await editor.saveTask(edited(view, later))
  // The due time moves by one day, so the fixed reminder moves from 09:00 UTC on November 15 to
  // the same time on November 16. It stays a fixed time, as the task does not repeat.
  expect(content()).toMatchObject({ ...later, alerts: { 1: { trigger: { when: '2032-11-16T09:00:00Z' } } } })
})
