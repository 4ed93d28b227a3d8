/*
 * Formats Markdown or HTML source into a complete document and shows it in a frame. Both exported
 * components delegate to one shared component and differ only in how they get their HTML: Markdown
 * goes through a worker, while HTML is passed on as it is. The result then goes through
 * `buildFileDocument`, and a failure at any step ends in the same alert.
 */
import { useEffect } from 'react'
import { Alert } from '../ui/Alert.tsx'
import { StatusLine } from '../ui/StatusLine.tsx'
import { useLatestRequest } from '../ui/use-latest-request.ts'
import { DocumentFrame } from './DocumentFrame.tsx'
import { buildFileDocument } from './file-document.ts'
import { runWorker } from './run-worker.ts'

interface FormattedPreviewProps {
  title: string
  source: string
  toHtml(source: string, signal: AbortSignal): string | Promise<string>
}

const FORMAT_ERROR = 'This document could not be formatted. Choose Show source to read the original text.'

const startWorker = () => new Worker(new URL('./markdown.worker.ts', import.meta.url), { type: 'module' })

export function MarkdownPreview({ source }: { source: string }) {
  return <FormattedPreview title="Markdown file preview" source={source} toHtml={markdownToHtml} />
}

/**
 * `String` has a fixed identity, as `markdownToHtml` has. An inline arrow function would be a new
 * effect dependency on each render and start the formatting again.
 */
export function HtmlPreview({ source }: { source: string }) {
  return <FormattedPreview title="HTML file preview" source={source} toHtml={String} />
}

function FormattedPreview({ title, source, toHtml }: FormattedPreviewProps) {
  const { data: formattedDocument, error, run } = useLatestRequest<string>(FORMAT_ERROR)
  useEffect(() => {
    run(async (signal) => buildFileDocument(await toHtml(source, signal)))
  }, [run, source, toHtml])

  if (error) return <Alert>{FORMAT_ERROR}</Alert>
  if (formattedDocument === undefined) return <StatusLine busy>Formatting document...</StatusLine>
  return <DocumentFrame title={title} document={formattedDocument} />
}

async function markdownToHtml(source: string, signal: AbortSignal): Promise<string> {
  const { html } = await runWorker<{ html: string }>(startWorker, source, signal)
  return html
}
