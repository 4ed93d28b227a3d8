import { randomBytes } from 'node:crypto'
import { ATTACHMENT_LIMIT } from '../../../shared/lib/attachment-limit.ts'
import type { JsonObject } from '../../../shared/lib/json.ts'
import { awaitLater } from '../../jmap/batched-reads.ts'
import { perSignIn } from '../../jmap/per-sign-in.ts'
import { MethodError } from '../../jmap-host/errors.ts'
import { ExpiringCache } from '../../lib/expiring-cache.ts'
import { isOutsider } from '../../lib/outsiders.ts'
import { fromBodyStructure, hasContent } from '../../mime/body-structure.ts'
import { decodeTransfer } from '../../mime/charset.ts'
import { findPart, parseMessage, partBytes } from '../../mime/parse.ts'
import { TemporaryFile } from '../../vault/temporary-file.ts'
import type { Account } from '../account.ts'
import { BridgeError } from '../bridge-error.ts'
import type { Call } from '../call.ts'
import { emailId, type Place, parseBlobId, uploadBlobId } from '../ids.ts'
import type { FetchRequest } from '../imap/mailbox-connection.ts'
import { cachedSource } from '../message-memory.ts'
import { locate } from './fetch-messages.ts'

/** The largest message that is read into memory. */
export const MAX_MESSAGE_SIZE = 41_943_040
/** An attachment, or a message that contains one. */
const MAX_UPLOAD_SIZE = ATTACHMENT_LIMIT + 1_048_576
const MAX_UPLOADED_BYTES = 100_663_296
const UPLOAD_LIFETIME_MS = 7_200_000
/** Large enough that the round trips hardly matter. */
const CHUNK_SIZE = 1_048_576

const uploads = perSignIn<ExpiringCache<TemporaryFile>, Account>(
  () => new ExpiringCache({ lifetimeMs: UPLOAD_LIFETIME_MS, maxSize: MAX_UPLOADED_BYTES, sizeOf: ({ size }) => size }),
)

/** Stores an uploaded file until a message uses it. */
export async function storeUpload(
  account: Account,
  content: Iterable<Uint8Array> | AsyncIterable<Uint8Array>,
  type: string,
): Promise<JsonObject> {
  const file = await TemporaryFile.create(limitSize(content, MAX_UPLOAD_SIZE), { isOutsider: isOutsider(account) })
  const token = randomBytes(16).toString('hex')
  uploads(account).set(token, file, account.now())
  return { accountId: account.id, blobId: uploadBlobId(token), type, size: file.size }
}

async function* limitSize(
  content: Iterable<Uint8Array> | AsyncIterable<Uint8Array>,
  limit: number,
): AsyncGenerator<Uint8Array> {
  let size = 0
  for await (const chunk of content) {
    size += chunk.length
    if (size > limit) throw new BridgeError('limit')
    yield chunk
  }
}

/** Returns the content of a blob, or undefined if it no longer exists. */
export async function readBlob(call: Call, blobId: unknown, limit: number): Promise<Buffer | undefined> {
  const content = await openBlob(call, blobId)
  if (!content) return undefined
  const bytes = await readLimited(content, limit)
  if (!bytes) throw new MethodError('tooLarge', `More than ${limit} bytes.`)
  return bytes
}

/** Streams a blob of any size. Returns undefined if it no longer exists. */
export async function openBlob(call: Call, blobId: unknown): Promise<AsyncIterable<Buffer> | undefined> {
  const blob = parseBlobId(blobId)
  if (!blob) return undefined
  const { account, mailbox } = call
  if (blob.kind === 'upload') {
    const file = uploads(account).get(blob.token, account.now())
    return file?.exists ? file.read() : undefined
  }
  const place = locate(call, await account.folders.cached(), emailId(blob))
  if (!place) return undefined
  const source = await cachedSource(account, place)
  if (source) return blob.kind === 'message' ? singleChunk(source) : partOf(source, blob.part)
  const [message] = await mailbox.fetch(place.path, [place.uid], { bodyStructure: blob.kind === 'part' })
  if (!message) return undefined
  if (blob.kind === 'message') return readChunks(call, place)
  const structure = message.bodyStructure && fromBodyStructure(message.bodyStructure)
  if (!structure || !hasContent(structure)) return partOf(await readMessage(call, place), blob.part)
  const part = findPart(structure, blob.part)
  return part ? decode(readChunks(call, place, blob.part), part.encoding) : undefined
}

/**
 * Returns a part of a complete message, as some servers can't parse the structure of a message but still return all of
 * it.
 */
function partOf(source: Buffer, partId: string): AsyncIterable<Buffer> | undefined {
  const part = findPart(parseMessage(source), partId)
  return part ? singleChunk(partBytes(source, part)) : undefined
}

async function* singleChunk(bytes: Buffer): AsyncGenerator<Buffer> {
  yield bytes
}

async function readMessage(call: Call, place: Place): Promise<Buffer> {
  return Buffer.concat(await Array.fromAsync(readChunks(call, place)))
}

/** Reads a message or one of its sections, still encoded. While one chunk is processed, the next one is being read. */
async function* readChunks(call: Call, place: Place, section?: string): AsyncGenerator<Buffer> {
  const { path, uid } = place
  const read = async (start: number) => {
    const range = { start, maxLength: CHUNK_SIZE }
    const request: FetchRequest = section === undefined ? { source: range } : { parts: [{ key: section, ...range }] }
    const [message] = await call.mailbox.fetch(path, [uid], request)
    if (!message) throw new BridgeError('missing')
    const bytes = section === undefined ? message.source : message.parts?.get(section)
    if (start > 0) return bytes ?? Buffer.alloc(0)
    if (section !== undefined) return bytes ?? sectionOf(await readMessage(call, place), section)
    // A part can be empty, a message can't.
    if (!bytes?.length) throw new BridgeError('unavailable')
    return bytes
  }
  let next = read(0)
  for (let start = CHUNK_SIZE; ; start += CHUNK_SIZE) {
    const chunk = await next
    if (chunk.length === CHUNK_SIZE) next = awaitLater(read(start))
    yield chunk
    if (chunk.length !== CHUNK_SIZE) return
  }
}

/** Some servers return parts only as part of the whole message. */
function sectionOf(source: Buffer, partId: string): Buffer {
  const part = findPart(parseMessage(source), partId)
  if (!part) throw new BridgeError('unavailable')
  return source.subarray(part.bodyStart, part.bodyEnd)
}

async function* decode(content: AsyncIterable<Buffer>, encoding: string): AsyncGenerator<Buffer> {
  if (encoding === 'quoted-printable') {
    yield decodeTransfer(Buffer.concat(await Array.fromAsync(content)), encoding)
    return
  }
  if (encoding !== 'base64') {
    yield* content
    return
  }
  let rest = ''
  for await (const chunk of content) {
    const text = rest + chunk.toString('latin1').replace(/[^A-Za-z0-9+/=]+/g, '')
    const end = text.length - (text.length % 4)
    yield decodeTransfer(Buffer.from(text.slice(0, end), 'latin1'), encoding)
    rest = text.slice(end)
  }
  yield decodeTransfer(Buffer.from(rest, 'latin1'), encoding)
}

/** Returns the whole content, or undefined if it exceeds the limit. */
async function readLimited(content: AsyncIterable<Uint8Array>, limit: number): Promise<Buffer | undefined> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of content) {
    size += chunk.length
    if (size > limit) return undefined
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}
