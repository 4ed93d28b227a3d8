/*
 * Opens mailboxes on a test server, runs store actions through `mail()` and compares what the
 * store shows with what the server holds. Overlapping requests are staged with hooks in
 * `server.beforeResponse`, which hold a response back until the test resolves a promise, or change
 * the data or throw just before the answer. Time passes only as far as a test lets it, so the
 * tests advance the clock or flush promises before they look at results that arrive later.
 */
import { expect, test } from 'vitest'
import { ApiError } from '../../api/request.ts'
import { TestServer } from '../../api/test-server.ts'
import { flushPromises } from '../../lib/test-clock.ts'
import { openMailbox } from './test-mail-store.ts'

test('archiving a message while it is being marked as read removes it from the list immediately, and both changes are saved', async () => {
  const server = new TestServer(3, true)
  const { clock, mail, ids } = await openMailbox(server)
  const marking = Promise.withResolvers<void>()
  // Holds back the answer to the flag request, so that the move below starts while the marking is
  // still pending.
  server.beforeResponse.flag = () => marking.promise
  mail().select('m2')
  await clock.advance(1)
  const archived = mail().moveToRole('archive')
  // Checked before the marking is resolved: the row must go and the selection must be cleared
  // without waiting for the server.
  expect([ids(), mail().selected]).toEqual([['m1', 'm3'], null])
  marking.resolve()
  await archived
  expect(server.messages[1]).toMatchObject({ unread: false, mailboxIds: { archive: true } })
  // The late flag response must neither bring the row back nor lower the total twice: 3 messages
  // minus one leaves 2.
  expect([ids(), mail().total]).toEqual([['m1', 'm3'], 2])
})

test('a message found by its attachments stays in the list when it is starred', async () => {
  const { clock, mail, ids } = await openMailbox(new TestServer(2))
  mail().applySearch('', { attachments: true })
  // Gives the search time to finish, so that the star is set on a row of its results.
  await clock.advance(1000)
  await mail().setFlag('$flagged', true, 'm2')
  expect(ids()).toEqual(['m1', 'm2'])
})

test.each([
  ['open', 'm2'],
  ['closed', undefined],
])(
  'the tag of a message that is %s can be replaced in its dialog, also in the list of that tag',
  async (_, selected) => {
    const server = new TestServer(2)
    const { clock, mail, ids } = await openMailbox(server)
    await mail().setTag('unpaid', true, 'm2')
    mail().applySearch('', { keyword: 'unpaid' })
    await clock.advance(1000)
    if (selected) mail().select(selected)
    await clock.advance(1)
    mail().editTags('m2')
    await mail().setTag('unpaid', false, 'm2')
    // The message no longer has the tag that is searched for, but its row has to stay while the
    // dialog edits it.
    expect(ids()).toContain('m2')
    await mail().setTag('paid', true, 'm2')
    expect(server.messages[1]?.keywords).toEqual(expect.objectContaining({ paid: true }))
    expect(server.messages[1]?.keywords).not.toHaveProperty('unpaid')
    mail().editTags(false)
    // Closing the dialog ends that exception, so now only the message that is open keeps its
    // place.
    expect(ids().includes('m2')).toBe(selected !== undefined)
  },
)

test('without an archive folder, messages are archived to the folder for all mail', async () => {
  const server = new TestServer(2)
  // The archive folder becomes one with the role `all`, so no folder with the role `archive` is
  // left.
  server.folders = server.folders.map((box) => (box.id === 'archive' ? { ...box, id: 'all', role: 'all' } : box))
  const { mail } = await openMailbox(server)
  await mail().moveToRole('archive', 'm1')
  expect(server.messages[0]?.mailboxIds).toEqual({ all: true })
  // The fallback must use the existing folder and not create a new one.
  expect(server.requests).not.toContain('manageMailbox')

  // In Gmail, archiving a message in the "starred" folder or in a label would only remove its star or label. Outlook
  // creates a label "Archive" there.
  for (const role of ['flagged', null, 'archive', null]) {
    // Folders add up over the rounds, so the label without a role is tried twice: first without
    // and then with a folder that has the archive role.
    server.folders = [...server.folders, { ...server.folders[0]!, id: `gmail ${role}`, role }]
    server.messages = server.messages.map((message) => ({ ...message, mailboxIds: { [`gmail ${role}`]: true } }))
    const { mail: otherMail } = await openMailbox(server)
    otherMail().changeFolder(`gmail ${role}`)
    await flushPromises()
    expect(otherMail().canRoleMove('archive', server.messages[0])).toBe(false)
  }
})

