import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { CALENDAR_RIGHTS } from '../../../mailserver/store/calendars.ts'
import { allRights } from '../../../mailserver/store/sharing.ts'
import { anna, ben } from '../../../mailserver/test-people.ts'
import type { EventEditorView, EventSummary } from '../../../shared/calendar/calendar.ts'
import { overridesOf } from '../../../shared/calendar/calendar-overrides.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { CALENDARS } from '../../jmap/capabilities.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { CalendarReminders } from '../reminders/calendar-reminders.ts'
import { type CalendarServer, memberOf, startCalendarServers, zone } from '../testing.ts'
import { EventEditor } from './event-editor.ts'
import { listEvents } from './event-range.ts'

const servers = await startCalendarServers()
beforeEach(() => {
  for (const { mail } of servers) mail.faults.clear()
})
afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))

const newUid = () => `urn:uuid:${crypto.randomUUID()}`

/** The request of the editor for a new event. */
function draft({ mail, accountId }: CalendarServer, more: JsonObject = {}): JsonObject {
  const { defaultId } = mail.account(anna.login).calendars
  expect(accountId).toBeTruthy()
  return {
    ...{ kind: 'save', uid: newUid(), scope: 'series', title: 'Walk', allDay: false, timeZone: zone },
    ...{ start: '2032-05-12T10:00:00', end: '2032-05-12T11:00:00', calendarIds: [defaultId] },
    ...{ privacy: 'public', freeBusyStatus: 'busy', status: 'confirmed', isDraft: false, repeat: { mode: 'none' } },
    ...more,
  }
}

