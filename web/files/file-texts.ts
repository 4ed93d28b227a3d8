import type { FileItem, FileSort, FolderName } from '../../shared/files/files.ts'
import { replaceBidiControls } from '../../shared/lib/plain-text.ts'

export const FILE_SORT_LABELS: Record<FileSort, string> = {
  name: 'Name',
  size: 'Size',
  modified: 'Date modified',
  created: 'Date created',
}

/** The name that is shown and used for downloads. Requests to the server contain the original one. */
export function displayName({ name }: { name: string }): string {
  return replaceBidiControls(name)
}

/** Returns the path of a folder as text. */
export function pathText(breadcrumbs: FolderName[]): string {
  return breadcrumbs.map(displayName).join(' / ') || 'All files'
}

/**
 * Explains what happens to the access to moved items. Needed if the user isn't allowed to share them, and therefore
 * can't see who has access.
 */
export function moveNotice(items: FileItem[]): string {
  if (!items.some(({ keepsPeople }) => keepsPeople)) return ''
  // Files can also be read by everyone who can read their new folder.
  const exclusivity = items.every(({ kind }) => kind === 'folder') ? ', and nobody else will get access' : ''
  return `People who have access now will keep it after the move${exclusivity}. A copy is only shared with people who have access to the new folder.`
}

export function fileSizeText(size: number | null): string {
  if (size === null) return ''
  if (size < 1024) return `${size} B`
  return size < 1_048_576 ? `${(size / 1024).toFixed(1)} KiB` : `${(size / 1_048_576).toFixed(1)} MiB`
}

export function fileDateText(moment: string): string {
  const date = new Date(moment)
  if (Number.isNaN(date.getTime())) return 'Not available'
  return date.toLocaleDateString(undefined, { month: 'short', day: 'numeric', year: 'numeric' })
}

export function fileKindLabel({ kind, mediaType }: Pick<FileItem, 'kind' | 'mediaType'>): string {
  if (kind === 'folder') return 'Folder'
  if (kind === 'link') return 'Symbolic link'
  return kind === 'unknown' ? 'Unsupported item' : mediaType || 'File'
}
