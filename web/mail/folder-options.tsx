import { flattenMailboxTree, type TreeFolder } from './mailboxes.ts'

const MAX_INDENT = 8

/**
 * The `option` elements of a folder list, indented by level. Folders that can't be chosen are only listed above
 * subfolders that can, because many folders may have subfolders of the same name.
 */
export function folderOptions<Folder extends TreeFolder>(
  folders: readonly Folder[],
  include: (folder: Folder) => boolean = () => true,
) {
  let parentDepth = -1
  return flattenMailboxTree(folders)
    .reverse()
    .filter(({ box, depth }) => {
      const isShown = include(box) || depth === parentDepth
      if (isShown) parentDepth = depth - 1
      return isShown
    })
    .reverse()
    .map(({ box, depth, label }) => (
      <option key={box.id} value={box.id} disabled={!include(box)}>
        {'\u3000'.repeat(Math.min(depth, MAX_INDENT)) + label}
      </option>
    ))
}
