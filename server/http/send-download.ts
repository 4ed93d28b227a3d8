import { pipeline } from 'node:stream/promises'
import type { BlobDownload } from '../jmap/blob-streams.ts'
import type { RangeHeaders } from '../jmap/download-ranges.ts'
import { disconnectSignal, downloadHeaders } from './reply.ts'
import type { Exchange } from './route.ts'

export interface OpenDownload extends BlobDownload {
  name: string
  etag: string
}

/** Streams a stored file, or the range of it that the client asks for, under a plain name for old clients. */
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
      ...downloadHeaders({ fallback, name }, length),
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
