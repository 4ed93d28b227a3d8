import { cpSync, globSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, gzip } from 'node:zlib'
import react from '@vitejs/plugin-react'
import pdfjs from 'pdfjs-dist/package.json' with { type: 'json' }
import { build, defineConfig, type Plugin } from 'vite'
import { CODINGS } from './server/http/compression.ts'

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

/** Keeps text files packed beside themselves, so that the server need not pack them for everybody. */
function packedCopies(): Plugin {
  const pack = { br: promisify(brotliCompress), gzip: promisify(gzip) }
  let dist = ''
  return {
    name: 'packed-copies',
    apply: 'build',
    configResolved({ root, build }) {
      dist = resolve(root, build.outDir)
    },
    async closeBundle() {
      const files = globSync('**/*.{js,mjs,css,html,svg,txt,webmanifest}', { cwd: dist }).map((name) =>
        join(dist, name),
      )
      const copies = files.flatMap((file) => CODINGS.map(({ coding, ending }) => ({ file, coding, ending })))
      await Promise.all(
        copies.map(async ({ file, coding, ending }) => {
          const content = await readFile(file)
          const packed = await pack[coding](content)
          if (packed.length < content.length) await writeFile(file + ending, packed)
        }),
      )
    },
  }
}

/**
 * The notification worker: one classic script, with a name that stays. Browsers that have it look there for the next.
 */
function notificationWorker(): Plugin {
  return {
    name: 'notification-worker',
    apply: 'build',
    async writeBundle({ dir }) {
      await build({
        configFile: false,
        logLevel: 'warn',
        publicDir: false,
        build: {
          outDir: dir,
          emptyOutDir: false,
          target,
          lib: {
            entry: join(import.meta.dirname, 'web/app/notifications/worker/notifications-sw.ts'),
            formats: ['iife'],
            name: 'tavroNotifications',
            fileName: () => 'notifications-sw.js',
          },
        },
      })
    },
  }
}

/** The first screen of the desktop application, which shares no file with the page: that loads as fast as without it. */
function desktopSetup(): Plugin {
  return {
    name: 'desktop-setup',
    apply: 'build',
    async writeBundle({ dir }) {
      await build({
        configFile: false,
        logLevel: 'warn',
        root: 'web',
        base: './',
        publicDir: false,
        plugins: [react()],
        css,
        build: { ...files, outDir: dir, emptyOutDir: false, rollupOptions: { input: 'web/desktop/setup.html' } },
      })
    },
  }
}

/**
 * The first that know what the page's scripts use anyway (RegExp.escape): nothing is rewritten for older ones.
 * `web/public/old-browser.js` and the README name them, too.
 */
const target = ['chrome136', 'firefox134', 'safari18.2']

/** The flag by which the bundled Lightning CSS writes nested rules out. */
const NESTING = 1

/** Browsers try a nested rule on every element: written out, it costs half the time to style hundreds of them. */
const css = { lightningcss: { include: NESTING } }

const files = { outDir: 'dist', target, assetsInlineLimit: 0, modulePreload: { polyfill: false } }

export default defineConfig({
  root: 'web',
  // The page works below any path, and the server's content policy refuses `data:` fonts and inline scripts.
  base: './',
  plugins: [react(), pdfResources(), notificationWorker(), desktopSetup(), packedCopies()],
  css,
  build: {
    ...files,
    emptyOutDir: true,
    // In kB, for a single file. What counts for the user is all that the Inbox loads: `npm run bench` watches it.
    chunkSizeWarningLimit: 700,
  },
  worker: { format: 'es' },
})
