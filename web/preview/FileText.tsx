import { useMemo } from 'react'
import { sanitizeText } from '../safe-html/sanitize-text.ts'
import './file-text.css'

interface FileTextProps {
  text: string
  label?: string
  wrap?: boolean
}

/** Whole lines, as far as they are not endless. */
const BLOCKS = /.{0,9999}\n|.{1,10000}/gsu

/**
 * Text as it stands in a file. Only the blocks in sight are laid out: a browser needs seconds for two megabytes of short
 * lines, and minutes for one line of some scripts.
 */
export function FileText({ text, label, wrap = true }: FileTextProps) {
  const blocks = useMemo(() => sanitizeText(text).match(BLOCKS), [text])
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: so that the keyboard can scroll it
    <section className={`file-text ${wrap ? 'wrap' : ''}`} aria-label={label} tabIndex={0}>
      {blocks?.map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the blocks of a text never change places
        <div key={index}>{block}</div>
      ))}
    </section>
  )
}
