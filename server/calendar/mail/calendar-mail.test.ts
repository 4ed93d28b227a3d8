/*
 * Checks what the card of a calendar message shows, and what adding, answering and updating from
 * it do to the calendar. A test writes an event with `vevent`, delivers it with `receive`, reads
 * the card with `preview` and stores the event with `add`; `respond` then answers from the stored
 * entry. Messages and entries stay on the servers for the whole file, so random UIDs keep the
 * tests apart. Where the order of messages matters, tests advance the server's clock and raise
 * `DTSTAMP`, as time of arrival and time of writing are separate things. Expected values depend on
 * `isStalwart` where servers behave differently.
 */
import PostalMime from 'postal-mime'
import { afterAll, beforeEach, describe, expect, test } from 'vitest'
import { MAILBOX_RIGHTS } from '../../../mailserver/store/account.ts'
import { allRights } from '../../../mailserver/store/sharing.ts'
import { anna, ben } from '../../../mailserver/test-people.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { findAccessibleAccounts } from '../../jmap/accessible-accounts.ts'
import { CALENDAR_PARSE, CALENDARS } from '../../jmap/capabilities.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { listEvents } from '../events/event-range.ts'
import { CalendarsJmap } from '../reading/calendars.ts'
import { startCalendarServers, zone } from '../testing.ts'
import { CalendarInvitations } from './calendar-invitations.ts'
import { addFromMail } from './calendar-mail-add.ts'
import { calendarMailPreview } from './calendar-mail-preview.ts'
import { CalendarMailUpdate } from './calendar-mail-update.ts'
import { receiveFiles, vevent } from './testing.ts'

/**
 * Awaited at the top level because `describe.each` needs the list of servers as soon as the tests
 * are collected.
 */
const servers = await startCalendarServers()
beforeEach(() => {
  for (const { mail } of servers) mail.faults.clear()
})
afterAll(() => Promise.all(servers.map(({ mail }) => mail.close())))

/**
 * A reminder that the organizer has put into the file. It must not end up in the user's calendar.
 */
const alarm = ['BEGIN:VALARM', 'ACTION:EMAIL', 'TRIGGER:-PT5M', 'END:VALARM']
/**
 * Three dates: 3, 10 and 17 May 2032, for an event that starts on the 3rd.
 */
const weekly = 'RRULE:FREQ=WEEKLY;COUNT=3'

