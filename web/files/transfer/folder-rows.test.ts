/*
 * Follows one folder from its plan through an interruption to choosing it again, with real rows
 * and trees instead of mocks.
 */
import { expect, test } from 'vitest'
import type { FolderPlan, FolderUploadView } from '../../../shared/files/folder-uploads.ts'
import { buildFolderTree } from '../folders/folder-tree.ts'
import { matchResumedFiles, planOf, rowsOfTree, rowsOfUpload } from './folder-rows.ts'

/**
 * The fixed modification time leaves size as the difference between an original and a changed
 * file.
 */
const file = (path: string, content: string) => ({ path, file: new File([content], 'x', { lastModified: 1 }) })
/**
 * With the limit of 10 used below, the 13 bytes of "b" keep it out of the plan.
 */
const tree = (root: string, last = 'c') =>
  buildFolderTree([file(`${root}/a`, 'a'), file(`${root}/b`, 'far too large'), file(`${root}/in/c`, last)])

/** An upload for which the folder was created and the first file was started. */
function interrupted(plan: FolderPlan): FolderUploadView {
  const [root, first] = plan.entries
  const progress = { [root!.id]: { phase: 'saved' }, [first!.id]: { phase: 'pending' } } as const
  return { id: '1', revision: '1', created: 1, updated: 1, plan, progress }
}

test('matches the files of a folder that is chosen again, even if it was renamed, but not changed files', () => {
  const plan = planOf(rowsOfTree(tree('Tour'), 10), 'parent', 'Home')
  expect(plan.entries.map(({ path }) => path)).toEqual(['Home', 'Home/a', 'Home/in', 'Home/in/c'])
  const rows = rowsOfUpload(interrupted(plan))
  const statuses = (matched: typeof rows) =>
    matched.map(({ status, file: rowFile }) => `${status}${rowFile ? ' +' : ''}`)
  // The root is saved and "a" was started. "Home/in/c" has no progress, so it is blocked until its
  // file is chosen, while a folder needs none.
  expect(statuses(rows)).toEqual(['done', 'ready', 'ready', 'blocked'])
  expect(statuses(matchResumedFiles(rows, tree('Renamed')))).toEqual(['done', 'ready +', 'ready', 'ready +'])
  const changed = matchResumedFiles(rows, tree('Tour', 'longer'))
  // "longer" has 6 bytes instead of 1, so only this file is refused.
  expect(statuses(changed)).toEqual(['done', 'ready +', 'ready', 'blocked'])
  expect(changed[3]!.error).toBe('The selected file differs from the original: Home/in/c')
  expect(() => matchResumedFiles(rows, buildFolderTree([file('Other/x', 'x')]))).toThrow('none of the missing files')
})
