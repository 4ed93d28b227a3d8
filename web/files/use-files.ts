import { createContext, useContext } from 'react'
import type { FilesSource } from '../api/files-source.ts'
import { useStore } from '../lib/use-store.ts'
import type { Files } from './files-store.ts'

export const FilesContext = createContext<Files | null>(null)

export function useFiles(): Files {
  const files = useContext(FilesContext)
  if (!files) throw new Error('Files missing')
  return files
}

/**
 * For components that are only rendered if there are files. After the user has signed in again, this is the source of
 * the new sign-in.
 */
export function useFilesSource(): FilesSource {
  const files = useFiles()
  const source = useStore(files, () => files.source)
  if (!source) throw new Error('Files unavailable')
  return source
}
