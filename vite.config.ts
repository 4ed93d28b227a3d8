import { cpSync, globSync } from 'node:fs'
import { readFile, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { promisify } from 'node:util'
import { brotliCompress, gzip } from 'node:zlib'
import react from '@vitejs/plugin-react'
import pdfjs from 'pdfjs-dist/package.json' with { type: 'json' }
import { build, defineConfig, type Plugin } from 'vite'
import { CODINGS } from './server/http/compression.ts'

/** Copies the fonts, character maps and decoders that PDF.js loads when a document needs them. */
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

/** Stores compressed copies of text files, so that the server doesn't have to compress them for each request. */
function compressedCopies(): Plugin {
  const compressors = { br: promisify(brotliCompress), gzip: promisify(gzip) }
  let dist = ''
  return {
    name: 'compressed-copies',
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
          const compressed = await compressors[coding](content)
          if (compressed.length < content.length) await writeFile(file + ending, compressed)
        }),
      )
    },
  }
}

/**
 * Sends the first requests as soon as the page has arrived. The script for that is a small file of its own, which the
 * main script imports as well.
 */
function firstRequests(): Plugin {
  const id = join(import.meta.dirname, 'web/first-requests.ts')
  return {
    name: 'first-requests',
    apply: 'build',
    buildStart() {
      this.emitFile({ type: 'chunk', id })
    },
    transformIndexHtml: {
      order: 'post',
      handler(_html, { bundle = {} }) {
        const script = Object.values(bundle).find((file) => file.type === 'chunk' && file.moduleIds.includes(id))!
        const attrs = { type: 'module', async: true, crossorigin: true, src: `./${script.fileName}` }
        return [{ tag: 'script', attrs, injectTo: 'head' }]
      },
    },
  }
}

/**
 * Builds the service worker for notifications as a single classic script. Its name has no hash, since browsers look for
 * updates at the address from which they have installed it.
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

/**
 * Builds the setup page of the desktop application. It shares no files with the main page, which therefore stays small.
 */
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
 * The first versions with `RegExp.escape`, which the page uses. So there is no point in compiling for older ones.
 * `web/public/old-browser.js` and the README list them as well.
 */
const target = ['chrome136', 'firefox134', 'safari18.2']

/** The flag of Lightning CSS that expands nested rules. */
const NESTING = 1

/** Browsers match nested rules against every element. Expanded ones halve the time to style hundreds of elements. */
const css = { lightningcss: { include: NESTING } }

const files = { outDir: 'dist', target, assetsInlineLimit: 0, modulePreload: { polyfill: false } }

export default defineConfig({
  root: 'web',
  // Relative addresses let the page work below any path. The server's content security policy forbids `data:` fonts and
  // inline scripts, so all assets are files.
  base: './',
  plugins: [react(), firstRequests(), pdfResources(), notificationWorker(), desktopSetup(), compressedCopies()],
  css,
  build: {
    ...files,
    emptyOutDir: true,
    // In kB, for a single file. `npm run bench` checks the total size of what the Inbox loads, which matters more.
    chunkSizeWarningLimit: 700,
  },
  worker: { format: 'es' },
})
