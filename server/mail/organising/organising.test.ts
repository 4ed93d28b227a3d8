/*
 * Runs the mail and folder actions against a mail server started for these tests, with faults and
 * other clients' changes put in between. One server and one connection serve the whole run, so
 * messages and folders made by one test are still there for the next, and tests deliver their own
 * letters. Requests go through the action classes, while results are checked in the server's store
 * as well as in the answer. Where it matters that nothing was written, or written once, a test
 * compares the count of write calls before and after.
 */
import { afterAll, beforeEach, describe, expect, onTestFinished, test } from 'vitest'
import type { Fault } from '../../../mailserver/faults.ts'
import { startMailServer } from '../../../mailserver/server.ts'
import { MAILBOX_RIGHTS } from '../../../mailserver/store/account.ts'
import type { Message } from '../../../mailserver/store/messages.ts'
import { allRights } from '../../../mailserver/store/sharing.ts'
import { anna, ben } from '../../../mailserver/test-people.ts'
import type { MembershipAction } from '../../../shared/mail/organising.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { withChanges, connectionFor } from '../../jmap/testing.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { MailboxActions } from './folder-management.ts'
import { MailActions } from './mail-actions.ts'

/**
 * Rate limits are off because all tests share this server; where a 429 is wanted, a test adds it
 * as a fault.
 */
const mail = await startMailServer({ accounts: [anna, ben], rateLimits: false })
/** Shared with Anna, unlike the folder around it. */
const plans = mail.account(ben.login).mailboxAt('Team/Plans')
// Anna gets every right on Plans but none here on Team, its parent, which the test of renaming a
// shared folder relies on.
plans.shareWith.set(mail.account(anna.login).id, allRights(MAILBOX_RIGHTS))
const service = await connectionFor(mail, anna)
const accountId = mail.account(anna.login).id
// A fault left over from one test would otherwise hit the first matching call of the next.
beforeEach(() => mail.faults.clear())
afterAll(() => mail.close())

const account = () => mail.account(anna.login)
const folder = (path: string) => account().mailboxAt(path).id
/**
 * The list of seen calls grows over the whole run, so a count means something only against one
 * taken earlier in the same test.
 */
const writes = (method: string) => mail.seen.filter(({ at }) => at === method).length

/**
 * Numbers the letters across all tests, so that no two share a subject or a Message-ID.
 */
let letters = 0
function letter(path = 'Inbox'): Message {
  const number = ++letters
  const source = `From: b@tavro.test\r\nSubject: Letter ${number}\r\nMessage-ID: <${number}@tavro.test>\r\n\r\nHello\r\n`
  return mail.deliver(anna.login, source, path)
}

