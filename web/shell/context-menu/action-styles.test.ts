import { expect, test } from 'vitest'
import { menuSections } from './action-styles.ts'

test('groups and sorts actions, whatever count or synonym their labels contain', () => {
  const labels = [
    'Star messages (3)',
    'Move to folder (3)',
    'Archive (3)',
    'Move to Trash (3)',
    'Delete',
    'Something else',
  ]
  const sections = menuSections(labels.map((label) => ({ label, run: () => {} })))
  expect(sections.map(({ title, actions }) => [title, ...actions.map(({ label }) => label)])).toEqual([
    ['Organize', 'Move to Trash (3)', 'Archive (3)', 'Star messages (3)', 'Move to folder (3)'],
    ['Actions', 'Something else'],
    ['Remove', 'Delete'],
  ])
  expect(sections[0]!.actions.at(-1)).toMatchObject({ icon: 'folder', tone: 'file' })
})
