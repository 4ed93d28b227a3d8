import { useMemo } from 'react'
import { isolateLines } from '../safe-html/isolate-lines.tsx'
import { sanitizeText } from '../safe-html/sanitize-text.ts'
import './file-text.css'

interface FileTextProps {
  text: string
  label?: string
  wrap?: boolean
}

/** Matches lines, and splits very long ones. */
const TEXT_BLOCKS = /.{0,9999}\n|.{1,10000}/gsu

/**
 * Shows the text of a file. Only visible blocks are laid out, because browsers need seconds for two megabytes of short
 * lines, and minutes for a single long line in some scripts.
 */
export function FileText({ text, label, wrap = true }: FileTextProps) {
  const blocks = useMemo(() => sanitizeText(text).match(TEXT_BLOCKS), [text])
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: so that the keyboard can scroll it
    <section className={`file-text ${wrap ? 'wrap' : ''}`} aria-label={label} tabIndex={0}>
      {blocks?.map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the blocks of a text never change their order
        <div key={index}>{isolateLines(block)}</div>
      ))}
    </section>
  )
}
