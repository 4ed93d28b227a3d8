import { contentRevision } from '../../files/file-node.ts'
import type { FilesJmap } from '../../files/files-jmap.ts'
import { OfficeConflict, type OfficeLock } from '../../files/turns/document-locks.ts'
import { checkDestination, checkedName, findByName } from '../../files/writing/places.ts'
import { Failure } from '../../lib/failure.ts'
import { type OfficeRelativeRequest, splitName } from './relative-request.ts'

const MOST_ATTEMPTS = 32

/** Where a further document goes. */
interface OfficeRelativePlan {
  name: string
  parentId: string | null
  /** The document whose contents it takes the place of. */
  replacement?: { id: string; revision: string }
}

/** Finds a place for a further document in a folder, mostly that of the one that somebody works on. It writes nothing. */
export async function planOfficeRelative(
  files: FilesJmap,
  parentId: string | null,
  request: OfficeRelativeRequest,
  lockOf: (nodeId: string) => OfficeLock | undefined = () => undefined,
): Promise<OfficeRelativePlan> {
  files.checkWritable()
  for (let attempt = 0; attempt < MOST_ATTEMPTS; attempt++) {
    const isSpecific = request.mode === 'specific'
    const name = isSpecific ? checkedName(files, request.name) : suggestedName(files, request.name, attempt)
    const { node, tree } = await findByName(files, { name, parentId })
    if (!node) {
      checkDestination(files, parentId === null ? tree : (await files.get([parentId])).tree, parentId)
      return { name, parentId }
    }
    if (!isSpecific) continue
    const lock = lockOf(node.id)
    if (lock || !request.overwrite)
      throw new OfficeConflict(
        'OFFICE_RELATIVE_EXISTS',
        'A document with this name already exists or is being edited.',
        lock?.value,
      )
    if (!tree.item(node).replaceable)
      throw new Failure(501, 'OFFICE_RELATIVE_PERMISSION', 'You cannot overwrite this document.')
    return { name, parentId, replacement: { id: node.id, revision: contentRevision(node) } }
  }
  throw new Failure(503, 'OFFICE_RELATIVE_BUSY', 'A new document name could not be reserved. Try again shortly.')
}

/** The wished name, with a number from the second attempt on, and so short that the mail server takes it. */
export function suggestedName(files: Pick<FilesJmap, 'capability'>, wish: string, attempt: number): string {
  const plain = wish.replace(/[\p{Cc}/\\]/gu, '_').trim() || 'Document'
  const { stem, extension } = splitName(plain)
  const suffix = attempt === 0 ? '' : ` (${attempt + 1})`
  for (const letters = [...stem]; letters.length > 0; letters.pop())
    try {
      return checkedName(files as FilesJmap, letters.join('') + suffix + extension)
    } catch (error) {
      if (!(error instanceof Failure) || error.code !== 'INVALID_FILE_NAME') throw error
    }
  throw new Failure(
    501,
    'OFFICE_RELATIVE_NAME_UNAVAILABLE',
    'The server cannot create a legal name with this extension.',
  )
}
