import { hash } from 'node:crypto'
import { readFileSync, statSync } from 'node:fs'
import { extname, resolve, sep } from 'node:path'
import { Failure } from '../lib/failure.ts'
import { acceptsCoding, CODINGS } from './compression.ts'
import type { Exchange } from './route.ts'

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.webmanifest': 'application/manifest+json',
  '.js': 'text/javascript',
  '.mjs': 'text/javascript',
  '.wasm': 'application/wasm',
  '.css': 'text/css',
  '.ttf': 'font/ttf',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.ogg': 'audio/ogg',
  '.txt': 'text/plain',
}

export function notFound(): Failure {
  return new Failure(404, 'NOT_FOUND', 'Not found.')
}

/** The names of built files contain a hash, so their content never changes. */
const HASHED_NAME = /^assets\/[^/]+-[\w-]{8}\.\w+$/
const CACHE_FOREVER = 'public, max-age=31536000, immutable'
/**
 * Files that rarely change, and that may be outdated for a day. That includes `old-browser.js`, for which the page
 * waits before it starts.
 */
const RARELY_CHANGED = /^(icons|brand|sounds|pdfjs-[\d.]+)\/|^old-browser\.js$/
const CACHE_FOR_A_DAY = 'public, max-age=86400'

/** Serves a file of the page, compressed if the browser supports it. Unknown paths get status 404. */
export function serveStatic({ app, request, response, path }: Exchange): void {
  if (!app.staticDir || (request.method !== 'GET' && request.method !== 'HEAD')) throw notFound()
  const root = resolve(app.staticDir)
  const name = decoded(path) || 'index.html'
  const file = resolve(root, name)
  if (!file.startsWith(root + sep)) throw notFound()
  const content = readCached(file)
  if (!content) throw notFound()
  const copies = CODINGS.filter(({ coding }) => acceptsCoding(request, coding))
  const compressed = copies.flatMap(({ coding, ending }) => {
    const bytes = readCached(file + ending)
    return bytes ? [{ coding, bytes }] : []
  })[0]
  const bytes = compressed?.bytes ?? content
  response.writeHead(200, {
    'content-type': TYPES[extname(file)] ?? 'application/octet-stream',
    'content-length': bytes.length,
    vary: 'accept-encoding',
    ...(compressed && { 'content-encoding': compressed.coding }),
    ...(HASHED_NAME.test(name) && { 'cache-control': CACHE_FOREVER }),
    ...(RARELY_CHANGED.test(name) && { 'cache-control': CACHE_FOR_A_DAY }),
  })
  response.end(request.method === 'HEAD' ? undefined : bytes)
}

const versions = new WeakMap<Buffer, string>()

/** The current version of the page. An open page compares it with its own to notice an update. */
export function pageVersion(staticDir: string | undefined): string | undefined {
  const page = staticDir && readCached(resolve(staticDir, 'index.html'))
  if (!page) return undefined
  const version = versions.get(page) ?? hash('sha256', page).slice(0, 16)
  versions.set(page, version)
  return version
}

const cache = new Map<string, { changed: number; content: Buffer }>()

/**
 * Reads a file, and keeps it in memory only once, however many clients request it. Returns undefined for a folder, a
 * missing file and an invalid name.
 */
function readCached(file: string): Buffer | undefined {
  try {
    // Not the modification time, which reproducible builds set to the same value for all files.
    const changed = statSync(file).ctimeMs
    const cached = cache.get(file)
    if (cached?.changed === changed) return cached.content
    const content = readFileSync(file)
    cache.set(file, { changed, content })
    return content
  } catch {
    return undefined
  }
}

function decoded(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    throw notFound()
  }
}
