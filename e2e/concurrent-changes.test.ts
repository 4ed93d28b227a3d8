/*
 * Repeats what a user does with contacts, events, invitations, tasks, drafts, files and imports, a
 * hundred or a thousand times each, while a second client keeps writing to the same account
 * directly on the mail server. The tests share one mail server, one Tavro server and one signed-in
 * client, all set up before the first test. Each test passes its steps to countErrors, which runs
 * them turn by turn, collects failures instead of stopping, and makes sure that the second client
 * was really busy. A test passes when no turn failed and, in several tests, when the final state
 * shows neither losses nor duplicates.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { type MailServer, startMailServer } from '../mailserver/server.ts'
import { TestClient } from '../mailserver/test-client.ts'
import { ann, ben } from '../mailserver/test-people.ts'
import type { CalendarList, EventEditorView, EventPage } from '../shared/calendar/calendar.ts'
import type { CalendarImportRecord } from '../shared/calendar/calendar-files.ts'
import type { InvitationView } from '../shared/calendar/calendar-mail.ts'
import type { TaskView } from '../shared/calendar/tasks.ts'
import type { ContactImportRecord, ContactPreviewItem } from '../shared/contacts/contact-files.ts'
import type { AddressBookItem, ContactEditorView, ContactPage } from '../shared/contacts/contacts.ts'
import type { FileActionResult, FilePage, UploadReceipt } from '../shared/files/files.ts'
import type { JsonObject } from '../shared/lib/json.ts'
import type { ImportOptions } from '../shared/mail/mail-transfer.ts'
import { Client, type Reply, startTavro, type Tavro, testServer } from './tavro.ts'
import { Importer } from './transfer.ts'
import { Writer } from './writer.ts'

const RUNS = 100
/**
 * The contact import builds its cards in blocks of 200, so 1000 means five files there. The event
 * import puts all 1000 into a single file.
 */
const IMPORT_COUNT = 1000
/** The pause between the changes of the other client. */
const WRITE_INTERVAL_MS = 20

/**
 * All tests work on this one account in turn, so objects left by an earlier test are still there
 * in the later ones. Each test therefore recognizes its own by a uid, a name or a subject.
 */
let mail: MailServer
let tavro: Tavro
let client: Client
let accountId: string
let other: OtherClient

beforeAll(async () => {
  // Thousands of requests follow without a pause, so rate limits would turn up as errors that have
  // nothing to do with concurrent changes. The message import looks up the folder "Old letters" by
  // its name.
  mail = await startMailServer({ accounts: [{ ...ann, mailboxes: [{ path: 'Old letters' }] }, ben], rateLimits: false })
  const sessionDirectory = mkdtempSync(join(tmpdir(), 'tavro-'))
  tavro = await startTavro([testServer(`${mail.url}/jmap/session`)], { sessionDirectory })
  client = new Client(tavro.url)
  accountId = (await client.signIn(ann.login, ann.password)).primaryAccountId
  // Must come after the mail server has started, because the field initializers of the class read
  // `mail`. The writing begins right here and goes on through all tests.
  other = new OtherClient()
})
afterAll(async () => {
  // The writer stops first, since its calls need the running mail server. The optional calls
  // matter when the setup failed halfway and some of these variables were never assigned.
  await other?.stop()
  await tavro?.close()
  await mail?.close()
})

/**
 * Maps each type that the other client creates to the type of its container. Files have none here
 * because they are created at the top level, with `parentId: null`.
 */
const PARENT_TYPES = { Email: 'Mailbox', ContactCard: 'AddressBook', CalendarEvent: 'Calendar', FileNode: undefined }

/** Another client of the same user, which constantly creates and changes messages, contacts, events and files. */
class OtherClient {
  readonly #client = new TestClient(mail, ann.login, ann.password)
  /**
   * Kept so that stop() can wait for the write in progress. If the loop has failed, awaiting this
   * also passes its error on.
   */
  readonly #running: Promise<void>
  #isStopped = false
  /**
   * Counts finished rounds, and also determines the type and the name of the next object.
   * countErrors compares two readings of it.
   */
  writes = 0

  constructor() {
    // A JMAP request has to declare the capabilities it uses. This must happen before #write() is
    // called, which sends its first request straight away.
    this.#client.using = [...this.#client.using, 'urn:ietf:params:jmap:calendars', 'urn:ietf:params:jmap:filenode']
    this.#running = this.#write()
  }

  /**
   * The flag is read only between two rounds, so this returns after the current write and its
   * pause have ended.
   */
  async stop(): Promise<void> {
    this.#isStopped = true
    await this.#running
  }

