import { type ComponentProps, useRef } from 'react'

interface FileButtonProps extends ComponentProps<'button'> {
  /** Names the hidden file field. */
  label: string
  accept?: string
  multiple?: boolean
  onFiles(files: File[]): void
}

/** A button that opens the browser's file chooser. */
export function FileButton({ label, accept, multiple, onFiles, ...button }: FileButtonProps) {
  const input = useRef<HTMLInputElement>(null)
  return (
    <>
      <button type="button" {...button} onClick={() => input.current?.click()} />
      <input
        ref={input}
        type="file"
        hidden
        aria-label={label}
        accept={accept}
        multiple={multiple}
        onChange={(event) => {
          const files = [...(event.target.files ?? [])]
          // Emptied, or choosing the same file again would not count as a change.
          event.target.value = ''
          if (files.length) onFiles(files)
        }}
      />
    </>
  )
}