// Each request names the folders in which the message was shown, and is refused when these no
// longer hold, unless its result is there already.
describe('folders and labels of a message', () => {
  // Sorted, because the order in which the store holds folder ids says nothing.
  const held = (message: Message) => [...account().messages.get(message.id)!.mailboxIds].sort()

  // The steps build on one another: each expects the folders that the one before left. The remove
  // step names them in the other order and the restore step names one target twice, as both lists
  // are compared as sets.
  test('change as asked, and a repeated request finds its result', async () => {
    const [inbox, home, odd] = [folder('Inbox'), folder('Home'), folder('Odd')]
    const message = letter()
    const { id } = message
    const steps: [MembershipAction, string[]][] = [
      [{ kind: 'move', id, sourceId: inbox, targetId: home, expectedMailboxIds: [inbox] }, [home]],
      [{ kind: 'add', id, targetId: odd, expectedMailboxIds: [home] }, [home, odd]],
      [{ kind: 'remove', id, targetId: home, expectedMailboxIds: [odd, home] }, [odd]],
      [{ kind: 'restore', id, targetIds: [inbox, inbox], expectedMailboxIds: [odd] }, [inbox]],
    ]
    // Every action is sent twice. The second time its expectedMailboxIds are out of date, yet it
    // is answered as unchanged, because the plan compares the wanted folders with the held ones
    // before it looks at what was shown. After the move, for example, Home without Inbox and with
    // Home is still just Home.
    for (const [action, after] of steps) {
      const mailboxIds = Object.fromEntries(after.map((mailboxId) => [mailboxId, true]))
      expect(await new MailActions(service, accountId).membership(action)).toMatchObject({ id, mailboxIds })
      expect(held(message)).toEqual(after.sort())
      expect(await new MailActions(service, accountId).membership(action)).toMatchObject({ unchanged: true })
    }
  })

  // The codes also pin down the order of the checks. Moving from Home to Drafts fails on both
  // counts, a source that does not hold the message and a forbidden target, and must report
  // MESSAGE_CHANGED because the comparison with what was shown comes before the permissions.
  test('are kept when the request is not sound', async () => {
    const [inbox, home, drafts] = [folder('Inbox'), folder('Home'), folder('Drafts')]
    const { id } = letter()
    const draft = letter('Drafts')
    // The keyword makes it a draft for the plan, not the folder: without $draft the last check to
    // fail would be the one on the Drafts folder, with MAILBOX_PERMISSION.
    account().messages.update(draft, draft.mailboxIds, new Set(['$draft']))
    const shown = { id, expectedMailboxIds: [inbox] }
    const before = writes('Email/set')
    // Later keys win over those spread from shown, so a row states only what differs. An unknown
    // target has no entry among the folders and so no rights, while an unknown message counts as
    // changed.
    for (const [action, code] of [
      [{ ...shown, kind: 'remove', targetId: inbox }, 'LAST_MEMBERSHIP'],
      [{ ...shown, kind: 'restore', targetIds: [] }, 'LAST_MEMBERSHIP'],
      [{ ...shown, kind: 'add', targetId: drafts }, 'MAILBOX_PERMISSION'],
      [{ ...shown, kind: 'add', targetId: 'gone' }, 'MAILBOX_PERMISSION'],
      [{ ...shown, kind: 'add', targetId: home, expectedMailboxIds: [home] }, 'MESSAGE_CHANGED'],
      [{ ...shown, kind: 'move', sourceId: home, targetId: drafts }, 'MESSAGE_CHANGED'],
      [{ ...shown, kind: 'add', id: 'gone', targetId: home }, 'MESSAGE_CHANGED'],
      [{ ...shown, kind: 'add', id: draft.id, targetId: home, expectedMailboxIds: [drafts] }, 'DRAFT_ACTION'],
      [{ ...shown, kind: 'move', targetId: home }, 'INVALID_ACTION'],
      [{ ...shown, kind: 'restore', targetIds: [''] }, 'INVALID_ACTION'],
    ] as const)
      await expect(new MailActions(service, accountId).membership(action), code).rejects.toMatchObject({ code })
    // Each refusal has to come from the check of the action or from the plan, both of which run
    // before the write.
    expect(writes('Email/set')).toBe(before)
  })
})

