import 'pdfjs-dist/legacy/build/pdf.worker.min.mjs'

// PDF.js reports images that are too large only with a console warning.
const { warn } = console
console.warn = (...words: unknown[]) => {
  warn(...words)
  if (String(words[0]).includes('Image exceeded maximum allowed size')) postMessage('image-left-out')
}