// A row holds the role, the folders before the move and those after it, or null if the move must
// not be offered. The first folder before the move is also the one that is shown. That matters for
// labels: archiving from `inbox` keeps `bills`, but archiving a message that is only in `bills`
// replaces it.
test.each([
  ['trash', ['bills'], ['trash']],
  ['junk', ['bills'], ['junk']],
  ['archive', ['bills'], ['archive']],
  ['archive', ['junk'], ['archive']],
  ['archive', ['inbox', 'archive'], ['archive']],
  ['archive', ['inbox', 'bills'], ['archive', 'bills']],
  ['trash', ['inbox', 'bills'], ['trash', 'bills']],
  ['trash', ['drafts'], ['trash']],
  ['archive', ['drafts'], null],
  ['archive', ['archive', 'bills'], null],
] as const)('"%s" moves a message from %j to %j', async (role, before, after) => {
  const server = new TestServer(1)
  server.folders = ['inbox', 'archive', 'trash', 'junk', 'drafts', 'bills'].map((id) => ({
    ...server.folders[0]!,
    id,
    role: id === 'bills' ? null : id,
  }))
  const mailboxIdsOf = (ids: readonly string[]) => Object.fromEntries(ids.map((id) => [id, true]))
  server.messages = server.messages.map((message) => ({ ...message, mailboxIds: mailboxIdsOf(before) }))
  const { mail } = await openMailbox(server)
  mail().changeFolder(before[0])
  await flushPromises()
  expect(mail().canRoleMove(role, mail().rows[0])).toBe(after !== null)
  await mail().moveToRole(role, 'm1')
  // If the move isn't offered, calling it anyway must leave the folders as they were.
  expect(server.messages[0]?.mailboxIds).toEqual(mailboxIdsOf(after ?? before))
})

test('people learn that a message whose delivery they have canceled did not return to Drafts', async () => {
  const server = new TestServer(3)
  const source = server.source()
  // Hands out one and the same source object, so that the methods replaced below are the ones that
  // the store calls.
  server.source = () => source
  const { mail, notices } = await openMailbox(server)
  const warning = 'Copy its text into a new message.'
  // The move is refused with a code for which the store offers to cancel the delivery. The test
  // then runs that offer as `fix`.
  source.membership = async () => {
    throw new ApiError(409, 'SEND_SCHEDULED', 'Cancel it first.')
  }
  const sendAt = '2031-03-03T10:00:00Z'
  const item = { id: 's1', emailId: 'm2', draftId: 'd', sendAt, status: 'pending', subject: '' } as const
  source.scheduled = async () => ({
    items: [{ ...item, to: [], editable: false }],
    queryState: 's',
    nextPosition: null,
  })
  // The cancellation succeeds but restores no draft, so its warning is the only hint that the text
  // has to be copied.
  source.cancelScheduled = async ({ emailId }) => ({ status: 'canceled', id: emailId, restoredDraft: false, warning })
  await mail().moveToRole('trash', 'm2')
  notices.state.fix?.run()
  await flushPromises()
  expect(notices.state.warnings).toEqual([{ text: warning }])
})