describe('flags and tags of a message', () => {
  // Expects the opposite of what it asks for, as a client does that shows the star's present
  // state.
  const star = (id: string, value = true) => ({ id, keyword: '$flagged', value, expectedValue: !value })

  // Drafts are bound to their folder when moved, but the plan for keywords makes no exception of
  // them.
  test('are set and cleared; drafts can be starred', async () => {
    const message = letter('Drafts')
    account().messages.update(message, message.mailboxIds, new Set(['$draft']))
    const keywords = () => [...account().messages.get(message.id)!.keywords].sort()
    // Both special characters of a JSON Pointer are in this tag: its patch path has to be
    // keywords/a~1b~0c, or the slash would be taken for a further level.
    const tag = { id: message.id, keyword: 'a/b~c', value: true, expectedValue: false }
    await new MailActions(service, accountId).flag(star(message.id))
    await new MailActions(service, accountId).tag(tag)
    expect(keywords()).toEqual(['$draft', '$flagged', 'a/b~c'])
    expect(await new MailActions(service, accountId).flag(star(message.id, false))).toMatchObject({
      keywords: { $draft: true, 'a/b~c': true },
    })
    // The answer above is matched in part only and would pass with the star still in it; the store
    // shows that it is gone.
    expect(keywords()).toEqual(['$draft', 'a/b~c'])
  })

  test('are found, shown and taken away as one, however other programs have written them', async () => {
    const message = letter()
    // Two spellings of one tag and a capital in another: IMAP and JMAP keywords ignore case, but a
    // patch has to name them as they are stored.
    account().messages.update(message, message.mailboxIds, new Set(['ToDo', 'todo', 'Home']))
    const reading = new ReadOnlyJmap(service, accountId)
    const { threadId } = (await reading.message(message.id)) as { threadId: string }
    // The same message read in four ways: alone, in its conversation and by two searches. Exactly
    // four rows also means that each search finds it once, in spite of the two spellings.
    const rows = [
      await reading.message(message.id),
      ...(await reading.conversation(threadId)).items,
      ...(await reading.messages({ search: { keyword: 'todo' } })).items,
      ...(await reading.messages({ search: { keyword: 'home' } })).items,
    ]
    expect(rows.map(({ keywords }) => keywords)).toEqual(Array(4).fill({ todo: true, home: true }))
    const off = { id: message.id, keyword: 'todo', value: false, expectedValue: true }
    expect(await new MailActions(service, accountId).tag(off)).toMatchObject({ keywords: { home: true } })
    expect([...account().messages.get(message.id)!.keywords]).toEqual(['Home'])
  })

  test('a busy server that answers no question ends the request alone', async () => {
    const { id } = letter()
    // Messages and folders are asked for together. The wait for the messages fails first, so
    // nobody gets to wait for the folders, whose failure must not go unhandled.
    mail.faults.add({ at: 'Email/get', effect: 'status', status: 429 })
    // An error that nobody waits for would end the whole server, and fails this run.
    await expect(new MailActions(service, accountId).flag(star(id))).rejects.toMatchObject({ status: 429 })
  })

  // The last column tells whether the change reached the store. A lost answer and a lost request
  // look the same to the caller, hence the same ACTION_UNCERTAIN with different values here.
  test.each<[string, Fault, { status: number; code: string }, boolean]>([
    ['a lost answer', { at: 'Email/set', effect: 'apply-then-drop' }, { status: 409, code: 'ACTION_UNCERTAIN' }, true],
    ['a lost request', { at: 'Email/set', effect: 'drop' }, { status: 409, code: 'ACTION_UNCERTAIN' }, false],
    ['a busy server', { at: 'Email/set', effect: 'status', status: 429 }, { status: 429, code: 'RATE_LIMITED' }, false],
    [
      'an ended sign-in',
      { at: 'Email/set', effect: 'status', status: 401 },
      { status: 401, code: 'AUTH_REQUIRED' },
      false,
    ],
  ])('%s is told and nothing is sent again', async (_, fault, failure, landed) => {
    const { id } = letter()
    const before = writes('Email/set')
    mail.faults.add(fault)
    await expect(new MailActions(service, accountId).flag(star(id))).rejects.toMatchObject(failure)
    // Exactly one write: only a change overtaken by another is tried again, since repeating an
    // uncertain one could do it twice.
    expect(writes('Email/set')).toBe(before + 1)
    const again = await new MailActions(service, accountId).flag(star(id))
    // The next request reads the store afresh. It finds the star set if the first write landed;
    // otherwise it sets it, and the answer has no unchanged at all, which counts as false.
    expect(again.unchanged ?? false).toBe(landed)
  })

  test('change although other mail arrives meanwhile, and give way to another client', async () => {
    const message = letter()
    // Runs the change just before a request with Email/set leaves, which is after the action has
    // read the state and before its write arrives.
    const meanwhile = (change: () => void) => {
      const fetcher: Fetcher = (url, init) => {
        if (String(init.body).includes('Email/set')) change()
        return fetch(url, init)
      }
      return new MailActions(withChanges(service, { fetcher }), accountId)
    }
    // Two letters overtake the first two writes, and the third goes through because the list is
    // then empty.
    const arriving = [letter, letter]
    await meanwhile(() => arriving.pop()?.()).flag(star(message.id))
    expect([...account().messages.get(message.id)!.keywords]).toEqual(['$flagged'])

    const [inbox, home, odd] = [folder('Inbox'), folder('Home'), folder('Odd')]
    // The first write is overtaken, and the second look finds the message in Home instead of
    // Inbox, so the move gives up rather than undo what the other client did.
    const archived = meanwhile(() => account().messages.update(message, new Set([home]), message.keywords))
    const move = { id: message.id, kind: 'move', sourceId: inbox, targetId: odd, expectedMailboxIds: [inbox] }
    await expect(archived.membership(move)).rejects.toMatchObject({ code: 'MESSAGE_CHANGED' })
    expect([...account().messages.get(message.id)!.mailboxIds]).toEqual([home])
    const unstar = star(message.id, false)
    // Here a letter comes in before every write. All 20 tries are overtaken, and the last one's
    // failure is the answer.
    await expect(meanwhile(letter).flag(unstar)).rejects.toMatchObject({ code: 'MESSAGE_CHANGED' })
    // The star is set, but the request says it was shown as not set: a plain mismatch, without
    // anything happening in between.
    await expect(new MailActions(service, accountId).flag({ ...unstar, expectedValue: false })).rejects.toMatchObject({
      code: 'MESSAGE_CHANGED',
    })
  })

  // Flags are limited to $seen and $flagged, and tags may not be one of these; the last row has a
  // sound keyword but a number for its value.
  test.each([
    ['flag', { keyword: '$draft' }],
    ['tag', { keyword: '$seen' }],
    ['tag', { keyword: 'Upper' }],
    ['tag', { keyword: 'fine', value: 1 }],
  ] as const)('%s refuses %j', async (kind, change) => {
    // The row is spread last, so that it replaces only the part it is about. The action is checked
    // before the first read, so the id need not exist.
    const action = { id: 'x', value: true, expectedValue: false, ...change }
    await expect(new MailActions(service, accountId)[kind](action)).rejects.toMatchObject({ code: 'INVALID_ACTION' })
  })

  test('change although another program takes others of them away, one after the other', async () => {
    // Ten of the twenty go, one before each write, so up to ten writes are overtaken and the
    // eleventh succeeds, well within the 20 tries. With 20 or more leaving, the tries would run
    // out.
    const letters = Array.from({ length: 20 }, () => letter())
    const leaving = letters.slice(0, 10)
    mail.faults.meanwhile = (method) => {
      if (method === 'Email/set' && leaving.length > 0) account().messages.remove(leaving.pop()!)
    }
    const { items } = await new MailActions(service, accountId).flags(letters.map(({ id }) => star(id)))
    // Refused items carry a code and the others do not, which gives false. The order is that of
    // the request, although the refusals were settled in different rounds.
    expect(items.map((item) => 'code' in item && item.code)).toEqual([
      ...Array(10).fill('MESSAGE_CHANGED'),
      ...Array(10).fill(false),
    ])
  })

  // The three messages changed beforehand stand for the three ways in which an item needs no
  // write: already there, moved elsewhere, and gone.
  test('change together in one write, and each is answered for itself', async () => {
    const [inbox, home] = [folder('Inbox'), folder('Home')]
    const letters = Array.from({ length: 600 }, () => letter())
    const move = ({ id }: Message) => ({
      id,
      kind: 'move',
      sourceId: inbox,
      targetId: home,
      expectedMailboxIds: [inbox],
    })
    const actions = letters.map(move)
    const [there, elsewhere, gone] = letters as [Message, Message, Message]
    // It lies in Home already, so its plan has no patch and it is answered as unchanged, even
    // though the request still shows it in Inbox.
    account().messages.update(there, new Set([home]), there.keywords)
    account().messages.update(elsewhere, new Set([folder('Odd')]), elsewhere.keywords)
    account().messages.remove(gone)
    const before = writes('Email/set')
    const { items } = await new MailActions(service, accountId).memberships(actions)
    expect(items.map(({ id }) => id)).toEqual(letters.map(({ id }) => id))
    expect(items[0]).toMatchObject({ unchanged: true })
    const changed = { status: 409, code: 'MESSAGE_CHANGED', message: expect.any(String) }
    // Compared in full, so a refused item has its id, status, code and message and nothing else.
    expect(items.slice(1, 3)).toEqual([
      { id: elsewhere.id, ...changed },
      { id: gone.id, ...changed },
    ])
    // The failures of the second and third message must not keep back the rest of their batch: 497
    // of its 500 are written, then the remaining 100.
    expect(items.slice(3).every((item) => 'mailboxIds' in item && item.mailboxIds[home])).toBe(true)
    // No more than 500 at once.
    expect(writes('Email/set')).toBe(before + 2)

    // The same id twice makes a set of one against a list of two. The whole request is refused,
    // because one answer per id could not tell the two apart.
    const twice = [actions[5], actions[5]]
    await expect(new MailActions(service, accountId).memberships(twice)).rejects.toMatchObject({
      code: 'INVALID_ACTION',
    })
  })

  // The write itself succeeds in both cases. Only reading the keywords again afterwards shows that
  // a new tag is missing.
  test('that the mail server drops without a word are told', async () => {
    const store = mail.account(ben.login)
    const [full, other] = ['Full', 'Other'].map((subject) =>
      mail.deliver(ben.login, `Subject: ${subject}\r\n\r\nHi\r\n`),
    )
    // These fill Ben's account with different tags; Anna's, which the other tests use, is left as
    // it is.
    const names = Array.from({ length: 99 }, (_, index) => `tag${index}`)
    store.messages.update(full!, full!.mailboxIds, new Set(names))
    const own = new MailActions(await connectionFor(mail, ben), store.id)
    const tag = (keyword: string) => own.tag({ id: other!.id, keyword, value: true, expectedValue: false })
    await expect(tag('one-more')).rejects.toMatchObject({ code: 'TAGS_FULL' })
    // This tag is in use on the other message already, so it adds no new name to the account and
    // is kept.
    expect(await tag('tag7')).toMatchObject({ keywords: { tag7: true } })
  })

  // The refusals come from the constructor, before there is a promise, so they are caught with
  // toThrow on a function instead of rejects.
  test('stay as they are where organising is off', () => {
    const off = withChanges(service, { settings: { mailActions: false } })
    const refusal = (code: string) => expect.objectContaining({ code })
    expect(() => new MailActions(off, accountId)).toThrow(refusal('ACTIONS_DISABLED'))
    expect(() => new MailActions(service, 'other')).toThrow(refusal('INVALID_ACCOUNT'))
  })
})

