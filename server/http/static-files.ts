import { hash } from 'node:crypto'
import { readFileSync, statSync } from 'node:fs'
import { extname, resolve, sep } from 'node:path'
import { Failure } from '../lib/failure.ts'
import { accepts, CODINGS } from './compression.ts'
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

/** What the build names after its content: it never changes, and it holds nothing private. */
const HASHED = /^assets\/[^/]+-[\w-]{8}\.\w+$/
const FOR_GOOD = 'public, max-age=31536000, immutable'
/** What hardly ever changes, and does no harm for a day when it does. The page waits for its first script. */
const LASTING = /^(icons|brand|sounds|pdfjs-[\d.]+)\/|^old-browser\.js$/
const FOR_A_DAY = 'public, max-age=86400'

/** Serves one of the page's files, packed where the browser takes that; there is no fallback page. */
export function serveStatic({ app, request, response, path }: Exchange): void {
  if (!app.staticDir || (request.method !== 'GET' && request.method !== 'HEAD')) throw notFound()
  const root = resolve(app.staticDir)
  const name = decoded(path) || 'index.html'
  const file = resolve(root, name)
  if (!file.startsWith(root + sep)) throw notFound()
  const content = contentOf(file)
  if (!content) throw notFound()
  const copies = CODINGS.filter(({ coding }) => accepts(request, coding))
  const packed = copies.flatMap(({ coding, ending }) => {
    const bytes = contentOf(file + ending)
    return bytes ? [{ coding, bytes }] : []
  })[0]
  const bytes = packed?.bytes ?? content
  response.writeHead(200, {
    'content-type': TYPES[extname(file)] ?? 'application/octet-stream',
    'content-length': bytes.length,
    vary: 'accept-encoding',
    ...(packed && { 'content-encoding': packed.coding }),
    ...(HASHED.test(name) && { 'cache-control': FOR_GOOD }),
    ...(LASTING.test(name) && { 'cache-control': FOR_A_DAY }),
  })
  response.end(request.method === 'HEAD' ? undefined : bytes)
}

const versions = new WeakMap<Buffer, string>()

/** Names the page as it lies here now. One that was opened before an update hears another name than its own. */
export function pageVersion(staticDir: string | undefined): string | undefined {
  const page = staticDir && contentOf(resolve(staticDir, 'index.html'))
  if (!page) return undefined
  const version = versions.get(page) ?? hash('sha256', page).slice(0, 16)
  versions.set(page, version)
  return version
}

const held = new Map<string, { changed: number; content: Buffer }>()

/**
 * Holds each file once: whoever asks for one a thousand times and takes none must not fill the memory. A folder, a
 * missing file and a name that no file can have are all the same, and give nothing.
 */
function contentOf(file: string): Buffer | undefined {
  try {
    // When it came here, not the date it carries: builds that can be repeated give all their files the same one.
    const changed = statSync(file).ctimeMs
    const known = held.get(file)
    if (known?.changed === changed) return known.content
    const content = readFileSync(file)
    held.set(file, { changed, content })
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