describe.each(servers)('$name', (server) => {
  const isStalwart = server.name === 'Stalwart'
  const { mail, connection, accountId, put, putFile, linesOf, change } = server
  const editor = () => new EventEditor(connection, accountId)
  const save = (action: JsonObject) => editor().save(action)
  const stored = (id: string) => mail.account(anna.login).calendars.events.get(id)?.content
  const writes = () => mail.seen.filter(({ at }) => at === 'CalendarEvent/set').length

  async function occurrences(day: string, days = 7): Promise<EventSummary[]> {
    const before = `${Temporal.PlainDate.from(day).add({ days })}T00:00:00`
    return (
      await listEvents(new CalendarsJmap(connection, accountId), { after: `${day}T00:00:00`, before, timeZone: zone })
    ).items
  }
  const open = ({ id, uid, recurrenceId }: EventSummary, scope = 'occurrence') =>
    editor().editor(id, { uid, recurrenceId: recurrenceId ?? '', scope })
  /** The request of the editor after some fields have been changed. */
  const edited = (view: EventEditorView, more: JsonObject): JsonObject => {
    const { id, uid, revision, selectionId, scope, recurrenceId, fields } = view
    const { hasOverrides: _, recurrenceRule: __, reminderSummary: ___, ...sent } = fields
    const date = scope === 'occurrence' ? { selectionId, recurrenceId } : {}
    return { kind: 'save', id, uid, revision, scope, ...date, ...sent, ...more }
  }

  test('a series whose end is its last start, as phones write it, includes that occurrence, which can be moved', async () => {
    const recurrenceRule = { frequency: 'weekly', until: '2036-09-23T18:00:00' }
    const id = await put({ title: 'Choir', start: '2036-09-02T18:00:00', recurrenceRule })
    const before = stored(id)
    const last = await occurrences('2036-09-22')
    expect(last).toMatchObject([{ title: 'Choir', start: '2036-09-23T18:00:00', recurring: true }])
    expect(stored(id)).toEqual(before)
    await save(edited(await open(last[0]!), { start: '2036-09-24T18:00:00', end: '2036-09-24T19:00:00' }))
    expect(await occurrences('2036-09-15', 14)).toMatchObject([
      { start: '2036-09-16T18:00:00' },
      { start: '2036-09-24T18:00:00' },
    ])
  })

  test.runIf(isStalwart).each([
    [zone, '05', zone],
    ['"(UTC+01:00) Sarajevo, Skopje, Warsaw, Zagreb"', '08', 'Europe/Sarajevo'],
  ])('an occurrence in %s that a phone has made all-day stays so when others change', async (name, month, tzid) => {
    const on = (day: string) => `2036-${month}-${day}`
    const date = (...lines: string[]) => ['BEGIN:VEVENT', `UID:class ${month}`, ...lines, 'END:VEVENT']
    const times = [`DTSTART;TZID=${name}:2036${month}05T100000`, 'DURATION:PT1H', 'RRULE:FREQ=WEEKLY;COUNT=4']
    const changed = `RECURRENCE-ID;TZID=${name}:2036${month}12T100000`
    const day = [changed, `DTSTART;VALUE=DATE:2036${month}12`, 'DURATION:P1D']
    await putFile([...date('SUMMARY:Class', ...times), ...date('SUMMARY:Trip', ...day)])
    for (const title of ['Class outside', 'Class inside']) {
      const [, , third] = await occurrences(on('05'), 23)
      await save(edited(await open(third!), { title }))
      expect(await occurrences(on('05'), 23)).toMatchObject([
        { title: 'Class', start: `${on('05')}T10:00:00` },
        { title: 'Trip', start: `${on('12')}T00:00:00`, showWithoutTime: true },
        { title, start: `${on('19')}T10:00:00` },
        { title: 'Class', start: `${on('26')}T10:00:00`, showWithoutTime: false },
      ])
      // Stalwart finds the occurrence by its original time.
      const { [`${on('12')}T10:00:00`]: trip } = overridesOf(stored(third!.baseEventId!)!)
      expect(trip?.iCalendar).toMatchObject({
        properties: [['recurrence-id', { tzid }, 'date-time', expect.anything()]],
      })
    }
  })

  test('a series in America that ends one second before an occurrence does not include it', async () => {
    const recurrenceRule = { frequency: 'weekly', until: '2036-06-23T09:59:59' }
    await put({ title: 'Call', start: '2036-06-09T10:00:00', timeZone: 'America/New_York', recurrenceRule })
    const starts = (await occurrences('2036-06-09', 21)).map(({ start }) => start)
    expect(starts).toEqual(['2036-06-09T10:00:00', '2036-06-16T10:00:00'])
  })

  test('an event whose reminders have UIDs, as phones write them, can be changed and keeps all its reminders', async () => {
    const reminder = ['BEGIN:VALARM', 'UID:5A3C', 'ACTION:DISPLAY', 'DESCRIPTION:Soon', 'TRIGGER:-PT15M', 'END:VALARM']
    const entry = ['BEGIN:VEVENT', 'UID:phone', 'SUMMARY:Swim', 'DURATION:PT1H', ...reminder]
    await putFile([
      ...[...entry, 'DTSTART:20320302T170000Z', 'RRULE:FREQ=WEEKLY;COUNT=3', 'END:VEVENT'],
      ...[...entry, 'RECURRENCE-ID:20320309T170000Z', 'DTSTART:20320309T190000Z', 'END:VEVENT'],
    ])
    const [listed] = await occurrences('2032-03-02', 1)
    const view = await open(listed!, 'series')
    await save(edited(view, { title: 'Swim far' }))
    const alerts = { k1: { action: 'display', trigger: { offset: '-PT15M' } } }
    const recurrenceOverrides = { '2032-03-09T17:00:00': { start: '2032-03-09T19:00:00', alerts } }
    expect(stored(view.id)).toMatchObject({ title: 'Swim far', alerts, recurrenceOverrides })
  })

  test.runIf(isStalwart)('an occurrence that was moved on a trip keeps its time when another one changes', async () => {
    const date = (...lines: string[]) => ['BEGIN:VEVENT', 'UID:trip', 'DURATION:PT1H', ...lines, 'END:VEVENT']
    const moved = ['DTSTART;TZID=America/New_York:20370512T030000', `RECURRENCE-ID;TZID=${zone}:20370512T100000`]
    await putFile([
      ...date('SUMMARY:Call', `DTSTART;TZID=${zone}:20370511T100000`, 'RRULE:FREQ=DAILY;COUNT=3'),
      ...date('SUMMARY:Early call', ...moved),
    ])
    for (const title of ['Short call', 'Long call']) {
      const [, early, last] = await occurrences('2037-05-11')
      expect(early).toMatchObject({ title: 'Early call', start: '2037-05-12T09:00:00', timeZone: zone })
      await save(edited(await open(last!), { title }))
    }
  })

  test.runIf(isStalwart)('events that start or end in the repeated hour are listed, and can be changed', async () => {
    const at = (name: string, time: string) => `${name};TZID=${zone}:${time}`
    const event = (uid: string, ...lines: string[]) => ['BEGIN:VEVENT', `UID:${uid}`, ...lines, 'END:VEVENT']
    const end = at('DTEND', '20391030T023000')
    const night = at('DTSTART', '20391030T024500')
    await putFile(event('wedding', 'SUMMARY:Wedding', at('DTSTART', '20391029T150000'), end))
    await putFile(event('shift', 'SUMMARY:Shift', night, at('DTEND', '20391030T050000')))
    await putFile([
      ...event(
        'dance',
        'SUMMARY:Dance',
        at('DTSTART', '20391022T200000'),
        'DURATION:PT3H',
        'RRULE:FREQ=WEEKLY;COUNT=3',
      ),
      ...event('dance', at('RECURRENCE-ID', '20391029T200000'), at('DTSTART', '20391029T200000'), end),
    ])
    const listed = async () => (await occurrences('2039-10-28', 10)).toSorted((a, b) => (a.start < b.start ? -1 : 1))
    const times = async () => (await listed()).map(({ start, duration }) => `${start.slice(8)} ${duration}`)
    expect(await times()).toEqual([
      '29T15:00:00 PT11H30M',
      '29T20:00:00 PT6H30M',
      '30T02:45:00 PT3H15M',
      '05T20:00:00 PT3H',
    ])

    const [wedding, , shift, lastDance] = await listed()
    await save(edited(await open(wedding!, 'series'), { start: '2039-10-29T14:00:00' }))
    await save(edited(await open(shift!, 'series'), { title: 'Long shift' }))
    await save(edited(await open(lastDance!), { title: 'Last dance' }))
    expect(await times()).toEqual([
      '29T14:00:00 PT12H30M',
      '29T20:00:00 PT6H30M',
      '30T02:45:00 PT3H15M',
      '05T20:00:00 PT3H',
    ])
    expect(await linesOf('wedding')).not.toContain(end)
    expect(await linesOf('shift')).toContain(night)
  })

  test.runIf(isStalwart)('an occurrence that starts when clocks change can be deleted, also for phones', async () => {
    const timeZone = 'America/New_York'
    await put({ uid: 'feed', start: '2040-11-03T01:30:00', timeZone, recurrenceRule: { frequency: 'daily', count: 3 } })
    const listed = async () => (await occurrences('2040-11-03', 4)).map(({ start }) => start)
    expect(await listed()).toEqual(['2040-11-03T01:30:00', '2040-11-04T01:30:00', '2040-11-05T01:30:00'])
    const { fields: _, ...date } = await open((await occurrences('2040-11-03', 4))[1]!)
    const { id, uid, revision, scope, selectionId, recurrenceId } = date
    await save({ kind: 'delete', id, uid, revision, scope, selectionId, recurrenceId })
    expect(await listed()).toEqual(['2040-11-03T01:30:00', '2040-11-05T01:30:00'])
    expect(await linesOf('feed')).toContain(`EXDATE;TZID=${timeZone}:20401104T013000`)
  })

  test.runIf(isStalwart)('an event without a length, as other programs write it, gets one', async () => {
    const [start, end] = [`DTSTART;TZID=${zone}:20391115T150000`, `DTEND;TZID=${zone}:20391115T150000`]
    await putFile(['BEGIN:VEVENT', 'UID:call', 'SUMMARY:Call', start, end, 'END:VEVENT'])
    const [call] = await occurrences('2039-11-15', 1)
    await save(edited(await open(call!, 'series'), { end: '2039-11-15T16:00:00' }))
    expect(await occurrences('2039-11-15', 1)).toMatchObject([{ start: '2039-11-15T15:00:00', duration: 'PT1H' }])
    expect(await linesOf('call')).not.toContain(end)
  })

  test.runIf(isStalwart)('an event during which clocks change keeps its end when it is renamed', async () => {
    const times = [`DTSTART;TZID=${zone}:20370327T150000`, `DTEND;TZID=${zone}:20370403T100000`]
    await putFile(['BEGIN:VEVENT', 'UID:rental', 'SUMMARY:Van', ...times, 'END:VEVENT'])
    for (const title of ['Red van', 'Blue van']) {
      const view = await open((await occurrences('2037-04-03', 1))[0]!, 'series')
      expect(view.fields.end).toBe('2037-04-03T10:00:00')
      await save(edited(view, { title }))
    }
  })

  test.runIf(isStalwart)(
    'a day of an all-day series that a phone has changed is listed once, and can be deleted',
    async () => {
      const dayOf = (date: string, ...lines: string[]) => [
        'BEGIN:VEVENT',
        'UID:bins',
        `DTSTART;VALUE=DATE:${date}`,
        'DURATION:P1D',
        ...lines,
        'END:VEVENT',
      ]
      const reminder = ['BEGIN:VALARM', 'ACTION:DISPLAY', 'DESCRIPTION:Soon', 'TRIGGER:-PT15M', 'END:VALARM']
      const early = ['RECURRENCE-ID;VALUE=DATE:20370810', 'SEQUENCE:1', 'SUMMARY:Bins early']
      const properties = ['RECURRENCE-ID;VALUE=DATE:20370817', 'SUMMARY:Both bins']
      await putFile([
        ...dayOf('20370803', 'SUMMARY:Bins', 'RRULE:FREQ=WEEKLY;COUNT=5', ...reminder),
        ...[...dayOf('20370809', ...early), ...dayOf('20370817', ...properties)],
      ])
      const overview = async () =>
        (await occurrences('2037-08-03', 34)).map(({ start, title }) => `${start.slice(8, 10)} ${title}`)
      await put({ title: 'Alone', start: '2037-08-05T10:00:00' })
      expect(await overview()).toEqual(['03 Bins', '05 Alone', '09 Bins early', '17 Both bins', '24 Bins', '31 Bins'])
      const remove = async (title: string, using = connection) => {
        const item = (await occurrences('2037-08-03', 34)).findLast((date) => date.title === title)!
        const { id, uid, revision, selectionId, recurrenceId } = await open(item)
        const action = { kind: 'delete', scope: 'occurrence', id, uid, revision, selectionId, recurrenceId }
        await new EventEditor(using, accountId).save(action)
      }
      // The file is not read for a day that nobody has changed.
      const fetcher: Fetcher = async (url, options) => {
        expect(String(url)).not.toContain('/dav/')
        return fetch(url, options)
      }
      await remove('Bins', withChanges(connection, { fetcher }))
      await remove('Bins early')
      await remove('Both bins')
      expect(await overview()).toEqual(['03 Bins', '05 Alone', '24 Bins'])
      const events = mail.account(anna.login).calendars.events.all()
      expect(events.find(({ content }) => content.uid === 'bins')).toMatchObject({ dateExceptions: [] })
    },
  )

  test.runIf(isStalwart).each([
    ['with another sequence', ['SEQUENCE:1']],
    ['with the first sequence', ['SEQUENCE:0']],
    ['with the same sequence', []],
  ])('keeps changes that another program has made to this and future occurrences, %s', async (version, sequence) => {
    const uid = `following ${version}`
    const dateOf = (start: string, ...lines: string[]) => [
      'BEGIN:VEVENT',
      `UID:${uid}`,
      `DTSTART;TZID=${zone}:${start}`,
      'DURATION:PT1H',
      ...lines,
      'END:VEVENT',
    ]
    const from = `RECURRENCE-ID;RANGE=THISANDFUTURE;TZID=${zone}:20380315T170000`
    const listedToo = `RDATE;TZID=${zone}:20380324T170000`
    await putFile([
      ...dateOf('20380301T170000', 'SUMMARY:Yoga', 'RRULE:FREQ=WEEKLY;COUNT=5', listedToo),
      ...dateOf('20380315T180000', 'SUMMARY:Yoga', from, ...sequence),
    ])
    const listed = async () => (await occurrences('2038-03-01', 35)).filter((date) => date.uid === uid)
    const overview = async () => (await listed()).map(({ start, title }) => `${start.slice(8, 13)} ${title}`)
    const late = ['15T18', '22T18', '24T18', '29T18']
    expect(await overview()).toEqual(['01T17', '08T17', ...late].map((time) => `${time} Yoga`))
    const [first, second, , fourth] = await listed()
    await save(edited(await open(first!, 'series'), { title: 'Yin' }))
    expect(await overview()).toEqual(['01T17', '08T17', ...late].map((time) => `${time} Yin`))
    await save(edited(await open({ ...second!, title: 'Yin' }), { title: 'Yang' }))
    expect(await overview()).toEqual(['01T17 Yin', '08T17 Yang', ...late.map((time) => `${time} Yin`)])
    const again = (await listed()).find(({ start }) => start === fourth!.start)!
    const refused = save(edited(await open(again), { title: 'Yang' }))
    await expect(refused).rejects.toMatchObject({ code: 'EVENT_OCCURRENCE_UNAVAILABLE' })
  })

  test.runIf(isStalwart)('keeps all-day occurrences that KDE has moved together with all future ones', async () => {
    const dayOf = (day: string, ...lines: string[]) => [
      'BEGIN:VEVENT',
      'UID:walk',
      `DTSTART;VALUE=DATE:${day}`,
      'DURATION:P1D',
      'SUMMARY:Walk',
      ...lines,
      'END:VEVENT',
    ]
    const from = `RECURRENCE-ID;RANGE=THISANDFUTURE;TZID=${zone}:20380510T000000`
    await putFile([...dayOf('20380503', 'RRULE:FREQ=WEEKLY;COUNT=4'), ...dayOf('20380511', from, 'SEQUENCE:1')])
    const days = async () =>
      (await occurrences('2038-05-01', 31)).map(({ start, title }) => `${start.slice(8, 10)} ${title}`)
    expect(await days()).toEqual(['03 Walk', '11 Walk', '18 Walk', '25 Walk'])
    const [first] = await occurrences('2038-05-01', 31)
    await save(edited(await open(first!, 'series'), { title: 'Hike' }))
    expect(await days()).toEqual(['03 Hike', '11 Hike', '18 Hike', '25 Hike'])
    const [changed] = Object.values(overridesOf(stored(first!.baseEventId ?? first!.id)!))
    expect(changed).toMatchObject({ iCalendar: { convertedProperties: { duration: { name: 'dtend' } } } })
  })

  test.runIf(isStalwart)(
    'writes the end of all-day events and the sound of reminders so that other programs can read them',
    async () => {
      const days = { allDay: true, timeZone: null, start: '2037-02-02T00:00:00', end: '2037-02-04T00:00:00' }
      const { id } = await save(draft(server, { title: 'Camp', ...days }))
      expect(stored(id)).toMatchObject({ iCalendar: { convertedProperties: { duration: { name: 'dtend' } } } })

      const sound = ['BEGIN:VALARM', 'ACTION:AUDIO', 'TRIGGER:-PT15M', 'END:VALARM']
      const times = [`DTSTART;TZID=${zone}:20370209T100000`, 'DURATION:PT1H', 'RRULE:FREQ=DAILY;COUNT=2']
      await putFile(['BEGIN:VEVENT', 'UID:gong', 'SUMMARY:Gong', ...times, ...sound, 'END:VEVENT'])
      const [, second] = await occurrences('2037-02-09', 2)
      const view = await open(second!)
      await save(edited(view, { title: 'Last gong' }))
      const [patch] = Object.values(overridesOf(stored(view.id)!))
      expect(patch).toMatchObject({
        alerts: { k1: { iCalendar: { properties: [['action', {}, 'unknown', 'AUDIO']] } } },
      })
    },
  )

  test.runIf(isStalwart)('an additional date of a series keeps its RDATE when it is changed', async () => {
    const times = [`DTSTART;TZID=${zone}:20390301T190000`, 'DURATION:PT1H', 'RRULE:FREQ=WEEKLY;COUNT=2']
    const listed = `RDATE;TZID=${zone}:20390303T190000`
    await putFile(['BEGIN:VEVENT', 'UID:choir', 'SUMMARY:Choir', ...times, listed, 'END:VEVENT'])
    const [, between] = await occurrences('2039-03-01', 14)
    const view = await open(between!)
    await save(edited(view, { title: 'Concert' }))
    const row = ['rdate', { tzid: zone }, 'date-time', '20390303T190000']
    expect(stored(view.id)).toMatchObject({ iCalendar: { properties: expect.arrayContaining([row]) } })
  })

  test('creates, changes and deletes an event, and recognizes repeated requests', async () => {
    const create = draft(server, { reminder: { mode: 'before', minutes: 15 }, description: 'Far' })
    const { id } = await save(create)
    expect(stored(id)).toMatchObject({ title: 'Walk', duration: 'PT1H', timeZone: zone, description: 'Far' })
    expect(await save(create)).toEqual({ id, unchanged: true })

    const [listed] = await occurrences('2032-05-12', 1)
    const view = await open(listed!, 'series')
    expect(view).toMatchObject({
      id,
      scope: 'series',
      fields: { end: '2032-05-12T11:00:00', reminderSummary: { minutes: 15 } },
    })
    const rename = edited(view, { title: 'Run' })
    expect(await save(rename)).toEqual({ id })
    expect(await save(rename)).toEqual({ id, unchanged: true })
    await expect(save({ ...rename, title: 'Ride' })).rejects.toMatchObject({ code: 'EVENT_CHANGED' })

    const { revision } = await open({ ...listed!, title: 'Run' }, 'series')
    const remove = { kind: 'delete', id, uid: create.uid, revision, scope: 'series' }
    expect(await save(remove)).toEqual({ id })
    await expect(open(listed!, 'series')).rejects.toMatchObject({ code: 'EVENT_GONE' })
    expect(stored(id)).toBeUndefined()
    expect(await save(remove)).toEqual({ id, unchanged: true })
  })

  test.runIf(isStalwart)('the members of a group can change the reminders of its events', async () => {
    const id = await put({ title: 'Regatta', start: '2036-05-12T10:00:00' })
    const uid = String(stored(id)!.uid)
    const saveAs = async (mayCreateCalendar: boolean) => {
      const { session } = connection
      const accountCapabilities = { [accountId]: { [CALENDARS]: { mayCreateCalendar } } }
      const guest = withChanges(connection, {
        session: { ...session, accountCapabilities, primaryCalendarAccountId: 'own' },
      })
      const shared = new EventEditor(guest, accountId)
      const view = await shared.editor(id, { uid, recurrenceId: '', scope: 'series' })
      return shared.save(edited(view, { reminder: { mode: 'before', minutes: 5 } }))
    }
    await expect(saveAs(false)).rejects.toMatchObject({ code: 'REMINDER_PERMISSION' })
    await saveAs(true)
    expect(Object.values(stored(id)!.alerts as JsonObject)).toMatchObject([{ trigger: { offset: '-PT5M' } }])
  })

  test('a new event gets the default reminders of its calendar, also if the request is repeated', async () => {
    const { calendars } = mail.account(anna.login)
    const trigger = { '@type': 'OffsetTrigger', offset: '-PT10M', relativeTo: 'start' }
    const defaultAlert = { '@type': 'Alert', action: 'display', trigger }
    calendars.viewOf(calendars.calendars.get(calendars.defaultId)!, mail.account(anna.login)).defaultAlertsWithTime = {
      a: defaultAlert,
    }
    const create = draft(server, { reminder: { mode: 'default' } })
    const { id } = await save(create)
    const isStalwart = connection.isStalwart
    expect(stored(id)).toMatchObject(isStalwart ? { alerts: { k1: defaultAlert } } : { useDefaultAlerts: true })
    expect(await save(create)).toEqual({ id, unchanged: true })
  })

  test.each([
    ['without guests', {}],
    [
      'with a guest',
      {
        attendees: [{ id: 'g', name: 'Ben', email: ben.login, optional: false, organizer: false }],
        notifyParticipants: true,
      },
    ],
  ])('creates only one event %s when the first response never arrives', async (_, more) => {
    const create = draft(server, { start: '2032-06-01T10:00:00', end: '2032-06-01T11:00:00', ...more })
    mail.faults.add({ at: 'CalendarEvent/set', effect: 'apply-then-drop' })
    await expect(save(create)).rejects.toMatchObject({ status: 409, code: 'EVENT_UNCERTAIN' })
    expect(await save(create)).toMatchObject({ unchanged: true })
    const { events } = mail.account(anna.login).calendars
    expect(events.all().filter(({ content }) => content.uid === create.uid)).toHaveLength(1)
  })

  test('writes nothing if nothing has changed, even for a location without a description', async () => {
    await put({ title: 'Pond', start: '2032-07-08T10:00:00', locations: { l: { '@type': 'Location', name: 'Pond' } } })
    const [listed] = await occurrences('2032-07-08', 1)
    const view = await open(listed!, 'series')
    expect(await save(edited(view, {}))).toEqual({ id: view.id, unchanged: true })
  })

  test('an all-day series with a time zone, as other programs write it, can be renamed and keeps its exceptions', async () => {
    const id = await put({
      ...{ title: 'Festival', start: '2032-07-12T00:00:00', duration: 'P1D', showWithoutTime: true, timeZone: 'Japan' },
      recurrenceRule: { frequency: 'daily', count: 3 },
      recurrenceOverrides: { '2032-07-13T00:00:00': { excluded: true } },
    })
    const [listed] = await occurrences('2032-07-12')
    await save(edited(await open(listed!, 'series'), { title: 'Feast' }))
    expect(stored(id)).toMatchObject({ title: 'Feast', recurrenceOverrides: expect.anything() })
  })

  test('a location with coordinates keeps its name when the event changes', async () => {
    const point = { '@type': 'Location', coordinates: 'geo:52.4,13.1' }
    const museum = { '@type': 'Location', name: 'Museum\nBodestr. 1', coordinates: 'geo:52.5,13.4' }
    const id = await put({ title: 'Art', start: '2032-07-20T10:00:00', locations: { m: museum, p: point } })
    const [listed] = await occurrences('2032-07-20', 1)
    const view = await open(listed!, 'series')
    expect(view.fields.locations).toEqual([{ id: 'm', name: 'Museum, Bodestr. 1', description: '' }])
    await save(edited(view, { title: 'Old art' }))
    expect(stored(id)).toMatchObject({ title: 'Old art', locations: { m: museum, p: point } })
  })

  test.runIf(isStalwart)('a new place replaces the old one in all programs, even if it has details', async () => {
    const place = [
      'LOCATION:Zoo',
      'X-APPLE-STRUCTURED-LOCATION;VALUE=URI:geo:52.5\\,13.3',
      'X-ALT-DESC:Old',
      'X-TONE:dry',
    ]
    const times = ['DTSTART:20320721T100000Z', 'DURATION:PT1H', 'DESCRIPTION:Old']
    await putFile(['BEGIN:VEVENT', 'UID:place', 'SUMMARY:Trip', ...times, ...place, 'END:VEVENT'])
    const locations = [
      { id: 'a', name: 'Museum', description: 'Back door' },
      { id: 'b', name: 'Cafe', description: '' },
    ]
    const view = await open((await occurrences('2032-07-21', 1))[0]!, 'series')
    await save(edited(view, { locations, description: 'New' }))
    expect(await linesOf('place')).toContain('LOCATION:Museum\\, Cafe')
    expect(stored(view.id)).toMatchObject({
      locations: { a: { name: 'Museum' } },
      iCalendar: { properties: [['x-tone', {}, 'unknown', 'dry']] },
    })
    const again = await open((await occurrences('2032-07-21', 1))[0]!, 'series')
    expect(again.fields.locations).toEqual(locations)
    await save(edited(again, { locations: [locations[1]] }))
    expect(await linesOf('place')).toContain('LOCATION:Cafe')

    const uid = newUid()
    await save(draft(server, { uid, locations }))
    expect(await linesOf(uid)).toContain('LOCATION:Museum\\, Cafe')
  })

  test('rejects the second of two concurrent edits without a write', async () => {
    await put({ title: 'Shared', start: '2032-07-01T10:00:00' })
    const [listed] = await occurrences('2032-07-01', 1)
    const [one, two] = await Promise.all([open(listed!, 'series'), open(listed!, 'series')])
    await save(edited(one, { title: 'First' }))
    const before = writes()
    await expect(save(edited(two, { title: 'Second' }))).rejects.toMatchObject({ code: 'EVENT_CHANGED' })
    expect(writes()).toBe(before)
  })

  test('saves while guests respond, and keeps their responses', async () => {
    const guest = { '@type': 'Participant', roles: { attendee: true }, participationStatus: 'needs-action' }
    const id = await put({
      ...{ title: 'Choir', start: '2032-07-03T10:00:00', organizerCalendarAddress: `mailto:${anna.login}` },
      participants: {
        a: { '@type': 'Participant', calendarAddress: `mailto:${anna.login}`, roles: { owner: true } },
        b: { ...guest, calendarAddress: `mailto:${ben.login}` },
        c: { ...guest, calendarAddress: 'mailto:cleo@tavro.test' },
      },
    })
    const view = await open((await occurrences('2032-07-03', 1))[0]!, 'series')
    await change(id, { 'participants/b/participationStatus': 'accepted' })
    mail.faults.meanwhile = async (method) => {
      if (method !== 'CalendarEvent/set') return
      mail.faults.meanwhile = undefined
      await change(id, { 'participants/c/participationStatus': 'declined' })
    }
    await save(edited(view, { description: 'Bring your notes', notifyParticipants: false }))
    expect(stored(id)).toMatchObject({
      description: 'Bring your notes',
      participants: { b: { participationStatus: 'accepted' }, c: { participationStatus: 'declined' } },
    })
  })

  test('users can change a reservation, and invite others to it, although the restaurant is its organizer', async () => {
    const organizerCalendarAddress = 'mailto:tables@restaurant.example'
    const id = await put({
      ...{ title: 'Table', start: '2032-07-06T19:00:00', organizerCalendarAddress },
      participants: {
        r: { '@type': 'Participant', calendarAddress: organizerCalendarAddress, roles: { owner: true } },
      },
    })
    const reopen = async () => open((await occurrences('2032-07-06', 1))[0]!, 'series')
    await save(edited(await reopen(), { title: 'Dinner', notifyParticipants: false }))
    expect(stored(id)).toMatchObject({ title: 'Dinner', organizerCalendarAddress })
    const attendees = [{ id: 'g1', name: '', email: ben.login, optional: false, organizer: false }]
    await save(edited(await reopen(), { attendees, notifyParticipants: true }))
    expect(stored(id)).toMatchObject({ organizerCalendarAddress: `mailto:${anna.login}` })
    const invited = mail
      .account(ben.login)
      .calendars.events.all()
      .map(({ content }) => content.title)
    expect(invited).toContain('Dinner')
  })

  test('guests can reply to each change, and are asked again when the meeting moves', async () => {
    const at = (hour: number) => ({ start: `2032-07-05T${hour}:00:00`, end: `2032-07-05T${hour + 1}:00:00` })
    const attendees = [{ id: 'g1', name: '', email: ben.login, optional: false, organizer: false }]
    const { id } = await save(draft(server, { attendees, notifyParticipants: true, ...at(10) }))
    // The reply of most programs removes `expectReply`.
    await change(id, { 'participants/g1/participationStatus': 'accepted', 'participants/g1/expectReply': null })
    const changes = [
      [{ description: 'Bring your notes' }, 'accepted'],
      [at(15), 'needs-action'],
    ] as const
    for (const [fields, participationStatus] of changes) {
      const view = await open((await occurrences('2032-07-05', 1))[0]!, 'series')
      await save(edited(view, { ...fields, notifyParticipants: true }))
      expect(stored(id)?.participants).toMatchObject({ g1: { participationStatus, expectReply: true } })
    }
  })

  test.runIf(isStalwart).for([
    ['their own calendar', {}],
    ['the calendar of another group', { primaryCalendarAccountId: 'own' }],
  ] as const)('invites a group of the user to a meeting in %s, and tells it about changes', async ([, own]) => {
    const member = memberOf(ben.login, connection)
    const { session } = member
    const accountCapabilities = { ...session.accountCapabilities, [accountId]: session.accountCapabilities.group! }
    const memberSession = { ...session, accountCapabilities, ...own }
    const memberEditor = new EventEditor(withChanges(member, { session: memberSession }), accountId)
    const sent = mail.sent().length
    // Stalwart sends nothing to such a group, but the development mail server does.
    const sentByTavro = () => {
      const sources = mail
        .sent()
        .slice(sent)
        .map(({ source }) => String(source))
      return sources
        .filter((source) => source.includes('//Tavro Calendar//'))
        .map((source) => source.match(/(?<=^METHOD:|^LOCATION.*:).+(?=\r)/gm))
    }
    const locations = ['Hall', 'Cafe'].map((name) => ({ id: name, name, description: '' }))
    const attendees = [{ id: 'g1', name: '', email: ben.login, optional: false, organizer: false }]
    const times = { start: '2032-07-06T10:00:00', end: '2032-07-06T11:00:00' }
    const past = { start: '2024-07-06T10:00:00', end: '2024-07-06T11:00:00' }
    for (const time of [past, times])
      await memberEditor.save(draft(server, { attendees, locations, notifyParticipants: true, ...time }))
    for (const change of [{ title: 'Briefing' }, { kind: 'delete' }]) {
      const view = await open((await occurrences('2032-07-06', 1))[0]!, 'series')
      const action = edited(view, { ...change, notifyParticipants: true })
      mail.faults.add({ at: 'EmailSubmission/set', effect: 'status', status: 429 })
      await expect(memberEditor.save(action)).rejects.toThrow()
      await memberEditor.save(action)
    }
    const request = ['REQUEST', 'Hall\\, Cafe']
    expect(sentByTavro()).toEqual([request, request, ['CANCEL']])
  })

  test.runIf(isStalwart).each([
    ['only about that date', ['known'], '2039-08', ['Walk (10 Aug 2039)', '14:00', undefined]],
    ['about the whole series if it was never invited', [], '2039-09', ['Walk', '10:00', 'RRULE']],
  ])('when a date is moved, asks a group of the organizer %s', async (_, ids, month, expected) => {
    const memberEditor = new EventEditor(memberOf(ben.login, connection, ids), accountId)
    const attendees = [{ id: 'g1', name: '', email: ben.login, optional: false, organizer: false }]
    const times = { start: `${month}-02T10:00:00`, end: `${month}-02T11:00:00` }
    const repeat = { mode: 'weekly', interval: 1, count: 3 }
    await memberEditor.save(draft(server, { attendees, repeat, notifyParticipants: true, ...times }))
    const view = await open((await occurrences(`${month}-09`, 1))[0]!)
    const newTimes = { start: `${month}-10T14:00:00`, end: `${month}-10T15:00:00` }
    await memberEditor.save(edited(view, { ...newTimes, notifyParticipants: true }))
    const message = String(mail.sent().at(-1)!.source)
    const parts = [/(?<=^Subject: Invitation: ).+(?=\r)/m, /(?<= at )\d\d:\d\d/, /^RRULE/m]
    expect(parts.map((part) => message.match(part)?.[0])).toEqual(expected)
  })

  test.runIf(isStalwart)(
    'when a member moves a date of a meeting of their group, asks those who have accepted it only about that date',
    async () => {
      const { session } = connection
      const accountCapabilities = { [accountId]: { [CALENDARS]: { mayCreateCalendar: true } } }
      const memberSession = { ...session, accountCapabilities, primaryCalendarAccountId: 'own' }
      const memberEditor = new EventEditor(withChanges(connection, { session: memberSession }), accountId)
      const guest = { '@type': 'Participant', participationStatus: 'accepted', calendarAddress: `mailto:${ben.login}` }
      const host = { ...guest, calendarAddress: `mailto:${anna.login}`, roles: { owner: true } }
      const id = await put({
        ...{ title: 'Drill', start: '2039-10-03T10:00:00', organizerCalendarAddress: host.calendarAddress },
        ...{ participants: { a: host, b: guest }, recurrenceRule: { frequency: 'weekly', count: 3 } },
      })
      // Stalwart doesn't count it as sent if only groups of its author were invited.
      mail.account(anna.login).calendars.events.get(id)!.isUnscheduled = true
      const view = await open((await occurrences('2039-10-10', 1))[0]!)
      const newTimes = { start: '2039-10-11T14:00:00', end: '2039-10-11T15:00:00' }
      const sent = mail.sent().length
      await memberEditor.save(edited(view, { ...newTimes, notifyParticipants: true }))
      const subjects = mail
        .sent()
        .slice(sent)
        .map(({ source }) => /(?<=^Subject: ).+(?=\r)/m.exec(String(source))?.[0])
      expect(subjects).toEqual(['Invitation: Drill (11 Oct 2039)'])
      expect(stored(id)).toMatchObject({ participants: { b: { participationStatus: 'accepted' } } })
    },
  )

  test.each([
    ['the first change', '2036-10-06', 'REQUEST'],
    ['the cancellation', '2036-10-07', 'CANCEL'],
  ])('guests of an imported meeting are notified once of %s, even while others respond', async (...testCase) => {
    const [, day, method] = testCase
    const guest = { '@type': 'Participant', roles: { attendee: true }, participationStatus: 'accepted' }
    const id = await put({
      ...{ title: 'Chess', start: `${day}T10:00:00`, organizerCalendarAddress: `mailto:${anna.login}` },
      participants: {
        a: { ...guest, calendarAddress: `mailto:${anna.login}`, roles: { owner: true } },
        b: { ...guest, calendarAddress: `mailto:${ben.login}` },
      },
    })
    const sent = mail.sent().length
    const view = await open((await occurrences(day, 1))[0]!, 'series')
    const changes = { description: 'Bring a clock', notifyParticipants: true }
    const { events } = mail.account(anna.login).calendars
    const event = events.get(id)!
    mail.faults.meanwhile = (called) => {
      if (called !== 'CalendarEvent/set') return
      mail.faults.meanwhile = undefined
      const { b, ...others } = event.content.participants as Record<string, JsonObject>
      const participants = { ...others, b: { ...b, participationStatus: 'tentative' } }
      event.content = { ...event.content, participants }
      events.recordUpdate(id)
    }
    await save(edited(view, method === 'CANCEL' ? { ...changes, kind: 'delete' } : changes))
    const messages = mail.sent().slice(sent)
    expect(messages.map(({ to, source }) => [to, String(source).includes(`METHOD:${method}`)])).toEqual([
      [[ben.login], true],
    ])
    const kept = { participants: { b: { participationStatus: 'tentative' } } }
    if (method === 'REQUEST') expect(stored(id)).toMatchObject(kept)
  })

  test('the first change to an imported series keeps the responses to single occurrences', async () => {
    const guest = { '@type': 'Participant', roles: { attendee: true }, participationStatus: 'accepted' }
    const host = { ...guest, calendarAddress: `mailto:${anna.login}`, roles: { owner: true } }
    const own = { organizerCalendarAddress: host.calendarAddress, title: 'Chess', duration: 'PT1H' }
    const there = { ...guest, calendarAddress: `mailto:${ben.login}` }
    const away = { ...there, participationStatus: 'declined' }
    const id = await put({
      ...{ ...own, start: '2036-11-03T10:00:00', participants: { a: host, b: there } },
      recurrenceRule: { frequency: 'weekly', count: 3 },
      recurrenceOverrides: {
        '2036-11-10T10:00:00': { ...own, start: '2036-11-10T10:00:00', participants: { a: host, b: away } },
      },
    })
    const view = await open((await occurrences('2036-11-03', 1))[0]!, 'series')
    await save(edited(view, { title: 'Chess with clocks', notifyParticipants: true }))
    expect(stored(id)).toMatchObject({
      participants: { b: { participationStatus: 'accepted' } },
      recurrenceOverrides: { '2036-11-10T10:00:00': { participants: { b: { participationStatus: 'declined' } } } },
    })
  })

  test('invitations from a shared calendar are sent in the name of its owner', async () => {
    const { calendars, id: account } = mail.account(ben.login)
    calendars.calendars.get(calendars.defaultId)!.shareWith.set(accountId, allRights(CALENDAR_RIGHTS))
    const shared = new EventEditor(await connectionFor(mail, anna), account)
    const attendees = [{ id: 'g1', name: '', email: anna.login, optional: false, organizer: false }]
    const planned = draft(server, { calendarIds: [calendars.defaultId], attendees, notifyParticipants: true })
    const { id } = await shared.save(planned)
    const { isOrigin, content } = calendars.events.get(id)!
    expect([isOrigin, content.organizerCalendarAddress]).toEqual([true, `mailto:${ben.login}`])
    expect(content.participants).not.toHaveProperty('g1.name')
  })

  test.runIf(isStalwart)(
    'advises to delete an event in a shared calendar, since only that cancels it for its guests',
    async () => {
      const { calendars, id: account } = mail.account(ben.login)
      calendars.calendars.get(calendars.defaultId)!.shareWith.set(accountId, allRights(CALENDAR_RIGHTS))
      const signedIn = await connectionFor(mail, anna)
      // As after signing in: Anna can't read Ben's mail.
      const accounts = signedIn.session.accounts.filter(({ id }) => id !== account)
      const connectionOfAnna = withChanges(signedIn, { session: { ...signedIn.session, accounts } })
      const shared = new EventEditor(connectionOfAnna, account)
      const attendees = [{ id: 'g1', name: '', email: 'cleo@fernhill.example', optional: false, organizer: false }]
      const repeat = { mode: 'weekly', interval: 1, count: 2 }
      const planned = draft(server, { calendarIds: [calendars.defaultId], attendees, repeat, notifyParticipants: true })
      const { id } = await shared.save(planned)
      const view = await shared.editor(id, { uid: String(planned.uid), recurrenceId: '', scope: 'series' })
      const cancellation = edited(view, { status: 'cancelled', notifyParticipants: true })
      await expect(shared.save(cancellation)).rejects.toThrow('Delete the event instead')
      const past = { start: '2021-05-03T10:00:00', end: '2021-05-03T11:00:00', notifyParticipants: true }
      await expect(shared.save(edited(view, past))).rejects.toThrow('Nothing was changed')
      const range = { after: '2032-05-19T00:00:00', before: '2032-05-20T00:00:00', timeZone: zone }
      const [second] = (await listEvents(new CalendarsJmap(connectionOfAnna, account), range)).items
      for (const [scope, content] of [
        ['occurrence', /METHOD:REQUEST.*EXDATE/s],
        ['series', /METHOD:CANCEL/],
      ] as const) {
        const selected = scope === 'series' ? { id, recurrenceId: '' } : second!
        const current = await shared.editor(selected.id, { uid: view.uid, recurrenceId: selected.recurrenceId!, scope })
        await shared.save(edited(current, { kind: 'delete', notifyParticipants: true }))
        expect(String(mail.sent().at(-1)!.source)).toMatch(content)
      }
    },
  )

  test.each([
    ['the mail server has stored itself', '2037-11-02', false],
    ['was added from a message', '2037-12-07', true],
    ['has one occurrence only for another guest', '2038-02-01', false],
  ])('notifies the organizer when the user removes one occurrence of a series that %s', async (...testCase) => {
    const [name, day, isUnscheduled] = testCase
    const guest = { '@type': 'Participant', roles: { attendee: true }, participationStatus: 'accepted' }
    const host = { ...guest, calendarAddress: `mailto:${ben.login}`, roles: { owner: true } }
    const others = { organizerCalendarAddress: host.calendarAddress, participants: { b: host } }
    const id = await put({
      ...{ title: 'Choir', start: `${day}T19:00:00`, organizerCalendarAddress: `mailto:${ben.login}` },
      recurrenceRule: { frequency: 'weekly', count: 3 },
      participants: { a: { ...guest, calendarAddress: `mailto:${anna.login}` }, b: host },
      ...(name.includes('another guest') && { recurrenceOverrides: { [`${day}T19:00:00`]: others } }),
    })
    if (isStalwart) mail.account(anna.login).calendars.events.get(id)!.isUnscheduled = isUnscheduled
    const sent = mail.sent().length
    const [, second] = await occurrences(day, 21)
    const { revision } = await new CalendarReminders(connection, accountId).reminders(second!.id, {
      ...{ uid: second!.uid, recurrenceId: second!.recurrenceId, scope: 'occurrence' },
    })
    const date = { selectionId: second!.id, recurrenceId: second!.recurrenceId }
    await save({
      kind: 'delete',
      id,
      uid: second!.uid,
      revision,
      scope: 'occurrence',
      ...date,
      notifyParticipants: true,
    })
    expect(await occurrences(day, 21)).toHaveLength(2)
    const [reply, ...more] = mail.sent().slice(sent)
    expect([reply?.to, more]).toEqual([[ben.login], []])
    const recurrenceId = `RECURRENCE-ID[^\\r]*:${second!.start.slice(0, 10).replaceAll('-', '')}T1[89]`
    expect(String(reply!.source)).toMatch(new RegExp(`METHOD:REPLY[^]*${recurrenceId}[^]*PARTSTAT=DECLINED`))
  })

  test.runIf(isStalwart).each([
    ['its last occurrence is deleted', 'occurrence', { kind: 'delete' }, 'Cancelled[^]*METHOD:CANCEL[^]*RECURRENCE-ID'],
    ['it no longer repeats', 'series', { repeat: { mode: 'none' } }, 'METHOD:REQUEST[^]*DTSTART'],
  ])('guests are notified when a series is over because %s', async (_, scope, changes, content) => {
    const today = Temporal.Now.plainDateISO()
    const [first, tomorrow] = [today.subtract({ days: 13 }), String(today.add({ days: 1 }))]
    const times = { start: `${first}T10:00:00`, end: `${first}T11:00:00` }
    const attendees = [{ id: 'g1', name: '', email: ben.login, optional: false, organizer: false }]
    const repeat = { mode: 'weekly', interval: 1, count: 3 }
    await save(draft(server, { ...times, repeat, attendees, notifyParticipants: true }))
    const sent = mail.sent().length
    const view = await open((await occurrences(tomorrow, 1))[0]!, scope)
    await save(edited(view, { ...changes, notifyParticipants: true }))
    expect(await occurrences(tomorrow, 30)).toEqual([])
    const messages = mail.sent().slice(sent)
    expect(messages).toMatchObject([{ to: [ben.login] }])
    expect(String(messages[0]!.source)).toMatch(new RegExp(content))
  })

  test.runIf(isStalwart).each([
    ['an event', 'series', '2037-05-04', 'METHOD:CANCEL[^]*STATUS:CANCELLED'],
    // Some mail programs show only the text.
    [
      'one occurrence',
      'occurrence',
      '2037-06-01',
      'Subject.*1 Jun 2037[^]* 1 June 2037 at 10:00[^]*METHOD:CANCEL[^]*RECURRENCE-ID',
    ],
  ])('guests receive a cancellation when %s gets that status', async (_, scope, day, content) => {
    const attendees = [{ id: 'g1', name: '', email: ben.login, optional: false, organizer: false }]
    const repeat = { mode: 'daily', interval: 1, count: 3 }
    const times = { start: `${day}T10:00:00`, end: `${day}T11:00:00`, repeat }
    await save(draft(server, { ...times, attendees, notifyParticipants: true }))
    const [first] = await occurrences(day, 1)
    await save(edited(await open(first!), { title: 'Long walk', notifyParticipants: true }))
    const sent = mail.sent().length
    const view = await open((await occurrences(day, 1))[0]!, scope)
    await save(edited(view, { status: 'cancelled', notifyParticipants: true }))
    const messages = mail.sent().slice(sent)
    expect(messages).toMatchObject([{ to: [ben.login] }])
    expect(String(messages[0]!.source)).toMatch(new RegExp(content))
  })

  test.runIf(isStalwart)('guests receive an all-day series without its deleted day', async () => {
    const [day, second] = ['2037-08-03', '2037-08-04']
    const attendees = [{ id: 'g1', name: '', email: ben.login, optional: false, organizer: false }]
    const times = { start: `${day}T00:00:00`, end: `${second}T00:00:00`, allDay: true, timeZone: null }
    const repeat = { mode: 'daily', interval: 1, count: 3 }
    await save(draft(server, { ...times, repeat, attendees, notifyParticipants: true }))
    const view = await open((await occurrences(second, 1))[0]!)
    await save({ ...edited(view, { notifyParticipants: true }), kind: 'delete' })
    expect(String(mail.sent().at(-1)!.source)).toMatch(/METHOD:REQUEST.*EXDATE/s)
  })

  test.runIf(isStalwart)('a repeated request sends the cancellation that the first one could not send', async () => {
    const day = '2037-09-07'
    const attendees = [{ id: 'g1', name: '', email: ben.login, optional: false, organizer: false }]
    const times = { start: `${day}T10:00:00`, end: `${day}T11:00:00`, repeat: { mode: 'daily', interval: 1, count: 3 } }
    await save(draft(server, { ...times, attendees, notifyParticipants: true }))
    const view = await open((await occurrences(day, 1))[0]!)
    const deletion = { ...edited(view, { notifyParticipants: true }), kind: 'delete' }
    const sent = mail.sent().length
    mail.faults.add({ at: 'EmailSubmission/set', effect: 'status', status: 429 })
    await expect(save(deletion)).rejects.toThrow()
    expect(mail.sent()).toHaveLength(sent)
    for (let attempt = 0; attempt < 2; attempt++) expect(await save(deletion)).toMatchObject({ unchanged: true })
    expect(mail.sent().slice(sent)).toMatchObject([{ to: [ben.login] }])
  })

  test.runIf(isStalwart)('also tells somebody who is invited to only one occurrence that it was deleted', async () => {
    const host = { '@type': 'Participant', roles: { owner: true }, calendarAddress: `mailto:${anna.login}` }
    const guests = [ben.login, 'cleo@fernhill.example'].map((login) => [
      login,
      { '@type': 'Participant', roles: { attendee: true }, calendarAddress: `mailto:${login}` },
    ])
    const [day, start] = ['2037-07-06', '2037-07-06T19:00:00']
    await put({
      ...{ title: 'Choir', start, recurrenceRule: { frequency: 'weekly', count: 3 } },
      organizerCalendarAddress: host.calendarAddress,
      participants: { host, ...Object.fromEntries(guests.slice(1)) },
      recurrenceOverrides: {
        [start]: { title: 'Concert', start, duration: 'PT2H', participants: { host, ...Object.fromEntries(guests) } },
      },
    })
    const view = await open((await occurrences(day, 1))[0]!)
    await save({ ...edited(view, { notifyParticipants: true }), kind: 'delete' })
    const { to, source } = mail.sent().at(-1)!
    expect([to, String(source)]).toEqual([
      guests.map(([login]) => login),
      expect.stringContaining('Cancelled: Concert'),
    ])
  })

  test.runIf(isStalwart)('names the guest to whom no invitation can be sent', async () => {
    const emails = ['ben@fernhill.example', 'cleo@fernhill']
    const attendees = emails.map((email) => ({ id: email, name: '', email, optional: false, organizer: false }))
    const refused = save(draft(server, { attendees, notifyParticipants: true }))
    await expect(refused).rejects.toThrow('The server cannot send an invitation to cleo@fernhill.')
  })

  test.runIf(isStalwart)('guests of a canceled series keep the occurrence that takes place after all', async () => {
    const day = '2037-06-08'
    const attendees = [{ id: 'g1', name: '', email: ben.login, optional: false, organizer: false }]
    const times = { start: `${day}T10:00:00`, end: `${day}T11:00:00`, repeat: { mode: 'daily', interval: 1, count: 3 } }
    await save(draft(server, { ...times, attendees, status: 'cancelled', notifyParticipants: true }))
    const change = async (scope: string, changes: JsonObject) =>
      save(edited(await open((await occurrences(day, 1))[0]!, scope), { ...changes, notifyParticipants: true }))
    await change('occurrence', { status: 'confirmed' })
    await change('series', { title: 'Another title' })
    expect(String(mail.sent().at(-1)!.source)).toMatch(/METHOD:REQUEST.*Another title/s)
  })

  test('invites the first guests to a series in which one occurrence was changed', async () => {
    const day = '2039-02-07'
    const times = { start: `${day}T10:00:00`, end: `${day}T11:00:00`, repeat: { mode: 'daily', interval: 1, count: 3 } }
    const { id } = await save(draft(server, times))
    await save(edited(await open((await occurrences(day))[1]!), { title: 'Long walk' }))
    const attendees = [{ id: 'g1', name: '', email: ben.login, optional: false, organizer: false }]
    const view = await open((await occurrences(day))[0]!, 'series')
    expect(await save(edited(view, { attendees, notifyParticipants: true }))).toEqual({ id })
  })

  test.runIf(isStalwart)('guests receive no time zones of a phone, which Stalwart would damage', async () => {
    const attendees = [anna, ben].map(({ login }) => `ATTENDEE;ROLE=REQ-PARTICIPANT:mailto:${login}`)
    const people = [`ORGANIZER:mailto:${anna.login}`, ...attendees]
    const offsets = ['TZOFFSETFROM:+0200', 'TZOFFSETTO:+0100']
    const standard = ['BEGIN:STANDARD', 'DTSTART:19961027T030000', ...offsets, 'END:STANDARD']
    await putFile([
      ...['BEGIN:VTIMEZONE', `TZID:${zone}`, ...standard, 'END:VTIMEZONE'],
      ...['BEGIN:VEVENT', 'UID:phone-meeting', 'SUMMARY:Chess', `DTSTART;TZID=${zone}:20370907T100000`],
      ...['DURATION:PT1H', ...people, 'END:VEVENT'],
    ])
    expect(await linesOf('phone-meeting')).toContain('BEGIN:VTIMEZONE')
    const sent = mail.sent().length
    const view = await open((await occurrences('2037-09-07', 1))[0]!, 'series')
    await save(edited(view, { title: 'Chess with clocks', notifyParticipants: true }))
    expect(await linesOf('phone-meeting')).not.toContain('BEGIN:VTIMEZONE')
    expect(mail.sent().slice(sent)).toMatchObject([{ to: [ben.login] }])
  })

  test('removes a guest whose address has capital letters, even while another one responds', async () => {
    const guest = { '@type': 'Participant', roles: { attendee: true }, expectReply: true }
    const id = await put({
      ...{ title: 'Chess', start: '2032-07-05T10:00:00', organizerCalendarAddress: `mailto:${anna.login}` },
      participants: {
        a: { '@type': 'Participant', calendarAddress: `mailto:${anna.login}`, roles: { owner: true } },
        b: { ...guest, calendarAddress: `mailto:${ben.login.toUpperCase()}` },
        c: { ...guest, calendarAddress: 'mailto:cleo@tavro.test' },
      },
    })
    // The mail server has sent the invitation.
    mail.account(anna.login).calendars.events.get(id)!.isUnscheduled = false
    const view = await open((await occurrences('2032-07-05', 1))[0]!, 'series')
    mail.faults.meanwhile = async (method) => {
      if (method !== 'CalendarEvent/set') return
      mail.faults.meanwhile = undefined
      await change(id, { 'participants/c/participationStatus': 'accepted' })
    }
    const attendees = view.fields.attendees.filter((one) => one.id !== 'b')
    await save(edited(view, { attendees, notifyParticipants: true }))
    const { participants } = stored(id) as { participants: JsonObject }
    expect(participants).toMatchObject({ c: { participationStatus: 'accepted' } })
    expect(participants).not.toHaveProperty('b')
  })

  test('reports when the server has saved something else', async () => {
    mail.faults.switches.altersTitles = true
    const create = draft(server, { start: '2032-07-02T10:00:00', end: '2032-07-02T11:00:00' })
    await expect(save(create)).rejects.toMatchObject({ code: 'EVENT_UNVERIFIED' })
  })

  test('one occurrence can be moved, moved again, renamed with its series, get its own reminder, and be removed', async () => {
    const id = await put({
      ...{ title: 'Talk', start: '2032-09-06T10:00:00', description: 'Slides', color: 'teal' },
      locations: { l1: { '@type': 'Location', name: 'Hall' } },
      alerts: { 1: { '@type': 'Alert', action: 'display', trigger: { '@type': 'OffsetTrigger', offset: '-PT10M' } } },
      recurrenceRule: { frequency: 'daily', count: 4 },
    })
    const week = () => occurrences('2032-09-06')
    const second = async () => (await week()).find(({ recurrenceId }) => recurrenceId === '2032-09-07T10:00:00')!
    const move = edited(await open(await second()), { start: '2032-09-07T15:00:00', end: '2032-09-07T17:00:00' })
    expect(await save(move)).toEqual({ id })
    expect(await save(move)).toEqual({ id, unchanged: true })
    await expect(save({ ...move, title: 'Edited in an old tab' })).rejects.toMatchObject({ code: 'EVENT_CHANGED' })
    await save(edited(await open(await second()), { start: '2032-09-07T16:00:00', end: '2032-09-07T18:00:00' }))
    const unchanged = edited(await open(await second()), {})
    const before = writes()
    expect(await save(unchanged)).toEqual({ id, unchanged: true })
    expect(writes()).toBe(before)

    await save(
      edited(await open((await week())[0]!, 'series'), { title: 'Lecture', reminder: { mode: 'before', minutes: 5 } }),
    )
    await save(edited(await open((await week())[2]!), { reminder: { mode: 'none' } }))
    const last = await open((await week())[3]!)
    await save({ ...edited(last, {}), kind: 'delete' })

    const listed = await week()
    expect(
      listed.map(({ start, duration, title, location }) => [start.slice(8, 16), duration, title, location]),
    ).toEqual([
      ['06T10:00', 'PT1H', 'Lecture', 'Hall'],
      ['07T16:00', 'PT2H', 'Lecture', 'Hall'],
      ['08T10:00', 'PT1H', 'Lecture', 'Hall'],
    ])
    const details = await Promise.all(listed.map((one) => new CalendarsJmap(connection, accountId).event(one.id)))
    expect(details.map(({ reminderSummary }) => reminderSummary.label)).toEqual([
      '5 minutes before',
      '5 minutes before',
      'No reminder',
    ])
    expect(details.map(({ description }) => description)).toEqual(['Slides', 'Slides', 'Slides'])
  })

  test('a series whose end is its last start keeps all its occurrences when it is changed or moved', async () => {
    const recurrenceRule = { frequency: 'daily', until: '2032-12-08T10:00:00' }
    await put({ title: 'Course', start: '2032-12-06T10:00:00', recurrenceRule })
    const first = async (scope: string) => open((await occurrences('2032-12-06'))[0]!, scope)
    const listed = async () => (await occurrences('2032-12-06')).map(({ start }) => start.slice(8, 13))
    await save(edited(await first('occurrence'), { start: '2032-12-06T09:00:00', end: '2032-12-06T11:00:00' }))
    expect(await listed()).toEqual(['06T09', '07T10', '08T10'])
    await save(edited(await first('series'), { start: '2032-12-06T15:00:00', end: '2032-12-06T16:00:00' }))
    expect(await listed()).toEqual(['06T09', '07T15', '08T15'])
  })

  test('all-day events with a time zone, as other programs write them, stay all-day', async () => {
    const id = await put({ title: 'Fair', start: '2032-10-11T00:00:00', duration: 'P2D', showWithoutTime: true })
    const view = await open((await occurrences('2032-10-11', 1))[0]!, 'series')
    expect(await save(edited(view, {}))).toEqual({ id, unchanged: true })
    await save(edited(view, { title: 'Great fair' }))
    expect(stored(id)).toMatchObject({ title: 'Great fair', duration: 'P2D', showWithoutTime: true })
    expect((await occurrences('2032-10-11', 1))[0]).toMatchObject({ title: 'Great fair', showWithoutTime: true })
  })

  test('an event whose title has two lines can be changed', async () => {
    const id = await put({ title: 'Boat\nto the island', start: '2032-10-04T10:00:00' })
    const view = await open((await occurrences('2032-10-04', 1))[0]!, 'series')
    expect(view.fields.title).toBe('Boat to the island')
    expect(await save(edited(view, { repeat: { mode: 'none' } }))).toEqual({ id, unchanged: true })
    await save(edited(view, { status: 'tentative' }))
    expect(stored(id)).toMatchObject({ title: 'Boat\nto the island', status: 'tentative' })
  })

  test('moving an event in a grid changes only its time, even if it has no title', async () => {
    const id = await put({ title: 'Single', start: '2032-10-01T10:00:00', description: 'Kept' })
    const view = await open((await occurrences('2032-10-01', 1))[0]!, 'series')
    const move = { start: '2032-10-01T12:00:00', end: '2032-10-01T13:30:00', timeOnly: true }
    await save(edited(view, { ...move, title: '', description: '' }))
    expect(stored(id)).toMatchObject({ title: 'Single', description: 'Kept', start: move.start, duration: 'PT1H30M' })
    await put({ title: 'Series', start: '2032-10-02T10:00:00', recurrenceRule: { frequency: 'daily', count: 2 } })
    const series = await open((await occurrences('2032-10-02', 1))[0]!, 'series')
    await expect(save(edited(series, move))).rejects.toMatchObject({ code: 'EVENT_REVIEW_REQUIRED' })
  })

  test('rejects changes to one occurrence that apply to the whole series', async () => {
    await put({ title: 'Weekly', start: '2032-11-01T10:00:00', recurrenceRule: { frequency: 'weekly', count: 3 } })
    const [first] = await occurrences('2032-11-01', 1)
    const view = await open(first!)
    for (const [fields, code] of [
      [{ privacy: 'private' }, 'EVENT_SERIES_FIELD'],
      [{ attendees: [{ id: 'g', name: '', email: ben.login, optional: false, organizer: false }] }, 'ATTENDEE_SERIES'],
      [{ reminder: { mode: 'default' } }, /REMINDER_(DEFAULTS_UNAVAILABLE|SERIES_DEFAULTS)/],
    ] as const)
      await expect(save(edited(view, fields))).rejects.toMatchObject({ code: expect.stringMatching(code) })
    await save(edited(view, { title: 'Once' }))
    const series = await open(first!, 'series').catch(() => undefined)
    const current = series ?? (await open((await occurrences('2032-11-01', 1))[0]!, 'series'))
    const repeat = { mode: 'weekly', interval: 2, count: 3 }
    await expect(save(edited(current, { repeat }))).rejects.toMatchObject({ code: 'EVENT_EXCEPTIONS' })
    await save(edited(current, { repeat, clearOverrides: true }))
    expect((await occurrences('2032-11-01', 21)).map(({ start, title }) => [start.slice(5, 13), title])).toEqual([
      ['11-01T10', 'Weekly'],
      ['11-15T10', 'Weekly'],
    ])
  })

  test('an all-day event can be given a time', async () => {
    const create = draft(server, { allDay: true, start: '2032-08-12T00:00:00', end: '2032-08-13T00:00:00' })
    const { id } = await save(create)
    const [event] = await occurrences('2032-08-12', 1)
    const timed = { allDay: false, start: '2032-08-12T09:00:00', end: '2032-08-12T10:00:00', timeZone: zone }
    await save(edited(await open(event!, 'series'), timed))
    expect(stored(id)).toMatchObject({ start: '2032-08-12T09:00:00', duration: 'PT1H', timeZone: zone })
  })

  test.each([
    ['changed occurrences', '18:00:00', { title: 'Concert', duration: 'PT2H' }],
    ['changed occurrences at midnight', '00:00:00', { title: 'Concert', duration: 'PT2H' }],
    [
      'occurrence in the time zone of Tokyo',
      '18:00:00',
      { start: '2035-05-14T18:00:00', duration: 'PT1H', timeZone: 'Asia/Tokyo' },
    ],
  ])('a series with an end date can become all-day if its %s may be removed', async (_, time, changed) => {
    const recurrenceRule = { frequency: 'weekly', until: '2035-05-27T23:59:59' }
    const recurrenceOverrides = { [`2035-05-14T${time}`]: changed }
    const times = { start: `2035-05-07T${time}`, timeZone: 'America/New_York' }
    const id = await put({ title: 'Choir', ...times, recurrenceRule, recurrenceOverrides })
    const ofSeries = async () => (await occurrences('2035-05-07', 28)).filter(({ baseEventId }) => baseEventId === id)
    const days = { allDay: true, timeZone: null, start: '2035-05-07T00:00:00', end: '2035-05-08T00:00:00' }
    const [first] = await ofSeries()
    await save(edited(await open(first!, 'series'), { ...days, clearOverrides: true }))
    const listed = (await ofSeries()).map(({ start, title }) => `${start.slice(8, 13)} ${title}`)
    expect(listed).toEqual(['07T00 Choir', '14T00 Choir', '21T00 Choir'])
    expect(stored(id)).toMatchObject({ recurrenceRule: { until: expect.stringMatching('T00:00:00$') } })
  })

  test('an event that ended in another time zone can become floating', async () => {
    const id = await put({ title: 'Flight', start: '2032-08-17T22:00:00', endTimeZone: 'America/New_York' })
    await save(edited(await open((await occurrences('2032-08-17', 1))[0]!, 'series'), { timeZone: null }))
    expect(stored(id)).toMatchObject({ start: '2032-08-17T22:00:00', duration: 'PT1H' })
    expect(stored(id)?.timeZone).toBeFalsy()
  })

  test('an all-day event without an end lasts one day, and can be renamed', async () => {
    const day = { start: '2034-10-02T00:00:00', showWithoutTime: true, timeZone: null, duration: null }
    const id = await put({ title: 'Fair', ...day })
    const view = await open((await occurrences('2034-10-02', 1))[0]!, 'series')
    expect(view.fields).toMatchObject({ start: '2034-10-02T00:00:00', end: '2034-10-03T00:00:00', allDay: true })
    await save(edited(view, { title: 'Autumn fair' }))
    expect(stored(id)).toMatchObject({ title: 'Autumn fair', start: day.start })
  })

  test('moving a series by a day and an hour keeps its deleted, renamed and moved occurrences', async () => {
    await put({ title: 'Choir', start: '2034-11-06T10:00:00', recurrenceRule: { frequency: 'weekly', count: 4 } })
    const all = () => occurrences('2034-11-06', 28)
    await save({ ...edited(await open((await all())[1]!), {}), kind: 'delete' })
    await save(edited(await open((await all())[1]!), { title: 'Concert' }))
    const own = { start: '2034-11-28T19:00:00', end: '2034-11-28T20:00:00' }
    await save(edited(await open((await all())[2]!), own))
    const series = await open((await all())[0]!, 'series')
    await save(edited(series, { start: '2034-11-07T11:00:00', end: '2034-11-07T12:00:00' }))
    expect((await all()).map(({ start, title }) => `${start.slice(5, 13)} ${title}`)).toEqual([
      '11-07T11 Choir',
      '11-21T11 Concert',
      '11-28T19 Choir',
    ])
  })

  test('a meeting gets an owner, keeps its guests, and moves one occurrence for all of them', async () => {
    const guest = { id: 'g', name: 'Ben', email: ben.login, optional: false, organizer: false }
    const create = draft(server, {
      ...{ start: '2033-01-03T10:00:00', end: '2033-01-03T11:00:00', notifyParticipants: true, attendees: [guest] },
      repeat: { mode: 'daily', interval: 1, count: 3 },
    })
    const { id } = await save(create)
    const participants = Object.values(stored(id)!.participants as Record<string, JsonObject>)
    expect(participants.map(({ calendarAddress }) => calendarAddress)).toEqual([
      `mailto:${ben.login}`,
      `mailto:${anna.login}`,
    ])

    const second = async () =>
      (await occurrences('2033-01-03')).find(({ recurrenceId }) => recurrenceId?.startsWith('2033-01-04'))!
    const view = await open(await second())
    const moved = edited(view, { start: '2033-01-04T15:00:00', end: '2033-01-04T16:00:00' })
    await expect(save(moved)).rejects.toMatchObject({ code: 'EVENT_NOTIFICATION_CHOICE' })
    await save({ ...moved, notifyParticipants: true })
    const again = edited(await open(await second()), { start: '2033-01-04T16:00:00', end: '2033-01-04T17:00:00' })
    await save({ ...again, notifyParticipants: true })
    const series = await open((await occurrences('2033-01-03', 1))[0]!, 'series')
    await save(edited(series, { title: 'Long walk', notifyParticipants: true }))
    const times = (await occurrences('2033-01-03')).map(({ start, title }) => `${start.slice(8, 13)} ${title}`)
    expect(times).toEqual(['03T10 Long walk', '04T16 Long walk', '05T10 Long walk'])

    const copyOfGuest = mail
      .account(ben.login)
      .calendars.events.all()
      .find(({ content }) => content.uid === create.uid)!
    expect(copyOfGuest.content).toMatchObject({ title: 'Long walk' })
    const exceptions = Object.values(copyOfGuest.content.recurrenceOverrides as Record<string, JsonObject>)
    expect(exceptions).toMatchObject([{ start: '2033-01-04T16:00:00' }])
  })

  test('rejects a UTC offset as a time zone, since it has no daylight saving time', async () => {
    await expect(save(draft(server, { timeZone: '+02:00' }))).rejects.toMatchObject({ code: 'INVALID_EVENT_TIME' })
  })

  test('rejects times that are skipped when clocks go forward, and counts elapsed time across the gap', async () => {
    const skipped = { start: '2025-03-30T02:30:00', end: '2025-03-30T03:30:00' }
    await expect(save(draft(server, skipped))).rejects.toMatchObject({ code: 'INVALID_EVENT_TIME' })
    const { id } = await save(draft(server, { ...skipped, start: '2025-03-30T01:30:00' }))
    expect(stored(id)).toMatchObject({ duration: 'PT1H' })
  })

  test.skipIf(server.name === 'Stalwart')(
    'an event in the hour that is repeated when clocks go back can be renamed',
    async () => {
      const twice = await put({ title: 'Night', start: '2025-10-26T02:30:00' })
      const view = await open((await occurrences('2025-10-26', 1))[0]!, 'series')
      expect(await save(edited(view, { title: 'Long night' }))).toEqual({ id: twice })
    },
  )

  test('does not overwrite an event that has changed on the server', async () => {
    const id = await put({ title: 'Race', start: '2033-02-01T10:00:00' })
    const view = await open((await occurrences('2033-02-01', 1))[0]!, 'series')
    await change(id, { description: 'Theirs' })
    await expect(save(edited(view, { title: 'Mine' }))).rejects.toMatchObject({ code: 'EVENT_CHANGED' })
    expect(stored(id)).toMatchObject({ title: 'Race', description: 'Theirs' })
  })
})

