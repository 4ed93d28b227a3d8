import type { FileKind } from '../../shared/files/files.ts'
import { isNonEmptyString, isObject, type JsonObject } from '../../shared/lib/json.ts'
import { revisionOf } from '../lib/revision.ts'

/** A file or folder as the mail server returns it, in the current or the legacy form of the standard. */
export interface FileNode extends JsonObject {
  id: string
  parentId?: string | null
}

const KINDS: Record<string, FileKind> = { directory: 'folder', file: 'file', symlink: 'link' }

/** The legacy form has `nodeType` and `type` instead of `@type` and `mediaType`. */
export function isLegacyForm(node: JsonObject): boolean {
  return !node['@type'] && Boolean(node.nodeType)
}

export function fileKind(node: JsonObject): FileKind {
  return KINDS[String(node['@type'] || node.nodeType).toLowerCase()] ?? 'unknown'
}

export function mediaTypeOf(node: JsonObject): string {
  const type = node.mediaType || node.type
  return typeof type === 'string' ? type : ''
}

/** Identifies the content, name and folder of a node. It doesn't change when the node is read or shared. */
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
 * Identifies only the content. Requests to replace it may contain this instead of the file revision. Then they still
 * succeed if the file was renamed or moved in the meantime.
 */
export function contentRevision({ id, blobId, size }: FileNode): string {
  return revisionOf([id, blobId ?? null, size ?? null])
}

/** Rights by principal id. Undefined if the user isn't allowed to see them. */
export function accessOf(node: JsonObject | undefined): Record<string, JsonObject> | undefined {
  return isObject(node?.shareWith) ? (node.shareWith as Record<string, JsonObject>) : undefined
}

export function isFileNode(value: unknown): value is FileNode {
  return (
    isObject(value) &&
    isNonEmptyString(value.id) &&
    (value.parentId === null || value.parentId === undefined || isNonEmptyString(value.parentId))
  )
}
