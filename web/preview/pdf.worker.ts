import 'pdfjs-dist/legacy/build/pdf.worker.min.mjs'

// Of an image that is too large the renderer tells nobody but the console.
const { warn } = console
console.warn = (...words: unknown[]) => {
  warn(...words)
  if (String(words[0]).includes('Image exceeded maximum allowed size')) postMessage('image-left-out')
}
