/*
 * Checks the review and the writing of bulk changes together against a fake source with fixed
 * contacts. Each test reviews a selection, passes the rows to `apply` and compares the recorded
 * actions with what the server should receive. The cases cover retries, groups and uids in
 * different forms.
 */
import { expect, test } from 'vitest'
import type { ContactAction, ContactEditorView, ContactSummary } from '../../../shared/contacts/contacts.ts'
import type { ContactsSource } from '../../api/contacts-source.ts'
import { ApiError } from '../../api/request.ts'
import { TestClock } from '../../lib/test-clock.ts'
import { applyBulkChange, type BulkRow, reviewBulkChange } from './bulk-change.ts'

/**
 * Nothing keeps the controller, so this signal is never aborted and no test is stopped halfway.
 */
const { signal } = new AbortController()
const selection = ['a', 'b', 'c'].map((id) => ({ id, name: id }) as ContactSummary)

/** Contact "b" is in a read-only address book. "g" is a group with "b" as a member. */
function testSource(failures: string[] = [], members = ['ub']) {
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
      // Recorded before a failure is thrown, so `saved` contains every attempt and not just the
      // successful ones.
      saved.push(action)
      // Each save takes one code from the front. A single code therefore fails the first write
      // only, and the retry succeeds.
      const failure = failures.shift()
      if (failure) throw new ApiError(409, failure, 'Not confirmed')
      return { id: action.id ?? '' }
    },
  } as unknown as ContactsSource
  return { source, saved }
}

/**
 * Returns the rows that were shown last, which serve as input for a retry.
 */
async function apply(source: ContactsSource, rows: BulkRow[]): Promise<BulkRow[]> {
  let last = rows
  const show = (now: BulkRow[]) => {
    last = now
  }
  await applyBulkChange(source, 'a', rows, { stop: signal, clock: new TestClock(), setStatus: () => {}, setRows: show })
  return last
}

test('adds a category to all writable contacts, and retries only those that failed', async () => {
  const { source, saved } = testSource(['CONTACT_UNCERTAIN'])
  // The spaces are trimmed, so the category equals the one that "a" already has. Its row is still
  // ready.
  const { rows } = await reviewBulkChange(source, 'a', selection, 'add-category', ' Crew ', signal)
  expect(rows.map(({ status }) => status)).toEqual(['ready', 'blocked', 'ready'])
  const first = await apply(source, rows)
  expect(first.map(({ status }) => status)).toEqual(['unconfirmed', 'blocked', 'done'])
  const second = await apply(source, first)
  expect(second.map(({ status }) => status)).toEqual(['done', 'blocked', 'done'])
  expect(saved.map(({ id }) => id)).toEqual(['a', 'c', 'a'])
  // The retry sends the action that was reviewed, with the same revision and categories.
  expect(saved[0]).toEqual(saved[2])
})

test('writes a group once, whatever address books its members are in', async () => {
  const { source, saved } = testSource()
  const group = [...selection, { id: 'g', name: 'g' } as ContactSummary]
  const { rows } = await reviewBulkChange(source, 'a', group, 'add-group', 'g', signal)
  expect(rows.at(-1)).toMatchObject({ status: 'blocked', error: 'A group cannot contain itself.' })
  await apply(source, rows)
  // "ub" is already a member and keeps its place. "b" counts although its book is read-only, and
  // the blocked "g" adds no uid.
  expect(saved).toEqual([{ kind: 'members', id: 'g', revision: 'r', members: ['ub', 'ua', 'uc'] }])
})

test('removes members that a phone has added with uids in another form', async () => {
  const { source, saved } = testSource([], ['urn:uuid:ua', 'urn:uuid:ub'])
  const { rows } = await reviewBulkChange(source, 'a', selection.slice(0, 1), 'remove-group', 'g', signal)
  await apply(source, rows)
  expect(saved).toEqual([{ kind: 'members', id: 'g', revision: 'r', members: ['urn:uuid:ub'] }])
})
