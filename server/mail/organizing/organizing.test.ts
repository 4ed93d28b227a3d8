/*
 * Checks changes to messages and folders through MailActions and MailboxActions against a mail
 * server that runs inside the test process. The tests prepare messages and folders directly in the
 * server's store, send an action over a real connection and compare both the result and the store.
 * Faults and replaced fetchers imitate lost responses, busy servers, other clients and the
 * peculiarities of certain mail servers. All tests share the server and mostly Anna's account, so
 * they use different folder names and compare write counts with an earlier count instead of zero.
 */
import { afterAll, beforeEach, describe, expect, onTestFinished, test } from 'vitest'
import type { Fault } from '../../../mailserver/faults.ts'
import { startMailServer } from '../../../mailserver/server.ts'
import { MAILBOX_RIGHTS } from '../../../mailserver/store/account.ts'
import type { Message } from '../../../mailserver/store/messages.ts'
import { allRights } from '../../../mailserver/store/sharing.ts'
import { ann, anna, ben } from '../../../mailserver/test-people.ts'
import type { MembershipAction } from '../../../shared/mail/organizing.ts'
import { emailId } from '../../bridge/ids.ts'
import { TestMailbox } from '../../bridge/imap/test-mailbox.ts'
import { connectionTo } from '../../bridge/testing.ts'
import type { Fetcher } from '../../jmap/protocol.ts'
import { connectionFor, withChanges } from '../../jmap/testing.ts'
import { ReadOnlyJmap } from '../reading/read-only-jmap.ts'
import { MailActions } from './mail-actions.ts'
import { MailboxActions } from './mailbox-actions.ts'

const mail = await startMailServer({ accounts: [ann, anna, ben], rateLimits: false })
/** Shared with Anna, unlike its parent folder. */
const plans = mail.account(ben.login).mailboxAt('Team/Plans')
// Done before Anna connects, so that her session can already list Ben's account.
plans.shareWith.set(mail.account(anna.login).id, allRights(MAILBOX_RIGHTS))
const connection = await connectionFor(mail, anna)
const accountId = mail.account(anna.login).id
beforeEach(() => mail.faults.clear())
afterAll(() => mail.close())

const account = () => mail.account(anna.login)
/**
 * Asking for a path is enough to have the folder, so some tests call this only to create one.
 */
const folder = (path: string) => account().mailboxAt(path).id
/**
 * Counts since the server started, so a test must take the number before its action and compare
 * the difference.
 */
const countWrites = (method: string) => mail.seen.filter(({ at }) => at === method).length

/**
 * Gives each message its own subject and Message-ID, so that separate messages don't end up in one
 * conversation.
 */
let messageCount = 0
function deliverMessage(path = 'Inbox'): Message {
  const number = ++messageCount
  const source = `From: b@tavro.test\r\nSubject: Letter ${number}\r\nMessage-ID: <${number}@tavro.test>\r\n\r\nHello\r\n`
  return mail.deliver(anna.login, source, path)
}

