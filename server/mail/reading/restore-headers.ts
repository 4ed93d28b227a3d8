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
  return messages.map((message) => {
    const original = originals.get(message.id)
    const restored = garbledHeaders(message).map((name) => [name, original?.[name] ?? message[name]])
    return { ...message, ...Object.fromEntries(restored) }
  })
}

const garbledHeaders = (message: JsonObject) =>
  HEADERS.filter((name) => JSON.stringify(message[name])?.includes('\ufffd'))

async function readOriginalHeaders(call: ReadCall, ids: unknown[]): Promise<Map<unknown, Envelope>> {
  const emails = call('Email/get', { ids, properties: ['id', 'blobId'] })
  const range = { offset: 0, length: MAX_HEADERS_SIZE }
  const blobIds = resultReference(emails, '/list/*/blobId')
  const blobs = awaitLater(call('Blob/get', { ids: blobIds, properties: ['data:asBase64'], ...range }))
  const messages = objectsIn(await emails, 'Invalid message data.')
  const sources = objectsIn(await blobs, 'Invalid message data.').map(
    ({ id, 'data:asBase64': data }) => [id, Buffer.from(String(data), 'base64')] as const,
  )
  const sourceById = new Map(sources)
  return new Map(
    messages.map(({ id, blobId }) => [
      id,
      envelopeProperties(messageHeaders(sourceById.get(blobId) ?? Buffer.alloc(0))),
    ]),
  )
}
