/*
 * Chooses where a copy goes by looking up candidate names in the folder. A specific name is
 * settled in one round: it is free, may be replaced, or causes an error. A suggested name is
 * varied by suggestedName until the lookup finds nothing under it. The result is only a plan, so
 * the folder can still change before the caller writes to it.
 */
import { OfficeConflict, type OfficeLock } from '../../files/coordination/document-locks.ts'
import { contentRevision } from '../../files/file-node.ts'
import type { FilesJmap } from '../../files/files-jmap.ts'
import { checkDestination, findByName, parseAllowedName } from '../../files/writing/destinations.ts'
import { Failure } from '../../lib/failure.ts'
import { type OfficeRelativeRequest, splitName } from './relative-request.ts'

const MAX_ATTEMPTS = 32

/** The destination of a copy. */
interface OfficeRelativePlan {
  name: string
  parentId: string | null
  /** The existing document whose contents are replaced. */
  replacement?: { id: string; revision: string }
}

/** Finds a destination for a copy, usually in the same folder as the original. Doesn't write anything. */
export async function planOfficeRelative(
  files: FilesJmap,
  parentId: string | null,
  request: OfficeRelativeRequest,
  lockOf: (nodeId: string) => OfficeLock | undefined = () => undefined,
): Promise<OfficeRelativePlan> {
  files.checkWritable()
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt++) {
    const isSpecific = request.mode === 'specific'
    const name = isSpecific ? parseAllowedName(files, request.name) : suggestedName(files, request.name, attempt)
    const { node, tree } = await findByName(files, { name, parentId })
    if (!node) {
      // With a null parentId there is no folder to fetch, so the tree from the name lookup is
      // checked instead.
      checkDestination(files, parentId === null ? tree : (await files.get([parentId])).tree, parentId)
      return { name, parentId }
    }
    if (!isSpecific) continue
    // A lock rules out replacement even if overwriting was requested. Its value goes along in the
    // error.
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

/**
 * Returns a name that the mail server allows: the suggested one, shortened if necessary, with a number after the first
 * attempt.
 */
export function suggestedName(files: Pick<FilesJmap, 'capability'>, suggestion: string, attempt: number): string {
  const cleaned = suggestion.replace(/[\p{Cc}/\\]/gu, '_').trim() || 'Document'
  const { stem, extension } = splitName(cleaned)
  const suffix = attempt === 0 ? '' : ` (${attempt + 1})`
  // Drops whole code points from the end, so a surrogate pair is never split. Only the stem
  // shrinks; the number and the extension stay.
  for (const characters = [...stem]; characters.length > 0; characters.pop())
    try {
      return parseAllowedName(files as FilesJmap, characters.join('') + suffix + extension)
    } catch (error) {
      // Only a refused name is worth a shorter try. Other errors end the search at once.
      if (!(error instanceof Failure) || error.code !== 'INVALID_FILE_NAME') throw error
    }
  throw new Failure(
    501,
    'OFFICE_RELATIVE_NAME_UNAVAILABLE',
    'The server cannot create a legal name with this extension.',
  )
}
