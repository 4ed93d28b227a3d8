/*
 * Holds the state that picks and orders a list of files, and the collections it can be taken from.
 */
import type { FileSort } from '../../shared/files/files.ts'

export type FileCollectionName = 'folder' | 'favorites' | 'recent'

/** What the list shows. */
export interface FilesView {
  accountId: string
  collection: FileCollectionName
  /** Empty at the top level. */
  folderId: string
  query: string
  sort: FileSort
  descending: boolean
}

/**
 * The satisfies check covers the ids, while as const keeps them literal.
 */
export const COLLECTIONS = [
  { id: 'folder', name: 'All files', icon: 'folder' },
  { id: 'favorites', name: 'Favorites', icon: 'star' },
  { id: 'recent', name: 'Recent', icon: 'clock-3' },
] as const satisfies { id: FileCollectionName; name: string; icon: string }[]