describe('folders', () => {
  const manage = (action: unknown) => new MailboxActions(service, accountId).manage(action)
  const named = (id: string) => account().mailboxes.get(id)
  // Takes down a folder's name and parent as a client would have seen them. Called before an
  // action is sent, it keeps the old values, which is what a repeated request carries.
  const shown = (path: string) => {
    const { id, name, parentId } = account().mailboxAt(path)
    return { id, expectedName: name, expectedParentId: parentId }
  }

  test('are made, renamed, moved and deleted, each found again by a repeated request', async () => {
    const create = { kind: 'create', name: ' Cafe\u0301 ', parentId: null }
    const { id } = await manage(create)
    expect(named(id)).toMatchObject({ name: 'Caf\u00e9', parentId: null })
    expect(await manage(create)).toEqual({ id, unchanged: true })

    const parentId = folder('Places')
    // Changes parent and case at once. The repeat still expects the old name and parent, but finds
    // the folder as wanted and is answered as unchanged.
    const move = { kind: 'update', ...shown('Caf\u00e9'), name: 'caf\u00e9', parentId }
    expect(await manage(move)).toEqual({ id })
    expect(named(id)).toMatchObject({ name: 'caf\u00e9', parentId })
    expect(await manage(move)).toEqual({ id, unchanged: true })

    const remove = { kind: 'delete', ...shown('Places/caf\u00e9') }
    expect(await manage(remove)).toEqual({ id })
    expect(named(id)).toBeUndefined()
    // A folder that is no longer there counts as deleted, not as an error.
    expect(await manage(remove)).toEqual({ id, unchanged: true })
  })

  test('leave no message behind that was just coming in', async () => {
    const id = folder('Leaving')
    const late = letter()
    // Puts the letter into the folder alone while the deletion is under way. If the folder went
    // with it, the letter would be in no folder; it has to end up in Inbox.
    mail.faults.meanwhile = (method) => {
      if (method === 'Email/changes') account().messages.update(late, new Set([id]), late.keywords)
    }
    expect(await manage({ kind: 'delete', ...shown('Leaving') })).toEqual({ id })
    expect([...account().messages.get(late.id)!.mailboxIds]).toEqual([folder('Inbox')])
  })

  test('become the archive of an account without one, be they there or not', async () => {
    const archive = { kind: 'create', name: 'Archive', parentId: null, role: 'archive' }
    // First made without a role; the same request with one then gives the role to the folder that
    // exists instead of refusing the name.
    const { id } = await manage({ ...archive, role: undefined })
    expect(named(id)).toMatchObject({ role: null })
    expect(await manage(archive)).toEqual({ id })
    expect(named(id)).toMatchObject({ role: 'archive' })
    // Once an account has an archive, asking for another under a different name returns the one it
    // has.
    expect(await manage({ ...archive, name: 'Other' })).toEqual({ id, unchanged: true })
  })

  test('are kept when the request is not sound', async () => {
    // Sets the scene: one folder with a message, one with only folders inside, and one whose name
    // the rows below try to take in other cases.
    letter('Full')
    folder('Top/Middle/Low')
    folder('Twin')
    const renamed = { kind: 'update', name: 'New', parentId: null }
    const before = writes('Mailbox/set')
    // A folder may go neither into itself nor into one further down, and one that holds only
    // folders is not empty either. An unknown id is a conflict when renaming, unlike when
    // deleting.
    for (const [action, code] of [
      [{ kind: 'delete', ...shown('Full') }, 'MAILBOX_NOT_EMPTY'],
      [{ kind: 'delete', ...shown('Top') }, 'MAILBOX_NOT_EMPTY'],
      [{ kind: 'delete', ...shown('Inbox') }, 'MAILBOX_PERMISSION'],
      [{ ...renamed, ...shown('Top'), parentId: folder('Top') }, 'MAILBOX_CYCLE'],
      [{ ...renamed, ...shown('Top'), parentId: folder('Top/Middle/Low') }, 'MAILBOX_CYCLE'],
      [{ ...renamed, ...shown('Top'), parentId: 'gone' }, 'MAILBOX_PERMISSION'],
      [{ ...renamed, ...shown('Top'), expectedName: 'Old' }, 'MAILBOX_CHANGED'],
      [{ ...renamed, ...shown('Top'), id: 'gone' }, 'MAILBOX_CHANGED'],
      [{ ...renamed, ...shown('Top'), name: 'TWIN' }, 'MAILBOX_EXISTS'],
      [{ kind: 'create', name: 'twin', parentId: null }, 'MAILBOX_EXISTS'],
      [{ kind: 'create', name: 'Inbox', parentId: null }, 'MAILBOX_EXISTS'],
      [{ kind: 'create', name: ' ', parentId: null }, 'INVALID_MAILBOX'],
      [{ kind: 'create', name: `${'x'.repeat(255)} `, parentId: null }, 'INVALID_MAILBOX'],
      [{ kind: 'create', name: 'x', parentId: null, sortOrder: -1 }, 'INVALID_MAILBOX'],
      [{ ...renamed, ...shown('Top'), sortOrder: 1 }, 'INVALID_MAILBOX'],
    ] as const)
      await expect(manage(action), JSON.stringify(action)).rejects.toMatchObject({ code })
    expect(writes('Mailbox/set')).toBe(before)
  })

  test('can be renamed where the folder around them is not shared', async () => {
    // Copied before the change, as plans is the store's own object and shows the new name
    // afterwards.
    const { id, name, parentId } = plans
    const rename = { kind: 'update', id, name: 'Ideas', parentId, expectedName: name, expectedParentId: parentId }
    expect(await new MailboxActions(service, mail.account(ben.login).id).manage(rename)).toEqual({ id })
    expect(plans).toMatchObject({ name: 'Ideas', parentId })
  })

  // A folder's own name must not count as taken when only its case changes.
  test('may change only the case of their name, or keep the one that they had', async () => {
    const rename = (path: string, name: string) => manage({ kind: 'update', ...shown(path), name, parentId: null })
    const id = folder('work')
    expect(await rename('work', 'Work')).toEqual({ id })
    expect(named(id)?.name).toBe('Work')

    // The mail server refuses the second name, after it took the one in between.
    const halfway: Fetcher = (url, init) => fetch(url, { ...init, body: String(init.body).replace('"WORK"', '""') })
    // The connection's fetcher spoils the name WORK on its way out, so that the step to the final
    // name fails while the one before it succeeds.
    const through = new MailboxActions(withChanges(service, { fetcher: halfway }), accountId)
    const back = { kind: 'update', ...shown('Work'), name: 'WORK', parentId: null }
    await expect(through.manage(back)).rejects.toMatchObject({ code: 'MAILBOX_REJECTED' })
    // The folder has its old name back and is not left with the one in between.
    expect(named(id)?.name).toBe('Work')
  })

  test('are made and renamed while mail comes in', async () => {
    let calls = 0
    mail.faults.meanwhile = (method) => {
      // A letter comes in at the first, fourth and seventh such call and so on, so a write that
      // was disturbed is followed by two that are not.
      if (method === 'Mailbox/set' && ++calls % 3 === 1) letter()
    }
    // Takes the hook away even when an expectation fails, which a line at the end of the test
    // would not.
    onTestFinished(() => {
      mail.faults.meanwhile = undefined
    })
    const { id } = await manage({ kind: 'create', name: 'busy', parentId: null })
    expect(await manage({ kind: 'update', ...shown('busy'), name: 'Busy', parentId: null })).toEqual({ id })
    expect(await manage({ kind: 'update', ...shown('Busy'), name: 'BUSY', parentId: null })).toEqual({ id })
    expect(named(id)?.name).toBe('BUSY')
  })

  test('are renamed by one of two tabs', async () => {
    // Both requests are built before either is answered and so expect the same old name. Which of
    // them wins is left open; the other must find the name changed.
    const both = await Promise.allSettled(
      ['One', 'Two'].map((name) => manage({ kind: 'update', ...shown('Shared name'), name, parentId: null })),
    )
    const failed = both.filter((result) => result.status === 'rejected')
    expect(failed.map(({ reason }) => reason.code)).toEqual(['MAILBOX_CHANGED'])
  })

  test('that were made although the answer was lost are found by the next try', async () => {
    const create = { kind: 'create', name: 'Lost', parentId: null }
    // The folder is made but the answer is lost, so the caller is told that it is uncertain.
    // Sending the same request again settles it without making a second folder.
    mail.faults.add({ at: 'Mailbox/set', effect: 'apply-then-drop' })
    await expect(manage(create)).rejects.toMatchObject({ code: 'MAILBOX_UNCERTAIN' })
    expect(await manage(create)).toEqual({ id: folder('Lost'), unchanged: true })
  })
})
