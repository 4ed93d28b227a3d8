import { type ComponentProps, type Ref, useRef } from 'react'

interface FileFieldProps {
  ref?: Ref<HTMLInputElement>
  /** The accessible name of the hidden field. */
  label: string
  accept?: string
  multiple?: boolean
  /** Whether the user chooses a folder. All of its files are returned. */
  folder?: boolean
  onFiles(files: File[]): void
}

/** A hidden field that opens the browser's file chooser. Something else has to click it. */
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
        // Otherwise choosing the same file again wouldn't trigger a change event.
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
  folder,
  onFiles,
  ...button
}: Omit<FileFieldProps, 'ref'> & ComponentProps<'button'>) {
  const input = useRef<HTMLInputElement>(null)
  return (
    <>
      <button type="button" {...button} onClick={() => input.current?.click()} />
      <FileField ref={input} label={label} accept={accept} multiple={multiple} folder={folder} onFiles={onFiles} />
    </>
  )
}
