import { type InlineImages, sanitizeFilePreviewHtml } from '../safe-html/message-document.ts'

/** Sanitizing blocks the page. With this number of tags it takes a second or two. */
const MAX_TAGS = 200_000

/** Returns the isolated document for HTML from a file. */
export function buildFileDocument(html: string, inlineImages?: InlineImages): string {
  if (html.split('<', MAX_TAGS + 2).length > MAX_TAGS + 1) throw new Error('Too many tags')
  return sanitizeFilePreviewHtml(html, inlineImages)
}
