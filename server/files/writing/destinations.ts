import { isNonEmptyString, type JsonObject } from '../../../shared/lib/json.ts'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { decodeFileName, encodeFileName, isSameFileName, possibleStoredNames } from '../../jmap/file-names.ts'
import { isId } from '../../jmap/ids.ts'
import { idsIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { itemChanged, nameTaken, type Place, type ReviewedItem } from '../file-change.ts'
import { contentRevision, type FileNode, fileKind, fileRevision } from '../file-node.ts'
import type { FileTree } from '../file-tree.ts'
import type { FilesJmap, ReadFiles } from '../files-jmap.ts'
import { needsEncodedNames } from './needs-encoded-names.ts'

const MAX_NAME_BYTES = 1024
const DEFAULT_MAX_NAME_BYTES = 255
const SEPARATORS = /[/\\]/

/**
 * Validates a name as users enter it, and normalizes it. Otherwise, mail servers would treat two forms of the same name
 * as different names.
 */
export function parseName(value: unknown): string {
  if (!isNonEmptyString(value) || value.trim() === '' || !value.isWellFormed())
    throw new Failure(400, 'INVALID_FILE_NAME', 'Enter a file or folder name.')
  const name = value.normalize()
  if (SEPARATORS.test(name) || hasControlCharacters(name) || ['.', '..'].includes(name)) throw forbiddenName()
  return name
}

/** Like `parseName`, but also checks whether the mail server allows the name. */
export function parseAllowedName({ capability }: FilesJmap, value: unknown): string {
  const name = parseName(value)
  if (isAllowed(capability, name)) return name
  throw forbiddenName()
}

/**
 * Returns the form in which a name has to be stored. If WebDAV programs only find encoded names, it is encoded as most
 * of them do. The same applies to names that look encoded, since they would be decoded otherwise. If the encoded name
 * is too long, the plain one is used, although WebDAV programs may not find it.
 */
export async function nameToStore(files: FilesJmap, name: string, item?: FileNode): Promise<string> {
  const { capability } = files
  const storedName = item && String(item.name)
  const decodedName = decodeFileName(storedName ?? name)
  // Items that were created over WebDAV may have names that the mail server otherwise rejects.
  if (!item || isAllowed(capability, decodedName)) parseAllowedName(files, name)
  const isEncoded = item !== undefined && decodedName !== storedName
  if (isEncoded && isSameFileName(storedName, name) && isAllowed(capability, storedName!)) return storedName!
  const encoded = encodeFileName(name)
  if (encoded === name || !isShortEnough(capability, encoded)) return parseAllowedName(files, name)
  const canStayPlain = !isEncoded && decodeFileName(name) === name && isAllowed(capability, name)
  return canStayPlain && !(await needsEncodedNames(files)) ? name : encoded
}

function isAllowed(capability: JsonObject, name: string): boolean {
  const { forbiddenNameChars, forbiddenNames, forbiddenNodeNames } = capability
  const characters = typeof forbiddenNameChars === 'string' ? [...forbiddenNameChars] : stringsIn(forbiddenNameChars)
  const names = [...stringsIn(forbiddenNames), ...stringsIn(forbiddenNodeNames)]
  return (
    isShortEnough(capability, name) &&
    !characters.some((character) => character !== '' && name.includes(character)) &&
    !names.some((forbidden) => forbidden.toLowerCase() === name.toLowerCase())
  )
}

function isShortEnough(capability: JsonObject, name: string): boolean {
  return (
    Buffer.byteLength(name) <=
    Math.min(Number(capability.maxSizeFileNodeName) || DEFAULT_MAX_NAME_BYTES, MAX_NAME_BYTES)
  )
}

function forbiddenName(): Failure {
  return new Failure(
    400,
    'INVALID_FILE_NAME',
    'This name is too long or contains characters or a name that the server forbids.',
  )
}

function stringsIn(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((each) => typeof each === 'string') : []
}

/** Returns the destination folder, or undefined for the top level. Throws if the user can't add items there. */
export function checkDestination(files: FilesJmap, tree: FileTree, parentId: string | null): FileNode | undefined {
  if (parentId === null) {
    if (files.capability.mayCreateTopLevelFileNode === true) return undefined
    throw new Failure(403, 'FILE_PERMISSION', 'This account cannot add items at the top level.')
  }
  const folder = tree.find(parentId)
  if (!folder || fileKind(folder) !== 'folder' || !tree.item(folder).rights.mayAddChildren)
    throw new Failure(403, 'FILE_PERMISSION', 'This destination no longer allows adding files or folders.')
  return folder
}

/** Returns the file whose contents are replaced. Throws if it has changed since the user reviewed it. */
export function checkReplaced(tree: FileTree, { id, revision, name, parentId }: ReviewedItem & Place): FileNode {
  const node = tree.find(id)
  if (!node) throw itemChanged()
  const isUnchanged =
    fileRevision(node) === revision && isSameFileName(node.name, name) && tree.parentIdOf(node) === parentId
  if (!isUnchanged && contentRevision(node) !== revision) throw itemChanged()
  if (!tree.item(node).replaceable)
    throw new Failure(403, 'FILE_PERMISSION', 'You cannot replace this file with the current permissions.')
  return node
}

/** Creates a filter for several names in one folder, such as all forms of the same name. */
export function nameFilter(forms: string[], parentId: string | null): JsonObject {
  const folder = parentId === null ? { isTopLevel: true } : { parentId }
  const [name, ...others] = forms
  if (others.length === 0) return { ...folder, name }
  const names = { operator: 'OR', conditions: forms.map((form) => ({ name: form })) }
  return { operator: 'AND', conditions: [folder, names] }
}

/** Finds the item with a name in a folder, in whatever form the name is stored. */
export async function findByName(
  files: FilesJmap,
  { name, parentId }: Place,
): Promise<ReadFiles & { node?: FileNode }> {
  const initial = awaitLater(files.get([]))
  const forms = possibleStoredNames(name)
  const response = await files.call('FileNode/query', { filter: nameFilter(forms, parentId), limit: 2 * forms.length })
  const ids = idsIn(response, 'The server returned an invalid file list.')
  const { state } = await initial
  if (ids.length === 0) return { ...(await initial), state }
  const result = await files.get(ids)
  const node = ids.map((id) => result.tree.find(id)).find((each) => each && isSameFileName(each.name, name))
  // Some servers ignore case, so the filter may match other names.
  return { ...result, state, node }
}

/** Checks whether a file can be saved at a destination, before its contents are uploaded. */
export async function checkPlace(
  files: FilesJmap,
  place: Place,
  replaced?: { id: unknown; revision: unknown },
): Promise<void> {
  files.checkWritable()
  if (place.parentId !== null && !isId(place.parentId)) throw noDestination()
  if (replaced) {
    const { id, revision } = replaced
    if (!isId(id) || !isRevision(revision))
      throw new Failure(400, 'INVALID_FILE_ACTION', 'Choose a current file to replace.')
    checkReplaced((await files.get([id])).tree, { ...place, id, revision })
    return
  }
  const [{ tree }, { node }] = await Promise.all([
    files.get(place.parentId === null ? [] : [place.parentId]),
    findByName(files, place).catch((error: unknown) => {
      // Some users may add to a folder, but not read it.
      if (error instanceof Failure && error.code === 'FILE_PERMISSION') return { node: undefined }
      throw error
    }),
  ])
  checkDestination(files, tree, place.parentId)
  if (node) throw nameTaken()
}

export function noDestination(): Failure {
  return new Failure(400, 'INVALID_FILE_DESTINATION', 'Choose a destination folder.')
}
