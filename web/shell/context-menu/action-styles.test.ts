/*
 * Checks the groups, their order and the order inside them for labels as the menu receives them,
 * with counts and plurals.
 */
import { expect, test } from 'vitest'
import { menuGroups } from './action-styles.ts'

test('groups and sorts actions, whatever count or synonym their labels contain', () => {
  const labels = [
    'Star messages (3)',
    'Move to folder (3)',
    'Archive (3)',
    'Move to Trash (3)',
    'Delete',
    'Something else',
  ]
  const groups = menuGroups(labels.map((label) => ({ label, run: () => {} })))
  expect(groups.map(({ title, actions }) => [title, ...actions.map(({ label }) => label)])).toEqual([
    ['Organize', 'Move to Trash (3)', 'Archive (3)', 'Star messages (3)', 'Move to folder (3)'],
    ['Actions', 'Something else'],
    ['Remove', 'Delete'],
  ])
  // "Move to folder (3)" has no entry of its own, so it gets its icon and tone from "Move".
  expect(groups[0]!.actions.at(-1)).toMatchObject({ icon: 'folder', tone: 'file' })
})
