import type { FileItem, FileSort, FolderName } from '../../shared/files/files.ts'
import { replaceBidiControls } from '../../shared/lib/plain-text.ts'

export const FILE_SORT_LABELS: Record<FileSort, string> = {
  name: 'Name',
  size: 'Size',
  modified: 'Date modified',
  created: 'Date created',
}

/** The name as it is read and downloaded. What is sent to the server is the real one. */
export function shownName({ name }: { name: string }): string {
  return replaceBidiControls(name)
}

/** Where a folder lies, from the top down. */
export function pathText(breadcrumbs: FolderName[]): string {
  return breadcrumbs.map(shownName).join(' / ') || 'All files'
}

/** For who moves what he may not share, and so sees nothing of who can open it. */
export function moveNotice(items: FileItem[]): string {
  if (!items.some(({ keepsAccess: keepsPeople }) => keepsPeople)) return ''
  // Whoever may read a folder opens each file in it.
  const others = items.every(({ kind }) => kind === 'folder') ? ', and nobody else' : ''
  return `Whoever can open an item now still can there${others}; a copy is only for the people of the new folder.`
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