test('a message that was moved elsewhere in the meantime leaves the list, with an error', async () => {
  const server = new TestServer(3)
  const { mail, ids, notices } = await openMailbox(server)
  server.beforeResponse.membership = () => {
    // The message changes its folder before the error is thrown. Its row must therefore go because
    // of where the message is now, although the archiving itself failed.
    server.change((messages) =>
      messages.map((one) => (one.id === 'm2' ? { ...one, mailboxIds: { trash: true } } : one)),
    )
    throw new Error('Folders or labels changed in another session. Refresh before trying again.')
  }
  await mail().moveToRole('archive', 'm2')
  await flushPromises()
  expect(notices.state.error).toMatch(/^Folders or labels changed/)
  expect(ids()).toEqual(['m1', 'm3'])
})

test('archiving creates a missing archive folder, and Shift selects a range of messages', async () => {
  const server = new TestServer(6)
  server.folders = server.folders.filter(({ role }) => role !== 'archive')
  const { mail, ids, notices } = await openMailbox(server)
  mail().toggleChecked('m4')
  // The second argument stands for Shift. The range runs upwards from `m4`, which was checked
  // first, to `m2` and takes in `m3`.
  mail().toggleChecked('m2', true)
  expect(mail().checkedRows.map(({ id }) => id)).toEqual(['m2', 'm3', 'm4'])
  expect(mail().canBulk('archive')).toBe(true)
  await mail().bulkAction('archive')
  expect(notices.state.error).toBeFalsy()
  expect(ids()).toEqual(['m1', 'm5', 'm6'])
  expect(mail().mailboxes.map(({ role }) => role)).toContain('archive')
})

test('other messages can be archived and read while the archive folder is being created', async () => {
  const server = new TestServer(4, true)
  server.folders = server.folders.filter(({ role }) => role !== 'archive')
  const { mail, ids, notices } = await openMailbox(server)
  const slow = Promise.withResolvers<void>()
  const changes: Promise<void>[] = []
  server.beforeResponse.mailboxes = () => {
    // The hook replaces itself on its first call: later folder requests wait for `slow`, while
    // this one starts a flag change on another message and lets it proceed before it answers.
    server.beforeResponse.mailboxes = () => slow.promise
    changes.push(mail().setFlag('$seen', true, 'm4'))
    return flushPromises()
  }
  changes.push(mail().moveToRole('archive', 'm1'), mail().moveToRole('archive', 'm2'))
  await flushPromises()
  await flushPromises()
  slow.resolve()
  await Promise.all(changes)
  expect(notices.state.error).toBeFalsy()
  expect(ids()).toEqual(['m3', 'm4'])
  // Both moves need the missing folder, but they must share one creation.
  expect(server.requests.filter((name) => name === 'manageMailbox')).toHaveLength(1)
})

test('several stars set quickly are shown immediately, and one that fails is removed with an error', async () => {
  const server = new TestServer(12)
  const { mail, ids, notices } = await openMailbox(server)
  const slow = Promise.withResolvers<void>()
  server.beforeResponse.flag = () => slow.promise
  const starred = ids().slice(0, 10)
  const stars = () =>
    mail()
      .rows.filter(({ star }) => star)
      .map(({ id }) => id)
  const changes = starred.map((id) => mail().setFlag('$flagged', true, id))
  const archived = mail().moveToRole('archive', 'm2')
  // No response has arrived yet. Ten messages were starred and one of them has left the list, so
  // nine stars are shown, and there is nothing to undo so far.
  expect([stars(), notices.state.undo]).toEqual([starred.filter((id) => id !== 'm2'), null])
  // Takes `m5` off the server while its flag request is waiting, so that exactly this star fails.
  server.change((messages) => messages.filter(({ id }) => id !== 'm5'))
  slow.resolve()
  await Promise.all([...changes, archived])
  expect(stars()).toEqual(starred.filter((id) => !['m2', 'm5'].includes(id)))
  expect(notices.state.error).toBe('This message is no longer available.')
  // The archived message has no row any more, but its star must still have been saved along with
  // the move.
  expect(server.messages[1]).toMatchObject({ id: 'm2', star: true, mailboxIds: { archive: true } })
})