  async #write(): Promise<void> {
    // Holds the newest object of each type. Rounds 0 to 3 only create. From round 4 on, each round
    // also changes the object that was created four rounds earlier.
    const previousIds = new Map<string, string>()
    const parents = new Map<string, JsonObject>()
    // Looks up the first container of each type once, and stores it in the form that JMAP expects
    // for memberships, an object like `{ id: true }`.
    for (const type of Object.values(PARENT_TYPES))
      if (type)
        parents.set(type, { [(await this.#client.call<{ list: { id: string }[] }>(`${type}/get`)).list[0]!.id]: true })
    // The counter goes up after the pause, so a round counts only once its write has succeeded.
    for (; !this.#isStopped; this.writes++) {
      const name = `Other ${this.writes}`
      // The types take turns: round 5 gives 5 % 4 = 1, a contact.
      const type = (['Email', 'ContactCard', 'CalendarEvent', 'FileNode'] as const)[this.writes % 4]!
      // Creates one object and changes the previous one of that type in a single request, so that
      // one call causes two changes. Without `created` in the response, the remaining fields
      // become the error message.
      const { created, ...errorResponse } = await this.#client.call<{ created?: Record<string, { id: string }> }>(
        `${type}/set`,
        {
          create: { new: this.#createObject(type, name, parents.get(PARENT_TYPES[type] ?? '')) },
          ...(previousIds.has(type) && { update: { [previousIds.get(type)!]: this.#createPatch(type, name) } }),
        },
      )
      if (!created) throw new Error(JSON.stringify(errorResponse))
      previousIds.set(type, created.new!.id)
      await sleep(WRITE_INTERVAL_MS)
    }
  }

  #createObject(type: keyof typeof PARENT_TYPES, name: string, parents?: JsonObject): JsonObject {
    if (type === 'Email') {
      const bodyStructure = { type: 'text/plain', partId: 't' }
      return { mailboxIds: parents, subject: name, bodyStructure, bodyValues: { t: { value: name } } }
    }
    const uid = randomUUID()
    if (type === 'ContactCard')
      return { '@type': 'Card', version: '1.0', uid, name: { full: name }, addressBookIds: parents }
    if (type === 'FileNode') return { name, parentId: null }
    // Lies within `week`, so the events of the other client also appear in what listEvents()
    // reads, and the list grows while it is being read page by page.
    const time = { start: '2032-05-12T07:00:00', duration: 'PT1H', timeZone: 'UTC' }
    return { '@type': 'Event', uid, title: name, calendarIds: parents, ...time }
  }

  /**
   * Uses JMAP patch paths, which touch one property and leave its siblings alone. The name is that
   * of the current round: round 5 renames the contact "Other 1" to "Other 5 changed".
   */
  #createPatch(type: keyof typeof PARENT_TYPES, name: string): JsonObject {
    if (type === 'Email') return { 'keywords/$seen': true }
    if (type === 'ContactCard') return { 'name/full': `${name} changed` }
    return type === 'FileNode' ? { name: `${name} changed` } : { title: `${name} changed` }
  }
}

async function get<T>(path: string, query: Record<string, string> = {}): Promise<T> {
  // The query is spread last, so a caller could replace the account of the signed-in user.
  return expectSuccess(path, await client.get<T>(path, { accountId, ...query }))
}

async function post<T>(path: string, body: object): Promise<T> {
  return expectSuccess(path, await client.post<T>(path, { accountId, ...body }))
}

function expectSuccess<T>(path: string, { status, body }: Reply<T>): T {
  // The path, status and body all go into the message, because countErrors groups failures by
  // their text.
  if (status !== 200) throw new Error(`${path}: ${status} ${JSON.stringify(body)}`)
  return body
}

/** Repeats an action, and counts the errors by message. */
async function countErrors(times: number, act: (turn: number) => Promise<unknown>): Promise<Record<string, number>> {
  // Stays empty when every turn succeeds, which the tests compare with `{}`. If three turns fail
  // with the same message, it holds that message with the number 3, so a failed test shows what
  // went wrong and how often.
  const errors: Record<string, number> = {}
  const initialWrites = other.writes
  // The turns run one after another, so the only concurrency comes from the other client. A failed
  // turn does not prevent the next one.
  for (let turn = 0; turn < times; turn++)
    await act(turn).catch((error: unknown) => {
      errors[String(error)] = (errors[String(error)] ?? 0) + 1
    })
  // Checks that the other client has made changes in the meantime.
  expect(other.writes - initialWrites).toBeGreaterThan(10)
  return errors
}

const week = { after: '2032-05-10T00:00:00', before: '2032-05-17T00:00:00', timeZone: 'Europe/Berlin' }
/**
 * Friday of the week above, so that listEvents() finds what is saved with this time.
 */
const event = { allDay: false, start: '2032-05-14T10:00:00', end: '2032-05-14T11:00:00', timeZone: 'Europe/Berlin' }
const plain = {
  privacy: 'public',
  freeBusyStatus: 'busy',
  status: 'confirmed',
  isDraft: false,
  repeat: { mode: 'none' },
}

async function defaultCalendarId(): Promise<string> {
  return (await get<CalendarList>('api/calendars')).items[0]!.id
}

/**
 * Collects all pages of the week. The first request has no position. Each further one sends the
 * next position together with the `queryState` of the page before, so the request says which state
 * of the list it continues. It ends when `nextPosition` is null.
 */
async function listEvents(): Promise<EventPage['items']> {
  const items: EventPage['items'] = []
  for (let position: Record<string, string> = {}; ; ) {
    const page = await get<EventPage>('api/calendar-events', { ...week, ...position })
    items.push(...page.items)
    if (page.nextPosition === null) return items
    position = { position: String(page.nextPosition), queryState: page.queryState }
  }
}

// On a busy machine, repeating the steps a hundred times takes longer than the default.
describe('while another client constantly changes the account,', { timeout: 120_000 }, () => {
  test('finds, opens and saves a contact', async () => {
    const [book] = (await get<{ items: AddressBookItem[] }>('api/address-books')).items
    // Puts the card directly into the mail server, without going through Tavro, so Tavro has to
    // discover it by searching.
    mail
      .account(ann.login)
      .contacts.addCard([book!.id], { '@type': 'Card', version: '1.0', uid: 'ida', name: { full: 'Ida Pond' } })
    const errors = await countErrors(RUNS, async (turn) => {
      // Searches anew in every turn. The query still matches after a save, because the new names,
      // such as "Ida Pond 7", keep both words.
      const { items } = await get<ContactPage>('api/contacts', { subscribedOnly: 'true', query: 'ida pond' })
      const view = await get<ContactEditorView>('api/contact-editor', { id: items[0]!.id })
      // Sends back everything that the editor returned and replaces only the name, so each save
      // builds on what was read just before.
      await post('api/contact-action', { action: { kind: 'save', ...view, name: `Ida Pond ${turn}` } })
    })
    expect(errors).toEqual({})
  })

  test('shows a week and saves an event', async () => {
    const action = {
      kind: 'save',
      scope: 'series',
      title: 'Walk',
      ...event,
      ...plain,
      calendarIds: [await defaultCalendarId()],
    }
    // The test chooses the uid itself, so it can pick out its event among those of the other
    // client.
    const uid = `urn:uuid:${randomUUID()}`
    await post('api/calendar-event-action', { action: { ...action, uid } })
    const errors = await countErrors(RUNS, async (turn) => {
      const { id } = (await listEvents()).find((each) => each.uid === uid)!
      const view = await get<EventEditorView>('api/calendar-editor', { id, uid, scope: 'series' })
      // The id and revision come from the editor view that was just opened, not from the list, so
      // that the save refers to the version that was read.
      const target = { id: view.id, uid, revision: view.revision }
      await post('api/calendar-event-action', { action: { ...action, ...target, title: `Walk ${turn}` } })
    })
    expect(errors).toEqual({})
    // The array must have exactly one element, so a duplicate would fail as well as a missing
    // event. The title has to be that of the last turn, "Walk 99".
    expect((await listEvents()).filter((each) => each.uid === uid)).toMatchObject([{ title: `Walk ${RUNS - 1}` }])
  })

  test('responds to an invitation', async () => {
    // Ben needs a client of his own. The helpers get() and post() would add the account of Ann, so
    // his requests pass his account themselves.
    const organizer = new Client(tavro.url)
    const host = (await organizer.signIn(ben.login, ben.password)).primaryAccountId
    const [calendar] = (await organizer.get<CalendarList>('api/calendars', { accountId: host })).body.items
    const uid = `urn:uuid:${randomUUID()}`
    const attendees = [{ id: 'a', name: 'Ann', email: ann.login, optional: false, organizer: false }]
    const saved = await organizer.post('api/calendar-event-action', {
      accountId: host,
      action: {
        ...{ kind: 'save', uid, scope: 'series', title: 'Together', ...event, ...plain, calendarIds: [calendar!.id] },
        ...{ attendees, notifyParticipants: true },
      },
    })
    expect(saved).toMatchObject({ status: 200 })
    const invitation = async () => (await listEvents()).find((each) => each.uid === uid)
    // The invitation reaches Ann's calendar some time after Ben's save has been answered, so the
    // test waits for it before it reads the id.
    await expect.poll(invitation, { timeout: 10_000 }).toBeDefined()
    const { id } = (await invitation())!
    const errors = await countErrors(RUNS, async (turn) => {
      const view = await get<InvitationView>('api/calendar-invitation', { id, uid, scope: 'series' })
      if (!view.available) throw new Error('The invitation is gone.')
      // Takes out the fields that are only for display. What remains identifies the invitation and
      // goes back unchanged with the answer.
      const { available: _, participants, organizer: __, canRespond: ___, reason: ____, ...invitationFields } = view
      // Alternates so that each turn really changes the answer: turn 0 is tentative, turn 1
      // accepted, turn 2 tentative again.
      const status = turn % 2 ? 'accepted' : 'tentative'
      await post('api/calendar-respond', {
        action: { ...invitationFields, participantId: participants[0]!.participantId, status },
      })
    })
    expect(errors).toEqual({})
  })

  test('completes a task', async () => {
    const uid = `urn:uuid:${randomUUID()}`
    const time = { due: '2032-05-13T10:00:00', timeZone: 'Europe/Berlin' }
    const fields = {
      title: 'Water',
      ...time,
      allDay: false,
      done: false,
      priority: 0,
      calendarIds: [await defaultCalendarId()],
    }
    const { id } = await post<{ id: string }>('api/task-action', { action: { kind: 'save', uid, ...fields } })
    const errors = await countErrors(RUNS, async (turn) => {
      const occurrence = { id, uid, recurrenceId: '', ...time }
      const { baseId, revision } = await get<TaskView>('api/calendar-task', occurrence)
      // The action carries two ids: the one from the task view as `id`, and the one from the first
      // save as `selectionId`. `done` alternates, starting with true, so no turn repeats the state
      // of the one before.
      const action = { ...occurrence, id: baseId, selectionId: id, revision, done: turn % 2 === 0 }
      await post('api/calendar-task-status', { action })
    })
    expect(errors).toEqual({})
  })

  test('saves a draft and sends it once', async () => {
    const writer = new Writer(client, accountId)
    const errors = await countErrors(RUNS, async (turn) => {
      // Both saves of a turn share this draftId, and the second also passes the id from the first.
      // So the second save changes the draft instead of starting another.
      const text = { draftId: randomUUID(), to: ben.login, subject: `Letter ${turn}`, body: 'Hello' }
      const { id } = await writer.save(text)
      const result = await writer.send(await writer.save({ ...text, id, body: 'Hello there' }))
      // A result other than "accepted" is no exception by itself, so it is turned into one for
      // countErrors.
      if (result !== 'accepted') throw new Error(result)
    })
    expect(errors).toEqual({})
    // Reads Ben's messages on the mail server rather than trusting the responses. The subject
    // keeps other mail, such as that of the invitation test, out of the count.
    const received = () =>
      mail
        .account(ben.login)
        .messages.inOrder()
        .filter(({ source }) => source.includes('Subject: Letter '))
    await expect.poll(() => received().length, { timeout: 10_000 }).toBe(RUNS)
  })

  test('uploads and renames a file', async () => {
    const bytes = Buffer.from('Reeds')
    const errors = await countErrors(RUNS, async (turn) => {
      const name = `Reeds ${turn}.txt`
      // The body consists of the bare bytes of the file, so its size and name travel in the
      // address.
      const query = new URLSearchParams({ accountId, size: String(bytes.length), name })
      const { uploadId } = expectSuccess(
        'upload',
        await client.request<UploadReceipt>(`api/file-upload?${query}`, { method: 'POST', body: bytes }),
      )
      // Uploading only stores the bytes. The file appears through the first action, and the second
      // one renames it with the revision that the search returned. Each action has its own
      // operationId.
      const act = (action: object) => post<FileActionResult>('api/file-action', { action })
      const { id } = await act({ kind: 'upload', operationId: randomUUID(), uploadId, name, parentId: null })
      const { items } = await get<FilePage>('api/files', { query: name })
      await act({
        kind: 'update',
        operationId: randomUUID(),
        id,
        revision: items[0]!.revision,
        name: `Renamed ${name}`,
        parentId: null,
      })
    })
    expect(errors).toEqual({})
    expect((await get<FilePage>('api/files', { query: 'Renamed' })).total).toBe(RUNS)
  })

  test('imports a thousand messages once', { timeout: 600_000 }, async () => {
    const importer = new Importer(client, accountId)
    const { folders } = await get<ImportOptions>('api/mail-import-options')
    const mailboxId = folders.find(({ name }) => name === 'Old letters')!.id
    const errors = await countErrors(IMPORT_COUNT, async (turn) => {
      // Each step needs the result of the one before: the upload gives an uploadId, the review
      // turns it into an item, and executing the item imports the message. The empty line in the
      // text separates the header from the body.
      const { uploadId } = expectSuccess(
        'upload',
        await importer.upload('letter.eml', `Subject: Import ${turn}\r\n\r\nHello\r\n`),
      )
      const { item } = expectSuccess(
        'review',
        await importer.review({ uploadId, mailboxId, seen: true, useMessageDate: true }),
      )
      const { phase } = expectSuccess('execute', await importer.execute(item))
      // Comes before the phase is checked, so the upload is also released when the message was not
      // imported.
      await importer.post('release', { uploadId })
      if (phase !== 'imported') throw new Error(phase)
    })
    expect(errors).toEqual({})
    // The pattern has no `m` flag, so it matches only at the very start of a message, where the
    // imported ones have their subject. Other messages give null and are dropped by the empty
    // array.
    const subjects = mail
      .account(ann.login)
      .messages.inOrder()
      .flatMap(({ source }) => source.toString().match(/^Subject: Import \d+/) ?? [])
    // Two numbers tell losses from duplicates: a lost message gives 999 and 999, one imported
    // twice gives 1001 and 1000.
    expect([subjects.length, new Set(subjects).size]).toEqual([IMPORT_COUNT, IMPORT_COUNT])
  })

  test('imports a thousand contacts once', { timeout: 600_000 }, async () => {
    const [book] = (await get<{ items: AddressBookItem[] }>('api/address-books')).items
    const records: ContactImportRecord[] = []
    // Reads the cards in five files of 200 and joins their records in order. Card 3 of the second
    // file gets the number 200 + 3 and the uid "many-203".
    for (let first = 0; first < IMPORT_COUNT; first += 200) {
      const card = (index: number) =>
        `BEGIN:VCARD\r\nVERSION:4.0\r\nUID:many-${index}\r\nFN:Many ${index}\r\nEND:VCARD\r\n`
      const text = Array.from({ length: 200 }, (_, index) => card(first + index)).join('')
      const file = { format: 'vcard', text }
      records.push(...(await post<{ records: ContactImportRecord[] }>('api/contact-import-file', file)).records)
    }
    const errors = await countErrors(IMPORT_COUNT, async (turn) => {
      const preview = { records: [records[turn]], bookId: book!.id }
      const { items } = await post<{ items: ContactPreviewItem[] }>('api/contact-import-preview', preview)
      const [item] = items
      if (item?.error !== undefined) throw new Error(item.error)
      // The card and the operationId both come from the preview, so the entry is created exactly
      // as it was previewed.
      const { card, operationId } = item!
      await post('api/contact-import-entry', { action: { bookId: book!.id, mode: 'create', operationId, card } })
    })
    expect(errors).toEqual({})
  })

  test('imports a thousand events once', { timeout: 600_000 }, async () => {
    const calendarId = await defaultCalendarId()
    // These events are in June, outside `week`, so they do not lengthen the lists that
    // listEvents() reads.
    const events = Array.from({ length: IMPORT_COUNT }, (_, index) =>
      ['BEGIN:VEVENT', `UID:many-${index}`, `SUMMARY:Many ${index}`, 'DTSTART:20320612T100000Z', 'END:VEVENT'].join(
        '\r\n',
      ),
    )
    // The empty string at the end makes the last line end with a line break too.
    const text = ['BEGIN:VCALENDAR', ...events, 'END:VCALENDAR', ''].join('\r\n')
    const { records } = await post<{ records: CalendarImportRecord[] }>('api/calendar-import-file', {
      format: 'ics',
      text,
    })
    const errors = await countErrors(IMPORT_COUNT, async (turn) => {
      const record = records[turn]!
      // Records without an entry could not be read as an event. Their content becomes the error
      // message.
      if (!('entry' in record)) throw new Error(JSON.stringify(record))
      await post('api/calendar-import', {
        action: { entry: record.entry, calendarId, mode: 'create', reminders: false },
      })
    })
    expect(errors).toEqual({})
  })
})
