import type { ServerResponse } from 'node:http'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { RangeHeaders } from '../jmap/download-ranges.ts'
import type { BlobDownload } from '../jmap/stream-download.ts'
import { isOutsider } from '../lib/outsiders.ts'
import { TemporaryFile } from '../vault/temporary-file.ts'
import { SMALL_FILE_SIZE } from './body.ts'
import { closeWhenStalled, disconnectSignal, IDLE_TIMEOUT_MS } from './response.ts'
import type { Exchange, SignedInExchange } from './route.ts'

export interface OpenDownload extends BlobDownload {
  name: string
  etag: string
}

/**
 * Streams a file, or the requested range of it. `fallback` is the name for clients that only support ASCII:
 * "Attachment", "Download" or "File".
 */
export async function sendDownload(
  { request, response }: Exchange,
  fallback: string,
  open: (signal: AbortSignal, headers: RangeHeaders) => Promise<OpenDownload>,
): Promise<void> {
  const signal = disconnectSignal(response)
  const ifRange = request.headers['if-range']
  const download = await open(signal, {
    range: request.headers.range,
    ifRange: Array.isArray(ifRange) ? ifRange.join() : ifRange,
  })
  try {
    if (signal.aborted) return
    const { name, status, length, etag, contentRange } = download
    response.writeHead(status, {
      ...downloadHeaders(fallback, name, length),
      'accept-ranges': 'bytes',
      etag,
      ...(contentRange && { 'content-range': contentRange }),
      'x-accel-buffering': 'no',
    })
    await pipeline(download.stream, response, { signal })
  } finally {
    download.cancel()
  }
}

export interface OpenArchive {
  stream: Readable
  size: number
}

/** Streams a ZIP archive. */
export async function sendArchive(
  response: ServerResponse,
  name: string,
  { stream, size }: OpenArchive,
  signal: AbortSignal,
): Promise<void> {
  if (signal.aborted) return void stream.destroy()
  response.writeHead(200, {
    ...downloadHeaders('Files.zip', name, size),
    'content-type': 'application/zip',
    'accept-ranges': 'none',
    'x-accel-buffering': 'no',
  })
  closeWhenStalled(response)
  await pipeline(stream, response, { signal })
}

interface WholeFile {
  name: string
  bytes: Buffer
}

/**
 * Sends a file that is read into memory first. It counts as a transfer until the client has received it or
 * disconnected.
 */
export async function sendFile(
  exchange: SignedInExchange,
  fallback: string,
  read: () => Promise<WholeFile>,
): Promise<void> {
  const { response } = exchange
  const { name, size, content } = await moveToDisk(exchange, await read())
  response.setTimeout(IDLE_TIMEOUT_MS)
  response.writeHead(200, downloadHeaders(fallback, name, size))
  await pipeline(content, response)
}

/** Moves a large file from memory to a temporary file, since the client may have a slow connection. */
async function moveToDisk({ session, transfer }: SignedInExchange, { name, bytes }: WholeFile) {
  const size = bytes.length
  const file =
    size > SMALL_FILE_SIZE &&
    (await TemporaryFile.create([bytes], { isOutsider: isOutsider(session) }).catch(() => undefined))
  await transfer?.reserveMemory(file ? 0 : size)
  return { name, size, content: file ? file.read() : [bytes] }
}

/** Makes the browser save the file instead of opening it, since it may contain scripts. */
function downloadHeaders(fallback: string, name: string, size: number): Record<string, string | number> {
  return {
    'content-type': 'application/octet-stream',
    // Macs decompose accents and Korean syllables, which Windows would show in pieces.
    'content-disposition': `attachment; filename="${fallback}"; filename*=UTF-8''${percentEncoded(name.normalize())}`,
    'content-length': size,
    'content-security-policy': "sandbox; default-src 'none'",
  }
}

function percentEncoded(name: string): string {
  return encodeURIComponent(name.toWellFormed()).replace(
    /[!'()*]/g,
    (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`,
  )
}
