import 'pdfjs-dist/legacy/build/pdf.worker.min.mjs'

// PDF.js reports images that are too large only with a console warning.
const { warn } = console
console.warn = (...values: unknown[]) => {
  warn(...values)
  if (String(values[0]).includes('Image exceeded maximum allowed size')) postMessage('image-left-out')
}
