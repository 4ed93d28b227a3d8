/*
 * Shows a Markdown file as formatted text. A worker turns the source into HTML, which is sanitized
 * before it becomes the answer and reaches the frame. A new source starts a new request, and its
 * signal is handed to the worker call.
 */
import { useEffect } from 'react'
import { Alert } from '../../../ui/Alert.tsx'
import { StatusLine } from '../../../ui/StatusLine.tsx'
import { useLatestRequest } from '../../../ui/use-latest-request.ts'
import { sanitizeFilePreviewHtml } from '../message-document.ts'
import { askWorker } from './ask-worker.ts'
import { DocumentFrame } from './DocumentFrame.tsx'

const startWorker = () => new Worker(new URL('./markdown.worker.ts', import.meta.url), { type: 'module' })

export function MarkdownPreview({ source }: { source: string }) {
  const { answer, error, run } = useLatestRequest<string>('')
  useEffect(() => {
    run(async (signal) => {
      const { html } = await askWorker<{ html: string }>(startWorker, source, signal)
      return sanitizeFilePreviewHtml(html)
    })
  }, [run, source])

  if (error) return <Alert>This document could not be formatted. Choose Show source to read the original text.</Alert>
  // Compares with undefined because an empty document gives an empty string, which is a finished
  // answer.
  if (answer === undefined) return <StatusLine busy>Formatting document...</StatusLine>
  return <DocumentFrame title="Markdown file preview" document={answer} />
}
