import { expect, onTestFinished, test } from 'vitest'
import { createMailStore } from '../store/mail-store.ts'
import { settled, TestClock, testPage } from '../store/test-source.ts'
import { createSampleSource } from './sample-source.ts'

async function openSample() {
  const clock = new TestClock()
  const store = createMailStore(createSampleSource(), testPage(clock))
  onTestFinished(store.start())
  await settled()
  return { clock, mail: store.read, ids: () => store.read().rows.map(({ id }) => id) }
}

test('the sample mailbox lists, searches and dates its mail', async () => {
  const { clock, mail, ids } = await openSample()
  expect(mail()).toMatchObject({ readOnly: false, folderName: 'Inbox', selected: '1', total: 16, hasMore: false })
  const today = new Date()
  today.setHours(10, 42, 0, 0)
  expect(mail().rows[0]?.receivedAt).toBe(today.toISOString())

  mail().applySearch('', { unread: true })
  await settled()
  expect(ids()).toEqual(['1', '2', '3', '4', '5', '6'])
  mail().applySearch('joiner', {})
  await clock.pass(250)
  expect(ids()).toEqual(['5'])
  mail().changeFolder('Starred')
  await settled()
  expect(ids()).toEqual(['1', '5', '7'])
})

test('its changes stay in memory and can be undone', async () => {
  const { clock, mail, ids } = await openSample()
  mail().select('1')
  await clock.pass(1)
  expect(mail().message?.unread).toBe(false)
  await mail().moveToRole('archive')
  expect(ids()).not.toContain('1')
  expect(mail()).toMatchObject({ selected: null, undoEntry: { text: 'Archived.' } })
  expect(mail().canRoleMove('junk', mail().rows[0])).toBe(false)
  await mail().undoLastAction()
  expect(ids()[0]).toBe('1')
  expect([mail().rows[0]?.labels, mail().messageFolderName(mail().rows[0]!)]).toEqual([['Family'], 'Inbox'])

  await mail().setTag('urgent', true, '2')
  expect(mail()).toMatchObject({ notice: 'Tag applied in the sample mailbox.', undoEntry: null })
  expect(await mail().createLabel('family')).toBe('Family')
  const family = { id: 'Family', expectedName: 'Family', expectedParentId: null }
  await expect(mail().manageMailbox({ kind: 'delete', ...family })).rejects.toThrow('Only empty folders')
  await mail().manageMailbox({ kind: 'update', name: 'Home', parentId: null, ...family })
  expect(mail().rows[0]?.labels).toEqual(['Home'])

  mail().reset?.()
  await settled()
  expect(mail()).toMatchObject({ notice: 'Sample mailbox reset.', rows: { 0: { id: '1', unread: true } } })
})
