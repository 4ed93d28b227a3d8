/*
 * Tests when the conversation panel loads, reloads, opens, closes and counts unread messages. Each
 * test has a fake conversation source and a `panel` helper that wraps the component in a given
 * mail state. Rendering again with other arguments plays the part of selecting a message or of a
 * change in the mailbox. Some tests first change a variable that the fake source reads, so that
 * the next load returns something else.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-react'
import type { MailMessage } from '../../api/message.ts'
import { testWorkspace } from '../../workspace/test-workspace.ts'
import { testMessage, withMail } from '../test-mail.ts'
import { ConversationPanel } from './ConversationPanel.tsx'

test.each([
  ['folder', true],
  ['search', false],
])('a reply that arrived after the conversation was loaded is shown in a %s', async (_, isGrouped) => {
  let total = 1
  const conversation = vi.fn(async () => {
    const items = ['m1', 'm2'].slice(0, total).map((id) => testMessage({ id, threadId: 't1' }))
    return { items, total, state: 's', nextPosition: null }
  })
  const workspace = testWorkspace({ conversation })
  const panel = (id: string) => {
    // A grouped row has a size, so the panel compares 2 with the loaded total of 1. A search row
    // gets none here, so the change of `mailState` from `s1` to `s2` has to cause the reload.
    const message = testMessage({ id, threadId: 't1', ...(isGrouped && { threadSize: total }) })
    const mail = { messageFolderName: () => 'Inbox', message, rows: [message], mailState: `s${total}` }
    return withMail(mail, <ConversationPanel />, workspace)
  }
  const screen = await render(panel('m1'))
  // The first load has to read `total` while it is still 1, or there would be no later reply to
  // discover.
  await expect.poll(() => conversation.mock.calls.length).toBe(1)
  total = 2
  await screen.rerender(panel('m2'))
  await expect.element(screen.getByRole('button', { name: '2 messages in this conversation' })).toBeInTheDocument()
})

test('a single message is not called a conversation when that could not be checked again', async () => {
  let isMoved = false
  const conversation = vi.fn(async () => {
    if (isMoved) throw new Error('This conversation is no longer available.')
    return { items: [testMessage()], total: 1, state: 's', nextPosition: null }
  })
  const workspace = testWorkspace({ conversation })
  const panel = (mailState: string) =>
    withMail({ message: testMessage(), rows: [], mailState }, <ConversationPanel />, workspace)
  const screen = await render(panel('before'))
  await expect.poll(() => conversation.mock.results.length).toBe(1)
  isMoved = true
  await screen.rerender(panel('after'))
  // The panel is absent before the reload too, so its absence proves something only after the
  // second call.
  await expect.poll(() => conversation.mock.results.length).toBe(2)
  // The failed reload leaves the earlier page with its total of 1, which keeps the panel hidden.
  // Without any page, the error would make it appear as unavailable.
  await expect.element(screen.getByRole('region', { name: 'Conversation' })).not.toBeInTheDocument()
})

test('a reply is shown in the folder for sent mail after it was sent, and older messages stay', async () => {
  let isDraft = true
  const conversation = async (_id: string, position = 0) => {
    const items = [
      testMessage({ id: 'reply', isDraft, folder: isDraft ? 'Drafts' : 'Sent' }),
      testMessage({ id: 'old', folder: 'Archive' }),
    ]
    // Each page holds one message: position 0 returns the reply and points to 1, and position 1
    // returns the old message and ends the list.
    return { items: items.slice(position, position + 1), total: 2, state: 's', nextPosition: position ? null : 1 }
  }
  const workspace = testWorkspace({ conversation })
  const panel = (mailState: string) => {
    const message = testMessage({ threadSize: 2 })
    const mail = { messageFolderName: ({ folder }: MailMessage) => folder, message, rows: [message], mailState }
    return withMail(mail, <ConversationPanel />, workspace)
  }
  const screen = await render(panel('writing'))
  await screen.getByRole('button', { name: '2 messages in this conversation' }).click()
  await expect.element(screen.getByText('Drafts')).toBeVisible()
  await screen.getByRole('button', { name: 'Load older messages' }).click()
  await expect.element(screen.getByText('Archive')).toBeVisible()
  isDraft = false
  // The size still equals the total of 2, so it is the draft in the loaded page that causes the
  // reload. Two messages were already loaded, so the reload fetches pages until it has two again,
  // which keeps the one from the archive.
  await screen.rerender(panel('sent'))
  await expect.element(screen.getByText('Sent')).toBeVisible()
  await expect.element(screen.getByText('Archive')).toBeVisible()
})

test('the list stays open for messages of the same conversation, and is closed for another one', async () => {
  const items = ['m1', 'm2'].map((id) => testMessage({ id }))
  const loadConversation = vi.fn(async () => ({ items, total: 2, state: 's', nextPosition: null }))
  const workspace = testWorkspace({ conversation: loadConversation })
  const messageFolderName = () => 'Inbox'
  const panel = (id?: string, threadId = 't1') => {
    const message = id ? testMessage({ id, threadId }) : undefined
    return withMail({ messageFolderName, message }, <ConversationPanel />, workspace)
  }
  const screen = await render(panel('m1'))
  const toggle = screen.getByRole('button', { name: '2 messages in this conversation' })
  await toggle.click()

  // With no message open, the panel renders nothing but stays mounted under the last conversation
  // id, so it keeps its loaded page and expanded state.
  await screen.rerender(panel())
  await expect.element(toggle).not.toBeInTheDocument()
  await screen.rerender(panel('m2'))
  await expect.element(toggle).toHaveAttribute('aria-expanded', 'true')
  expect(loadConversation).toHaveBeenCalledOnce()
  // Another thread id changes the React key, so a new panel starts out collapsed and loads its own
  // conversation.
  await screen.rerender(panel('m3', 't2'))
  await expect.element(toggle).toHaveAttribute('aria-expanded', 'false')
  expect(loadConversation).toHaveBeenCalledTimes(2)
})

test('a message that has been opened is no longer shown as unread', async () => {
  const items = ['m1', 'm2', 'm3'].map((id) => testMessage({ id, unread: true }))
  // Three of four messages are loaded and a next position remains, which is why the unread counts
  // below end in a plus sign.
  const workspace = testWorkspace({ conversation: async () => ({ items, total: 4, state: 's', nextPosition: 3 }) })
  const panel = (id: string) =>
    withMail(
      { messageFolderName: () => 'Inbox', message: testMessage({ id, threadId: 't1' }) },
      <ConversationPanel />,
      workspace,
    )
  const screen = await render(panel('m1'))
  await screen.getByRole('button', { name: '4 messages in this conversation, 2+ unread' }).click()
  await screen.rerender(panel('m2'))
  // The source still reports all three as unread. The panel leaves out `m1` and `m2`, which have
  // been opened, so only `m3` keeps its dot.
  await expect.poll(() => screen.getByRole('img', { name: 'Unread' }).elements().length).toBe(1)
  await expect.element(screen.getByText('4 messages in this conversation, 1+ unread')).toBeVisible()
})

test('messages that were unread when the conversation was opened are still shown as unread after a reply', async () => {
  let isAnswered = false
  const conversation = async () => {
    // After the reply, the source reports every message as read, as if opening `m1` had marked the
    // whole conversation.
    const items = ['m1', 'm2', ...(isAnswered ? ['reply'] : [])].map((id) => testMessage({ id, unread: !isAnswered }))
    return { items, total: items.length, state: 's', nextPosition: null }
  }
  const workspace = testWorkspace({ conversation })
  const panel = (threadSize: number) => {
    const message = testMessage({ id: 'm1', threadId: 't1', threadSize })
    return withMail({ messageFolderName: () => 'Inbox', message, rows: [message] }, <ConversationPanel />, workspace)
  }
  const screen = await render(panel(2))
  await expect.element(screen.getByText('2 messages in this conversation, 1 unread')).toBeVisible()
  isAnswered = true
  // A size of 3 exceeds the loaded total of 2 and causes a reload. The panel remembers that `m2`
  // was unread and has not been opened since, so the count stays at 1.
  await screen.rerender(panel(3))
  await expect.element(screen.getByText('3 messages in this conversation, 1 unread')).toBeVisible()
})

test('an opened message that was marked as unread again is shown as unread', async () => {
  const [m1, m2] = ['m1', 'm2'].map((id) => testMessage({ id, threadId: 't1' })) as [MailMessage, MailMessage]
  const conversation = async () => ({ items: [m1, m2], total: 2, state: 's', nextPosition: null })
  // The conversation itself reports `m1` as read. Only the member list of the row says that it is
  // unread again.
  const rows = [{ ...m2, threadMembers: [{ ...m1, unread: true }] }]
  const panel = (message: MailMessage) =>
    withMail(
      { messageFolderName: () => 'Inbox', message, rows },
      <ConversationPanel />,
      testWorkspace({ conversation }),
    )
  const screen = await render(panel(m1))
  // The message being read is never counted as unread, so `m2` has to be opened before `m1` can
  // show up as unread.
  await screen.rerender(panel(m2))
  await screen.getByRole('button', { name: '2 messages in this conversation, 1 unread' }).click()
  await expect.element(screen.getByRole('img', { name: 'Unread' })).toBeInTheDocument()
})
