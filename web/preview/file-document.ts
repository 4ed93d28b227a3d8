import { type InlineImages, sanitizeFilePreviewHtml } from '../safe-html/message-document.ts'

/** The page stands still while a document is made safe: with so many, for a second or two. */
const MOST_TAGS = 200_000

/** The isolated document of an HTML text that came in a file. */
export function buildFileDocument(html: string, inlineImages?: InlineImages): string {
  if (html.split('<', MOST_TAGS + 2).length > MOST_TAGS + 1) throw new Error('Too many tags')
  return sanitizeFilePreviewHtml(html, inlineImages)
}