describe('Stalwart', () => {
  const server = servers[0]!
  const { mail, connection, accountId, put } = server
  const calendars = () => new CalendarsJmap(connection, accountId)
  const list = async (after: string, before: string) =>
    (await listEvents(calendars(), { after, before, timeZone: zone })).items

  const save = (action: JsonObject) => new EventEditor(connection, accountId).save(action)
  const editFirst = async (...change: Parameters<typeof actionFor>) => save(await actionFor(...change))

  async function actionFor(items: EventSummary[], index: number, more: JsonObject, scope = 'occurrence') {
    const { id, uid, recurrenceId } = items[index]!
    const editor = new EventEditor(connection, accountId)
    const view = await editor.editor(id, { uid, recurrenceId: recurrenceId ?? '', scope })
    const date = scope === 'occurrence' ? { selectionId: id, recurrenceId } : {}
    return {
      kind: 'save',
      id: view.id,
      uid,
      revision: view.revision,
      scope,
      ...date,
      ...view.fields,
      ...more,
    }
  }

  test('one day of an all-day series can be changed and removed without hiding the series', async () => {
    const days = {
      duration: 'P1D',
      showWithoutTime: true,
      timeZone: null,
      recurrenceRule: { frequency: 'daily', count: 3 },
    }
    const appearance = { keywords: { Family: true }, color: 'turquoise' }
    const id = await put({ title: 'Days', start: '2033-03-07T00:00:00', ...days, ...appearance })
    const range = ['2033-03-07T00:00:00', '2033-03-11T00:00:00'] as const
    const overview = async () =>
      (await list(...range)).map(({ start, title }) => `${start.slice(8, 10)} ${title}`).sort()
    const moved = { title: 'Moved', start: '2033-03-10T00:00:00', end: '2033-03-11T00:00:00' }
    const action = await actionFor(await list(...range), 1, moved)
    expect(await save(action)).toEqual({ id })
    expect(await save(action)).toEqual({ id, unchanged: true })
    await expect(save({ ...action, title: 'Edited in an old tab' })).rejects.toMatchObject({ code: 'EVENT_CHANGED' })
    expect(await overview()).toEqual(['07 Days', '09 Days', '10 Moved'])
    const entries = mail.account(anna.login).calendars.events.all()
    expect(entries.find(({ content }) => content.title === 'Moved')?.content).toMatchObject(appearance)
    await editFirst(await list(...range), 0, { kind: 'delete' })
    expect(await overview()).toEqual(['09 Days', '10 Moved'])

    await put({ title: 'Timed', start: '2033-04-07T10:00:00', recurrenceRule: days.recurrenceRule })
    const april = () => list('2033-04-07T00:00:00', '2033-04-11T00:00:00')
    const refused = { status: 422, code: 'EVENT_OCCURRENCE_UNAVAILABLE' }
    await expect(editFirst(await april(), 1, { timeZone: null })).rejects.toMatchObject(refused)
    const allDay = { allDay: true, start: '2033-04-08T00:00:00', end: '2033-04-09T00:00:00' }
    await editFirst(await april(), 1, allDay)
    expect((await april()).map(({ showWithoutTime }) => showWithoutTime).sort()).toEqual([false, false, true])
    expect(mail.account(anna.login).calendars.events.get(id)?.content).toHaveProperty('recurrenceRule')
  })

  test('a reminder for one day of an all-day series is refused with the advice to choose it for all days', async () => {
    const recurrenceRule = { frequency: 'daily', count: 3 }
    const days = { start: '2033-08-01T00:00:00', duration: 'P1D', showWithoutTime: true, timeZone: null }
    await put({ title: 'Holidays', ...days, recurrenceRule })
    const [day] = await list('2033-08-01T00:00:00', '2033-08-03T00:00:00')
    const { id: selectionId, uid, recurrenceId } = day!
    const date = { uid, recurrenceId, scope: 'occurrence' }
    const reminders = new CalendarReminders(connection, accountId)
    const { id, revision } = await reminders.reminders(selectionId, date)
    const action = { ...date, id, selectionId, revision, reminder: { mode: 'before', minutes: 60 } }
    await expect(reminders.saveReminders(action)).rejects.toThrow('for the entire series')
  })

  test('an occurrence in another time zone keeps its time when the series changes', async () => {
    await put({ title: 'Call', start: '2033-05-02T10:00:00', recurrenceRule: { frequency: 'daily', count: 3 } })
    const range = ['2033-05-02T00:00:00', '2033-05-06T00:00:00'] as const
    const inTokyo = { timeZone: 'Asia/Tokyo', start: '2033-05-03T20:00:00', end: '2033-05-03T21:00:00' }
    await editFirst(await list(...range), 1, inTokyo)
    expect((await list(...range))[1]).toMatchObject({ start: '2033-05-03T13:00:00', timeZone: zone })

    const overrides = {
      '2033-06-02T10:00:00': {
        start: '2033-06-02T20:00:00',
        duration: 'PT1H',
        title: 'Theirs',
        timeZone: 'Asia/Tokyo',
      },
    }
    await put({
      title: 'Foreign',
      start: '2033-06-01T10:00:00',
      recurrenceRule: { frequency: 'daily', count: 3 },
      recurrenceOverrides: overrides,
    })
    const june = ['2033-06-01T00:00:00', '2033-06-05T00:00:00'] as const
    await editFirst(await list(...june), 0, { title: 'Renamed' }, 'series')
    const listed = (await list(...june)).map(({ start, title }) => `${start.slice(8, 13)} ${title}`)
    expect(listed).toEqual(['01T10 Renamed', '02T13 Theirs', '03T10 Renamed'])
  })
})
