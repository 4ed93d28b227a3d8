import type { ComponentProps } from 'react'
import { errorMessage } from '../../lib/error-message.ts'
import { FileButton } from '../../ui/FileButton.tsx'
import { buildFolderTree, type FolderTreeEntry } from './folder-tree.ts'

interface FolderButtonProps extends ComponentProps<'button'> {
  /** The label of the hidden file input. */
  label: string
  onFolder(tree: FolderTreeEntry[]): void
  onFailure(message: string): void
}

/**
 * Lets the user choose a folder on this device. `showDirectoryPicker` would include empty folders, but silently leaves
 * out files and folders whose names Windows doesn't allow.
 */
export function FolderButton({ onFolder, onFailure, ...button }: FolderButtonProps) {
  const readTree = (files: File[]) => {
    try {
      onFolder(buildFolderTree(files.map((file) => ({ path: file.webkitRelativePath || file.name, file }))))
    } catch (error) {
      onFailure(errorMessage(error, 'This folder could not be read.'))
    }
  }
  return <FileButton {...button} multiple folder onFiles={readTree} />
}
