import type { ServerResponse } from 'node:http'
import type { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { BlobDownload } from '../jmap/blob-streams.ts'
import type { RangeHeaders } from '../jmap/download-ranges.ts'
import { SetAside } from '../vault/set-aside.ts'
import { SMALL_BODY } from './body.ts'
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

interface WholeFile {
  name: string
  bytes: Buffer
}

/** Hands out a file that is read whole. It takes up a transfer slot until the client has it or is gone. */
export async function sendFile(
  exchange: SignedInExchange,
  fallback: string,
  read: () => Promise<WholeFile>,
): Promise<void> {
  const { response } = exchange
  const { name, size, content } = await outOfMemory(exchange, await read())
  response.setTimeout(IDLE_TIMEOUT)
  response.writeHead(200, downloadHeaders(fallback, name, size))
  await pipeline(content, response)
}

/** A large file waits on the disk: its reader may have a slow line, and others need the room. */
async function outOfMemory({ session, transfer }: SignedInExchange, { name, bytes }: WholeFile) {
  const size = bytes.length
  const aside =
    size > SMALL_BODY && (await SetAside.put([bytes], { isOutsider: session.server.custom }).catch(() => undefined))
  await transfer?.hold(aside ? 0 : size)
  return { name, size, content: aside ? aside.read() : [bytes] }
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
