import type { JsonObject } from '../../../shared/lib/json.ts'
import { awaitLater, resultReference } from '../../jmap/batched-reads.ts'
import type { ReadCall } from '../../jmap/read-call.ts'
import { objectsIn } from '../../jmap/responses.ts'
import { type Envelope, envelopeProperties } from '../../mime/header-properties.ts'
import { messageHeaders } from '../../mime/parse.ts'

const HEADERS = ['subject', 'from', 'to', 'cc', 'bcc', 'replyTo'] as const
/** In bytes. Only modern messages have longer headers. */
const MAX_HEADERS_SIZE = 16_384

/**
 * Restores headers that Stalwart returns as "Gr��e". It expects UTF-8, but web shops, printers and old programs write
 * them in the charset of their country.
 */
export async function restoreHeaders(call: ReadCall, messages: JsonObject[]): Promise<JsonObject[]> {
  const ids = messages.filter((message) => garbledHeaders(message).length > 0).map(({ id }) => id)
  if (ids.length === 0) return messages
  // If this fails, show the headers as they are.
  const originals = await readOriginalHeaders(call, ids).catch(() => new Map<unknown, Envelope>())
  return messages.map((message) => withHeaders(message, originals.get(message.id)))
}

/** Does the same for a message file that the mail server has parsed. */
export async function restoreFileHeaders(call: ReadCall, blobId: string, message: JsonObject): Promise<JsonObject> {
  if (garbledHeaders(message).length === 0) return message
  const headers = await readHeaders(call, [blobId]).catch(() => new Map<unknown, Envelope>())
  return withHeaders(message, headers.get(blobId))
}

function withHeaders(message: JsonObject, original: Envelope | undefined): JsonObject {
  const restored = garbledHeaders(message).map((name) => [name, original?.[name] ?? message[name]])
  return { ...message, ...Object.fromEntries(restored) }
}

const garbledHeaders = (message: JsonObject) =>
  HEADERS.filter((name) => JSON.stringify(message[name])?.includes('\ufffd'))

async function readOriginalHeaders(call: ReadCall, ids: unknown[]): Promise<Map<unknown, Envelope | undefined>> {
  const emails = call('Email/get', { ids, properties: ['id', 'blobId'] })
  const headers = awaitLater(readHeaders(call, resultReference(emails, '/list/*/blobId')))
  const messages = objectsIn(await emails, 'Invalid message data.')
  const headersByBlob = await headers
  return new Map(messages.map(({ id, blobId }) => [id, headersByBlob.get(blobId)]))
}

/** Returns the headers of message files by blob id. */
async function readHeaders(call: ReadCall, blobIds: unknown): Promise<Map<unknown, Envelope>> {
  const blobs = await call('Blob/get', {
    ids: blobIds,
    properties: ['data:asBase64'],
    offset: 0,
    length: MAX_HEADERS_SIZE,
  })
  return new Map(
    objectsIn(blobs, 'Invalid message data.').map(({ id, 'data:asBase64': data }) => [
      id,
      envelopeProperties(messageHeaders(Buffer.from(String(data), 'base64'))),
    ]),
  )
}
