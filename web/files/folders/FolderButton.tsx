import { type ComponentProps, type ReactNode, useRef } from 'react'
import { errorMessage } from '../../lib/error-message.ts'
import { FileField } from '../../ui/FileButton.tsx'
import { buildFolderTree, type FolderTreeEntry, walkDirectoryHandle } from './chosen-folder.ts'

declare global {
  interface Window {
    /** Missing in some browsers. */
    showDirectoryPicker?(): Promise<FileSystemDirectoryHandle>
  }
}

/** Without it the browser leaves out empty folders, which people should know. */
export const findsEmptyFolders = 'showDirectoryPicker' in window

interface FolderButtonProps extends Omit<ComponentProps<'button'>, 'onClick'> {
  /** Names the hidden field. */
  label: string
  onFolder(tree: FolderTreeEntry[]): void
  onFailure(message: string): void
  /** Told when a long folder is read, and when it has been. */
  onReading?(reading: boolean): void
  children: ReactNode
}

/** A button that lets the user choose a folder of this device. */
export function FolderButton({ label, onFolder, onFailure, onReading, ...button }: FolderButtonProps) {
  const field = useRef<HTMLInputElement>(null)
  const take = async (read: () => Promise<FolderTreeEntry[]> | FolderTreeEntry[]) => {
    onReading?.(true)
    try {
      onFolder(await read())
    } catch (error) {
      onFailure(errorMessage(error, 'This folder could not be read.'))
    }
    onReading?.(false)
  }
  const choose = async () => {
    if (!window.showDirectoryPicker) return field.current?.click()
    try {
      const directory = await window.showDirectoryPicker()
      await take(() => walkDirectoryHandle(directory))
    } catch (error) {
      const isDismissed = error instanceof DOMException && error.name === 'AbortError'
      if (!isDismissed) onFailure(errorMessage(error, 'This folder could not be read.'))
    }
  }
  return (
    <>
      <button type="button" {...button} onClick={choose} />
      <FileField
        ref={field}
        label={label}
        multiple
        folder
        onFiles={(files) =>
          take(() => buildFolderTree(files.map((file) => ({ path: file.webkitRelativePath || file.name, file }))))
        }
      />
    </>
  )
}
