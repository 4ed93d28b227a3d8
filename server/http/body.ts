import type { IncomingMessage } from 'node:http'
import { PassThrough } from 'node:stream'
import { isObject, type JsonObject } from '../../shared/lib/json.ts'
import { Failure } from '../lib/failure.ts'
import { isOutsider } from '../lib/outsiders.ts'
import { runInThread } from '../lib/run-in-thread.ts'
import { parseUntrustedJson } from '../lib/untrusted-json.ts'
import { TemporaryFile } from '../vault/temporary-file.ts'
import type { SignedInExchange } from './route.ts'

const BODY_LIMIT = 16_384
const BODY_TIMEOUT_MS = 30_000
/** 8 KiB per second. On trains, a photo can take many minutes. */
const MIN_BYTES_PER_MS = 8192 / 1000
/** Smaller files may be in memory without counting as a transfer. */
export const SMALL_FILE_SIZE = 1_048_576

const JSON_MODULE = new URL('../lib/untrusted-json.ts', import.meta.url)
const MAX_THREAD_MEMORY_MB = 256

/** Reads a request body that must be a JSON object. */
export async function readBody(request: IncomingMessage, limit = BODY_LIMIT): Promise<JsonObject> {
  const tooLarge = () => new Failure(413, 'BODY_TOO_LARGE', 'The request is too large.')
  const bytes = await readBytes(request, limit, tooLarge)
  try {
    const text = bytes.toString('utf8')
    const value = bytes.length > SMALL_FILE_SIZE ? await parseInThread(text) : parseUntrustedJson(text)
    if (isObject(value)) return value
  } catch {
    // Invalid JSON fails below, like a value that isn't an object.
  }
  throw new Failure(400, 'INVALID_BODY', 'Invalid request.')
}

/** Parsing a file in JSON takes a while, and must not delay other requests. */
function parseInThread(text: string): Promise<unknown> {
  return runInThread<typeof parseUntrustedJson>(JSON_MODULE, 'parseUntrustedJson', [text], {
    queue: 'large bodies',
    maxMemoryMb: MAX_THREAD_MEMORY_MB,
  })
}

/** Reads a file from the body of a request. If the declared size is too large, nothing is read. */
export async function readFileBody(
  request: IncomingMessage,
  limit: number,
  tooLarge: () => Failure,
): Promise<Buffer<ArrayBuffer>> {
  if (Number(request.headers['content-length']) > limit) throw tooLarge()
  return readBytes(request, limit, tooLarge)
}

/** Reads a file that may arrive slowly. It is stored on disk meanwhile, and only needs memory once it is complete. */
export async function receiveFile(
  { session, request, transfer }: SignedInExchange,
  limit: number,
  tooLarge: () => Failure,
): Promise<Buffer<ArrayBuffer>> {
  const length = Number(request.headers['content-length'] ?? limit)
  if (length <= SMALL_FILE_SIZE || length > limit) return readFileBody(request, limit, tooLarge)
  const content = new PassThrough().on('error', () => {})
  const received = receive(request, limit, tooLarge, (chunk) => {
    if (content.write(chunk)) return
    request.pause()
    content.once('drain', () => request.resume())
  })
  received.then(
    () => content.end(),
    (error: Failure) => content.destroy(error),
  )
  const file = await TemporaryFile.create(content, { isOutsider: isOutsider(session) })
  await transfer?.reserveMemory(file.size)
  return file.readAll()
}

async function readBytes(
  request: IncomingMessage,
  limit: number,
  tooLarge: () => Failure,
): Promise<Buffer<ArrayBuffer>> {
  const chunks: Buffer[] = []
  await receive(request, limit, tooLarge, (chunk) => chunks.push(chunk))
  return Buffer.concat(chunks)
}

function receive(
  request: IncomingMessage,
  limit: number,
  tooLarge: () => Failure,
  onChunk: (chunk: Buffer) => unknown,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const start = Date.now()
    let lastData = start
    let size = 0
    const settle = (act: () => void) => {
      clearTimeout(deadline)
      request.off('data', add).off('end', end).off('error', fail).off('close', fail)
      act()
    }
    const add = (chunk: Buffer) => {
      lastData = Date.now()
      size += chunk.length
      if (size <= limit) return void onChunk(chunk)
      request.pause()
      settle(() => reject(tooLarge()))
    }
    const end = () => settle(resolve)
    const fail = () => settle(() => reject(new Failure(400, 'INVALID_BODY', 'Invalid request.')))
    /** Slow connections succeed, but those that stall or deliver almost nothing are closed. */
    const checkDeadline = () => {
      const remaining = Math.min(lastData, start + size / MIN_BYTES_PER_MS) + BODY_TIMEOUT_MS - Date.now()
      if (remaining > 0) deadline = setTimeout(checkDeadline, remaining)
      else settle(() => reject(new Failure(408, 'BODY_TIMEOUT', 'The request body timed out.')))
    }
    let deadline = setTimeout(checkDeadline, BODY_TIMEOUT_MS)
    request.on('data', add).on('end', end).on('error', fail).on('close', fail)
    // The "close" event has already been emitted.
    if (request.destroyed) fail()
  })
}
