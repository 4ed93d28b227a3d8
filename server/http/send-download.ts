import type { ServerResponse } from 'node:http'
import type { Readable } from 'node:stream'
import { finished, pipeline } from 'node:stream/promises'
import type { BlobDownload } from '../jmap/blob-streams.ts'
import type { RangeHeaders } from '../jmap/download-ranges.ts'
import { cutOffStalled, disconnectSignal, IDLE_TIMEOUT } from './reply.ts'
import type { Exchange, SignedInExchange } from './route.ts'

export interface OpenDownload extends BlobDownload {
  name: string
  etag: string
}

/**
 * Streams a stored file, or the range of it that the client asks for.
 * `fallback` is its plain name for clients that cannot read the other: "Attachment", "Download" or "File".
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

/** Streams a ZIP of which the size is known. */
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
  cutOffStalled(response)
  await pipeline(stream, response, { signal })
}

/** Hands out a file that is held whole. It takes up memory, and a transfer slot, until the client has it or is gone. */
export async function sendFile(
  { app, session, response }: SignedInExchange,
  fallback: string,
  { name, bytes }: { name: string; bytes: Buffer },
): Promise<void> {
  app.transfers.holds(session, bytes.length)
  response.setTimeout(IDLE_TIMEOUT)
  response.writeHead(200, downloadHeaders(fallback, name, bytes.length)).end(bytes)
  await finished(response)
}

/** The headers under which stored bytes leave as a file that no browser will ever run. */
function downloadHeaders(fallback: string, name: string, size: number): Record<string, string | number> {
  return {
    'content-type': 'application/octet-stream',
    'content-disposition': `attachment; filename="${fallback}"; filename*=UTF-8''${percentEncoded(name)}`,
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
