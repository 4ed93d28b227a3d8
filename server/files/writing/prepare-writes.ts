import type { FileKind } from '../../../shared/files/files.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { idsIn } from '../../jmap/responses.ts'
import { possibleStoredNames, decodeFileName } from '../../jmap/file-names.ts'
import { isId } from '../../jmap/ids.ts'
import { Failure } from '../../lib/failure.ts'
import { managesAll } from '../access-below.ts'
import { accessShift, accessWithin, takenBy } from '../access-shift.ts'
import {
  type Access,
  type FileChange,
  nameTaken,
  type Place,
  type PreparedFileWrite,
  type Reviewed,
  reviewOutdated,
  type Shape,
  type UploadedFile,
} from '../file-change.ts'
import { accessOf, type FileNode, fileKind, fileRevision, isOlderForm, mediaTypeOf } from '../file-node.ts'
import type { FilesJmap, ReadFiles } from '../files-jmap.ts'
import { contentHash } from './content-hash.ts'
import { checkDestination, checkReplaced, hasName, storedName } from './places.ts'

/** Those of reviewed files, by revision: a large one that is copied is read once, however often that is looked at again. */
export type SourceHashes = Map<string, Promise<string>>

/** Checks changes against what is there now, and works out what to write. All are read and written together. */
export async function prepareWrites(
  files: FilesJmap,
  changes: FileChange[],
  hashes: SourceHashes,
): Promise<(PreparedFileWrite | Failure)[]> {
  files.checkWritable()
  const ids = new Set(changes.flatMap((change) => [itemOf(change)?.id ?? [], placeOf(change)?.parentId ?? []].flat()))
  const reading = files.get([...ids])
  const [read, taken] = await Promise.all([reading, haveTwins(files, changes)])
  return Promise.all(
    changes.map(async (change, index) => {
      try {
        if (taken[index]) throw nameTaken()
        return { ...(await prepared(files, read, change, hashes)), change, state: read.state }
      } catch (error) {
        if (error instanceof Failure && error.status !== 401) return error
        throw error
      }
    }),
  )
}

type Checked = Omit<PreparedFileWrite, 'change' | 'state'>

async function prepared(
  files: FilesJmap,
  { tree }: ReadFiles,
  change: FileChange,
  hashes: SourceHashes,
): Promise<Checked> {
  const unseen = (folder?: FileNode) =>
    folder && !files.account.personal && !tree.item(folder).rights.mayRead ? ({ unseen: true } as const) : {}
  switch (change.kind) {
    case 'folder':
    case 'upload': {
      const folder = checkDestination(files, tree, change.parentId)
      const node = await newNode(files, change, change.kind === 'upload' ? change.content : undefined)
      const sha256 = change.kind === 'upload' ? change.content.sha256 : undefined
      return { create: node, desired: shapeOf(node), sha256, ...unseen(folder) }
    }
    case 'replace': {
      const node = checkReplaced(tree, change)
      const { blobId, mediaType, size, sha256 } = change.content
      const update = { blobId, [isOlderForm(node) ? 'type' : 'mediaType']: mediaType, modified: null }
      return { update, desired: { ...shapeOf(node), mediaType, size }, sha256 }
    }
    case 'update':
      return moved(files, tree, change)
    case 'delete':
      reviewed(tree, change, 'mayDelete')
      return {}
    case 'copy': {
      const source = reviewed(tree, change, 'mayRead')
      const folder = destination(files, tree, change)
      const node = copyOf(source, { ...change, name: await storedName(files, change.name, source) })
      if (fileKind(source) === 'file' && !hashes.has(change.revision))
        hashes.set(change.revision, contentHash(files, source))
      const checked = { desired: shapeOf(node), sha256: await hashes.get(change.revision), ...unseen(folder) }
      const shareWith = accessOfCopy(tree, source, folder)
      if (!shareWith) return { create: node, ...checked }
      const between = [source.id, source.parentId, folder!.id].filter(isId)
      return { create: { ...node, shareWith }, between, ...checked }
    }
  }
}

/**
 * What is new is as open as its folder, without a word. But who was taken off a folder is not let in by its copy: then this is
 * the access to that.
 */
function accessOfCopy(tree: ReadFiles['tree'], source: FileNode, folder?: FileNode): Access | undefined {
  const [own, from, around] = [source, tree.find(source.parentId), folder].map(accessOf)
  if (!isOlderForm(source) || fileKind(source) !== 'folder' || !own || !from || !around) return undefined
  const isOff = (person: string) => from[person]?.mayRead === true && own[person]?.mayRead !== true
  const people = Object.entries(around)
  const staying = people.filter(([person]) => !isOff(person))
  return staying.length < people.length ? Object.fromEntries(staying) : undefined
}

async function moved(files: FilesJmap, tree: ReadFiles['tree'], change: Reviewed & Place): Promise<Checked> {
  const node = reviewed(tree, change, 'mayRename')
  const { parentId } = change
  // One that came by WebDAV can have a name that the mail server takes from nobody else.
  const name = decodeFileName(node.name) === change.name ? String(node.name) : await storedName(files, change.name, node)
  // Renaming is no change of the contents, whose date stays.
  const renamed = { ...(name !== node.name && { name }), modified: node.modified }
  if (tree.placeOf(node) === parentId) return { update: renamed, desired: { ...shapeOf(node), name } }

  const folder = destination(files, tree, change)
  const update = { ...renamed, parentId }
  const desired = { ...shapeOf(node), name, parentId }
  // Newer servers see to it themselves: there a folder's share holds for what lies in it.
  if (!isOlderForm(node)) return { update, desired }
  const own = accessOf(node)
  const isOpen = own && (files.account.personal || [tree.find(node.parentId), folder].every(accessOf))
  if (!isOpen) {
    if (!files.account.personal && !isOneShare(tree, node, folder)) throw onlySharers()
    return { update, desired }
  }
  const between = [node.parentId, parentId].filter(isId)
  const from = accessOf(tree.find(node.parentId)) ?? {}
  const around = accessShift(from, accessOf(folder) ?? {})
  const shareWith = accessWithin(own, around, fileKind(node) === 'folder' ? undefined : from)
  const shift = accessShift(own, shareWith)
  if (Object.keys(shift).length === 0) return { update, desired, between }
  if (Object.keys(takenBy(shift)).length > 0 && !(await managesAll(files, node.id))) throw onlySharers()
  return { update: { ...update, shareWith }, desired, between, shift }
}