describe.each(servers)('$name', (server) => {
  const { name, mail, connection, accountId, put, change } = server
  const isStalwart = name === 'Stalwart'
  const calendarId = mail.account(anna.login).calendars.defaultId
  // Each further argument becomes a file of the same message. `receive(method, [])` therefore
  // sends one file without events, while `receive(method)` sends no file at all.
  const receive = (method: string, ...files: string[][]) => receiveFiles(server, method, ...files)
  // `more` is spread last and can replace the defaults, for example to preview without a calendar
  // account.
  const preview = (messageId: string, more: JsonObject = {}) =>
    calendarMailPreview(connection, accountId, { messageId, partId: '', calendarAccountId: accountId, ...more })
  // Takes the revision from a new preview, so adding doesn't fail because of an outdated one. Of
  // several events in a message, it adds the first.
  const add = async (messageId: string) => {
    const { items } = await preview(messageId)
    const action = { messageId, partId: '', sourceRevision: items[0]!.sourceRevision, calendarId }
    return addFromMail(connection, accountId, accountId, action)
  }
  // Reads the server's store without going through the code under test. The length of the result
  // shows whether an event was added twice.
  const stored = (uid: string) =>
    mail
      .account(anna.login)
      .calendars.events.all()
      .filter((event) => event.content.uid === uid)

  /** Responds to an invitation. Returns the status that was shown before. */
  async function respond(id: string, uid: string, status: string): Promise<string> {
    const invitations = new CalendarInvitations(connection, accountId)
    const view = await invitations.invitation(id, { uid, scope: 'series', recurrenceId: null })
    if (!view.available) throw new Error('No invitation')
    // Takes out the members that are only there for display. What remains identifies the version
    // of the invitation that is answered.
    const { available: _, participants, organizer: __, canRespond: ___, reason: ____, ...answer } = view
    // The first participant in the view is used as the user.
    const [own] = participants
    await invitations.respond({ ...answer, participantId: own!.participantId, status })
    // This is the status from before the response, so a second call shows what the first one has
    // left behind.
    return own!.status
  }

  test('shows an invitation, adds it once without its reminders, and then offers a response', async () => {
    const uid = crypto.randomUUID()
    const file = vevent(uid, ['LOCATION:Kitchen', 'SEQUENCE:1', ...alarm])
    // The same file is attached twice, as some programs do. The card must show a single event.
    const message = receive('REQUEST', file, file)
    expect(await preview(message)).toMatchObject({
      name: 'Calendar invitations',
      items: [
        {
          canAdd: true,
          canAnswer: true,
          event: { id: '', uid, title: 'Plans', start: '2032-05-03T10:00:00', duration: 'PT1H' },
          ...{ method: 'request', organizer: 'mailto:ben@tavro.test', locations: ['Kitchen'], match: null },
          participants: [{ status: 'accepted' }, { address: 'mailto:anna@tavro.test', status: 'needs-action' }],
        },
      ],
    })
    // The guest is now an address that isn't one of Anna's. She can add the event, but there is
    // nobody she could answer for.
    const forOthers = receive(
      'REQUEST',
      vevent(crypto.randomUUID()).map((line) => line.replace('anna@', 'list@')),
    )
    expect((await preview(forOthers)).items).toMatchObject([{ canAdd: true, canAnswer: false }])
    // On Stalwart, an address that was added later is only returned as a sender address.
    const { identities } = mail.account(anna.login)
    // The address becomes one of Anna's after the message has arrived, so the next preview of the
    // same message can come to another result.
    identities.add({ ...identities.all()[0]!, id: identities.newId(), email: 'list@tavro.test' })
    expect((await preview(forOthers)).items).toMatchObject([{ canAnswer: isStalwart }])
    // Without a calendar account nothing can be added, but this is no problem of the message, so
    // the card gives no reason.
    expect((await preview(message, { calendarAccountId: '' })).items).toMatchObject([{ canAdd: false, reason: '' }])

    expect(await add(message)).toMatchObject({ alreadyPresent: false, event: { uid, isOrigin: false } })
    // Adding again returns the existing entry, which makes a repeated click harmless. The next
    // line confirms that there is one entry.
    expect(await add(message)).toMatchObject({ alreadyPresent: true, event: { uid } })
    expect(stored(uid)).toMatchObject([{ content: { title: 'Plans' } }])
    // Covers both ways to store no alerts: null and a missing member.
    expect(stored(uid)[0]?.content.alerts ?? null).toBeNull()
    expect(mail.sent()).toEqual([])
    expect((await preview(message)).items).toMatchObject([
      { canAdd: false, match: { canRespond: true, isCurrent: true } },
    ])

    // The newer request moves the meeting by a day. Responding would refer to details that the
    // calendar doesn't have yet, so the entry has to be updated first.
    const newer = receive('REQUEST', vevent(uid, ['SEQUENCE:2'], '2032-05-04T10:00:00'))
    expect((await preview(newer)).items).toMatchObject([
      { match: { canRespond: false, isCurrent: false }, reason: expect.stringContaining('differ') },
    ])
  })

  test('offers no response to an invitation that the organizer has changed or canceled in a newer message', async () => {
    const uid = crypto.randomUUID()
    // `version` is used twice, as the sequence and as the day of the `DTSTAMP`: 2 gives
    // `SEQUENCE:2` and `DTSTAMP:20320102`. Advancing the clock gives each message its own time of
    // arrival.
    const send = (method: string, day: number, version: number) => {
      mail.clock.advance(1000)
      const lines = vevent(uid, [`SEQUENCE:${version}`], `2032-05-0${day}T10:00:00`)
      return receive(
        method,
        lines.map((line) => line.replace('DTSTAMP:20320101', `DTSTAMP:2032010${version}`)),
      )
    }
    const first = send('REQUEST', 3, 1)
    const offers = async (message: string) => (await preview(message)).items.map(({ canAnswer }) => canAnswer)
    expect(await offers(first)).toEqual([true])
    const second = send('REQUEST', 4, 2)
    mail.clock.advance(1000)
    // Stalwart closes the connection when it reads a file without events.
    receive('REQUEST', [])
    // Both messages are previewed at the same time. The file without events that arrived last must
    // not disturb the search for newer versions.
    expect(await Promise.all([first, second].map(offers))).toEqual([[false], [true]])
    expect((await preview(first)).items[0]?.reason).toContain('in a newer message')
    // Five unrelated invitations push the newer request back in the mailbox. It still has to be
    // found, so looking at the latest few messages would not be enough.
    for (let count = 0; count < 5; count++) receive('REQUEST', vevent(crypto.randomUUID()))
    expect(await offers(first)).toEqual([false])
    const { messages } = mail.account(anna.login)
    const cancellation = messages.get(send('CANCEL', 4, 3))!
    expect(await offers(second)).toEqual([false])
    // The cancellation is delivered again with a failed sender check. It doesn't count any more,
    // since otherwise a message in the organizer's name could take away the response.
    messages.remove(cancellation)
    mail.deliver(anna.login, `Authentication-Results: mx.tavro.test; dmarc=fail\r\n${cancellation.source}`)
    expect(await offers(second)).toEqual([true])

    // One series has times and one has whole days. Canceling one date of it leaves the invitation
    // to the rest open, with a hint about single dates.
    for (const [start, recurrenceId] of [
      [`DTSTART;TZID=${zone}:20320503T100000`, 'RECURRENCE-ID:20320510T080000Z'],
      ['DTSTART;VALUE=DATE:20320503', 'RECURRENCE-ID;VALUE=DATE:20320510'],
    ] as const) {
      const seriesUid = crypto.randomUUID()
      const series = receive('REQUEST', vevent(seriesUid, [start, weekly]))
      mail.clock.advance(1000)
      // Replacing `0503` by `0510` moves the start to the date that is canceled, and works for
      // both forms of `DTSTART`.
      const occurrence = vevent(seriesUid, [start.replace('0503', '0510'), recurrenceId])
      receive(
        'CANCEL',
        occurrence.map((line) => line.replace('DTSTAMP:20320101', 'DTSTAMP:20320102')),
      )
      const [item] = (await preview(series)).items
      expect(item).toMatchObject({ canAnswer: true, reason: expect.stringContaining('single dates') })
    }
  })

  test('finds newer messages also if they do not come from the address of the organizer, as from iCloud', async () => {
    const uid = crypto.randomUUID()
    // The organizer in the file gets a technical address that differs from the one that people
    // write to.
    const fromICloud = (...lines: string[]) =>
      vevent(uid, lines).map((line) =>
        line.replace('ORGANIZER:mailto:ben@tavro.test', 'ORGANIZER:mailto:2_x@imip.me.com'),
      )
    const earlier = receive('REQUEST', fromICloud())
    mail.clock.advance(1000)
    // This cancellation has the same UID but names another organizer than the invitation, so it
    // has no effect on it.
    const newer = vevent(uid).map((line) => line.replace('DTSTAMP:20320101', 'DTSTAMP:20320102'))
    receive('CANCEL', newer)
    expect((await preview(earlier)).items).toMatchObject([{ canAnswer: true }])
    // Now the organizer is the same as in the invitation. This time the cancellation counts,
    // whatever address the mail came from.
    receive(
      'CANCEL',
      fromICloud().map((line) => line.replace('DTSTAMP:20320101', 'DTSTAMP:20320102')),
    )
    expect((await preview(earlier)).items).toMatchObject([{ canAnswer: false }])
  })

  test('offers neither a response nor an update for an earlier invitation if the organizer has renamed the meeting since', async () => {
    const uid = crypto.randomUUID()
    const earlier = receive('REQUEST', vevent(uid, ['SUMMARY:Lunch']))
    mail.clock.advance(1000)
    // Without a summary of its own, the second version has the title from `vevent`, so the meeting
    // is renamed from Lunch to Plans.
    const renamed = vevent(uid).map((line) => line.replace('DTSTAMP:20320101', 'DTSTAMP:20320102'))
    const newer = receive('REQUEST', renamed)
    // The calendar is still empty here, so the newer version can only be found in the mailbox.
    // Servers that don't search calendar files find it by its title, which no longer matches.
    expect((await preview(earlier)).items).toMatchObject([{ canAnswer: !isStalwart }])
    // Once the newer version is in the calendar, its entry shows on all servers that the earlier
    // message is outdated.
    await add(newer)
    expect((await preview(earlier)).items).toMatchObject([
      { match: { isCurrent: true, canRespond: false }, reason: expect.stringContaining('in a newer message') },
    ])
  })

  test('offers a response to an earlier invitation if the organizer has only changed the place since', async () => {
    const uid = crypto.randomUUID()
    const earlier = receive('REQUEST', vevent(uid, ['LOCATION:Kitchen']))
    mail.clock.advance(1000)
    // Only the place differs. The answer is about the time, so a response to the earlier message
    // is still possible, unlike after a new title.
    const moved = vevent(uid, ['LOCATION:Garden']).map((line) => line.replace('DTSTAMP:20320101', 'DTSTAMP:20320102'))
    await add(receive('REQUEST', moved))
    expect((await preview(earlier)).items).toMatchObject([
      { match: { isCurrent: true, canRespond: true }, reason: expect.stringContaining('latest details') },
    ])
  })

  test('offers no response to a single date if the organizer has sent its series since, which has to be added first', async () => {
    const uid = crypto.randomUUID()
    const date = receive('REQUEST', vevent(uid, ['RECURRENCE-ID;TZID=Europe/Berlin:20320510T100000']))
    // As long as the date is the only message, it can be answered by itself.
    expect((await preview(date)).items).toMatchObject([{ canAnswer: true }])
    mail.clock.advance(1000)
    const series = vevent(uid, [weekly]).map((line) => line.replace('DTSTAMP:20320101', 'DTSTAMP:20320102'))
    receive('REQUEST', series)
    // The later message has the whole series. Adding the single date first would leave the
    // calendar with an isolated entry that stands in the way of the series.
    expect((await preview(date)).items).toMatchObject([{ canAnswer: false, canAdd: false }])
  })

  test('adds a date that the organizer has moved back, with what Tavro stores for that', async () => {
    const lines = [
      'RECURRENCE-ID;TZID=Europe/Berlin:20320510T100000',
      'JSPROP;JSPTR="tavro:earlierReplies":{"a@b":"accepted"}',
    ]
    // There is nothing to compare: the test passes if adding the event with this additional
    // property doesn't fail.
    await add(receive('REQUEST', vevent(crypto.randomUUID(), lines)))
  })

  test.each([
    ['guests', 'anna@', true],
    ['members of a mailing list', 'quartet@', false],
  ])(
    'tells %s to open an earlier message about the series before one about a single date',
    async (_, guest, canAnswer) => {
      const uid = crypto.randomUUID()
      // Replaces the guest and sets the day of the `DTSTAMP`. For Anna herself the first
      // replacement changes nothing.
      const invite = (lines: string[], day: number) =>
        receive(
          'REQUEST',
          vevent(uid, lines).map((line) =>
            line.replace('anna@', guest).replace('DTSTAMP:20320101', `DTSTAMP:2032010${day}`),
          ),
        )
      const recurrenceId = 'RECURRENCE-ID;TZID=Europe/Berlin:20320510T100000'
      const reason = expect.stringContaining('whole series')
      const series = invite([weekly], 1)
      mail.clock.advance(1000)
      // Other mail servers don't search calendar files, and the subject has the title of the series.
      const date = invite([recurrenceId, ...(isStalwart ? ['SUMMARY:Concert'] : [])], 2)
      // Members of a mailing list can't answer, but they get the same advice to open the message
      // about the series first.
      expect((await preview(date)).items).toMatchObject([{ canAnswer, reason }])

      // The calendar now has the first version of the series, while the second one with sequence 1
      // is only in the mailbox. The new date with sequence 2 builds on that second version.
      await add(series)
      invite([weekly, 'SEQUENCE:1'], 3)
      mail.clock.advance(1000)
      const nextDate = invite([recurrenceId, 'SEQUENCE:2', 'LOCATION:Hall'], 4)
      expect((await preview(nextDate)).items).toMatchObject([{ match: { isCurrent: false }, reason }])
    },
  )

  test('offers an update for a cancelled date that takes place after all', async () => {
    const uid = crypto.randomUUID()
    const recurrenceId = 'RECURRENCE-ID;TZID=Europe/Berlin:20320510T100000'
    // Builds messages about 10 May that start at the planned time, so the status and the sequence
    // are the only differences between them.
    const date = (...lines: string[]) => vevent(uid, [recurrenceId, ...lines], '2032-05-10T10:00:00')
    // Stores the series together with a cancelled exception. The request after it has a higher
    // sequence and no cancelled status, so the date has to come back as an available update.
    await add(receive('REQUEST', [...vevent(uid, [weekly]), ...date('STATUS:CANCELLED', 'SEQUENCE:1')]))
    expect((await preview(receive('REQUEST', date('SEQUENCE:2')))).items).toMatchObject([
      { match: { isCurrent: false } },
    ])
  })

  test.each([
    // On Stalwart, the occurrence keeps its sequence only if the whole series was canceled.
    ['the occurrence', []],
    ['the whole series', ['SEQUENCE:1']],
  ])('says on an earlier message about an occurrence that %s was canceled since', async (_, sequence) => {
    const uid = crypto.randomUUID()
    const occurrence = (...lines: string[]) =>
      vevent(uid, ['RECURRENCE-ID;TZID=Europe/Berlin:20320510T100000', ...lines], '2032-05-11T10:00:00')
    // The calendar has the occurrence as cancelled from the beginning, with the given sequence or
    // without one.
    await add(receive('REQUEST', [...vevent(uid, [weekly]), ...occurrence('STATUS:CANCELLED', ...sequence)]))
    // The request about the occurrence has the same sequence as the cancelled one. Comparing
    // sequences therefore can't show which of the two is later.
    const moved = receive('REQUEST', occurrence(...sequence))
    mail.clock.advance(1000)
    const cancellation = vevent(uid).map((line) => line.replace('DTSTAMP:20320101', 'DTSTAMP:20320102'))
    receive('CANCEL', cancellation)
    // The cancellation can be noticed in the mailbox or in the calendar entry, and each has its
    // own wording. Either is accepted, as long as the card offers no update.
    expect((await preview(moved)).items).toMatchObject([
      { match: { isCurrent: true }, reason: expect.stringMatching(/newer message|latest details/) },
    ])
  })

  test('adds an invitation from KDE, which writes the address of the organizer in two ways', async () => {
    const uid = crypto.randomUUID()
    // Only the `ORGANIZER` line gets capital letters. The scheme of an address has no case, so
    // both spellings have to be recognized as the same person.
    const file = vevent(uid, [weekly]).map((line) => line.replace('ORGANIZER:mailto', 'ORGANIZER:MAILTO'))
    const { event } = await add(receive('REQUEST', file))
    // Responding needs the organizer from the stored entry, so it would fail if the two spellings
    // were taken for different people.
    expect(await respond(event.id, uid, 'accepted')).toBe('needs-action')
  })

  test('reads a calendar file itself only if the mail server has no calendars', async () => {
    const messageId = receive('REQUEST', vevent('any'))
    // Builds a changed copy of the session without the given capabilities. The shared connection
    // stays as it is for other tests.
    const previewWithout = (missing: string[]) => {
      const capabilities = connection.session.capabilities.filter((name) => !missing.includes(name))
      const limited = withChanges(connection, { session: { ...connection.session, capabilities } })
      return calendarMailPreview(limited, accountId, { messageId, partId: '', calendarAccountId: '' })
    }
    // A server that has calendars but can't parse files is an error. Reading the file here as well
    // could give another result than the server's own.
    await expect(previewWithout([CALENDAR_PARSE])).rejects.toMatchObject({ code: 'CALENDAR_PARSE_UNAVAILABLE' })
    expect((await previewWithout([CALENDAR_PARSE, CALENDARS])).items).toMatchObject([{ event: { title: 'Plans' } }])
  })

  test('shows an invitation in a folder of somebody who shares no calendar', async () => {
    const uid = crypto.randomUUID()
    // Reuses the source of a message that was delivered to Anna, so the file in the shared folder
    // is exactly the same.
    const { source } = mail.account(anna.login).messages.get(receive('REQUEST', vevent(uid)))!
    const owner = mail.account(ben.login)
    // Shares a mailbox and nothing else, so Ben's account is visible to Anna without any calendar
    // in it.
    owner.mailboxAt('Team').shareWith.set(accountId, allRights(MAILBOX_RIGHTS))
    const { id: messageId } = mail.deliver(ben.login, source, 'Team')
    const guest = await connectionFor(mail, anna)
    // The accounts that others share are not in the session from the start, so they are looked up
    // and merged into it.
    const session = { ...guest.session, ...(await findAccessibleAccounts(guest)) }
    const options = { messageId, partId: '', calendarAccountId: accountId }
    // The message is read from Ben's account, while the calendar to add to is Anna's own.
    const { items } = await calendarMailPreview(withChanges(guest, { session }), owner.id, options)
    expect(items).toMatchObject([{ canAdd: true, event: { uid } }])
  })

  test.each([
    ['an event', 'REQUEST', []],
    ['one occurrence of a series', 'REQUEST', ['RECURRENCE-ID:20320503T070000Z']],
    ['an additional occurrence', 'ADD', ['RECURRENCE-ID;TZID=Europe/Berlin:20320503T090000']],
  ])('accepts an invitation to %s once, and declines it later', async (_, method, lines) => {
    const uid = crypto.randomUUID()
    // Earlier tests have sent mail too, so only what follows this count is examined.
    const sent = mail.sent().length
    const message = receive(method, vevent(uid, lines))
    expect((await preview(message)).items).toMatchObject([{ canAdd: true, canAnswer: true }])
    const { event } = await add(message)
    // A single occurrence without its series is stored as an ordinary event, without a rule or
    // recurrence id that would point to something missing.
    expect(event).toMatchObject({ recurring: false, recurrenceId: null })
    // On Stalwart, Tavro itself emails the organizer. That has to work although a response gets lost.
    if (isStalwart) {
      // Both writes take effect, but their responses get lost. A careless retry would send the
      // reply a second time.
      mail.faults.add({ at: 'CalendarEvent/set', effect: 'apply-then-drop' })
      mail.faults.add({ at: 'EmailSubmission/set', effect: 'apply-then-drop' })
    }
    // Three responses, but two replies: accepting again after having accepted must not write to
    // the organizer once more.
    for (const status of ['accepted', 'accepted', 'declined']) await respond(event.id, uid, status)
    const replies = mail.sent().slice(sent)
    expect(replies.map(({ to }) => to)).toEqual([['ben@tavro.test'], ['ben@tavro.test']])
    for (const [index, status] of ['ACCEPTED', 'DECLINED'].entries()) {
      const { attachments } = await PostalMime.parse(replies[index]!.source)
      const [file] = attachments.filter(({ mimeType }) => mimeType === 'text/calendar')
      expect(file).toMatchObject({ method: 'REPLY' })
      // iCalendar breaks long lines and continues them after a space. Joining them again lets the
      // pattern match a whole `ATTENDEE` line.
      const reply = new TextDecoder().decode(file!.content as ArrayBuffer).replaceAll('\n ', '')
      expect(reply).toMatch(new RegExp(`ATTENDEE.*PARTSTAT=${status}.*:mailto:anna@tavro.test`))
      // The reply has to name the occurrence, or the organizer would read it as an answer to the
      // whole series. The id may be in Berlin time or UTC: 09:00 and 07:00 are the same moment in
      // May.
      if (lines.length > 0)
        expect(reply).toMatch(/RECURRENCE-ID(;TZID=Europe.Berlin:20320503T090000|:20320503T070000Z)/)
    }

    const range = { after: '2032-05-03T00:00:00', before: '2032-05-04T00:00:00', timeZone: 'Europe/Berlin' }
    const { items } = await listEvents(new CalendarsJmap(connection, accountId), range)
    // A declined event stays in the calendar and is marked as such, so the answer can still be
    // changed.
    expect(items.filter((item) => item.uid === uid)).toMatchObject([{ recurring: false, isDeclined: true }])
    expect((await preview(message)).items).toMatchObject([{ canAdd: false, match: { canRespond: true } }])
    // The remaining steps need an occurrence that is stored alone, which the plain event is not.
    if (lines.length === 0) return
    // Another date of the same series, one week later. The calendar can't have both as separate
    // entries, and the reason says so.
    const another = receive('REQUEST', vevent(uid, ['RECURRENCE-ID:20320510T070000Z'], '2032-05-10T09:00:00'))
    expect((await preview(another)).items).toMatchObject([
      { canAdd: false, reason: expect.stringContaining('another single occurrence') },
    ])
    // The stored occurrence can be opened from an invitation to the whole series, and removed.
    const series = receive('REQUEST', vevent(uid, ['RRULE:FREQ=WEEKLY;COUNT=2']))
    expect((await preview(series)).items).toMatchObject([
      {
        match: { canRespond: false, isCurrent: true, event: { recurrenceId: null } },
        reason: expect.stringContaining('to respond to the entire series'),
      },
    ])
  })

  test.runIf(isStalwart)(
    'shows no response while the reply could not be sent, and sends it on the next attempt',
    async () => {
      const uid = crypto.randomUUID()
      const { event } = await add(receive('REQUEST', vevent(uid)))
      const sent = mail.sent().length
      // The server refuses the upload, so the reply can't be sent. The fault is used up by this
      // one attempt, and the next goes through.
      mail.faults.add({ at: 'upload', effect: 'status', status: 500 })
      await expect(respond(event.id, uid, 'accepted')).rejects.toBeTruthy()
      expect(mail.sent()).toHaveLength(sent)
      // Still `needs-action`: the entry must not claim an answer that the organizer hasn't
      // received. This call then sends the reply.
      expect(await respond(event.id, uid, 'accepted')).toBe('needs-action')
      expect(mail.sent()).toHaveLength(sent + 1)
    },
  )

  test.each([
    ['the user', 'ORGANIZER:mailto:Anna@tavro.test'],
    ['nobody', 'COMMENT:None'],
  ])('removes all guests of an event whose organizer is %s', async (_, organizer) => {
    const uid = crypto.randomUUID()
    // Eve is added as a second guest, so it shows that all participants are removed and not just
    // the user.
    const lines = vevent(uid, [weekly, 'ATTENDEE:mailto:eve@tavro.test'])
    // Replaces the organizer line. `Anna@` with a capital letter tests that the user's own address
    // is recognized regardless of case, and a comment leaves the event without an organizer.
    await add(
      receive(
        'REQUEST',
        lines.map((line) => (line.startsWith('ORGANIZER') ? organizer : line)),
      ),
    )
    expect(stored(uid)).toHaveLength(1)
    expect(stored(uid)[0]!.content).not.toHaveProperty('participants')
  })

  test('shows all calendars of a file, and an event without a UID', async () => {
    const uid = crypto.randomUUID()
    // Removing the line makes the event invalid in the strict sense, but it still has something to
    // show.
    const nameless = vevent('none', ['SUMMARY:Nameless']).filter((line) => !line.startsWith('UID'))
    // Ends the first calendar inside the file and begins a second one, so a single attachment has
    // two calendars with an event each.
    const message = receive('PUBLISH', [...vevent(uid), 'END:VCALENDAR', 'BEGIN:VCALENDAR', 'VERSION:2.0', ...nameless])
    const { items } = await preview(message)
    expect(items.map(({ event, canAdd }) => [event.title, canAdd])).toEqual([
      ['Plans', true],
      ['Nameless', true],
    ])
    // The first event is added, as the UID in the result confirms.
    expect(await add(message)).toMatchObject({ alreadyPresent: false, event: { uid } })
  })

  test('does not send endlessly nested components to the mail server, which would crash', async () => {
    const uid = crypto.randomUUID()
    // The components are opened 25,000 times and not closed again, so each one lies inside the one
    // before.
    const message = receive('REQUEST', vevent(uid), Array(25_000).fill('BEGIN:VEVENT'))
    // Counts the requests that have reached the server. An equal count afterwards proves that the
    // file was rejected before it was sent.
    const parsed = () => mail.seen.filter(({ at }) => at === 'CalendarEvent/parse').length
    const before = parsed()
    await expect(preview(message)).rejects.toMatchObject({ code: 'CALENDAR_FILE_INVALID' })
    expect(parsed()).toBe(before)
  })

  test.each([
    ['windows-1250', 'Schůzka', Buffer.from('Sch\xf9zka', 'latin1')],
    ['utf-8', 'Gespräch', Buffer.from('Gespr\xe4ch', 'latin1')],
    ['iso-2022-jp', '会議', Buffer.from('\x1b$B2q5D\x1b(B')],
  ])('reads an invitation that is declared as %s', async (charset, title, bytes) => {
    // The word Title marks the place for the encoded bytes. It must occur once in the file, since
    // the result is taken as exactly two parts.
    const [start, end] = vevent(crypto.randomUUID(), ['SUMMARY:Title']).join('\r\n').split('Title') as [string, string]
    const head = `From: ben@tavro.test\r\nContent-Type: text/calendar; charset=${charset}; method=REQUEST\r\n\r\n`
    const calendar = 'BEGIN:VCALENDAR\r\nVERSION:2.0\r\nMETHOD:REQUEST\r\n'
    // The message is joined as bytes and not as text, because text would be encoded as UTF-8 and
    // the declared charset would no longer apply. In the second case the bytes are not valid UTF-8
    // although the header says so, and the title has to be readable nevertheless.
    const message = Buffer.concat([
      Buffer.from(head + calendar + start),
      bytes,
      Buffer.from(`${end}\r\nEND:VCALENDAR\r\n`),
    ])
    const { id } = mail.deliver(anna.login, message)
    expect((await preview(id)).items).toMatchObject([{ event: { title }, canAdd: true }])
  })

  test('reports a file that the mail server cannot return as unreadable', async () => {
    const message = receive('REQUEST', vevent(crypto.randomUUID(), [`DESCRIPTION:${'Long '.repeat(10_000)}`]))
    // The message exists, but its file can't be downloaded. The user should see an error about the
    // file and not a general one about the server.
    mail.faults.add({ at: 'download', effect: 'status', status: 404 })
    await expect(preview(message)).rejects.toMatchObject({ code: 'CALENDAR_FILE_INVALID' })
  })

  test('reports a lost server response, and finds the event when adding it again', async () => {
    const message = receive('PUBLISH', vevent(crypto.randomUUID()))
    // The event is saved but the response is lost, so the first attempt can't say whether it
    // worked.
    mail.faults.add({ at: 'CalendarEvent/set', effect: 'apply-then-drop' })
    await expect(add(message)).rejects.toMatchObject({ code: 'CALENDAR_ADD_UNVERIFIED' })
    // The second attempt finds the saved event by its UID instead of adding another one.
    expect(await add(message)).toMatchObject({ alreadyPresent: true })
  })

  test.each([
    ['a cancellation', 'CANCEL', [], 'CALENDAR_ADD_UNAVAILABLE'],
    [
      'one occurrence and all later ones',
      'REQUEST',
      ['RECURRENCE-ID;RANGE=THISANDFUTURE;TZID=Europe/Berlin:20320503T100000'],
      'CALENDAR_ADD_UNAVAILABLE',
    ],
    ['an event with two rules', 'REQUEST', [weekly, 'RRULE:FREQ=DAILY;COUNT=2'], 'CALENDAR_ADD_UNAVAILABLE'],
    ['one day of a series', 'REQUEST', ['RECURRENCE-ID;VALUE=DATE:20320503'], 'CALENDAR_ADD_UNAVAILABLE'],
    ['an invalid date', 'PUBLISH', ['RDATE;VALUE=TIME:083000'], 'CALENDAR_ADD_TIME'],
    ['an event in the year 9999', 'REQUEST', ['DTSTART:99990101T100000Z'], 'CALENDAR_ADD_TIME'],
  ])('rejects %s', async (_, method, lines, code) => {
    const message = receive(method, vevent(crypto.randomUUID(), lines))
    // The codes separate two kinds of problems: events that can't be added from a message at all,
    // and dates that can't be represented.
    await expect(add(message)).rejects.toMatchObject({ code })
  })

  test.runIf(isStalwart)('keeps the time of an occurrence that was moved in another time zone', async () => {
    const uid = crypto.randomUUID()
    const id = 'RECURRENCE-ID;TZID=Europe/Berlin:20320510T100000'
    // The moved date is given in UTC: 13:00 is 15:00 in Berlin, where summer time is two hours
    // ahead.
    const moved = vevent(uid, [id, 'DTSTART:20320510T130000Z', 'DURATION:PT1H'])
    await add(receive('REQUEST', [...vevent(uid, [weekly]), ...moved]))
    // The exception has no zone of its own and is read in the zone of the series. Storing 13:00
    // would move the meeting by two hours.
    expect(stored(uid)).toMatchObject([
      { content: { recurrenceOverrides: { '2032-05-10T10:00:00': { start: '2032-05-10T15:00:00' } } } },
    ])
  })

  test('an invitation to an event during which clocks change has the right end', async () => {
    // By the clock, 27 March 15:00 to 3 April 10:00 is 6 days and 19 hours, or 163 hours. Clocks
    // go forward on 29 March, which leaves 162.
    const times = ['DTSTART;TZID=Europe/Berlin:20370327T150000', 'DTEND;TZID=Europe/Berlin:20370403T100000']
    const message = receive('REQUEST', vevent(crypto.randomUUID(), times))
    await add(message)
    const { items } = await preview(message)
    // The duration has to be the real 162 hours. `isCurrent` shows in addition that the stored
    // entry is recognized as the same meeting although the file has an end and no duration.
    expect(items).toMatchObject([{ event: { duration: 'PT162H' }, match: { isCurrent: true, canRespond: true } }])
  })

  test('resolves a time zone that only the calendar file defines', async () => {
    const uid = crypto.randomUUID()
    // A zone with a constant offset, described in the file itself.
    const offsets = 'DTSTART:16010101T000000\r\nTZOFFSETFROM:+0530\r\nTZOFFSETTO:+0530'
    const zone = `BEGIN:VTIMEZONE\r\nTZID:tzone://Microsoft/Custom\r\nBEGIN:STANDARD\r\n${offsets}\r\nEND:STANDARD\r\nEND:VTIMEZONE`
    // The name of the zone has a colon, which would otherwise end the parameters of the line, so
    // it is in quotation marks.
    const start = 'DTSTART;TZID="tzone://Microsoft/Custom":20320503T100000'
    const message = receive('REQUEST', [zone, ...vevent(uid, [start, 'DURATION:PT1H'])])
    const { items } = await preview(message)
    expect(items).toMatchObject([{ event: { start: '2032-05-03T10:00:00', timeZone: expect.stringMatching(/^Asia/) } }])
    await add(message)
    // The calendar must get the same zone that the card has shown, or the meeting would be saved
    // at another time than the user agreed to.
    expect(stored(uid)).toMatchObject([{ content: { timeZone: items[0]!.event.timeZone } }])
  })

  test("reads Exchange's name of UTC, and shows an event in an unknown time zone", async () => {
    const uid = crypto.randomUUID()
    // Unlike in the test before, the file doesn't define the zone and the name is not in quotation
    // marks.
    const planned = (zone: string) =>
      receive('REQUEST', vevent(uid, [`DTSTART;TZID=tzone://Microsoft/${zone}:20320503T100000`, 'DURATION:PT1H']))
    // Nothing explains this zone, so no start is expected. The card must still appear with the
    // title.
    expect((await preview(planned('Custom'))).items).toMatchObject([{ event: { title: 'Plans' } }])
    const message = planned('Utc')
    const time = { start: '2032-05-03T10:00:00', timeZone: 'Etc/UTC' }
    expect((await preview(message)).items).toMatchObject([{ event: time }])
    // The recognized zone is saved under its usual name, not under the one from the file.
    await add(message)
    expect(stored(uid)).toMatchObject([{ content: time }])
  })

  test('rejects a rule in another calendar system', async () => {
    // `RSCALE` makes the rule count in another calendar system. Ignoring it would put the event on
    // wrong dates, so adding fails with a code for rules.
    const message = receive('PUBLISH', vevent(crypto.randomUUID(), ['RRULE:RSCALE=CHINESE;FREQ=YEARLY']))
    await expect(add(message)).rejects.toMatchObject({ code: 'CALENDAR_ADD_RULE' })
  })

  test('offers to add an all-day series with a changed day only on servers that preserve it', async () => {
    const uid = crypto.randomUUID()
    // One day of the series is moved from 10 to 11 May.
    const changed = vevent(uid, ['RECURRENCE-ID;VALUE=DATE:20320510', 'DTSTART;VALUE=DATE:20320511'])
    const message = receive('REQUEST', [...vevent(uid, ['DTSTART;VALUE=DATE:20320503', weekly]), ...changed])
    const { items } = await preview(message)
    // The first item is the series and the second the changed day, which can't be added by itself
    // on any server here. Stalwart doesn't accept the series either, as it would not preserve the
    // change.
    expect(items.map(({ canAdd }) => canAdd)).toEqual(isStalwart ? [false, false] : [true, false])
    expect(items[0]!.reason).toEqual(isStalwart ? expect.stringContaining('cannot be added here') : '')
  })

  test('matches a mailed entry with the one in the calendar', async () => {
    const uid = crypto.randomUUID()
    const organizerCalendarAddress = 'mailto:eve@tavro.test'
    // The stored event has the same UID as the message but Eve as its organizer. An equal UID
    // alone must not connect the two.
    const id = await put({ uid, title: 'Plans', start: '2032-05-03T10:00:00', organizerCalendarAddress })
    const { items } = await preview(receive('REQUEST', vevent(uid)))
    expect(items).toMatchObject([
      { match: null, canAdd: false, reason: expect.stringContaining('different organizer') },
    ])
    // Somebody who was given a series invites its former owner, who still has it.
    await put({ uid: `${uid}-given`, title: 'Plans', start: '2032-05-03T10:00:00' })
    expect((await preview(receive('REQUEST', vevent(`${uid}-given`)))).items).toMatchObject([
      { match: null, canAdd: false, reason: expect.stringContaining('an entry of your own') },
    ])

    // Turns the entry into a weekly meeting by Ben with Anna as a guest, so from here on it
    // matches messages from him.
    await change(id, {
      organizerCalendarAddress: 'mailto:ben@tavro.test',
      participants: {
        a: { '@type': 'Participant', calendarAddress: `mailto:${anna.login}`, roles: { required: true } },
      },
      recurrenceRule: { frequency: 'weekly', count: 3 },
    })
    const date = vevent(uid, ['RECURRENCE-ID;TZID=Europe/Berlin:20320510T100000'], '2032-05-10T10:00:00')
    // The message names one date, and the match is that date and not the series.
    expect((await preview(receive('REQUEST', date))).items).toMatchObject([
      { match: { event: { recurrenceId: '2032-05-10T10:00:00' }, canRespond: true } },
    ])
    // In the calendar, the date has been moved from 10 to 14 May. The cancellation still names the
    // 10th, and the card has to show where the user finds the date now.
    const moved = { title: 'Plans', duration: 'PT1H', start: '2032-05-14T10:00:00' }
    await change(id, { recurrenceOverrides: { '2032-05-10T10:00:00': moved } })
    expect((await preview(receive('CANCEL', date))).items).toMatchObject([{ match: { event: moved } }])
  })

  test('finds an occurrence that the message names in another time zone', async () => {
    const uid = crypto.randomUUID()
    await add(receive('REQUEST', vevent(uid, [weekly])))
    // 08:00 UTC on 10 May is 10:00 in Berlin, so this is the second date of the stored series
    // under another name.
    const inUtc = vevent(uid, ['RECURRENCE-ID:20320510T080000Z', 'DTSTART:20320510T080000Z', 'DURATION:PT1H'])
    // The id is translated into the local time of the series. Without this, the date would look
    // unknown or changed.
    expect((await preview(receive('REQUEST', inUtc))).items).toMatchObject([
      { match: { event: { recurrenceId: '2032-05-10T10:00:00' }, canRespond: true, isCurrent: true }, reason: '' },
    ])
  })

  test('finds a party until half past two in the night when clocks go forward', async () => {
    const uid = crypto.randomUUID()
    // Six and a half hours after 20:00 is 02:30 by the clock.
    const party = (date: string, ...lines: string[]) =>
      vevent(uid, [`DTSTART;TZID=Europe/Berlin:${date}T200000`, 'DURATION:PT6H30M', ...lines])
    await add(receive('REQUEST', party('20320320', weekly)))
    // In the night to 28 March 2032, clocks jump from 02:00 to 03:00, so 02:30 doesn't exist.
    // Searching for the date with an end at that time must not fail.
    const changed = party('20320327', 'RECURRENCE-ID;TZID=Europe/Berlin:20320327T200000', 'SUMMARY:Dance')
    expect((await preview(receive('REQUEST', changed))).items).toMatchObject([
      { match: { event: { recurrenceId: '2032-03-27T20:00:00' } } },
    ])
  })

  test.each([
    ['event', []],
    ['occurrence', ['RECURRENCE-ID;TZID=Europe/Berlin:20320503T120000']],
  ])('offers no update from an invitation that is older than the %s in the calendar', async (_, lines) => {
    const uid = crypto.randomUUID()
    // The sequence also sets the hour: 1 starts at 11:00, 2 at 12:00 and 3 at 13:00. Each version
    // therefore differs from the stored one in its time.
    const invite = (sequence: number, more: string[] = lines) =>
      receive('REQUEST', vevent(uid, [`SEQUENCE:${sequence}`, ...more], `2032-05-03T1${sequence}:00:00`))
    // For the occurrence, the calendar gets a series from 12:00 on 3 May. Its first date is the
    // one that the recurrence id names.
    await add(invite(2, lines.length > 0 ? [weekly] : []))
    for (const [sequence, isCurrent] of [
      [1, true],
      [3, false],
    ] as const) {
      const [item] = (await preview(invite(sequence))).items
      // Sequence 1 is below the stored 2, so there is nothing to update and the entry counts as
      // current. Sequence 3 is above it and offers an update. Both cards point to the latest
      // details.
      expect(item).toMatchObject({ match: { isCurrent }, reason: expect.stringContaining('its latest details') })
    }
  })

  test('says if a forwarded event has another time in the calendar', async () => {
    const uid = crypto.randomUUID()
    // Forwards an all-day event as a plain file, without organizer or guests. There is nobody
    // whose updates could be followed.
    const forward = (start: string, duration = 'P1W', sequence = 1) =>
      receive('PUBLISH', [
        'BEGIN:VEVENT',
        `UID:${uid}`,
        `SEQUENCE:${sequence}`,
        `DTSTART;VALUE=DATE:${start}`,
        `DURATION:${duration}`,
        'END:VEVENT',
      ])
    await add(forward('20320503'))
    // Seven days and one week are the same duration, so the different spelling is no difference.
    expect((await preview(forward('20320503', 'P7D'))).items).toMatchObject([{ match: { event: { uid } }, reason: '' }])
    // Same sequence but a day later. The user learns about it, but nothing is offered that would
    // overwrite the entry.
    expect((await preview(forward('20320504'))).items).toMatchObject([
      { match: { event: { uid } }, canAdd: false, reason: expect.stringContaining('another time') },
    ])
    // An older file must not replace what the organizer has changed since.
    expect((await preview(forward('20320504', 'P1W', 0))).items).toMatchObject([
      { match: { event: { uid } }, canAdd: false, reason: expect.stringContaining('its latest details') },
    ])
  })

  test('adds several occurrences of a meeting to which only the sender is invited', async () => {
    const uid = crypto.randomUUID()
    // The dates arrive one by one in separate messages, all with the same UID.
    for (const day of ['10', '17', '24']) {
      const recurrenceId = `RECURRENCE-ID;TZID=Europe/Berlin:203205${day}T100000`
      const forwarded = vevent(uid, [recurrenceId], `2032-05-${day}T10:00:00`)
      // The guest is an address that isn't Anna's, so the user has the dates without being invited
      // to them.
      const message = receive(
        'PUBLISH',
        forwarded.map((line) => line.replace('anna@', 'list@')),
      )
      // The dates that were added before have the same UID. They must not be taken for this one.
      expect(await add(message)).toMatchObject({ alreadyPresent: false })
      expect((await preview(message)).items).toMatchObject([{ canAdd: false, match: { isCurrent: true } }])
    }
  })

  test('adds several forwarded occurrences of a series, and then the series', async () => {
    const uid = crypto.randomUUID()
    const occurrence = (day: string) =>
      vevent(uid, [`RECURRENCE-ID;TZID=Europe/Berlin:203205${day}T100000`], `2032-05-${day}T10:00:00`)
    // The order matters: the series comes last, when two of its dates are already stored under its
    // UID.
    for (const lines of [occurrence('10'), occurrence('17'), vevent(uid, [weekly])]) {
      // Without organizer and guests, the events are plain entries and no invitations.
      const withoutPeople = lines.filter((line) => !/^(ORGANIZER|ATTENDEE)/.test(line))
      const message = receive('PUBLISH', withoutPeople)
      expect(await add(message)).toMatchObject({ alreadyPresent: false })
      // Only the last message has a rule. Its card must show the whole series and not one of the
      // single dates.
      const event = { recurring: lines.includes(weekly) }
      expect((await preview(message)).items).toMatchObject([{ event, canAdd: false, match: { isCurrent: true } }])
    }
  })

  test.each([
    ['the date that a guest declines', []],
    ['a date that the organizer has deleted', ['EXDATE;TZID=Europe/Berlin:20320510T100000']],
  ])('shows %s, although the reply has the start of the series', async (_, deleted) => {
    const uid = crypto.randomUUID()
    await add(receive('REQUEST', vevent(uid, [weekly, ...deleted])))
    // The reply is about 10 May, but its start is still 3 May, the beginning of the series.
    const reply = vevent(uid, ['RECURRENCE-ID;TZID=Europe/Berlin:20320510T100000'])
    // The day comes from the recurrence id. This also has to work for a deleted date, which the
    // stored series no longer contains.
    expect((await preview(receive('REPLY', reply))).items).toMatchObject([{ event: { start: '2032-05-10T10:00:00' } }])
  })

  test('shows when a date was that a guest has declined, although the organizer has moved it since', async () => {
    const uid = crypto.randomUUID()
    const date = (day: string) => vevent(uid, ['RECURRENCE-ID;TZID=Europe/Berlin:20320510T100000'], `${day}T10:00:00`)
    // In the calendar, the date planned for 10 May now takes place on the 12th.
    await add(receive('REQUEST', [...vevent(uid, [weekly]), ...date('2032-05-12')]))
    // A reply with the start of the series says nothing about the date, so the planned 10 May is
    // shown. A reply that names 11 May has its own answer. The 12th appears in neither case, since
    // the guest hadn't seen it.
    for (const [sent, start] of [
      ['2032-05-03', '2032-05-10T10:00:00'],
      ['2032-05-11', '2032-05-11T10:00:00'],
    ] as const)
      expect((await preview(receive('REPLY', date(sent)))).items).toMatchObject([{ event: { start } }])
  })

  test.each(['CANCEL', 'REPLY'])('shows that a %s without a rule is about a whole series', async (method) => {
    const uid = crypto.randomUUID()
    await add(receive('REQUEST', vevent(uid, [weekly])))
    // The message looks like one about a single event. That it concerns a series is only known
    // from the calendar.
    expect((await preview(receive(method, vevent(uid)))).items).toMatchObject([{ event: { recurring: true } }])
  })

  test('does not show the cancellation of one day of an all-day series as if it were about all of them', async () => {
    const uid = crypto.randomUUID()
    await add(receive('REQUEST', vevent(uid, ['DTSTART;VALUE=DATE:20320503', weekly])))
    const day = ['DTSTART;VALUE=DATE:20320510', 'RECURRENCE-ID;VALUE=DATE:20320510']
    // The counterpart to the test before: here the message names one day, so the series in the
    // calendar must not make it look like all of them.
    expect((await preview(receive('CANCEL', vevent(uid, day)))).items).toMatchObject([{ event: { recurring: false } }])
  })

  test('shows the first date of a series with its new time and place, or the next one if it was deleted', async () => {
    const uid = crypto.randomUUID()
    const series = vevent(uid, [weekly, 'LOCATION:Room 5'])
    // An exception for the first date itself, with another place. Its start is added per case.
    const first = ['RECURRENCE-ID;TZID=Europe/Berlin:20320503T100000', 'LOCATION:Café']
    const deleted = vevent(uid, [weekly, 'LOCATION:Room 5', 'EXDATE;TZID=Europe/Berlin:20320503T100000'])
    // In the first case, time and place of the first date are changed; in the second, only the
    // place is. In the third, 3 May is deleted, so the card begins with 10 May and keeps the place
    // of the series.
    for (const [file, start, location] of [
      [[...series, ...vevent(uid, first, '2032-05-03T15:00:00')], '2032-05-03T15:00:00', 'Café'],
      [[...series, ...vevent(uid, first)], '2032-05-03T10:00:00', 'Café'],
      [deleted, '2032-05-10T10:00:00', 'Room 5'],
    ] as const) {
      const { items } = await preview(receive('REQUEST', [...file]))
      expect(items[0]).toMatchObject({ event: { start, duration: 'PT1H', recurring: true }, locations: [location] })
    }
  })

  test('offers an update to somebody who has added the invitation of another guest before', async () => {
    const uid = crypto.randomUUID()
    const own = vevent(uid)
    // Leaves out the line with Anna's address, as in an invitation that was sent to another guest
    // and passed on.
    const forwarded = own.filter((line) => !line.includes(anna.login))
    await add(receive('REQUEST', forwarded))
    expect((await preview(receive('REQUEST', forwarded))).items).toMatchObject([{ match: { isCurrent: true } }])
    const message = receive('REQUEST', own)
    const { items } = await preview(message)
    // The message is not older and has the same time, but the stored entry has no Anna who could
    // respond. An update adds her.
    expect(items).toMatchObject([{ match: { canRespond: false, isCurrent: false }, reason: '' }])
    if (!isStalwart) return
    const selection = { messageId: message, partId: '', sourceRevision: items[0]!.sourceRevision }
    const updates = new CalendarMailUpdate(connection, accountId, accountId)
    const { targets } = await updates.preview(selection)
    // Confirms the update with the ids and revisions from its preview.
    await updates.apply(
      selection,
      targets.map(({ id, revision }) => ({ id, revision })),
    )
    // After the update, Anna is a guest in her own entry and can respond from the same message.
    expect((await preview(message)).items).toMatchObject([{ match: { canRespond: true, isCurrent: true } }])
  })

  test.each([
    ['without an event', [['BEGIN:VFREEBUSY', 'UID:1', 'END:VFREEBUSY']], 'CALENDAR_PARSE_FAILED'],
    ['six files', Array.from({ length: 6 }, () => vevent('six')), 'CALENDAR_FILE_TOO_MANY'],
    ['thousands of excluded occurrences', [vevent('dates', [`EXDATE:${daysInUtc(5001)}`])], 'CALENDAR_FILE_TOO_MANY'],
    [
      'a thousand occurrences with a long description',
      [vevent('text', [`DESCRIPTION:${'x'.repeat(100_000)}`, `RDATE:${daysInUtc(1000)}`])],
      'CALENDAR_FILE_TOO_MANY',
    ],
    ['no file', [], 'CALENDAR_FILE_GONE'],
  ])('rejects calendar files: %s', async (_, files, code) => {
    // The last large file is small by its number of dates but not by its result: 1,000 dates with
    // a description of 100,000 characters would expand to 100 million characters. It has to be
    // refused from the file alone.
    await expect(preview(receive('REQUEST', ...files))).rejects.toMatchObject({ code })
  })
})

/**
 * Lists consecutive days for an `EXDATE` or `RDATE` line. `daysInUtc(2)` gives
 * `20320503T080000Z,20320504T080000Z`. It is a function declaration because the table of the last
 * test calls it before this line is reached.
 */
function daysInUtc(count: number): string {
  // 08:00 UTC is 10:00 in Berlin in May, the time at which the events of `vevent` start by
  // default.
  const first = Temporal.PlainDateTime.from('2032-05-03T08:00')
  return Array.from({ length: count }, (_, days) => `${first.add({ days }).toString().replace(/[-:]/g, '')}Z`).join()
}
