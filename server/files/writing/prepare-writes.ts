import type { FileKind } from '../../../shared/files/files.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { decodeFileName, possibleStoredNames } from '../../jmap/file-names.ts'
import { isId } from '../../jmap/ids.ts'
import { idsIn } from '../../jmap/responses.ts'
import { Failure } from '../../lib/failure.ts'
import { accessDiff, applyAccessDiff, onlyRemovals } from '../access-diff.ts'
import {
  type Access,
  type ComparedProperties,
  type FileChange,
  itemChanged,
  nameTaken,
  type Place,
  type PreparedFileWrite,
  type ReviewedItem,
  type UploadedFile,
} from '../file-change.ts'
import { accessOf, type FileNode, fileKind, fileRevision, isLegacyForm, mediaTypeOf } from '../file-node.ts'
import type { FilesJmap, ReadFiles } from '../files-jmap.ts'
import { canChangeAllAccess } from '../nested-access.ts'
import { contentHash } from './content-hash.ts'
import { checkDestination, checkReplaced, nameFilter, nameToStore } from './destinations.ts'

/**
 * The hashes of copied files by revision, so that a large file is only read once even if the copy has to be prepared
 * again.
 */
export type SourceHashes = Map<string, Promise<string>>

/** Checks changes against the current state, and determines what to write. All of them are read together. */
export async function prepareWrites(
  files: FilesJmap,
  changes: FileChange[],
  hashes: SourceHashes,
): Promise<(PreparedFileWrite | Failure)[]> {
  files.checkWritable()
  const ids = new Set(
    changes.flatMap((change) => [reviewedItem(change)?.id ?? [], placeIn(change)?.parentId ?? []].flat()),
  )
  const response = files.get([...ids])
  const [result, isTaken] = await Promise.all([response, haveDuplicates(files, changes)])
  return Promise.all(
    changes.map(async (change, index) => {
      try {
        if (isTaken[index]) throw nameTaken()
        return { ...(await prepareWrite(files, result, change, hashes)), change, state: result.state }
      } catch (error) {
        if (error instanceof Failure && error.status !== 401) return error
        throw error
      }
    }),
  )
}

type PreparedChange = Omit<PreparedFileWrite, 'change' | 'state'>

async function prepareWrite(
  files: FilesJmap,
  { tree }: ReadFiles,
  change: FileChange,
  hashes: SourceHashes,
): Promise<PreparedChange> {
  const unseen = (folder?: FileNode) =>
    folder && !files.account.personal && !tree.item(folder).rights.mayRead ? ({ unseen: true } as const) : {}
  switch (change.kind) {
    case 'folder':
    case 'upload': {
      const folder = checkDestination(files, tree, change.parentId)
      const node = await newNodeProperties(files, change, change.kind === 'upload' ? change.content : undefined)
      const sha256 = change.kind === 'upload' ? change.content.sha256 : undefined
      return { create: node, desired: comparedProperties(node), sha256, ...unseen(folder) }
    }
    case 'replace': {
      const node = checkReplaced(tree, change)
      const { blobId, mediaType, size, sha256 } = change.content
      const update = { blobId, [isLegacyForm(node) ? 'type' : 'mediaType']: mediaType, modified: null }
      return { update, desired: { ...comparedProperties(node), mediaType, size }, sha256 }
    }
    case 'update':
      return prepareMove(files, tree, change)
    case 'delete':
      findReviewedNode(tree, change, 'mayDelete')
      return {}
    case 'copy': {
      const source = findReviewedNode(tree, change, 'mayRead')
      const folder = findDestination(files, tree, change)
      const node = copiedProperties(source, { ...change, name: await nameToStore(files, change.name, source) })
      if (fileKind(source) === 'file' && !hashes.has(change.revision))
        hashes.set(change.revision, contentHash(files, source))
      const prepared = {
        desired: comparedProperties(node),
        sha256: await hashes.get(change.revision),
        ...unseen(folder),
      }
      const shareWith = accessOfCopy(tree, source, folder)
      if (!shareWith) return { create: node, ...prepared }
      const between = [source.id, source.parentId, folder!.id].filter(isId)
      return { create: { ...node, shareWith }, between, ...prepared }
    }
  }
}

