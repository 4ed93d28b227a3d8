import { expect, test } from 'vitest'
import type { ContactAction, ContactEditorView, ContactSummary } from '../../../shared/contacts/contacts.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { ApiError } from '../../api/request.ts'
import { TestClock } from '../../lib/test-clock.ts'
import { applyBulkChange, type BulkRow, reviewBulkChange } from './bulk-change.ts'

const { signal } = new AbortController()
const selection = ['a', 'b', 'c'].map((id) => ({ id, name: id }) as ContactSummary)

/** "b" lies in a book that only can be read; "g" is a group with "b" in it. */
function address(fails: string[] = [], members = ['ub']) {
  const saved: ContactAction[] = []
  const source = {
    books: async () => [
      { id: 'mine', myRights: { mayWrite: true } },
      { id: 'theirs', myRights: { mayWrite: false } },
    ],
    editor: async (_account: string, id: string) =>
      ({
        id,
        uid: `u${id}`,
        name: id,
        revision: 'r',
        contactKind: id === 'g' ? 'group' : 'individual',
        members: id === 'g' ? members : undefined,
        categories: id === 'a' ? ['Crew'] : [],
        addressBookIds: [id === 'b' ? 'theirs' : 'mine'],
      }) as ContactEditorView,
    save: async (_account: string, action: ContactAction) => {
      saved.push(action)
      const failure = fails.shift()
      if (failure) throw new ApiError(409, failure, 'Not confirmed')
      return { id: action.id ?? '' }
    },
  } as unknown as ContactsSource
  return { source, saved }
}

async function apply(source: ContactsSource, rows: BulkRow[]): Promise<BulkRow[]> {
  let last = rows
  const show = (now: BulkRow[]) => {
    last = now
  }
  await applyBulkChange(source, 'a', rows, { stop: signal, clock: new TestClock(), setStatus: () => {}, setRows: show })
  return last
}

test('a category is written for each contact that allows it, and again only where that failed', async () => {
  const { source, saved } = address(['CONTACT_UNCERTAIN'])
  const { rows } = await reviewBulkChange(source, 'a', selection, 'add-category', ' Crew ', signal)
  expect(rows.map(({ status }) => status)).toEqual(['ready', 'blocked', 'ready'])
  const first = await apply(source, rows)
  expect(first.map(({ status }) => status)).toEqual(['unconfirmed', 'blocked', 'done'])
  const second = await apply(source, first)
  expect(second.map(({ status }) => status)).toEqual(['done', 'blocked', 'done'])
  expect(saved.map(({ id }) => id)).toEqual(['a', 'c', 'a'])
  expect(saved[0]).toEqual(saved[2])
})

test('a group is written once, whatever books its members lie in', async () => {
  const { source, saved } = address()
  const group = [...selection, { id: 'g', name: 'g' } as ContactSummary]
  const { rows } = await reviewBulkChange(source, 'a', group, 'add-group', 'g', signal)
  expect(rows.at(-1)).toMatchObject({ status: 'blocked', error: 'A group cannot contain itself.' })
  await apply(source, rows)
  expect(saved).toEqual([{ kind: 'members', id: 'g', revision: 'r', members: ['ub', 'ua', 'uc'] }])
})

test('whoever a phone has put into a group leaves it, though phones name people in another form', async () => {
  const { source, saved } = address([], ['urn:uuid:ua', 'urn:uuid:ub'])
  const { rows } = await reviewBulkChange(source, 'a', selection.slice(0, 1), 'remove-group', 'g', signal)
  await apply(source, rows)
  expect(saved).toEqual([{ kind: 'members', id: 'g', revision: 'r', members: ['urn:uuid:ub'] }])
})
