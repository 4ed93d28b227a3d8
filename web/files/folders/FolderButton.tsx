import { type ComponentProps, type ReactNode, useRef } from 'react'
import { errorMessage } from '../../lib/error-message.ts'
import { FileField } from '../../ui/FileButton.tsx'
import { buildFolderTree, type FolderTreeEntry, walkDirectoryHandle } from './folder-tree.ts'

declare global {
  interface Window {
    /** Not available in some browsers. */
    showDirectoryPicker?(): Promise<FileSystemDirectoryHandle>
  }
}

/** Whether the browser also returns empty folders. If not, the dialog says so. */
export const includesEmptyFolders = 'showDirectoryPicker' in window

interface FolderButtonProps extends Omit<ComponentProps<'button'>, 'onClick'> {
  /** The label of the hidden file input. */
  label: string
  onFolder(tree: FolderTreeEntry[]): void
  onFailure(message: string): void
  /** Called before and after the folder is read, which may take a while. */
  onReading?(reading: boolean): void
  children: ReactNode
}

/** Lets the user choose a folder on this device. */
export function FolderButton({ label, onFolder, onFailure, onReading, ...button }: FolderButtonProps) {
  const input = useRef<HTMLInputElement>(null)
  const readTree = async (read: () => Promise<FolderTreeEntry[]> | FolderTreeEntry[]) => {
    onReading?.(true)
    try {
      onFolder(await read())
    } catch (error) {
      onFailure(errorMessage(error, 'This folder could not be read.'))
    }
    onReading?.(false)
  }
  const choose = async () => {
    if (!window.showDirectoryPicker) return input.current?.click()
    try {
      const directory = await window.showDirectoryPicker()
      await readTree(() => walkDirectoryHandle(directory))
    } catch (error) {
      const isCanceled = error instanceof DOMException && error.name === 'AbortError'
      if (!isCanceled) onFailure(errorMessage(error, 'This folder could not be read.'))
    }
  }
  return (
    <>
      <button type="button" {...button} onClick={choose} />
      <FileField
        ref={input}
        label={label}
        multiple
        folder
        onFiles={(files) =>
          readTree(() => buildFolderTree(files.map((file) => ({ path: file.webkitRelativePath || file.name, file }))))
        }
      />
    </>
  )
}
