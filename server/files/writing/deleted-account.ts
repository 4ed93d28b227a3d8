import { escapePointer } from '../../../shared/lib/json-pointer.ts'
import { FILES } from '../../jmap/capabilities.ts'
import { updateObjects, type WriteFailures } from '../../jmap/object-write.ts'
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

/** Removes an account from the access to items. Returns the ids of those that it can certainly no longer access. */
export async function removeAccess(files: FilesJmap, ids: string[], accountId: string): Promise<string[]> {
  const { connection, account } = files
  try {
    const { state, tree } = await files.get(ids)
    const nodes = ids.flatMap((id) => tree.find(id) ?? []).filter((node) => accessOf(node)?.[accountId])
    const target = { type: 'FileNode', using: [FILES], accountId: account.id, state, options: RENAME_DUPLICATES }
    const removal = { [`shareWith/${escapePointer(accountId)}`]: null }
    // Without the date, the server would set it to today.
    const patches = Object.fromEntries(nodes.map(({ id, modified }) => [id, { ...removal, modified }]))
    if (nodes.length > 0) await updateObjects(connection, target, patches, failures).catch(ignoreUnlessSignedOut)
    // Another change may have removed it at the same time.
    const current = await files.get(ids)
    const accessLists = ids.map((id) => [id, accessOf(current.tree.find(id))] as const)
    return accessLists.flatMap(([id, access]) => (access && !access[accountId] ? id : []))
  } catch (error) {
    ignoreUnlessSignedOut(error)
    return []
  }
}

function ignoreUnlessSignedOut(error: unknown): void {
  if (error instanceof Failure && error.status === 401) throw error
}

const failures: WriteFailures = {
  changed: () => new WriteConflict(),
  noResponse: outcomeUnknown,
  rejected: outcomeUnknown,
}
