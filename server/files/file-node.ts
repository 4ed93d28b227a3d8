import type { FileKind } from '../../shared/files/files.ts'
import { type JsonObject, isObject, isNonEmptyString } from '../../shared/lib/json.ts'
import { revisionOf } from '../lib/revision.ts'

/** A file or folder as the mail server tells it, in either form of the standard. */
export interface FileNode extends JsonObject {
  id: string
  parentId?: string | null
}

const KINDS: Record<string, FileKind> = { directory: 'folder', file: 'file', symlink: 'link' }

/** Servers of the older form say `nodeType` and `type` where others say `@type` and `mediaType`. */
export function isOlderForm(node: JsonObject): boolean {
  return !node['@type'] && Boolean(node.nodeType)
}

export function fileKind(node: JsonObject): FileKind {
  return KINDS[String(node['@type'] || node.nodeType).toLowerCase()] ?? 'unknown'
}

export function mediaTypeOf(node: JsonObject): string {
  const type = node.mediaType || node.type
  return typeof type === 'string' ? type : ''
}

/** Names the content, name and place of a node. Reading and sharing it leave this as it is. */
export function fileRevision(node: FileNode): string {
  return revisionOf(
    [
      node.id,
      node.parentId,
      node['@type'] || node.nodeType,
      node.name,
      node.blobId,
      node.size,
      mediaTypeOf(node) || null,
      node.modified,
      node.changed,
      node.target,
      node.executable,
    ].map((value) => value ?? null),
  )
}

/**
 * Names the content alone. Whoever replaces it may quote this in place of the other: then renaming or moving the file
 * comes in between without harm.
 */
export function contentRevision({ id, blobId, size }: FileNode): string {
  return revisionOf([id, blobId ?? null, size ?? null])
}

/** Principal to rights; nothing where the user may not know them. */
export function accessOf(node: JsonObject | undefined): Record<string, JsonObject> | undefined {
  return isObject(node?.shareWith) ? (node.shareWith as Record<string, JsonObject>) : undefined
}

export function isFileNode(value: unknown): value is FileNode {
  return (
    isObject(value) && isNonEmptyString(value.id) && (value.parentId === null || value.parentId === undefined || isNonEmptyString(value.parentId))
  )
}