/**
 * Returns the access to the copy of a folder, or undefined if the copy can have the default, which is the access to its
 * new parent folder. Somebody who can read the parent folder of the original, but not the original itself, must not be
 * able to read the copy either.
 */
function accessOfCopy(tree: ReadFiles['tree'], source: FileNode, folder?: FileNode): Access | undefined {
  const [ownAccess, sourceAccess, folderAccess] = [source, tree.find(source.parentId), folder].map(accessOf)
  if (!isLegacyForm(source) || fileKind(source) !== 'folder' || !ownAccess || !sourceAccess || !folderAccess)
    return undefined
  const wasRemoved = (person: string) => sourceAccess[person]?.mayRead === true && ownAccess[person]?.mayRead !== true
  const people = Object.entries(folderAccess)
  const remaining = people.filter(([person]) => !wasRemoved(person))
  return remaining.length < people.length ? Object.fromEntries(remaining) : undefined
}

async function prepareMove(
  files: FilesJmap,
  tree: ReadFiles['tree'],
  change: ReviewedItem & Place,
): Promise<PreparedChange> {
  const node = findReviewedNode(tree, change, 'mayRename')
  const { parentId } = change
  // Items that were created over WebDAV may have names that the mail server otherwise rejects.
  const name =
    decodeFileName(node.name) === change.name ? String(node.name) : await nameToStore(files, change.name, node)
  // Without the date, the server would set it to today.
  const patch = { ...(name !== node.name && { name }), modified: node.modified }
  if (tree.parentIdOf(node) === parentId) return { update: patch, desired: { ...comparedProperties(node), name } }

  const folder = findDestination(files, tree, change)
  const update = { ...patch, parentId }
  const desired = { ...comparedProperties(node), name, parentId }
  // Only needed on legacy servers. On others, the access to a folder applies to its contents as well.
  if (!isLegacyForm(node)) return { update, desired }
  const ownAccess = accessOf(node)
  const isAccessKnown = ownAccess && (files.account.personal || [tree.find(node.parentId), folder].every(accessOf))
  if (!isAccessKnown) {
    if (!files.account.personal && !isSameShare(tree, node, folder)) throw mustShareBoth()
    return { update, desired }
  }
  const between = [node.parentId, parentId].filter(isId)
  const previousAccess = accessOf(tree.find(node.parentId)) ?? {}
  const folderDiff = accessDiff(previousAccess, accessOf(folder) ?? {})
  const shareWith = applyAccessDiff(ownAccess, folderDiff, fileKind(node) === 'folder' ? undefined : previousAccess)
  const diff = accessDiff(ownAccess, shareWith)
  if (Object.keys(diff).length === 0) return { update, desired, between }
  if (Object.keys(onlyRemovals(diff)).length > 0 && !(await canChangeAllAccess(files, node.id))) throw mustShareBoth()
  return { update: { ...update, shareWith }, desired, between, shift: diff }
}

/**
 * Whether an item stays within the same shared folder. Users who aren't allowed to share an item and both folders can't
 * see or change who has access. If they moved it elsewhere, people of the old folder would keep their access, and those
 * of the new one would have none. Within a shared folder, everybody is assumed to have the same access.
 */
function isSameShare(tree: ReadFiles['tree'], node: FileNode, folder?: FileNode): boolean {
  const rootId = (item: FileNode) => (tree.ancestors(item)[0] ?? item).id
  return folder !== undefined && rootId(folder) === rootId(node)
}

function mustShareBoth(): Failure {
  return new Failure(
    403,
    'FILE_PERMISSION',
    'On this server, you can only move this item if you are allowed to share both folders. Copy it to the new folder, then delete the original.',
  )
}

/** Returns the item, unless it has changed since the user reviewed it, or the user lacks a right. */
function findReviewedNode(
  tree: ReadFiles['tree'],
  { id, revision }: ReviewedItem,
  right: 'mayRead' | 'mayRename' | 'mayDelete',
): FileNode {
  const node = tree.find(id)
  if (!node || fileRevision(node) !== revision) throw itemChanged()
  const { role, kind, rights } = tree.item(node)
  if (role || kind === 'unknown' || !rights.mayRead || !rights[right])
    throw new Failure(403, 'FILE_PERMISSION', 'You cannot change this item with the current permissions.')
  return node
}

