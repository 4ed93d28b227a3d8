/*
 * Runs the download and the upload against a real HTTP server on the loopback interface, with the
 * global fetch in nearly every case, so that sizes, ranges, timeouts and aborted connections are
 * exercised over sockets. A test hands a request listener that plays the mail server to a helper,
 * which starts the server and calls the function under test with its URL. The running server is
 * kept in one shared variable and closed after the test, so a test that starts a second one has to
 * close the first itself. Failures are matched by the code or status that callers see.
 */
import { createHash, randomBytes } from 'node:crypto'
import { createServer, type IncomingMessage, type RequestListener, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { PassThrough, Readable } from 'node:stream'
import { buffer } from 'node:stream/consumers'
import { afterEach, describe, expect, test } from 'vitest'
import type { ServerEntry } from '../config-types.ts'
import { openFileDownload } from './stream-download.ts'
import { streamFileUpload } from './stream-upload.ts'

/**
 * Random content makes a range that is shifted by even one byte compare as different, which a
 * repeated byte would hide.
 */
const blob = randomBytes(300_000)
let mailServer: Server

afterEach(() => {
  // Closing alone waits for open connections, and several listeners deliberately leave theirs
  // hanging, so these are cut first.
  mailServer.closeAllConnections()
  mailServer.close()
})

async function listen(respond: RequestListener): Promise<{ server: ServerEntry; url: string }> {
  // Replaces the shared server. The cleanup after a test only reaches the one started last.
  mailServer = createServer(respond)
  // Port 0 lets the system choose a free port, so the origin can only be built once the server is
  // listening.
  await new Promise<void>((listening) => mailServer.listen(0, '127.0.0.1', listening))
  const origin = `http://127.0.0.1:${(mailServer.address() as AddressInfo).port}`
  const server = { id: 'mail', sessionUrl: `${origin}/session`, allowedOrigins: [origin], allowLoopbackHttp: true }
  return { server, url: `${origin}/blob` }
}

describe('a download', () => {
  async function download(
    respond: RequestListener,
    options: { size?: number; range?: [number, number]; idleMs?: number } = {},
  ) {
    const { server, url } = await listen(respond)
    const { size = blob.length, range, idleMs } = options
    return openFileDownload(
      server,
      url,
      { authorization: 'Basic x', size, range: range && { start: range[0], end: range[1] }, idleMs },
      fetch,
    )
  }

  test.each<[string, RequestListener]>([
    [
      'from a server that supports ranges',
      (_, response) =>
        response
          .writeHead(206, { 'content-range': `bytes 70000-199999/${blob.length}` })
          .end(blob.subarray(70_000, 200_000)),
    ],
    ['from a server that sends the whole blob', (_, response) => response.end(blob)],
  ])('of a range %s contains exactly that range', async (_, respond) => {
    // Both ends are inclusive: 199,999 - 70,000 + 1 = 130,000 bytes. The second server answers 200
    // with all 300,000 bytes, yet the result is still a 206 of that length, because the range is
    // then cut out locally.
    const { stream, ...rest } = await download(respond, { range: [70_000, 199_999] })
    expect(rest).toMatchObject({ status: 206, length: 130_000, contentRange: 'bytes 70000-199999/300000' })
    expect((await buffer(stream)).equals(blob.subarray(70_000, 200_000))).toBe(true)
  })

  test('of an empty blob is empty', async () => {
    const { stream, length } = await download((_, response) => response.end(), { size: 0 })
    expect([length, await buffer(stream)]).toEqual([0, Buffer.alloc(0)])
  })

  test('fails before the last chunk if the response is too short', async () => {
    // Without a content-length, only counting can reveal the missing byte: 1,000 + 298,999 =
    // 299,999 of 300,000. The delay lets the first bytes arrive alone, so the download is already
    // open when it fails.
    const { stream } = await download((_, response) => {
      response.write(blob.subarray(0, 1000))
      setTimeout(() => response.end(blob.subarray(1000, -1)), 20)
    })
    let received = 0
    stream.on('data', (chunk: Buffer) => {
      received += chunk.length
    })
    await expect(new Promise((resolve, reject) => stream.on('end', resolve).on('error', reject))).rejects.toMatchObject(
      {
        code: 'FILE_SIZE_MISMATCH',
      },
    )
    // The last chunk is held back until the total is known to be right, so the reader gets less
    // than even the 299,999 bytes that were sent.
    expect(received).toBeLessThan(blob.length - 1)
  })

  test('is aborted when the server stops sending, or when nobody is reading it', async () => {
    // Set anew by each request, so the wait further down concerns the second connection.
    let closed: Promise<unknown> | undefined
    const stalling: RequestListener = (_, response) => {
      closed = new Promise((resolve) => response.on('close', resolve))
      response.write(blob.subarray(0, 1000))
    }
    const { stream } = await download(stalling, { idleMs: 300 })
    await expect(buffer(stream)).rejects.toMatchObject({ code: 'FILE_INTERRUPTED' })
    mailServer.close()
    // Runs with the default idle limit of 30 seconds, so the prompt close has to come from
    // destroying the stream and not from the timer.
    const abandoned = await download(stalling)
    abandoned.stream.destroy()
    await closed
    // Canceling a transfer that has already stopped must do no harm.
    abandoned.cancel()
  })

  test('cancels the body of the response when it is destroyed', async () => {
    // The server only provides a permitted URL here. The replaced fetcher ignores the abort
    // signal, so its endless body is canceled only if the transfer cancels the reader itself.
    const { server, url } = await listen(() => {})
    const canceled = Promise.withResolvers<void>()
    const body = () =>
      new ReadableStream({ pull: (stream) => stream.enqueue(new Uint8Array(9)), cancel: () => canceled.resolve() })
    const options = { authorization: 'Basic x', size: blob.length }
    const { stream } = await openFileDownload(server, url, options, async () => new Response(body()))
    stream.destroy()
    await canceled.promise
  })

  test.each<[string, RequestListener, string]>([
    ['an expired sign-in', (_, response) => response.writeHead(403).end(), 'AUTH_REQUIRED'],
    ['a missing blob', (_, response) => response.writeHead(404).end(), 'FILE_DOWNLOAD_FAILED'],
    ['an unrequested range', (_, response) => response.writeHead(206).end(blob), 'FILE_DOWNLOAD_FAILED'],
    [
      'another size',
      (_, response) => response.writeHead(200, { 'content-length': 7 }).end('seven b'),
      'FILE_SIZE_MISMATCH',
    ],
    [
      'a compressed response',
      (_, response) => response.writeHead(200, { 'content-encoding': 'x-pack' }).end(blob),
      'FILE_ENCODING',
    ],
    ['a redirect loop', (_, response) => response.writeHead(302, { location: '/blob' }).end(), 'REDIRECT_LOOP'],
    [
      'a redirect to another host',
      (_, response) => response.writeHead(302, { location: 'https://else.test/' }).end(),
      'UNTRUSTED_ENDPOINT',
    ],
  ])('fails before it returns in case of %s', async (_, respond, code) => {
    // The call itself has to reject, while an error can still be reported, and not the stream
    // afterwards.
    await expect(download(respond)).rejects.toMatchObject({ code })
  })
})

describe('an upload', () => {
  // Grows across the tests of this group, so they look at the last entry or compare lengths.
  const received: { headers: IncomingMessage['headers']; body: Buffer }[] = []
  const storing: RequestListener = async (request, response) => {
    // An entry is added only after the whole body was read, so an aborted request leaves none.
    received.push({ headers: request.headers, body: await buffer(request) })
    response.end(JSON.stringify({ blobId: 'b1' }))
  }

  async function upload(respond: RequestListener, source: Readable, size: number) {
    const { server, url } = await listen(respond)
    const options = { authorization: 'Basic x', size, limit: 1_000_000, mediaType: 'text/plain', idleMs: 300 }
    return streamFileUpload(server, url, source, options, fetch)
  }

  test.each([blob, Buffer.alloc(0)])('arrives completely, and returns its hash', async (bytes) => {
    const source = Readable.from(bytes.length ? [bytes.subarray(0, 9), bytes.subarray(9)] : [], { objectMode: false })
    expect(await upload(storing, source, bytes.length)).toEqual({
      result: { blobId: 'b1' },
      hash: createHash('sha256').update(bytes).digest('hex'),
      size: bytes.length,
    })
    const { headers, body } = received.at(-1)!
    expect(headers).toMatchObject({ 'content-length': String(bytes.length), 'content-type': 'text/plain' })
    expect(body.equals(bytes)).toBe(true)
  })

  test.each([
    ['shorter than declared', ['some'], 400, 'The upload was incomplete. Choose the file again.'],
    ['longer than declared', ['some', 'thing', 'more'], 400, 'The upload does not match the selected file size.'],
  ])('%s is rejected, and never complete at the mail server', async (_, chunks, status, message) => {
    const before = received.length
    // The pieces add up to 4 bytes or to 4 + 5 + 4 = 13, against 9 declared. Since the last piece
    // is held back until the count is right, the mail server never gets all 9.
    const refused = upload(storing, Readable.from(chunks, { objectMode: false }), 9)
    await expect(refused).rejects.toMatchObject({ status, message })
    expect(received).toHaveLength(before)
  })

  test('that stalls is aborted, and its remaining bytes are discarded', async () => {
    const source = new PassThrough()
    source.write('some')
    // The source stays open after 4 of 9 bytes. The stall is recorded before the request is
    // aborted, so the 408 wins over the general 502.
    await expect(upload(storing, source, 9)).rejects.toMatchObject({ status: 408, code: 'FILE_UPLOAD_INTERRUPTED' })
    source.end('thing')
    // A stream ends only once its data has been consumed, so this waits forever unless the failed
    // upload keeps draining the source.
    await new Promise((resolve) => source.on('end', resolve))
  })

  test('can fail without harm after it was aborted', async () => {
    const sender = new PassThrough({ highWaterMark: 50_000_000 })
    // Buffers 40,000,000 bytes, more than the sockets take while the server isn't reading. The
    // upload is then waiting for the server and not for the source when the signal fires, hence
    // 502 instead of 408.
    for (let chunks = 0; chunks < 400; chunks++) sender.write(Buffer.alloc(100_000))
    const source = Readable.from(sender.iterator({ destroyOnReturn: false }))
    const { server, url } = await listen(() => {})
    const signal = AbortSignal.timeout(300)
    const options = { authorization: '', size: 50_000_000, limit: 50_000_000, mediaType: 'text/plain', signal }
    await expect(streamFileUpload(server, url, source, options, fetch)).rejects.toMatchObject({ status: 502 })
    const closed = new Promise((resolve) => source.on('close', resolve))
    // The source fails only after the upload has been given up. Without the error listener added
    // on release, that would be an unhandled error.
    setImmediate(() => sender.destroy(new Error('aborted')))
    await closed
  })

  // Only the listed properties are compared. The very long response is valid JSON of 32,767 + 2
  // quotes = 32,769 bytes, one above the limit, so nothing but its length can be the reason for
  // the failure.
  test.each<[string, RequestListener, object]>([
    [
      'a server that never responds',
      (request) => void request.resume(),
      { status: 502, code: 'FILE_UPLOAD_INTERRUPTED' },
    ],
    [
      'one that is busy with other programs of the user',
      (_, response) => response.writeHead(400).end('{"limit":"maxConcurrentRequests"}'),
      { status: 429, code: 'FILE_UPLOAD_LIMIT', retryAfter: 1 },
    ],
    [
      'one whose limit was reached',
      (_, response) =>
        response
          .writeHead(429, {
            'retry-after': '1894',
            'ratelimit-policy': '"blob-upload-files";q=1000, "blob-upload-bytes";q=50000000;qu="content-bytes"',
          })
          .end(),
      { code: 'FILE_UPLOAD_LIMIT', retryAfter: 1894, uploadLimits: { files: 1000, bytes: 50_000_000 } },
    ],
    ['one that responds too early', (_, response) => response.end('{}'), { status: 502 }],
    ['one that finds the file too large', (_, response) => response.writeHead(413).end(), { code: 'FILE_TOO_LARGE' }],
    [
      'one with a very long response',
      (request, response) => void request.resume().on('end', () => response.end(`"${'x'.repeat(32_767)}"`)),
      { code: 'INVALID_FILE_UPLOAD' },
    ],
  ])('to %s fails', async (_, respond, failure) => {
    // Larger than the buffers of the sockets.
    const chunk = Buffer.alloc(100_000)
    const { server, url } = await listen(respond)
    const size = 20_000_000
    const source = Readable.from(Array.from({ length: size / chunk.length }, () => chunk))
    // The limit equals the size, so a file that is too large can only be reported by the server.
    // The idle limit of one second ends the case without any response.
    const options = { authorization: '', size, limit: size, mediaType: 'text/plain', idleMs: 1_000 }
    await expect(streamFileUpload(server, url, source, options, fetch)).rejects.toMatchObject(failure)
  })
})
