/*
 * Tests the sample source through a mail store instead of calling it directly, so searching, undo
 * and notices are covered too. Each test opens a store of its own with a test clock. Loads finish
 * with flushPromises, and what waits for a timer needs the clock to advance. The expected ids and
 * texts rest on the sample messages.
 */
import { expect, test } from 'vitest'
import { flushPromises, TestClock } from '../../lib/test-clock.ts'
import { openMailStore } from '../store/test-mail-store.ts'
import { createSampleSource } from './sample-source.ts'

/**
 * mail and ids are functions because they must read the state anew after each step.
 */
async function openSample() {
  const clock = new TestClock()
  const { workspace, store } = openMailStore(createSampleSource(), clock)
  await flushPromises()
  return { clock, notices: workspace.notices, mail: store.read, ids: () => store.read().rows.map(({ id }) => id) }
}

test('the sample mailbox can be searched, and its messages have current dates', async () => {
  const { clock, mail, ids } = await openSample()
  expect(mail()).toMatchObject({ live: false, folderName: 'Inbox', selected: '1', total: 16, hasMore: false })
  const today = new Date()
  // The source sets the hour in local time, so the expected date is built the same way before it
  // becomes an ISO string.
  today.setHours(10, 42, 0, 0)
  expect(mail().rows[0]?.receivedAt).toBe(today.toISOString())

  mail().applySearch('', { unread: true })
  await flushPromises()
  expect(ids()).toEqual(['1', '2', '3', '4', '5', '6'])
  mail().applySearch('joiner', {})
  // A typed text is searched for only after a delay, unlike the criteria above, for which settled
  // promises are enough.
  await clock.advance(250)
  expect(ids()).toEqual(['5'])
  mail().applySearch('Homelab', {})
  await clock.advance(250)
  expect(ids()).toEqual(['2', '3', '4', '6'])
  mail().changeFolder('Starred')
  await flushPromises()
  expect(ids()).toEqual(['1', '5', '7'])
})

test('changes to it stay in memory and can be undone', async () => {
  const { clock, notices, mail, ids } = await openSample()
  // Opening the message marks it as read, which the reset at the end has to take back.
  mail().select('1')
  await clock.advance(1)
  expect(mail().message?.unread).toBe(false)
  await mail().moveToRole('archive')
  expect(ids()).not.toContain('1')
  expect(mail().selected).toBeNull()
  expect(notices.state.undo?.text).toBe('Archived.')
  expect(mail().canRoleMove('junk', mail().rows[0])).toBe(false)
  await notices.state.undo?.run()
  // A change replaces a row in its place, so the undone message is first again.
  expect(ids()[0]).toBe('1')
  expect([mail().rows[0]?.labels, mail().messageFolderName(mail().rows[0]!)]).toEqual([['Family'], 'Inbox'])

  await mail().setTag('urgent', true, '2')
  expect(notices.state).toMatchObject({ notice: 'Tag applied in the sample mailbox.', undo: null })
  expect(await mail().createLabel('family')).toBe('Family')
  // The source compares these expected values with its folder and refuses the action if they
  // differ.
  const family = { id: 'Family', expectedName: 'Family', expectedParentId: null }
  await expect(mail().manageMailbox({ kind: 'delete', ...family })).rejects.toThrow('Only empty folders')
  // Only the name changes. The id remains "Family", and the message shows the new label without
  // being changed itself.
  await mail().manageMailbox({ kind: 'update', name: 'Home', parentId: null, ...family })
  expect(mail().rows[0]?.labels).toEqual(['Home'])

  mail().reset?.()
  await flushPromises()
  expect(notices.state.notice).toBe('Sample mailbox reset.')
  expect(mail().rows[0]).toMatchObject({ id: '1', unread: true })
})
