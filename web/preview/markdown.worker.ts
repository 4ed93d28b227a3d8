/*
 * Converts Markdown from a message to HTML and posts it back.
 */
import { marked } from 'marked'

self.addEventListener('message', ({ data }: MessageEvent<string>) => {
  self.postMessage({ html: marked.parse(data, { async: false, gfm: true }) })
})