describe('folders and labels of a message', () => {
  // Looks the message up again by its id, since the given object may be older than the change.
  // Sorted because the order of folders means nothing.
  const folderIds = (message: Message) => [...account().messages.get(message.id)!.mailboxIds].sort()

  test('are changed, and a repeated request succeeds', async () => {
    const [inbox, home, odd] = [folder('Inbox'), folder('Home'), folder('Odd')]
    const message = deliverMessage()
    const { id } = message
    // Each step starts from the result of the one before: Inbox, Home, Home and Odd, Odd, Inbox.
    // The third lists the expected folders in another order and the last names its target twice,
    // and neither may matter.
    const steps: [MembershipAction, string[]][] = [
      [{ kind: 'move', id, sourceId: inbox, targetId: home, expectedMailboxIds: [inbox] }, [home]],
      [{ kind: 'add', id, targetId: odd, expectedMailboxIds: [home] }, [home, odd]],
      [{ kind: 'remove', id, targetId: home, expectedMailboxIds: [odd, home] }, [odd]],
      [{ kind: 'restore', id, targetIds: [inbox, inbox], expectedMailboxIds: [odd] }, [inbox]],
    ]
    for (const [action, after] of steps) {
      const mailboxIds = Object.fromEntries(after.map((mailboxId) => [mailboxId, true]))
      expect(await new MailActions(connection, accountId).membership(action)).toMatchObject({ id, mailboxIds })
      expect(folderIds(message)).toEqual(after.sort())
      // The expected folders of the repeated action are outdated by now. It succeeds because the
      // folders it would lead to are compared with the current ones first: adding Odd to Home and
      // Odd changes nothing.
      expect(await new MailActions(connection, accountId).membership(action)).toMatchObject({ unchanged: true })
    }
  })

  // Leaving Junk replaces $junk with $notjunk, except on the way to the trash, which says nothing
  // about the message being wanted. Entering Junk adds $junk only if there is an opposite keyword
  // to replace, so a message without keywords stays without. $deleted is dropped by a move, and
  // unrelated keywords such as work survive.
  test.each([
    ['Junk Mail', 'Inbox', ['$junk', 'work'], ['$notjunk', 'work']],
    ['Junk Mail', 'Deleted Items', ['$junk'], ['$junk']],
    ['Inbox', 'Junk Mail', ['nonjunk'], ['$junk']],
    ['Inbox', 'Junk Mail', [], []],
    ['Deleted Items', 'Inbox', ['$deleted', '$seen'], ['$seen']],
    ['Drafts', 'Deleted Items', [], []],
    ['Deleted Items', 'Drafts', [], []],
    // As in a colleague's Drafts, which has no role here.
    ['Home', 'Deleted Items', ['$draft'], ['$draft']],
    ['Deleted Items', 'Home', ['$draft'], ['$draft']],
  ])('after a move from %s to %s, the keywords %j become %j', async (from, to, before, after) => {
    const message = deliverMessage(from)
    // Written directly into the store, as if another program had set these keywords.
    account().messages.update(message, message.mailboxIds, new Set(before))
    const change = { targetIds: [folder(to)], expectedMailboxIds: [folder(from)] }
    // A restore names the resulting folders outright, so one form of action serves all rows.
    const result = await new MailActions(connection, accountId).membership({
      kind: 'restore',
      id: message.id,
      ...change,
    })
    expect(folderIds(message)).toEqual([folder(to)])
    expect([...account().messages.get(message.id)!.keywords].sort()).toEqual(after)
    // Compared separately from the store, because the resulting message and the patch for the
    // server are computed separately and could disagree.
    expect(Object.keys(result.keywords).sort()).toEqual(after)
  })

  test('a draft that another program has copied to the trash can be removed from Drafts', async () => {
    const message = deliverMessage('Drafts')
    const [drafts, trash] = [folder('Drafts'), folder('Deleted Items')]
    // The state halfway through a move by a program that copies first: the draft is in both
    // folders and marked for deletion.
    account().messages.update(message, new Set([drafts, trash]), new Set(['$draft', '$deleted']))
    // The trash already contains the draft, so no folder is added and only Drafts is removed. This
    // must still count as moving it to the trash, as drafts may not leave Drafts otherwise.
    const change = { targetIds: [trash], expectedMailboxIds: [drafts, trash] }
    await new MailActions(connection, accountId).membership({ kind: 'restore', id: message.id, ...change })
    expect(folderIds(message)).toEqual([trash])
  })

  test('are unchanged after an invalid request', async () => {
    const [inbox, home, drafts] = [folder('Inbox'), folder('Home'), folder('Drafts')]
    const { id } = deliverMessage()
    const draft = deliverMessage('Drafts')
    account().messages.update(draft, draft.mailboxIds, new Set(['$draft']))
    // Without the keyword $draft, only the role of its folder shows that this is a draft. Moving
    // it to Home is therefore refused with MAILBOX_PERMISSION and not with DRAFT_ACTION.
    const unmarkedDraft = deliverMessage('Drafts')
    const expected = { id, expectedMailboxIds: [inbox] }
    const fromDrafts = { sourceId: drafts, expectedMailboxIds: [drafts] }
    const before = countWrites('Email/set')
    // The codes also fix the order of the checks. An empty result is refused before anything else
    // about the folders, and a move from Home, where the message is not, counts as a changed
    // message although its target Drafts would not be permitted either. A target that does not
    // exist is treated like one without rights.
    for (const [action, code] of [
      [{ ...expected, kind: 'remove', targetId: inbox }, 'LAST_MEMBERSHIP'],
      [{ ...expected, kind: 'restore', targetIds: [] }, 'LAST_MEMBERSHIP'],
      [{ ...expected, kind: 'add', targetId: drafts }, 'MAILBOX_PERMISSION'],
      [{ ...expected, kind: 'add', targetId: 'gone' }, 'MAILBOX_PERMISSION'],
      [{ ...expected, kind: 'add', targetId: home, expectedMailboxIds: [home] }, 'MESSAGE_CHANGED'],
      [{ ...expected, kind: 'move', sourceId: home, targetId: drafts }, 'MESSAGE_CHANGED'],
      [{ ...expected, kind: 'add', id: 'gone', targetId: home }, 'MESSAGE_CHANGED'],
      [{ ...expected, kind: 'add', id: draft.id, targetId: home, expectedMailboxIds: [drafts] }, 'DRAFT_ACTION'],
      [{ kind: 'move', id: unmarkedDraft.id, ...fromDrafts, targetId: home }, 'MAILBOX_PERMISSION'],
      [{ ...expected, kind: 'move', targetId: home }, 'INVALID_ACTION'],
      [{ ...expected, kind: 'restore', targetIds: [''] }, 'INVALID_ACTION'],
    ] as const)
      await expect(new MailActions(connection, accountId).membership(action), code).rejects.toMatchObject({ code })
    // All of these requests must be refused before a write is sent.
    expect(countWrites('Email/set')).toBe(before)
  })
})

