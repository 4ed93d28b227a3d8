/*
 * Shows the paragraphs of a message as text with links and nested quotations. Each paragraph is
 * parsed into pieces, which are then rendered recursively.
 */
import { Fragment, type ReactNode, useMemo } from 'react'
import { linkifyText } from '../../safe-html/linkify-text.tsx'
import { parseQuotations, type QuotedText } from '../../safe-html/quotations.ts'

interface PlainBodyProps {
  paragraphs: string[]
  compose: Parameters<typeof linkifyText>[0]['compose']
}

/** The text of a message without its formatting. */
export function PlainBody({ paragraphs, compose }: PlainBodyProps) {
  const content = useMemo(
    () => paragraphs.map((text) => parseQuotations(text).map((piece, index) => renderQuoted(piece, index, compose))),
    [paragraphs, compose],
  )
  // This applies only to an empty list. A list with one empty paragraph still renders its block.
  if (!content.length) return <p className="note">No readable body was returned for this message.</p>
  return content.map((text, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: the paragraphs of a message never change
    <div key={index} className="plain-email">
      {text}
    </div>
  ))
}

/**
 * A string becomes linked text and an array becomes a quotation, whose pieces are rendered the
 * same way. For example, ['Hello', ['Hi']] gives a blockquote with "Hello" and a second blockquote
 * around "Hi".
 */
function renderQuoted(piece: QuotedText, key: number, compose: PlainBodyProps['compose']): ReactNode {
  if (typeof piece === 'string') return <Fragment key={key}>{linkifyText({ text: piece, compose })}</Fragment>
  return (
    <blockquote key={key} dir="auto">
      {piece.map((inner, index) => renderQuoted(inner, index, compose))}
    </blockquote>
  )
}