/**
 * Whoever may not share an item and both folders does not see or cannot change their people: it would stay open to those of
 * its old folder, and closed to those of the new one. What belongs to one share has the same people, as far as anybody can
 * tell.
 */
function isOneShare(tree: ReadFiles['tree'], node: FileNode, folder?: FileNode): boolean {
  const topOf = (item: FileNode) => (tree.ancestors(item)[0] ?? item).id
  return folder !== undefined && topOf(folder) === topOf(node)
}

function onlySharers(): Failure {
  return new Failure(
    403,
    'FILE_PERMISSION',
    'On this server, only somebody who may share both folders can move this item between them. Copy it there, then delete it here.',
  )
}

/** The item as the user saw it, when the user may do this with it. */
function reviewed(
  tree: ReadFiles['tree'],
  { id, revision }: Reviewed,
  right: 'mayRead' | 'mayRename' | 'mayDelete',
): FileNode {
  const node = tree.find(id)
  if (!node || fileRevision(node) !== revision) throw reviewOutdated()
  const { role, kind, rights } = tree.item(node)
  if (role || kind === 'unknown' || !rights.mayRead || !rights[right])
    throw new Failure(403, 'FILE_PERMISSION', 'You cannot change this item with the current permissions.')
  return node
}

function destination(files: FilesJmap, tree: ReadFiles['tree'], { id, parentId }: Reviewed & Place) {
  const folder = checkDestination(files, tree, parentId)
  if (folder && [folder, ...tree.ancestors(folder)].some((above) => above.id === id))
    throw new Failure(400, 'FILE_CYCLE', 'A folder cannot be moved inside itself or one of its children.')
  return folder
}

async function newNode(
  files: FilesJmap,
  { name: known, parentId }: Place,
  content?: UploadedFile,
): Promise<JsonObject> {
  const name = await storedName(files, known)
  const isNewer = Array.isArray(files.capability.supportedNodeTypes)
  const type = content ? 'File' : 'Directory'
  const node = { name, parentId, ...(isNewer ? { '@type': type } : { nodeType: type.toLowerCase() }) }
  if (!content) return node
  const { blobId, size, mediaType, modified } = content
  const file = { blobId, size, [isNewer ? 'mediaType' : 'type']: mediaType }
  return { ...node, ...file, ...(modified && { modified }) }
}

function copyOf(source: FileNode, { name, parentId }: Place): JsonObject {
  const form = isOlderForm(source) ? 'nodeType' : '@type'
  const node = { name, parentId, [form]: source[form] }
  const kind = fileKind(source)
  if (kind === 'folder') return node
  if (kind === 'link') {
    const { target } = source
    if (Array.isArray(target) && target.every((step) => typeof step === 'string')) return { ...node, target }
    throw new Failure(400, 'INVALID_FILE_ACTION', 'This symbolic link cannot be copied by this server connection.')
  }
  const { blobId, size, executable } = source
  const type = isOlderForm(source) ? 'type' : 'mediaType'
  return { ...node, blobId, size, [type]: source[type], ...(typeof executable === 'boolean' && { executable }) }
}

/**
 * Mail servers refuse a taken name themselves, but not the same in another form. That is rare: only where one question
 * about all of them finds something, each is asked about alone.
 */
async function haveTwins(files: FilesJmap, changes: FileChange[]): Promise<boolean[]> {
  const found = await twinsOf(files, changes)
  if (found.length === 0) return changes.map(() => false)
  const twins = changes.length === 1 ? [found] : await Promise.all(changes.map((change) => twinsOf(files, [change])))
  return changes.map((change, index) => twins[index]!.some((id) => id !== itemOf(change)?.id || change.kind === 'copy'))
}

/** Ids of items that have the wanted names, where these can be stored in several forms. */
async function twinsOf(files: FilesJmap, changes: FileChange[]): Promise<string[]> {
  const wanted = changes.flatMap((change) => {
    const place = change.kind === 'replace' ? undefined : placeOf(change)
    const forms = place ? possibleStoredNames(place.name) : []
    return forms.length < 2 ? [] : forms.map((name) => ({ name, parentId: place!.parentId }))
  })
  if (wanted.length === 0) return []
  const conditions = Array.from(
    Map.groupBy(wanted, ({ parentId }) => parentId),
    ([parentId, group]) =>
      hasName(
        group.map(({ name }) => name),
        parentId,
      ),
  )
  const answer = await files.call('FileNode/query', { filter: { operator: 'OR', conditions }, limit: 2 })
  return idsIn(answer, 'The server returned an invalid file list.')
}

function itemOf(change: FileChange): Reviewed | undefined {
  return 'id' in change ? change : undefined
}

function placeOf(change: FileChange): Place | undefined {
  return 'name' in change ? change : undefined
}

export function shapeOf(node: JsonObject): Shape {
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