function findDestination(files: FilesJmap, tree: ReadFiles['tree'], { id, parentId }: ReviewedItem & Place) {
  const folder = checkDestination(files, tree, parentId)
  if (folder && [folder, ...tree.ancestors(folder)].some((ancestor) => ancestor.id === id))
    throw new Failure(400, 'FILE_CYCLE', 'A folder cannot be moved inside itself or one of its children.')
  return folder
}

async function newNodeProperties(
  files: FilesJmap,
  { name: inputName, parentId }: Place,
  content?: UploadedFile,
): Promise<JsonObject> {
  const name = await nameToStore(files, inputName)
  const isCurrentForm = Array.isArray(files.capability.supportedNodeTypes)
  const type = content ? 'File' : 'Directory'
  const node = { name, parentId, ...(isCurrentForm ? { '@type': type } : { nodeType: type.toLowerCase() }) }
  if (!content) return node
  const { blobId, size, mediaType, modified } = content
  const file = { blobId, size, [isCurrentForm ? 'mediaType' : 'type']: mediaType }
  return { ...node, ...file, ...(modified && { modified }) }
}

function copiedProperties(source: FileNode, { name, parentId }: Place): JsonObject {
  const typeProperty = isLegacyForm(source) ? 'nodeType' : '@type'
  const node = { name, parentId, [typeProperty]: source[typeProperty] }
  const kind = fileKind(source)
  if (kind === 'folder') return node
  if (kind === 'link') {
    const { target } = source
    if (Array.isArray(target) && target.every((step) => typeof step === 'string')) return { ...node, target }
    throw new Failure(400, 'INVALID_FILE_ACTION', 'This symbolic link cannot be copied by this server connection.')
  }
  const { blobId, size, executable } = source
  const type = isLegacyForm(source) ? 'type' : 'mediaType'
  return { ...node, blobId, size, [type]: source[type], ...(typeof executable === 'boolean' && { executable }) }
}

/**
 * Whether the names of changes already exist. Mail servers check that themselves, but not for other forms of the same
 * name. As this is rare, one request first checks all names together.
 */
async function haveDuplicates(files: FilesJmap, changes: FileChange[]): Promise<boolean[]> {
  const duplicates = await findDuplicates(files, changes)
  if (duplicates.length === 0) return changes.map(() => false)
  const byChange =
    changes.length === 1 ? [duplicates] : await Promise.all(changes.map((change) => findDuplicates(files, [change])))
  return changes.map((change, index) =>
    byChange[index]!.some((id) => id !== reviewedItem(change)?.id || change.kind === 'copy'),
  )
}

/** Returns the ids of items with the new names. Skips names that have only one form. */
async function findDuplicates(files: FilesJmap, changes: FileChange[]): Promise<string[]> {
  const names = changes.flatMap((change) => {
    const place = change.kind === 'replace' ? undefined : placeIn(change)
    const forms = place ? possibleStoredNames(place.name) : []
    return forms.length < 2 ? [] : forms.map((name) => ({ name, parentId: place!.parentId }))
  })
  if (names.length === 0) return []
  const conditions = Array.from(
    Map.groupBy(names, ({ parentId }) => parentId),
    ([parentId, group]) =>
      nameFilter(
        group.map(({ name }) => name),
        parentId,
      ),
  )
  const response = await files.call('FileNode/query', { filter: { operator: 'OR', conditions }, limit: 2 })
  return idsIn(response, 'The server returned an invalid file list.')
}

function reviewedItem(change: FileChange): ReviewedItem | undefined {
  return 'id' in change ? change : undefined
}

function placeIn(change: FileChange): Place | undefined {
  return 'name' in change ? change : undefined
}

export function comparedProperties(node: JsonObject): ComparedProperties {
  const kind: FileKind = fileKind(node)
  return {
    kind,
    name: String(node.name).normalize(),
    parentId: typeof node.parentId === 'string' ? node.parentId : null,
    size: typeof node.size === 'number' ? node.size : null,
    mediaType: mediaTypeOf(node),
    target: node.target ?? null,
    executable: node.executable === true,
  }
}
