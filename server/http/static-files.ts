import { readFileSync, statSync } from 'node:fs'
import { extname, resolve, sep } from 'node:path'
import { Failure } from '../jmap/failure.ts'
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

/** Serves one of the page's files; there is no fallback page. */
export function serveStatic({ app, request, response, path }: Exchange): void {
  if (!app.staticDir || (request.method !== 'GET' && request.method !== 'HEAD')) throw notFound()
  const root = resolve(app.staticDir)
  const file = resolve(root, decoded(path) || 'index.html')
  if (!file.startsWith(root + sep)) throw notFound()
  const content = contentOf(file)
  response.writeHead(200, {
    'content-type': TYPES[extname(file)] ?? 'application/octet-stream',
    'content-length': content.length,
  })
  response.end(request.method === 'HEAD' ? undefined : content)
}

const held = new Map<string, { changed: number; content: Buffer }>()

/** Holds each file once: whoever asks for one a thousand times and takes none must not fill the memory. */
function contentOf(file: string): Buffer {
  try {
    // When it came here, not the date it carries: builds that can be repeated give all their files the same one.
    const changed = statSync(file).ctimeMs
    const known = held.get(file)
    if (known?.changed === changed) return known.content
    const content = readFileSync(file)
    held.set(file, { changed, content })
    return content
  } catch {
    // A folder, a missing file and a name that no file can have are all the same to the browser.
    throw notFound()
  }
}

function decoded(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    throw notFound()
  }
}
