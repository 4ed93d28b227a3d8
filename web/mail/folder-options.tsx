import type { MailFolder } from '../api/source.ts'
import { flattenMailboxTree } from './mailboxes.ts'

const MAX_INDENT = 8

/** The `option` elements of a folder list, indented by level. */
export function folderOptions(folders: readonly MailFolder[], include: (folder: MailFolder) => boolean = () => true) {
  return flattenMailboxTree(folders)
    .filter(({ box }) => include(box))
    .map(({ box, depth }) => (
      <option key={box.id} value={box.id}>
        {'\u3000'.repeat(Math.min(depth, MAX_INDENT)) + box.name}
      </option>
    ))
}
