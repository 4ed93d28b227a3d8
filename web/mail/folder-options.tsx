import type { MailFolder } from '../api/source.ts'
import { flattenMailboxTree } from './mailboxes.ts'

const DEEPEST = 8

/** The choices of a list of folders, each under the one that holds it. */
export function folderOptions(folders: readonly MailFolder[], include: (folder: MailFolder) => boolean = () => true) {
  return flattenMailboxTree(folders)
    .filter(({ box }) => include(box))
    .map(({ box, depth }) => (
      <option key={box.id} value={box.id}>
        {'\u3000'.repeat(Math.min(depth, DEEPEST)) + box.name}
      </option>
    ))
}
