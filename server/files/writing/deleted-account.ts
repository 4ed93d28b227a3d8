import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { FILES } from '../../jmap/capabilities.ts'
import { updateObject, type WriteFailures } from '../../jmap/object-write.ts'
import { Failure } from '../../lib/failure.ts'
import { outcomeUnknown, WriteConflict } from '../file-change.ts'
import { accessOf } from '../file-node.ts'
import type { FilesJmap } from '../files-jmap.ts'
import { RENAME_DUPLICATES } from '../nested-access.ts'

/** The mail server saves nothing in a folder that is shared with a deleted account. */
export class DeletedAccountFailure extends Failure {
  readonly accountId: string

  constructor(accountId: string) {
    super(
      403,
      'FILE_PERMISSION',
      'This folder is shared with somebody whose account was deleted, so the server saves nothing in it. Ask its owner to remove their access.',
    )
    this.accountId = accountId
  }
}

/** Removes an account from the access to items. Returns false if none of them has it, or the user may not share them. */
export async function removeAccess(files: FilesJmap, ids: string[], accountId: string): Promise<boolean> {
  const { connection, account } = files
  const { state, tree } = await files.get(ids)
  const nodes = ids.flatMap((id) => tree.find(id) ?? []).filter((node) => accessOf(node)?.[accountId])
  const target = { type: 'FileNode', using: [FILES], accountId: account.id, state, options: RENAME_DUPLICATES }
  const removal = { [`shareWith/${escapePointer(accountId)}`]: null }
  try {
    // Without the date, the server would set it to today.
    for (const { id, modified } of nodes) await updateObject(connection, target, id, { ...removal, modified }, failures)
    return nodes.length > 0
  } catch (error) {
    if (error instanceof Failure && error.status === 401) throw error
    return false
  }
}

const failures: WriteFailures = {
  changed: () => new WriteConflict(),
  noResponse: outcomeUnknown,
  rejected: outcomeUnknown,
}