describe('flags and tags of a message', () => {
  // Expects the opposite of the new value, so the action stands for a real change: starring
  // expects an unstarred message, and unstarring a starred one.
  const star = (id: string, value = true) => ({ id, keyword: '$flagged', value, expectedValue: !value })

  test('are set and cleared, also for drafts', async () => {
    const message = deliverMessage('Drafts')
    account().messages.update(message, message.mailboxIds, new Set(['$draft']))
    const keywords = () => [...account().messages.get(message.id)!.keywords].sort()
    // Slash and tilde have a meaning in the paths of a patch and must be escaped, here as
    // keywords/a~1b~0c. Otherwise the slash would separate two levels.
    const tag = { id: message.id, keyword: 'a/b~c', value: true, expectedValue: false }
    await new MailActions(connection, accountId).flag(star(message.id))
    await new MailActions(connection, accountId).tag(tag)
    expect(keywords()).toEqual(['$draft', '$flagged', 'a/b~c'])
    expect(await new MailActions(connection, accountId).flag(star(message.id, false))).toMatchObject({
      keywords: { $draft: true, 'a/b~c': true },
    })
    // The comparison of the result above ignores additional keywords, so only this one proves that
    // the star is gone.
    expect(keywords()).toEqual(['$draft', 'a/b~c'])
  })

  test('ignore case when searched, shown and removed', async () => {
    const message = deliverMessage()
    // Two spellings of the same tag, and one tag with a capital letter that must survive the
    // removal of the other.
    account().messages.update(message, message.mailboxIds, new Set(['ToDo', 'todo', 'Home']))
    const reader = new ReadOnlyJmap(connection, accountId)
    const { threadId } = (await reader.message(message.id)) as { threadId: string }
    // Reads the same message in four ways. The later comparison expects four rows, so each list
    // must contain just this message, and no earlier test may leave these tags on another one.
    const rows = [
      await reader.message(message.id),
      ...(await reader.conversation(threadId)).items,
      ...(await reader.messages({ search: { keyword: 'todo' } })).items,
      ...(await reader.messages({ search: { keyword: 'home' } })).items,
    ]
    expect(rows.map(({ keywords }) => keywords)).toEqual(Array(4).fill({ todo: true, home: true }))
    const off = { id: message.id, keyword: 'todo', value: false, expectedValue: true }
    expect(await new MailActions(connection, accountId).tag(off)).toMatchObject({ keywords: { home: true } })
    expect([...account().messages.get(message.id)!.keywords]).toEqual(['Home'])
  })

  test('a busy server only makes the request fail', async () => {
    const { id } = deliverMessage()
    // Refuses the reading of the message that a change depends on. The status must reach the
    // caller as it is.
    mail.faults.add({ at: 'Email/get', effect: 'status', status: 429 })
    // An unhandled rejection would stop the whole server, and makes this run fail.
    await expect(new MailActions(connection, accountId).flag(star(id))).rejects.toMatchObject({ status: 429 })
  })

  // The last column tells whether the server carried out the write. A lost response and a lost
  // request look the same to the client, so both are reported as uncertain although only the first
  // one changed the message.
  test.each<[string, Fault, { status: number; code: string }, boolean]>([
    [
      'a lost response',
      { at: 'Email/set', effect: 'apply-then-drop' },
      { status: 409, code: 'ACTION_UNCERTAIN' },
      true,
    ],
    ['a lost request', { at: 'Email/set', effect: 'drop' }, { status: 409, code: 'ACTION_UNCERTAIN' }, false],
    ['a busy server', { at: 'Email/set', effect: 'status', status: 429 }, { status: 429, code: 'RATE_LIMITED' }, false],
    [
      'an expired sign-in',
      { at: 'Email/set', effect: 'status', status: 401 },
      { status: 401, code: 'AUTH_REQUIRED' },
      false,
    ],
  ])('%s is reported and the write not repeated', async (_, fault, failure, isApplied) => {
    const { id } = deliverMessage()
    const before = countWrites('Email/set')
    mail.faults.add(fault)
    await expect(new MailActions(connection, accountId).flag(star(id))).rejects.toMatchObject(failure)
    // Exactly one attempt, even where the outcome is unknown.
    expect(countWrites('Email/set')).toBe(before + 1)
    // The fault strikes only once, so this attempt gets through and reveals what the first one
    // did.
    const again = await new MailActions(connection, accountId).flag(star(id))
    // A result without unchanged means that this attempt had to write, so the first one was not
    // applied.
    expect(again.unchanged ?? false).toBe(isApplied)
  })

  test('are changed while other mail arrives, but not if another client has changed them', async () => {
    const message = deliverMessage()
    // Runs the change right before a write is sent, when the message has already been read. This
    // is the gap in which another client can interfere.
    const actionsDuring = (change: () => void) => {
      const fetcher: Fetcher = (url, init) => {
        // The body is searched as text, so the change runs before each request that contains a
        // write, including repeated ones.
        if (String(init.body).includes('Email/set')) change()
        return fetch(url, init)
      }
      return new MailActions(withChanges(connection, { fetcher }), accountId)
    }
    // Disturbs at most two writes. Afterwards the list is empty and pop returns undefined, so a
    // further attempt goes through.
    const deliveries = [deliverMessage, deliverMessage]
    await actionsDuring(() => deliveries.pop()?.()).flag(star(message.id))
    expect([...account().messages.get(message.id)!.keywords]).toEqual(['$flagged'])

    const [inbox, home, odd] = [folder('Inbox'), folder('Home'), folder('Odd')]
    // The other client moves the message to Home, so the expected Inbox is no longer true. The
    // move must be given up, not applied to the new state.
    const actions = actionsDuring(() => account().messages.update(message, new Set([home]), message.keywords))
    const move = { id: message.id, kind: 'move', sourceId: inbox, targetId: odd, expectedMailboxIds: [inbox] }
    await expect(actions.membership(move)).rejects.toMatchObject({ code: 'MESSAGE_CHANGED' })
    expect([...account().messages.get(message.id)!.mailboxIds]).toEqual([home])
    const unstar = star(message.id, false)
    // Mail arrives before each write here, without an end, so the attempts have to stop at some
    // point and report a change.
    await expect(actionsDuring(deliverMessage).flag(unstar)).rejects.toMatchObject({ code: 'MESSAGE_CHANGED' })
    // The message is starred but the request expects it not to be, so it is refused even without
    // any interference.
    await expect(
      new MailActions(connection, accountId).flag({ ...unstar, expectedValue: false }),
    ).rejects.toMatchObject({
      code: 'MESSAGE_CHANGED',
    })
  })

  test.each([
    ['flag', { keyword: '$draft' }],
    ['tag', { keyword: '$seen' }],
    ['tag', { keyword: 'Upper' }],
    ['tag', { keyword: 'fine', value: 1 }],
  ] as const)('%s rejects %j', async (kind, change) => {
    // The id belongs to no message. The form of the action is checked first, so INVALID_ACTION
    // must come before any complaint about that.
    const action = { id: 'x', value: true, expectedValue: false, ...change }
    await expect(new MailActions(connection, accountId)[kind](action)).rejects.toMatchObject({ code: 'INVALID_ACTION' })
  })

  test('are changed while another program deletes other messages one by one', async () => {
    const messages = Array.from({ length: 20 }, () => deliverMessage())
    // A copy, so that taking messages from it below leaves the full list for the comparison
    // intact.
    const leaving = messages.slice(0, 10)
    // Each write finds one more message deleted, up to ten times, so a single conflict must not
    // use up the whole request.
    mail.faults.meanwhile = (method) => {
      if (method === 'Email/set' && leaving.length > 0) account().messages.remove(leaving.pop()!)
    }
    const { items } = await new MailActions(connection, accountId).flags(messages.map(({ id }) => star(id)))
    // Gives the code of a failed item and false for a successful one. The results keep the order
    // of the request: the ten deleted messages come first.
    expect(items.map((item) => 'code' in item && item.code)).toEqual([
      ...Array(10).fill('MESSAGE_CHANGED'),
      ...Array(10).fill(false),
    ])
  })

  test('are changed if somebody else writes one of the messages at the same moment', async () => {
    const messages = [deliverMessage(), deliverMessage()]
    const [, contested] = messages as [Message, Message]
    // The number of writes that meet a conflict. The comparison below happens before the
    // decrement, so with 1 the first write is disturbed and the second, at 0, goes through. The
    // counter is then negative, so it must be set again before the next round.
    let conflicts = 1
    let isBusyAfterwards = false
    // As Stalwart responds.
    const notUpdated = {
      [contested.id]: { type: 'forbidden', description: 'Another process modified this message, please try again.' },
    }
    // Imitates a write that succeeds for all messages but one: the contested one is taken out of
    // the request, the rest is really sent, and the refusal is added to the response.
    const fetcher: Fetcher = async (url, init) => {
      const request = JSON.parse(String(init.body))
      const write = request.methodCalls.find(([method]: string[]) => method === 'Email/set')
      // Requests without a write pass first and don't count as conflicts.
      if (!write || conflicts-- === 0) return fetch(url, init)
      delete write[1].update[contested.id]
      const response = await (await fetch(url, { ...init, body: JSON.stringify(request) })).json()
      // Relies on the write being the first call of its request.
      response.methodResponses[0][1].notUpdated = notUpdated
      // Makes the next reading of messages fail, so the state of the contested message cannot be
      // determined after its refusal.
      if (isBusyAfterwards) mail.faults.add({ at: 'Email/get', effect: 'status', status: 429 })
      return Response.json(response)
    }
    const actions = new MailActions(withChanges(connection, { fetcher }), accountId)
    const { items } = await actions.flags(messages.map(({ id }) => star(id)))
    expect(items).toMatchObject(messages.map(({ id }) => ({ id, keywords: { $flagged: true } })))
    // The refused message was tried again, so both are starred in the store too.
    expect(messages.map(({ id }) => [...account().messages.get(id)!.keywords])).toEqual([['$flagged'], ['$flagged']])

    conflicts = 1
    isBusyAfterwards = true
    const { items: unstarred } = await actions.flags(messages.map(({ id }) => star(id, false)))
    // The first message was already written and keeps its success. The failed reading only becomes
    // the result of the contested one.
    expect(unstarred.map((item) => 'code' in item)).toEqual([false, true])
  })

  test('of many messages are changed in one write, with a result for each', async () => {
    const [inbox, home] = [folder('Inbox'), folder('Home')]
    // More than one batch, so the results of two writes have to be joined.
    const messages = Array.from({ length: 600 }, () => deliverMessage())
    const move = ({ id }: Message) => ({
      id,
      kind: 'move',
      sourceId: inbox,
      targetId: home,
      expectedMailboxIds: [inbox],
    })
    const actions = messages.map(move)
    // The first three messages no longer are where the request expects them: one is already in
    // Home, one was moved elsewhere and one is deleted.
    const [moved, inOtherFolder, deleted] = messages as [Message, Message, Message]
    account().messages.update(moved, new Set([home]), moved.keywords)
    account().messages.update(inOtherFolder, new Set([folder('Odd')]), inOtherFolder.keywords)
    account().messages.remove(deleted)
    const before = countWrites('Email/set')
    const { items } = await new MailActions(connection, accountId).memberships(actions)
    // One result for each action, in the order of the request, across batches and failures.
    expect(items.map(({ id }) => id)).toEqual(messages.map(({ id }) => id))
    expect(items[0]).toMatchObject({ unchanged: true })
    const changed = { status: 409, code: 'MESSAGE_CHANGED', message: expect.any(String) }
    // Conflicts become items of the result with their own status and code. They don't make the
    // request fail for the other messages.
    expect(items.slice(1, 3)).toEqual([
      { id: inOtherFolder.id, ...changed },
      { id: deleted.id, ...changed },
    ])
    expect(items.slice(3).every((item) => 'mailboxIds' in item && item.mailboxIds[home])).toBe(true)
    // In batches of 500.
    expect(countWrites('Email/set')).toBe(before + 2)

    // Naming a message twice invalidates the whole request, not just the second mention.
    const twice = [actions[5], actions[5]]
    await expect(new MailActions(connection, accountId).memberships(twice)).rejects.toMatchObject({
      code: 'INVALID_ACTION',
    })
  })

  test('that the mail server silently ignores are reported', async () => {
    // Uses Ben's account, because the tags that fill it up would get in the way of other tests in
    // Anna's.
    const store = mail.account(ben.login)
    const [full, other] = ['Full', 'Other'].map((subject) =>
      mail.deliver(ben.login, `Subject: ${subject}\r\n\r\nHi\r\n`),
    )
    // With these 99 tags the mailbox takes no new keyword, even on another message. One that it
    // already knows, such as tag7, can still be set.
    const names = Array.from({ length: 99 }, (_, index) => `tag${index}`)
    store.messages.update(full!, full!.mailboxIds, new Set(names))
    const actions = new MailActions(await connectionFor(mail, ben), store.id)
    const tag = (keyword: string) => actions.tag({ id: other!.id, keyword, value: true, expectedValue: false })
    await expect(tag('one-more')).rejects.toMatchObject({ code: 'TAGS_FULL' })
    expect(await tag('tag7')).toMatchObject({ keywords: { tag7: true } })
  })

  test('cannot be added at a provider that stores none', async () => {
    // The only flag that this folder can store permanently is the one for read messages, so a tag
    // would be lost.
    const mailbox = new TestMailbox({ INBOX: { permanentFlags: new Set(['\\Seen']) } })
    mailbox.deliver('INBOX', 'Subject: Hello\r\n\r\nHello\r\n')
    const provider = await connectionTo(mailbox)
    // Ids of a bridged mailbox are made from the folder, its UIDVALIDITY and the UID. The only
    // message delivered to the folder has UID 1.
    const id = emailId({ path: 'INBOX', uidValidity: mailbox.folders.get('INBOX')!.uidValidity, uid: 1 })
    const tag = { id, keyword: 'work', value: true, expectedValue: false }
    await expect(new MailActions(provider, provider.session.primaryAccountId).tag(tag)).rejects.toMatchObject({
      message: 'This mail server cannot store tags.',
    })
  })

  test('cannot be changed if organizing is disabled', () => {
    const disabled = withChanges(connection, { settings: { mailActions: false } })
    const refusal = (code: string) => expect.objectContaining({ code })
    // The constructor itself throws, before there is a promise, hence a function to call instead
    // of a rejection.
    expect(() => new MailActions(disabled, accountId)).toThrow(refusal('ACTIONS_DISABLED'))
    expect(() => new MailActions(connection, 'other')).toThrow(refusal('INVALID_ACCOUNT'))
  })
})

