/*
 * Checks that a folder refused by `include` stays as a disabled option only while a listed
 * subfolder needs it.
 */
import { expect, test } from 'vitest'
import { folderOptions } from './folder-options.tsx'

test("subfolders of the same name are listed below their parents, also if these can't be chosen", () => {
  const folders = ['Inbox', 'Miller', 'Miller/2026', 'Smith', 'Smith/2026', 'Weber'].map((id) => {
    const [parentId, name] = id.includes('/') ? id.split('/') : [null, id]
    return { id, name: name!, parentId: parentId!, role: null }
  })
  // Both refused folders are at the top level, but Weber has no subfolder, so it is dropped.
  const options = folderOptions(folders, ({ id }) => !['Smith', 'Weber'].includes(id))
  expect(options.map(({ props }) => (props.disabled ? `(${props.value})` : props.value))).toEqual([
    'Inbox',
    'Miller',
    'Miller/2026',
    '(Smith)',
    'Smith/2026',
  ])
})
