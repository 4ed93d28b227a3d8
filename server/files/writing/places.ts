import { type JsonObject, isNonEmptyString } from '../../../shared/lib/json.ts'
import { hasControlCharacters } from '../../../shared/lib/plain-text.ts'
import { idsIn } from '../../jmap/responses.ts'
import { possibleStoredNames, decodeFileName, encodeFileName, isSameFileName } from '../../jmap/file-names.ts'
import { isId } from '../../jmap/ids.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { Failure } from '../../lib/failure.ts'
import { isRevision } from '../../lib/revision.ts'
import { nameTaken, type Place, type Reviewed, reviewOutdated } from '../file-change.ts'
import { contentRevision, type FileNode, fileKind, fileRevision } from '../file-node.ts'
import type { FileTree } from '../file-tree.ts'
import type { FilesJmap, ReadFiles } from '../files-jmap.ts'
import { keepsAddresses } from './address-names.ts'

const LONGEST_NAME = 1024
const USUAL_NAME = 255
const SEPARATORS = /[/\\]/

/** A name as people write it. It is composed, since the same name in other bytes would be another one to mail servers. */
export function plainName(value: unknown): string {
  if (!isNonEmptyString(value) || value.trim() === '' || !value.isWellFormed())
    throw new Failure(400, 'INVALID_FILE_NAME', 'Enter a file or folder name.')
  const name = value.normalize()
  if (SEPARATORS.test(name) || hasControlCharacters(name) || ['.', '..'].includes(name)) throw forbiddenName()
  return name
}

/** The same when the mail server can store it. */
export function checkedName({ capability }: FilesJmap, value: unknown): string {
  const name = plainName(value)
  if (isAllowed(capability, name)) return name
  throw forbiddenName()
}

/**
 * How a name is to be stored. Where WebDAV finds only names as addresses have them, all are written as most programs do; and one
 * that looks like such a name would be read as another. Where that is too long, the name counts more than finding it there.
 */
export async function storedName(files: FilesJmap, name: string, item?: FileNode): Promise<string> {
  const { capability } = files
  const stored = item && String(item.name)
  const known = decodeFileName(stored ?? name)
  // An item can have a name that the mail server takes from WebDAV alone.
  if (!item || isAllowed(capability, known)) checkedName(files, name)
  const isWritten = item !== undefined && known !== stored
  if (isWritten && isSameFileName(stored, name) && isAllowed(capability, stored!)) return stored!
  const inAddress = encodeFileName(name)
  if (inAddress === name || !isShortEnough(capability, inAddress)) return checkedName(files, name)
  const isPlain = !isWritten && decodeFileName(name) === name && isAllowed(capability, name)
  return isPlain && !(await keepsAddresses(files)) ? name : inAddress
}

function isAllowed(capability: JsonObject, name: string): boolean {
  const { forbiddenNameChars, forbiddenNames, forbiddenNodeNames } = capability
  const characters = typeof forbiddenNameChars === 'string' ? [...forbiddenNameChars] : texts(forbiddenNameChars)
  const names = [...texts(forbiddenNames), ...texts(forbiddenNodeNames)]
  return (
    isShortEnough(capability, name) &&
    !characters.some((character) => character !== '' && name.includes(character)) &&
    !names.some((forbidden) => forbidden.toLowerCase() === name.toLowerCase())
  )
}

function isShortEnough(capability: JsonObject, name: string): boolean {
  return Buffer.byteLength(name) <= Math.min(Number(capability.maxSizeFileNodeName) || USUAL_NAME, LONGEST_NAME)
}

function forbiddenName(): Failure {
  return new Failure(
    400,
    'INVALID_FILE_NAME',
    'This name is too long or contains characters or a name that the server forbids.',
  )
}

function texts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((each) => typeof each === 'string') : []
}

/** The folder that something is to be added to; nothing for the top. */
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

/** The file whose contents are to be replaced, as it was reviewed and where it was. */
export function checkReplaced(tree: FileTree, { id, revision, name, parentId }: Reviewed & Place): FileNode {
  const node = tree.find(id)
  if (!node) throw reviewOutdated()
  const isThere = fileRevision(node) === revision && isSameFileName(node.name, name) && tree.placeOf(node) === parentId
  if (!isThere && contentRevision(node) !== revision) throw reviewOutdated()
  if (!tree.item(node).replaceable)
    throw new Failure(403, 'FILE_PERMISSION', 'You cannot replace this file with the current permissions.')
  return node
}

/** One question for all forms of a name, or of several. */
export function hasName(forms: string[], parentId: string | null): JsonObject {
  const place = parentId === null ? { isTopLevel: true } : { parentId }
  const [name, ...others] = forms
  if (others.length === 0) return { ...place, name }
  const names = { operator: 'OR', conditions: forms.map((form) => ({ name: form })) }
  return { operator: 'AND', conditions: [place, names] }
}

/** The item of this name in a folder, in whichever form its name is stored. */
export async function findByName(
  files: FilesJmap,
  { name, parentId }: Place,
): Promise<ReadFiles & { node?: FileNode }> {
  const before = awaitLater(files.get([]))
  const forms = possibleStoredNames(name)
  const answer = await files.call('FileNode/query', { filter: hasName(forms, parentId), limit: 2 * forms.length })
  const ids = idsIn(answer, 'The server returned an invalid file list.')
  const { state } = await before
  if (ids.length === 0) return { ...(await before), state }
  const read = await files.get(ids)
  const node = ids.map((id) => read.tree.find(id)).find((each) => each && isSameFileName(each.name, name))
  // A name filter that ignores case finds others.
  return { ...read, state, node }
}

/** Whether a file may be stored at a place, asked before its bytes are on their way. */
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
      // Whoever may only add to a folder cannot look into it.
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
