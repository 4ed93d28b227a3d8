import { type ComponentProps, type Ref, useRef } from 'react'

interface FileFieldProps {
  ref?: Ref<HTMLInputElement>
  /** Names the hidden field. */
  label: string
  accept?: string
  multiple?: boolean
  /** The chooser gives all files of a folder. */
  folder?: boolean
  onFiles(files: File[]): void
}

/** Opens the browser's file chooser when it is clicked, which something else must do: it is not shown. */
export function FileField({ label, folder, onFiles, ...input }: FileFieldProps) {
  return (
    <input
      {...input}
      type="file"
      hidden
      webkitdirectory={folder ? '' : undefined}
      aria-label={label}
      onChange={(event) => {
        const files = [...(event.target.files ?? [])]
        // Emptied, or choosing the same file again would not count as a change.
        event.target.value = ''
        if (files.length) onFiles(files)
      }}
    />
  )
}

/** A button that opens the browser's file chooser. */
export function FileButton({
  label,
  accept,
  multiple,
  onFiles,
  ...button
}: Omit<FileFieldProps, 'ref'> & ComponentProps<'button'>) {
  const input = useRef<HTMLInputElement>(null)
  return (
    <>
      <button type="button" {...button} onClick={() => input.current?.click()} />
      <FileField ref={input} label={label} accept={accept} multiple={multiple} onFiles={onFiles} />
    </>
  )
}
