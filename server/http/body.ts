import type { IncomingMessage } from 'node:http'
import { PassThrough } from 'node:stream'
import { type JsonObject, object } from '../../shared/lib/json.ts'
import { transferTimeout } from '../../shared/lib/transfer-time.ts'
import { parseJson } from '../lib/bounded-json.ts'
import { Failure } from '../lib/failure.ts'
import { inThread } from '../lib/in-thread.ts'
import { SetAside } from '../vault/set-aside.ts'
import type { SignedInExchange } from './route.ts'

const BODY_LIMIT = 16_384
const BODY_TIMEOUT = 30_000
/** Bodies up to this size may come from as many people at once as like to send them. */
export const SMALL_BODY = 1_048_576

const JSON_MODULE = new URL('../lib/bounded-json.ts', import.meta.url)
const MEMORY = 256

/** Reads a request body that must be a JSON object. */
export async function readBody(request: IncomingMessage, limit = BODY_LIMIT): Promise<JsonObject> {
  const tooLarge = () => new Failure(413, 'BODY_TOO_LARGE', 'The request is too large.')
  const bytes = await readBytes(request, limit, tooLarge)
  try {
    const text = bytes.toString('utf8')
    const value = bytes.length > SMALL_BODY ? await parsedElsewhere(text) : parseJson(text)
    if (object(value)) return value
  } catch {
    // Told below, as for any other value that is no object.
  }
  throw new Failure(400, 'INVALID_BODY', 'Invalid request.')
}

/** A file as JSON text takes a while to read, in which others are served. */
function parsedElsewhere(text: string): Promise<unknown> {
  return inThread<typeof parseJson>(JSON_MODULE, 'parseJson', [text], { line: 'large bodies', memory: MEMORY })
}

/** Reads a file that a request carries as its body. One that says it is too large is not read at all. */
export async function readFileBody(
  request: IncomingMessage,
  limit: number,
  tooLarge: () => Failure,
): Promise<Buffer<ArrayBuffer>> {
  if (Number(request.headers['content-length']) > limit) throw tooLarge()
  return readBytes(request, limit, tooLarge)
}

/** Takes in a file that may come slowly: only once it is there does it need room in memory. */
export async function receiveFile(
  { session, request, transfer }: SignedInExchange,
  limit: number,
  tooLarge: () => Failure,
): Promise<Buffer<ArrayBuffer>> {
  const length = Number(request.headers['content-length'] ?? limit)
  if (length <= SMALL_BODY || length > limit) return readFileBody(request, limit, tooLarge)
  const passing = new PassThrough().on('error', () => {})
  const come = receive(request, limit, tooLarge, (chunk) => {
    if (passing.write(chunk)) return
    request.pause()
    passing.once('drain', () => request.resume())
  })
  come.then(
    () => passing.end(),
    (error: Failure) => passing.destroy(error),
  )
  const kept = await SetAside.put(passing, { isOutsider: session.server.custom })
  await transfer?.hold(kept.size)
  return kept.whole()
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
  keep: (chunk: Buffer) => unknown,
): Promise<void> {
  return new Promise((resolve, reject) => {
    const begun = Date.now()
    let size = 0
    const settle = (act: () => void) => {
      clearTimeout(deadline)
      request.off('data', take).off('end', end).off('error', fail).off('close', fail)
      act()
    }
    const take = (chunk: Buffer) => {
      size += chunk.length
      if (size <= limit) return void keep(chunk)
      request.pause()
      settle(() => reject(tooLarge()))
    }
    const end = () => settle(resolve)
    const fail = () => settle(() => reject(new Failure(400, 'INVALID_BODY', 'Invalid request.')))
    /** What has come in earns the time for more: a slow line gets its file through, and one that stands still ends soon. */
    const endLate = () => {
      const left = begun + transferTimeout(size, BODY_TIMEOUT) - Date.now()
      if (left > 0) deadline = setTimeout(endLate, left)
      else settle(() => reject(new Failure(408, 'BODY_TIMEOUT', 'The request body timed out.')))
    }
    let deadline = setTimeout(endLate, BODY_TIMEOUT)
    request.on('data', take).on('end', end).on('error', fail).on('close', fail)
    // A client that has gone already does not leave a second time.
    if (request.destroyed) fail()
  })
}