describe('folders', () => {
  const manage = (action: unknown) => new MailboxActions(connection, accountId).manage(action)
  const folderById = (id: string) => account().mailboxes.get(id)
  // Describes a folder as the user last saw it. The values are read when the action is built, so
  // they are outdated when the same action is sent again.
  const folderReference = (path: string) => {
    const { id, name, parentId } = account().mailboxAt(path)
    return { id, expectedName: name, expectedParentId: parentId }
  }

  test('are created, renamed, moved and deleted, and repeated requests succeed', async () => {
    // The name has spaces around it and an e followed by a combining accent. It is stored without
    // the spaces and with the single character for the accented letter.
    const create = { kind: 'create', name: ' Cafe\u0301 ', parentId: null }
    const { id } = await manage(create)
    expect(folderById(id)).toMatchObject({ name: 'Caf\u00e9', parentId: null })
    // The name is normalized before it is compared, so the repeated request finds the folder
    // instead of creating a second one.
    expect(await manage(create)).toEqual({ id, unchanged: true })

    const parentId = folder('Places')
    // Changes the parent and the case of the name in one action.
    const move = { kind: 'update', ...folderReference('Caf\u00e9'), name: 'caf\u00e9', parentId }
    expect(await manage(move)).toEqual({ id })
    expect(folderById(id)).toMatchObject({ name: 'caf\u00e9', parentId })
    // Still expects the old name and parent, but the folder already is as requested, so this is no
    // conflict.
    expect(await manage(move)).toEqual({ id, unchanged: true })

    const remove = { kind: 'delete', ...folderReference('Places/caf\u00e9') }
    expect(await manage(remove)).toEqual({ id })
    expect(folderById(id)).toBeUndefined()
    // A folder that no longer exists counts as deleted.
    expect(await manage(remove)).toEqual({ id, unchanged: true })
  })

  test('are deleted without losing a message that arrives at the same time', async () => {
    const id = folder('Leaving')
    const lateMessage = deliverMessage()
    // Puts the message into the folder while it is being deleted, after the action was requested.
    // The folder is its only one, so deleting it carelessly would take the message along.
    mail.faults.meanwhile = (method) => {
      if (method === 'Email/changes') account().messages.update(lateMessage, new Set([id]), lateMessage.keywords)
    }
    expect(await manage({ kind: 'delete', ...folderReference('Leaving') })).toEqual({ id })
    // The late message was moved to the Inbox before the folder disappeared.
    expect([...account().messages.get(lateMessage.id)!.mailboxIds]).toEqual([folder('Inbox')])
  })

  test('become the archive if there is none, whether they exist or not', async () => {
    const archive = { kind: 'create', name: 'Archive', parentId: null, role: 'archive' }
    // First creates an ordinary folder of this name, without the role.
    const { id } = await manage({ ...archive, role: undefined })
    expect(folderById(id)).toMatchObject({ role: null })
    // The existing folder gets the role instead of a second one being created. The result lacks
    // unchanged because the role had to be written.
    expect(await manage(archive)).toEqual({ id })
    expect(folderById(id)).toMatchObject({ role: 'archive' })
    // There is an archive by now, so it is returned even though the request asks for another name.
    expect(await manage({ ...archive, name: 'Other' })).toEqual({ id, unchanged: true })
  })

  test('are unchanged after an invalid request', async () => {
    // Prepares a folder with a message, one with folders below it, and one whose name is taken.
    deliverMessage('Full')
    folder('Top/Middle/Low')
    folder('Twin')
    // Combined with a folder reference, which has no name or parentId of its own, so spreading it
    // does not overwrite these two.
    const renamed = { kind: 'update', name: 'New', parentId: null }
    const before = countWrites('Mailbox/set')
    // Moving a folder into itself or into one further down would cut it off from the tree, so both
    // are refused as a cycle. Names are compared without regard to case: TWIN and twin both
    // collide with Twin.
    for (const [action, code] of [
      [{ kind: 'delete', ...folderReference('Full') }, 'MAILBOX_NOT_EMPTY'],
      [{ kind: 'delete', ...folderReference('Top') }, 'MAILBOX_NOT_EMPTY'],
      [{ kind: 'delete', ...folderReference('Inbox') }, 'MAILBOX_PERMISSION'],
      [{ ...renamed, ...folderReference('Top'), parentId: folder('Top') }, 'MAILBOX_CYCLE'],
      [{ ...renamed, ...folderReference('Top'), parentId: folder('Top/Middle/Low') }, 'MAILBOX_CYCLE'],
      [{ ...renamed, ...folderReference('Top'), parentId: 'gone' }, 'MAILBOX_PERMISSION'],
      [{ ...renamed, ...folderReference('Top'), expectedName: 'Old' }, 'MAILBOX_CHANGED'],
      [{ ...renamed, ...folderReference('Top'), id: 'gone' }, 'MAILBOX_CHANGED'],
      [{ ...renamed, ...folderReference('Top'), name: 'TWIN' }, 'MAILBOX_EXISTS'],
      [{ kind: 'create', name: 'twin', parentId: null }, 'MAILBOX_EXISTS'],
      [{ kind: 'create', name: 'Inbox', parentId: null }, 'MAILBOX_EXISTS'],
      [{ kind: 'create', name: ' ', parentId: null }, 'INVALID_MAILBOX'],
      [{ kind: 'create', name: `${'x'.repeat(255)} `, parentId: null }, 'INVALID_MAILBOX'],
      [{ kind: 'create', name: 'x', parentId: null, sortOrder: -1 }, 'INVALID_MAILBOX'],
      [{ ...renamed, ...folderReference('Top'), sortOrder: 1 }, 'INVALID_MAILBOX'],
    ] as const)
      await expect(manage(action), JSON.stringify(action)).rejects.toMatchObject({ code })
    // None of the refusals may have cost a write.
    expect(countWrites('Mailbox/set')).toBe(before)
  })

  test('can be renamed if their parent is not shared', async () => {
    // The parent belongs to the part of Ben's account that Anna cannot see. Keeping it must not be
    // treated as a move to an unavailable folder.
    const { id, name, parentId } = plans
    const rename = { kind: 'update', id, name: 'Ideas', parentId, expectedName: name, expectedParentId: parentId }
    expect(await new MailboxActions(connection, mail.account(ben.login).id).manage(rename)).toEqual({ id })
    // This is the folder object of the store itself, so it shows the new name without being looked
    // up again.
    expect(plans).toMatchObject({ name: 'Ideas', parentId })
  })

  // The last column is what the result says about visibility, where undefined means that the new
  // folder is as visible as the one above. Only a creator who may manage sharing can pass the
  // access on.
  test.each([
    ['only to the owner and their creator, who may not manage sharing', anna, { mayShare: false }, 'creatorAndOwner'],
    ['to everybody who may use the folder above', anna, { mayShare: true }, undefined],
    ['only to the owner who creates them', ben, { mayShare: true }, 'owner'],
  ])('in a shared folder are visible %s', async (_, creator, right, expected) => {
    const owner = mail.account(ben.login)
    const club = owner.mailboxAt('Club')
    // Everybody on the list of Club gets the same rights, so the rows differ only in the creator
    // and in mayShare.
    const rights = { ...allRights(MAILBOX_RIGHTS), ...right }
    // Stalwart rejects each list with somebody whose account was deleted.
    for (const id of ['deleted', mail.account(ann.login).id, accountId]) club.shareWith.set(id, rights)
    const creatorConnection = await connectionFor(mail, creator)
    // All rows create their folder in the same Club, so the name contains the creator and the
    // right to avoid a collision.
    const { id, visibleTo } = await new MailboxActions(creatorConnection, owner.id).manage({
      kind: 'create',
      name: `Minutes of ${creator.login} ${right.mayShare}`,
      parentId: club.id,
    })
    const { items } = await new ReadOnlyJmap(creatorConnection, owner.id).mailboxes()
    // Whoever else can see the folder, its creator must have the same rights in it as in Club.
    expect(items.find((folder) => folder.id === id)).toMatchObject({ myRights: rights })
    // Ann may use Club but creates nothing, so her access shows whether the list was passed on.
    expect(owner.mailboxes.get(id)!.shareWith.has(mail.account(ann.login).id)).toBe(!expected)
    expect(visibleTo).toBe(expected)
  })

  test('in a folder that is shared with a group are only visible to its members', async () => {
    const owner = mail.account(ben.login)
    const choir = owner.mailboxAt('Choir')
    choir.shareWith.set(accountId, allRights(MAILBOX_RIGHTS))
    // Replaces Anna's id with that of a group in the first access list of a response. To the
    // client it looks as if she could use the folder only as a member of that group.
    const withGroup: Fetcher = async (url, init) => {
      const text = await (await fetch(url, init)).text()
      return new Response(text.replace(`"shareWith":{"${accountId}"`, '"shareWith":{"group"'))
    }
    const actions = new MailboxActions(withChanges(connection, { fetcher: withGroup }), owner.id)
    const { id } = await actions.manage({ kind: 'create', name: 'Notes', parentId: choir.id })
    // Anna must not be entered by her own id, which would keep her access even if she left the
    // group.
    expect(owner.mailboxes.get(id)!.shareWith.has(accountId)).toBe(false)
  })

  test('can change only the case of their name, and keep the old one if that fails', async () => {
    const rename = (path: string, name: string) =>
      manage({ kind: 'update', ...folderReference(path), name, parentId: null })
    const id = folder('work')
    expect(await rename('work', 'Work')).toEqual({ id })
    expect(folderById(id)?.name).toBe('Work')

    // Makes the mail server accept the temporary name but reject the new one.
    const halfway: Fetcher = (url, init) => fetch(url, { ...init, body: String(init.body).replace('"WORK"', '""') })
    // A change of case goes through a temporary name, so a failure of the second step could leave
    // the folder with that name.
    const actions = new MailboxActions(withChanges(connection, { fetcher: halfway }), accountId)
    const back = { kind: 'update', ...folderReference('Work'), name: 'WORK', parentId: null }
    await expect(actions.manage(back)).rejects.toMatchObject({ code: 'MAILBOX_REJECTED' })
    // The failed change must end with the old name restored, not with the temporary one.
    expect(folderById(id)?.name).toBe('Work')
  })

  test('with a slash in their name, such as "WS 2026/27", are rejected with an explanation at Cyrus', async () => {
    const notCreated = { new: { type: 'serverFail', description: 'Invalid mailbox name' } }
    // Answers each folder write with the refusal and passes all other requests on to the test
    // server, so the folders can still be read.
    const cyrus: Fetcher = async (url, init) =>
      String(init.body).includes('Mailbox/set')
        ? Response.json({ methodResponses: [['Mailbox/set', { accountId, notCreated }, 'write']] })
        : fetch(url, init)
    const actions = new MailboxActions(withChanges(connection, { fetcher: cyrus }), accountId)
    const creation = actions.manage({ kind: 'create', name: 'WS 2026/27', parentId: null })
    // The server's own description does not say what is wrong with the name, so the message has to
    // point to the slash.
    await expect(creation).rejects.toMatchObject({ message: expect.stringContaining('such as "/"') })
  })

  test('are created and renamed while mail arrives', async () => {
    let calls = 0
    mail.faults.meanwhile = (method) => {
      // Mail arrives at the first, fourth and seventh write and so on. The write after a disturbed
      // one is left alone, so a repeated attempt can succeed.
      if (method === 'Mailbox/set' && ++calls % 3 === 1) deliverMessage()
    }
    // Ends the deliveries with this test, so that they don't disturb the folder writes of the next
    // ones.
    onTestFinished(() => {
      mail.faults.meanwhile = undefined
    })
    const { id } = await manage({ kind: 'create', name: 'busy', parentId: null })
    // Changes only the case, so the several steps of such a rename are also exercised while mail
    // arrives.
    expect(await manage({ kind: 'update', ...folderReference('busy'), name: 'Busy', parentId: null })).toEqual({ id })
    expect(await manage({ kind: 'update', ...folderReference('Busy'), name: 'BUSY', parentId: null })).toEqual({ id })
    expect(folderById(id)?.name).toBe('BUSY')
  })

  test('are only renamed by one of two tabs', async () => {
    // Both actions are built before either has finished, so both expect the old name.
    const both = await Promise.allSettled(
      ['One', 'Two'].map((name) => manage({ kind: 'update', ...folderReference('Shared name'), name, parentId: null })),
    )
    const failed = both.filter((result) => result.status === 'rejected')
    // Either tab may win, but the other must learn that the folder has changed instead of
    // overwriting the new name.
    expect(failed.map(({ reason }) => reason.code)).toEqual(['MAILBOX_CHANGED'])
  })

  test('are found by the next attempt if the response was lost', async () => {
    const create = { kind: 'create', name: 'Lost', parentId: null }
    // The folder is created, but the client never hears of it.
    mail.faults.add({ at: 'Mailbox/set', effect: 'apply-then-drop' })
    await expect(manage(create)).rejects.toMatchObject({ code: 'MAILBOX_UNCERTAIN' })
    // The repeated request finds the folder by its name and parent and returns its id, so no
    // duplicate is created.
    expect(await manage(create)).toEqual({ id: folder('Lost'), unchanged: true })
  })
})
