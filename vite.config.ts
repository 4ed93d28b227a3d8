import { cpSync } from 'node:fs'
import { join } from 'node:path'
import react from '@vitejs/plugin-react'
import pdfjs from 'pdfjs-dist/package.json' with { type: 'json' }
import { defineConfig, type Plugin } from 'vite'

/** Fonts, character maps and decoders that the PDF renderer fetches when a document needs them. */
function pdfResources(): Plugin {
  const source = join(import.meta.dirname, 'node_modules/pdfjs-dist')
  return {
    name: 'pdf-resources',
    apply: 'build',
    writeBundle({ dir }) {
      for (const folder of ['cmaps', 'standard_fonts', 'wasm', 'iccs']) {
        cpSync(join(source, folder), join(dir!, `pdfjs-${pdfjs.version}`, folder), { recursive: true })
      }
    },
  }
}

export default defineConfig({
  root: 'web',
  // The page works below any path, and the server's content policy refuses `data:` fonts and inline scripts.
  base: './',
  plugins: [react(), pdfResources()],
  build: {
    outDir: 'dist',
    emptyOutDir: true,
    // The first that know what the page's scripts use anyway (RegExp.escape): nothing is rewritten for older ones.
    target: ['chrome136', 'firefox134', 'safari18.2'],
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    // In kB, for a single file. What counts for the user is all that the Inbox loads: `npm run bench` watches it.
    chunkSizeWarningLimit: 700,
  },
  worker: { format: 'es' },
})
